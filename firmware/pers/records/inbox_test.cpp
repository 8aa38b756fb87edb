#include "pers/records/inbox.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/records/inboxStore.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/wholeRadio.h"

namespace {

struct Item {
    CallLogKind kind;
    uint32_t from;
    bool isUrgent;
    std::string text;
    bool isToGroup = false;
    bool isSeen = false;

    bool standsFirst() const { return isUrgent && !isSeen; }
    bool isReplacedBy(const Item& other) const {
        return (other.isUrgent || !standsFirst()) && kind == other.kind && from == other.from &&
               text == other.text;
    }
    bool operator==(const Item& other) const {  // as the user sees them
        return kind == other.kind && from == other.from && isUrgent == other.isUrgent &&
               text == other.text;
    }
};
void PrintTo(const Item& item, std::ostream* out) {
    *out << item.kind << " from " << item.from << (item.isUrgent ? "! " : " ") << item.text.size();
}
using Items = std::vector<Item>;

CallLogSnapshot shown;
std::string told;
InboxState limits;

void onLimits(const InboxState& state) { limits = state; }
void onRoom(const InboxRoom& room) { told += room.hasRoom ? "room " : "full "; }
void onSnapshot(const CallLogSnapshot& snapshot) { shown = snapshot; }
constexpr MsgRow notices[] = {on<CallLogSnapshot::ID, onSnapshot>, on<InboxState::ID, onLimits>,
                              on<InboxRoom::ID, onRoom>};

void startRadio() {
    sim_StartRadio();
    sim_RunFor(2000);
    sim_OverhearPers(osMsg_Dispatch<notices>);
}

void startLog(InboxMode mode, bool isOtherSystem = false) {
    pers_Post(CallModeNotice{.changed = isOtherSystem, .flag = 1, .mode = mode});
    sim_RunFor(10);
}

InboxResult result;
void addInPers(const InboxItem* item) { result = recQueue_Add(*item); }

InboxResult add(const Item& item, ChannelEntry channelEntry = 1) {
    InboxItem record{.itemKind = item.kind,
                     .stores = true,
                     .flags = item.isUrgent + (item.isToGroup ? INBOX_TO_SEVERAL : 0),
                     .address = {.ident = static_cast<uint16_t>(item.from)},
                     .sender = {.number = item.from},
                     .channelEntry = channelEntry,
                     .textLength = static_cast<uint16_t>(item.text.size())};
    item.text.copy(record.text, sizeof record.text);
    osMsg_Call<addInPers>(TASK_ID_PERS, &record);
    return result;
}

// As the user sees it, who scrolls through all and back to where he was.
Items scrollThrough() {
    pers_Post(CallLogQuery{.subject = CALL_LOG_ASK_STATE});
    Items items(shown.count);
    for (size_t i = 0; i < items.size(); i++) {
        pers_Post(SelectionStep{.wraps = 1, .forward = 1});
        items[shown.index] = {shown.itemKind,
                              shown.sender.number,
                              (shown.flags & CALL_LOG_URGENT) != 0,
                              {shown.text, shown.textLength}};
    }
    return items;
}

// The rules once more, without counts, places and pool.
bool addToModel(Items& items, const Item& item) {
    const auto isLikeIt = [&](const Item& each) {
        return (each.kind == CALL_LOG_TEXT) == (item.kind == CALL_LOG_TEXT);
    };
    // Whether it fits beside those for which the test holds.
    const auto fits = [&](size_t bytes, auto test) {
        size_t count = 0;
        for (const Item& each : items) {
            if (!isLikeIt(each) || !test(each)) continue;
            count++;
            bytes += each.text.size();
        }
        return count < (item.kind == CALL_LOG_TEXT ? 8 : 20) && bytes <= 383;
    };
    const auto isAny = [](const Item&) { return true; };
    const auto stays = [](const Item& each) {
        return !each.isSeen && (each.isUrgent || !each.isToGroup);
    };
    if (std::erase_if(items, [&](const Item& old) { return old.isReplacedBy(item); }) == 0) {
        const size_t longest = item.kind == CALL_LOG_TEXT ? sizeof InboxItem::text : 0;
        const size_t needed = item.isToGroup ? item.text.size() : longest;
        if (!item.isUrgent && !fits(needed, stays)) return false;
        while (!fits(item.text.size(), isAny)) {
            const auto mayGo = [&](const Item& old) { return !old.standsFirst() && isLikeIt(old); };
            auto oldest = std::ranges::find_if(
                items, [&](const Item& old) { return mayGo(old) && !stays(old); });
            if (oldest == items.end()) oldest = std::ranges::find_if(items, mayGo);
            if (oldest == items.end()) return false;
            items.erase(oldest);
        }
    }
    items.push_back(item);
    std::ranges::stable_partition(items, &Item::standsFirst);
    return true;
}

// An alarm is seen by itself, all the others at once.
void seeInModel(Items& items) {
    if (items.empty()) return;
    if (shown.index == 0 && items.front().standsFirst()) {
        const Item alarm = std::exchange(items.front(), {});
        items.erase(items.begin());
        const auto behind = std::ranges::find(items, false, &Item::standsFirst);
        items.insert(behind, alarm)->isSeen = true;
    } else {
        for (Item& item : items) item.isSeen = true;
    }
}

bool isEraseOrOneOfMany(const FlashStep& step) {
    return step.kind == FLASH_STEP_ERASE || reinterpret_cast<uintptr_t>(step.place) / 2 % 1021 == 0;
}

const Item CALL{CALL_LOG_CALL, 7}, HELP{CALL_LOG_CALL, 8, true},
    TEXT{CALL_LOG_TEXT, 7, false, "Hi"};

}  // namespace

TEST(Inbox, AgreesWithAPlainListAlsoAfterRestarts) {
    sim_MakeRadio();
    startRadio();
    startLog(INBOX_STORES);
    std::mt19937 chance(3);
    Items model;
    size_t most = 0;
    for (int step = 0; step < 1500; step++) {
        SCOPED_TRACE(step);
        const uint32_t choice = chance() % 200;
        if (choice < 170) {
            constexpr size_t lengths[] = {0, 5, 5, 20, 20, 100, 179};
            Item item{static_cast<CallLogKind>(chance() % 6),
                      1 + static_cast<uint32_t>(chance() % 9)};
            if (item.kind == CALL_LOG_TEXT)
                item.text.assign(lengths[chance() % 7], static_cast<char>('0' + item.from));
            item.isUrgent =
                (item.kind == CALL_LOG_CALL || item.kind == CALL_LOG_ALERT) && chance() % 4 == 0;
            item.isToGroup = chance() % 4 == 0;
            ASSERT_EQ(add(item) == INBOX_DONE, addToModel(model, item));
        } else if (choice < 194 && !model.empty()) {
            for (uint32_t i = chance() % 9; i > 0; i--) pers_Post(SelectionStep{.wraps = 1});
            model.erase(model.begin() + shown.index);
            pers_Post(CallLogDelete{.what = CALL_LOG_DELETE_CURRENT});
        } else if (choice < 197) {
            seeInModel(model);
            recQueue_PostSeen(shown.edition);
        } else if (choice < 199) {
            startLog(INBOX_STORES);
        } else {
            pers_Post(CallLogDelete{.what = CALL_LOG_DELETE_ALL});
            model.clear();
        }
        most = std::max(most, model.size());
        if (step % 10 != 0) continue;
        ASSERT_EQ(scrollThrough(), model);
    }
    EXPECT_EQ(most, 28u);
}

TEST(Inbox, ItsModeSaysWhatIsKeptAndTold) {
    sim_MakeRadio();
    startRadio();
    startLog(INBOX_OFF, true);
    EXPECT_EQ(add(CALL), INBOX_REFUSED);

    startLog(INBOX_NEWEST_ONLY, true);
    add(CALL);
    add(TEXT);
    EXPECT_EQ(scrollThrough(), Items{TEXT});
    EXPECT_STREQ(shown.channelNumberText.text, "1");
    add(HELP);
    add(CALL);
    add(TEXT);
    EXPECT_EQ(scrollThrough(), (Items{HELP, TEXT}));
    recQueue_PostSeen(shown.edition);

    told.clear();
    startLog(INBOX_TELLS_ROOM, true);
    for (uint32_t from = 1; from <= 20; from++) add({CALL_LOG_CALL, from});
    EXPECT_EQ(shown.state, CALL_LOG_STORED_LAST);
    EXPECT_EQ(add({CALL_LOG_CALL, 21}), INBOX_REFUSED);
    EXPECT_EQ(shown.state, CALL_LOG_NO_ROOM);
    pers_Post(SelectionStep{.forward = 1});
    EXPECT_EQ(shown.state, CALL_LOG_AT_END);
    pers_Post(CallLogDelete{.what = CALL_LOG_DELETE_CURRENT, .tag = 5});
    EXPECT_EQ(shown.tag, 5);
    add({CALL_LOG_CALL, 21});
    recQueue_PostSeen(shown.edition);  // now the oldest ones make room
    EXPECT_EQ(add({CALL_LOG_CALL, 22}), INBOX_DONE);
    EXPECT_EQ(shown.state, CALL_LOG_STORED);
    EXPECT_EQ(told, "room full room full room ");

    // What comes while the user chooses "Delete" isn't what he deletes.
    const uint8_t seen = shown.edition;
    add(HELP);
    const uint8_t count = shown.count;
    for (const CallLogDeletion what : {CALL_LOG_DELETE_CURRENT, CALL_LOG_DELETE_ALL}) {
        pers_Post(CallLogDelete{.what = what, .edition = seen});
        EXPECT_EQ(shown.count, count);
    }
    pers_Post(CallLogDelete{.what = CALL_LOG_DELETE_CURRENT, .edition = shown.edition});
    EXPECT_EQ(shown.count, count - 1);
}

// The way out for whoever has found it full, and tends it no more.
TEST(Inbox, AFullOneTakesTheNewestItemIfItKeepsThatAloneFromNowOn) {
    sim_MakeRadio();
    startRadio();
    startLog(INBOX_STORES, true);
    for (uint32_t from = 1; from <= 20; from++) add({CALL_LOG_CALL, from});
    for (uint32_t from = 1; from <= 8; from++) add({CALL_LOG_TEXT, from, false, "Hi"});
    EXPECT_TRUE(limits.callsFull && limits.textsFull);
    startLog(INBOX_NEWEST_ONLY);
    EXPECT_FALSE(limits.callsFull || limits.textsFull);
    add(TEXT);
    EXPECT_EQ(scrollThrough(), Items{TEXT});

    startLog(INBOX_STORES);
    for (uint32_t from = 1; from <= 20; from++) add({CALL_LOG_CALL, from, true});
    startLog(INBOX_NEWEST_ONLY);
    EXPECT_TRUE(limits.callsFull);
    EXPECT_EQ(add(CALL), INBOX_REFUSED);
    EXPECT_EQ(add(TEXT), INBOX_DONE);
    startLog(INBOX_NEWEST_ONLY);
    EXPECT_EQ(scrollThrough().size(), 21);
}

TEST(Inbox, WhatNobodyHasSeenIsNewsAgainAfterARestart) {
    sim_MakeRadio();
    startRadio();
    startLog(INBOX_STORES, true);
    add(CALL);
    startLog(INBOX_STORES);
    EXPECT_TRUE(shown.isNew);
    add(HELP);
    pers_Post(SelectionStep{.forward = 1});
    startLog(INBOX_STORES);
    EXPECT_TRUE(shown.isNew);
    EXPECT_EQ(shown.sender.number, HELP.from);
    const Item secondHelp{CALL_LOG_CALL, 9, true};
    add(secondHelp);
    recQueue_PostSeen(shown.edition);
    EXPECT_TRUE(shown.isNew);
    EXPECT_EQ(shown.sender.number, secondHelp.from);
    recQueue_PostSeen(shown.edition);
    startLog(INBOX_STORES);
    EXPECT_TRUE(shown.isNew);
    EXPECT_EQ(shown.sender.number, CALL.from);
    recQueue_PostSeen(shown.edition);
    startLog(INBOX_STORES);
    EXPECT_FALSE(shown.isNew);
}

TEST(Inbox, WhatNobodyHasSeenStaysInAnotherSystemButCantBeCalledBack) {
    sim_MakeRadio();
    startRadio();
    startLog(INBOX_STORES, true);
    add(CALL);
    recQueue_PostSeen(shown.edition);
    add(TEXT);
    EXPECT_NE(shown.address.ident, 0);
    startLog(INBOX_STORES, true);
    EXPECT_TRUE(shown.isNew);
    EXPECT_EQ(scrollThrough(), Items{TEXT});
    EXPECT_EQ(shown.address.ident, 0);
}

TEST(Inbox, WhatComesBehindACallForHelpIsNewsWhenThatHasBeenSeen) {
    sim_MakeRadio();
    startRadio();
    startLog(INBOX_STORES, true);
    add(HELP);
    add(TEXT);
    EXPECT_EQ(shown.sender.number, HELP.from);
    EXPECT_TRUE(shown.sounds);
    recQueue_PostSeen(shown.edition);
    EXPECT_TRUE(shown.isNew);
    EXPECT_EQ(shown.itemKind, CALL_LOG_TEXT);

    // The same when the display's Clear has taken the alarm out of the log.
    const Item newest{CALL_LOG_TEXT, 7, false, "Go to him"};
    add({CALL_LOG_CALL, 9, true});
    add(newest);
    recQueue_PostAlarmCleared(9);
    EXPECT_EQ(shown.text, newest.text);
}

TEST(Inbox, WhatComesBetweenTwoCallsForHelpOfOneColleagueIsNewsBehindThem) {
    sim_MakeRadio();
    startRadio();
    startLog(INBOX_STORES, true);
    add(HELP);
    add(TEXT);
    add(HELP);
    EXPECT_EQ(shown.sender.number, HELP.from);
    recQueue_PostSeen(shown.edition);
    EXPECT_TRUE(shown.isNew);
    EXPECT_EQ(shown.itemKind, CALL_LOG_TEXT);
}

TEST(Inbox, TrustsNeitherItsStoreNorItsItems) {
    sim_MakeRadio();
    startRadio();
    const std::function<void(InboxStore&)> damages[] = {
        [](InboxStore& store) { store.block.count = 29; },
        [](InboxStore& store) { store.block.current = 1; },
        [](InboxStore& store) { store.block.ordinaryCount = 1; },
        [](InboxStore& store) { store.block.entries[0].textSlot = 9; },
        [](InboxStore& store) { store.block.entries[0].senderText.length = 200; },
        [](InboxStore& store) { store.pool.slots[0].length = 400; },
        [](InboxStore& store) { store.pool.used = 385; },
    };
    static InboxStore store{.isSecond = true};
    startLog(INBOX_STORES, true);
    for (const auto& damage : damages) {
        add({CALL_LOG_TEXT, 7, false, std::string(60'000, 'x')},
            9999);  // on a channel that is gone
        EXPECT_EQ(shown.textLength, 179);
        ASSERT_TRUE(inboxStore_Load(store));
        damage(store);
        inboxStore_Save(store);
        startLog(INBOX_STORES);
        EXPECT_EQ(shown.count, 0) << &damage - damages;
    }
    osMsg_Call<sysman_EnterShutdownMode>(TASK_ID_PERS);
    EXPECT_EQ(add(CALL), INBOX_REFUSED);
}

TEST(Inbox, APowerCutLeavesTheOldItemsOrTheNewOnes) {
    const auto start = [] {
        startRadio();
        startLog(INBOX_STORES);
    };
    sim_CutPowerEverywhere(
        [&] {
            sim_MakeRadio();
            start();
            add(TEXT);
            add(CALL);
            sim_RunFor(5000);
        },
        [&] {
            start();
            add(TEXT);  // again: it takes its twin's place, and is the newest
            sim_RunFor(5000);
            sim_Note(1);
        },
        [&] {
            start();
            const Items items = scrollThrough();
            if (sim_Noted() != 1 && items == Items{TEXT, CALL}) return;
            EXPECT_EQ(items, (Items{CALL, TEXT}));
        },
        {.chosen = isEraseOrOneOfMany});
}
