#include "pers/records/inbox.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ranges>
#include <span>
#include <utility>

#include "hal/board/boardId.h"
#include "pers/calls/callRecords.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/lines/alertOut.h"
#include "pers/records/clockRequests.h"
#include "pers/records/inboxStore.h"
#include "pers/records/selectionCursor.h"
#include "platform/BaseLibrary/checksum.h"
#include "settings/channels.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"

namespace {

enum : int {
    ERROR_SHOW_REQUEST = 114,
    ERROR_EARLY_HAS_ENTRIES = 118,
    ERROR_MODE = 208,
    ERROR_EARLY_FIND = 779,
    ERROR_EARLY_ARM = 898,
    ERROR_EARLY_DISARM = 924,
    ERROR_EARLY_ALARM_QUERY = 943,
    ERROR_EARLY_REMOVE = 1002,
};

constexpr size_t LEAST_FREE_TEXT_BYTES = sizeof InboxItem::text;  // any text fits
constexpr uint32_t ALL_PERMITTED = 0x1FFF;
constexpr Requester NOTIFIER = {3, 0};
constexpr int NOWHERE = -1;

constinit struct {
    bool isStarted;
    InboxStore store;
    uint8_t option;
    uint32_t setting;
    bool clearsItself;
    ChannelEntry lastChannel;
    bool hasNewEntry;
    bool sounds;      // the last entry, unless it was a call that has rung
    uint8_t edition;  // of the last snapshot
    uint32_t permitted;
} self{};

constinit InboxBlock& block = self.store.block;

std::span<const InboxEntry> entries() { return {block.entries, block.count}; }
bool isTrunked() { return sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED; }
bool isCall(CallLogKind kind) { return kind == CALL_LOG_CALL || kind == CALL_LOG_ALERT; }
bool hasUrgent() { return block.count != 0 && block.entries[0].isUrgent; }
// Ordinary entries stand in the order in which they came, and are seen all at once.
bool hasNews() {
    return hasUrgent() || (block.count != 0 && !block.entries[block.count - 1].isSeen);
}
bool mayStoreMessages() { return hal_HasDisplay() && !dbGet_IsVariantOne(); }

bool isStarted(int error) {
    if (!self.isStarted) sysErr_Record(error);
    return self.isStarted;
}

template <class Test>
int placeOf(Test test) {
    const auto found = std::ranges::find_if(entries(), test);
    return found != entries().end() ? static_cast<int>(found - entries().begin()) : NOWHERE;
}

// What the user has seen makes room for what comes, and so does what has come to several: nobody
// has been told that it is here. A call for help stays until he has seen it.
bool mayGo(const InboxEntry& old) {
    const bool isReplaced = old.flags & INBOX_TO_SEVERAL || block.mode == INBOX_NEWEST_ONLY;
    return old.isSeen || (!old.isUrgent && isReplaced);
}
bool isFull() {
    const auto stays = [](const InboxEntry& old) { return !mayGo(old) && !old.isText(); };
    return std::ranges::count_if(entries(), stays) == INBOX_MOST_ORDINARY;
}

// --- Notices

void tellLimits() {
    pers_PostFor(NOTIFIER, InboxState{.callsFull = isFull(),
                                      .textsFull = recQueue_IsTextPoolFull(),
                                      .takesNoMessages = !mayStoreMessages()});
}

void tellRoom(bool hasRoom) {
    if (block.mode != INBOX_TELLS_ROOM && block.mode != INBOX_TELLS_ROOM_AND_MODE) return;
    pers_PostFor(NOTIFIER, InboxRoom{.hasRoom = hasRoom});
}

// What the permission mask must hold for the user to answer this entry.
uint32_t bitsNeededBy(const InboxEntry& entry) {
    constexpr uint32_t FLAG_3 = 0x8;
    const bool isUrgent = entry.flags & CALL_LOG_URGENT;
    switch (entry.kind()) {
        case CALL_LOG_STATUS:
        case CALL_LOG_STATUS_4:
            return 0x4;
        case CALL_LOG_TEXT:
        case CALL_LOG_STATUS_3:
            return 0x8;
        case CALL_LOG_CALL:
        case CALL_LOG_ALERT:
            break;
    }
    if (entry.flags & INBOX_TO_SEVERAL) return 0x21 | (isUrgent ? 0x1000 : 0x800);
    return 0x1 | (isUrgent ? 0x90 : 0x50) | (entry.flags & FLAG_3 ? 0x100 : 0);
}

bool isPermitted(const InboxEntry& entry) { return (bitsNeededBy(entry) & ~self.permitted) == 0; }

uint16_t namesOf(ChannelEntry channel) {
    if (channel >= paramDb_RecordCount(table_channelEntry)) return 0;
    char names[100];
    uint32_t zoneNumber;
    size_t length = dbGet_EntryName(channel, names, sizeof names / 2);
    length += dbGet_ZoneNameOfEntry(channel, names + length, sizeof names / 2, &zoneNumber);
    return baseLib_Crc16(names, length);
}

// New settings may have given a channel another number.
void followChannels() {
    for (InboxEntry& entry : std::span(block.entries, block.count)) {
        const auto isItsChannel = [&](uint16_t channel) {
            return namesOf(ChannelEntry{channel}) == entry.channelNames;
        };
        if (entry.channelNames == 0 || isItsChannel(entry.channelEntry)) continue;
        const auto channels =
            std::views::iota(uint16_t{0}, paramDb_RecordCount(table_channelEntry));
        const auto now = std::ranges::find_if(channels, isItsChannel);
        if (now == channels.end()) continue;  // it may be called otherwise
        entry.channelEntry = *now;
        entry.zone = static_cast<uint8_t>(dbGet_ZoneOfEntry(ChannelEntry{*now}));
    }
}

void describeChannel(CallLogSnapshot& snapshot, const InboxEntry& entry) {
    constexpr ChannelSignalling ofProfileKind[] = {
        CHANNEL_SIGNALS_NOT, CHANNEL_SIGNALS_SELCALL, CHANNEL_SIGNALS_NOT, CHANNEL_SIGNALS_NOT,
        CHANNEL_SIGNALS_NOT, CHANNEL_SIGNALS_DMR,     CHANNEL_SIGNALS_DMR, CHANNEL_SIGNALS_MDC1200};
    const ChannelEntry channel{uint16_t{entry.channelEntry}};
    if (isTrunked()) {
        snapshot.signalling = CHANNEL_SIGNALS_TRUNKED;
        return;
    }
    snapshot.itemByte = entry.zone;
    snapshot.channelEntry = channel;
    // The radio may have been programmed with fewer channels since.
    if (channel >= paramDb_RecordCount(table_channelEntry)) return;
    const uint16_t kind = dbGet_KindOfEntry(channel);
    if (kind < std::size(ofProfileKind)) snapshot.signalling = ofProfileKind[kind];
    snapshot.channelNumber = paramDb_ReadField(channelEntry_number, channel);
    char text[sizeof snapshot.channelName.text];
    snprintf(text, sizeof text, "%u", static_cast<unsigned>(snapshot.channelNumber));
    snapshot.channelNumberText.set(text);
    dbGet_EntryName(channel, text, sizeof text);
    snapshot.channelName.set(text);
    uint32_t zoneNumber;
    dbGet_ZoneNameOfEntry(channel, text, sizeof text, &zoneNumber);
    snapshot.zoneName.set(text);
}

void describe(CallLogSnapshot& snapshot, const InboxEntry& entry) {
    snapshot.itemKind = entry.kind();
    snapshot.flags = entry.flags;
    snapshot.address = {.scheme = entry.scheme, .prefix = entry.prefix, .ident = entry.ident};
    std::ranges::copy(entry.numbers, snapshot.address.numbers);
    snapshot.sender = {entry.senderName, entry.senderNumber, entry.senderText};
    snapshot.label = entry.label;
    snapshot.reference = entry.reference;
    if (const std::string_view text = inboxStore_Text(self.store, entry); !text.empty()) {
        snapshot.textLength = static_cast<uint16_t>(
            baseLib_CopyPadUtf8(snapshot.text, text.data(), text.size(), sizeof snapshot.text - 1));
    }
    snapshot.time = entry.time;
    snapshot.date = {entry.day, entry.month, entry.year, entry.weekday};
    snapshot.clockWasSet = entry.clockWasSet;
    snapshot.value = entry.value;
    describeChannel(snapshot, entry);
}

void show(CallLogState state, uint8_t tag) {
    constexpr CallLogMode modes[] = {CALL_LOG_STORES, CALL_LOG_TELLS_ROOM,
                                     CALL_LOG_TELLS_ROOM_AND_MODE, CALL_LOG_NEWEST_ONLY};
    CallLogSnapshot snapshot{
        .mode = block.mode < std::size(modes) ? modes[block.mode] : CALL_LOG_OFF,
        .state = state,
        .option = self.option,
        .setting = self.setting,
        .index = block.current,
        .count = block.count,
        .tag = tag,
        .anyPermitted = placeOf(isPermitted) != NOWHERE,
        .isNew = std::exchange(self.hasNewEntry, false),
        .sounds = std::exchange(self.sounds, false),
        .hasNews = hasNews(),
    };
    if (++self.edition == 0) self.edition = 1;
    snapshot.edition = self.edition;
    if (block.count != 0) describe(snapshot, block.entries[block.current]);
    pers_Post(snapshot);
}

void showState(uint8_t tag = 0) {
    if (block.count == 0) return show(CALL_LOG_EMPTY, tag);
    show(isFull() ? CALL_LOG_STORED_LAST : CALL_LOG_STORED, tag);
}

// --- A new item

// What comes from the air may claim any length.
template <size_t Size>
CountedText<Size> cut(const char (&text)[Size], size_t length) {
    CountedText<Size> result{};
    length = strnlen(text, std::min(length, Size));
    result.length = static_cast<uint8_t>(baseLib_CopyPadUtf8(result.text, text, length, Size - 1));
    return result;
}

InboxEntry entryOf(const InboxItem& item) {
    if (item.itemKind > CALL_LOG_ALERT) sysErr_FatalStop(item.itemKind, CALL_LOG_ALERT);
    InboxEntry entry{
        .scheme = item.address.scheme,
        .prefix = item.address.prefix,
        .ident = item.address.ident,
        .senderName = cut(item.sender.name.text, item.sender.name.length),
        .senderNumber = item.sender.number,
        .senderText = cut(item.sender.shortName.text, item.sender.shortName.length),
        .storedKind = item.itemKind + 1,
        .flags = item.flags,
        .isUrgent = isCall(item.itemKind) && (item.flags & CALL_LOG_URGENT),
        .value = item.value,
        .channelEntry = item.channelEntry.record,
        .zone = item.zone,
        .channelNames = namesOf(item.channelEntry),
    };
    std::ranges::copy(item.address.numbers, entry.numbers);
    if (!isCall(item.itemKind) && !entry.isText()) {
        entry.label = cut(item.label, sizeof item.label);
        entry.reference = item.reference;
    }
    ClockDate date{};
    entry.clockWasSet = pers_ReadClock(&date, &entry.time);
    entry.day = date.day;
    entry.month = date.month;
    entry.year = date.year;
    entry.weekday = date.weekday;
    return entry;
}

std::string_view senderTextOf(const InboxEntry& entry) {
    return {entry.senderText.text, entry.senderText.length};
}

bool isFrom(const InboxEntry& entry, uint32_t number, std::string_view text) {
    return number != 0 ? entry.senderNumber == number : senderTextOf(entry) == text;
}

// An ordinary call is no twin of a call for help that nobody has seen, and doesn't take its place.
int placeOfTwin(const InboxEntry& wanted, std::string_view text) {
    return placeOf([&](const InboxEntry& entry) {
        if (entry.isUrgent && !wanted.isUrgent) return false;
        const bool hasSameSender =
            isTrunked() ? entry.prefix == wanted.prefix && entry.ident == wanted.ident
                        : entry.channelEntry == wanted.channelEntry && entry.zone == wanted.zone &&
                              isFrom(entry, wanted.senderNumber, senderTextOf(wanted));
        return hasSameSender && entry.kind() == wanted.kind() &&
               entry.reference == wanted.reference && inboxStore_Text(self.store, entry) == text;
    });
}

bool fits(const InboxEntry& entry, std::string_view text) {
    if (!entry.isText()) return block.ordinaryCount < INBOX_MOST_ORDINARY;
    return block.count - block.ordinaryCount < INBOX_MOST_TEXTS &&
           text.size() <= inboxStore_FreeTextBytes(self.store);
}

// A text of so many bytes, beside those that stay.
bool canHold(size_t textBytes) {
    size_t bytes = inboxStore_FreeTextBytes(self.store), stay = 0;
    for (const InboxEntry& entry : entries()) {
        if (mayGo(entry)) bytes += inboxStore_Text(self.store, entry).size();
        if (entry.isText() && !mayGo(entry)) stay++;
    }
    return bytes >= textBytes && stay < INBOX_MOST_TEXTS;
}

// Behind a call for help that nobody has seen stays the newest of all others.
void leaveRoomForNewest(const InboxEntry& entry) {
    if (entry.isUrgent) {
        inboxStore_Empty(self.store);
    } else {
        for (uint8_t i = block.count; i-- > 0;) {
            if (!block.entries[i].isUrgent) inboxStore_Erase(self.store, i);
        }
    }
    tellLimits();
}

// False: there is none to be made.
bool makeRoom(const InboxEntry& entry, std::string_view text, uint8_t tag) {
    if (block.mode == INBOX_NEWEST_ONLY && block.count != 0) {
        const bool isLikeThoseThatStay = !entry.isUrgent && !entry.isText();
        if (isLikeThoseThatStay && isFull()) return false;
        leaveRoomForNewest(entry);
        return true;
    }
    bool replaces = false;
    for (int twin; (twin = placeOfTwin(entry, text)) != NOWHERE; replaces = true) {
        recQueue_Remove(static_cast<uint8_t>(twin), tag);
    }
    if (replaces) return true;
    // Whoever writes to several can't be told that there is no room: his text needn't leave any.
    const size_t needed = entry.flags & INBOX_TO_SEVERAL ? text.size() : LEAST_FREE_TEXT_BYTES;
    if (!entry.isUrgent && (entry.isText() ? !canHold(needed) : isFull())) return false;
    while (!fits(entry, text)) {
        const auto isLikeIt = [&](const InboxEntry& old) {
            return !old.isUrgent && old.isText() == entry.isText();
        };
        int oldest = placeOf([&](const InboxEntry& old) { return isLikeIt(old) && mayGo(old); });
        if (oldest == NOWHERE) oldest = placeOf(isLikeIt);
        if (oldest == NOWHERE) return false;
        recQueue_Remove(static_cast<uint8_t>(oldest), tag);
    }
    return true;
}

InboxResult store(const InboxEntry& entry, std::string_view text, const InboxItem& item) {
    const uint8_t tag = item.tag;
    if (!makeRoom(entry, text, tag)) {
        show(CALL_LOG_NO_ROOM, tag);
        return INBOX_REFUSED;
    }
    const auto urgent = std::ranges::count(entries(), 1, &InboxEntry::isUrgent);
    const auto place = static_cast<uint8_t>(entry.isUrgent ? urgent : block.count);
    inboxStore_Insert(self.store, place, entry, text);
    block.current = hasUrgent() ? 0 : place;
    inboxStore_Save(self.store);
    self.hasNewEntry = true;
    self.sounds = entry.kind() != CALL_LOG_CALL || item.isUnheard;

    const bool wasLast = entry.isText() ? recQueue_IsTextPoolFull() : isFull();
    if (wasLast && isFull()) tellRoom(false);
    if (wasLast) tellLimits();
    show(wasLast ? CALL_LOG_STORED_LAST : CALL_LOG_STORED, tag);
    return INBOX_DONE;
}

// --- The rest

void setAlarmArmed(bool isArmed) {
    block.isAlarmArmed = isArmed;
    inboxStore_Save(self.store);
}

void followChannel(ChannelEntry channel, ChannelEntry scanChannel) {
    if (!self.clearsItself) return;
    if (channel == 0 && scanChannel != self.lastChannel) recQueue_Clear(0);
    self.lastChannel = scanChannel;
}

template <class Test>
void removeCalls(uint32_t number, std::string_view text, Test test) {
    for (uint8_t i = block.count; i-- > 0;) {
        const InboxEntry& entry = block.entries[i];
        if (isCall(entry.kind()) && isFrom(entry, number, text) && test(entry))
            recQueue_Remove(i, 0);
    }
}

void removeAlarmsOf(uint32_t number) {
    removeCalls(number, {}, [](const InboxEntry& call) { return call.isUrgent != 0; });
}

void setPermitted(uint32_t mask) { self.permitted = mask; }

// In another system their numbers belong to others, whom the user would call back.
void keepNewsAlone() {
    for (uint8_t i = block.count; i-- > 0;) {
        InboxEntry& entry = block.entries[i];
        if (entry.isSeen) {
            inboxStore_Erase(self.store, i);
            continue;
        }
        entry.scheme = 0;
        entry.prefix = entry.ident = 0;
        std::ranges::fill(entry.numbers, 0);
    }
    block.current = 0;
}

// An emergency that the user has seen is no news: another one has its turn, then what came behind
// them. Whoever has scrolled has seen them all.
void onSeen(uint8_t edition) {
    if (edition != self.edition || !hasNews()) return;
    const bool wasFull = isFull();
    const std::span all(block.entries, block.count);
    const auto ordinary = std::ranges::find(all, 0, &InboxEntry::isUrgent);
    if (hasUrgent() && block.current == 0) {
        std::rotate(all.begin(), all.begin() + 1, ordinary);
        ordinary[-1].isUrgent = false;
        ordinary[-1].isSeen = true;
    } else {
        for (InboxEntry& entry : all) {
            entry.isUrgent = false;
            entry.isSeen = true;
        }
    }
    self.hasNewEntry = hasNews();
    if (self.hasNewEntry && !hasUrgent()) block.current = block.count - 1;
    inboxStore_Save(self.store);
    tellLimits();
    if (wasFull && !isFull()) tellRoom(true);
    if (self.hasNewEntry) return showState();
    alertOut_OnRead();
}

}  // namespace

void recQueue_Start(const CallModeNotice& request) {
    self.store.isSecond = request.flag != 0;
    self.option = request.option;
    self.setting = request.value;
    self.clearsItself = request.lastFlag != 0;
    const bool isCleared = request.changed && self.clearsItself;
    const bool isKept = !isCleared && inboxStore_Load(self.store);
    block.mode = request.mode;
    if (request.mode > INBOX_OFF) sysErr_Record(ERROR_MODE, request.mode);
    if (!isKept) inboxStore_Empty(self.store);
    if (!isKept || request.changed) block.isAlarmArmed = request.mode <= INBOX_TELLS_ROOM_AND_MODE;
    if (request.changed) {
        keepNewsAlone();
        inboxStore_Save(self.store);
    }
    followChannels();
    // What nobody has seen is still news after a restart, a call for help first.
    if (hasNews()) {
        block.current = hasUrgent() ? 0 : block.count - 1;
        self.hasNewEntry = true;
    }
    const bool hasRoom = block.isAlarmArmed && !isFull();
    if (hasRoom) block.isAlarmArmed = false;
    pers_PostFor(NOTIFIER, InboxRoom{.hasRoom = hasRoom, .atStart = true});
    self.isStarted = true;
    pers_PostFor(NOTIFIER, InboxStarted{.tellsMode = request.mode == INBOX_TELLS_ROOM_AND_MODE});
    tellLimits();
    if (self.store.isSecond) self.permitted = ALL_PERMITTED;
    showState();
}

InboxResult recQueue_Add(const InboxItem& item) {
    const bool works = sysman_GetModeHandlerIndex() == PERS_MODE_NORMAL || isTrunked();
    if (!self.isStarted || !works) return INBOX_REFUSED;
    if (item.isQuery) {
        showState(item.tag);
        return INBOX_DONE;
    }
    if (block.mode == INBOX_OFF || !(isCall(item.itemKind) || mayStoreMessages()))
        return INBOX_REFUSED;
    const InboxEntry entry = entryOf(item);
    const std::string_view text(
        item.text, entry.isText() ? std::min<size_t>(item.textLength, sizeof item.text) : 0);
    if (!item.stores) {
        const int twin = placeOfTwin(entry, text);
        if (twin != NOWHERE) recQueue_Remove(static_cast<uint8_t>(twin), item.tag);
        return INBOX_DONE;
    }
    // What the item replaces is never gone from flash before the item is there.
    const bool isWriting = persStore_BeginWrite();
    const InboxResult result = store(entry, text, item);
    if (isWriting) persStore_EndWrite();
    return result;
}

int recQueue_Find(uint16_t ident, uint16_t prefix) {
    if (!isStarted(ERROR_EARLY_FIND)) return NOWHERE;
    if (ident == 0) return NOWHERE;  // a telephone, and none of those from another system
    return placeOfTwin(
        {.prefix = prefix, .ident = ident, .storedKind = CALL_LOG_CALL + 1, .isUrgent = true}, {});
}

bool recQueue_Remove(uint8_t index, uint8_t tag) {
    if (!isStarted(ERROR_EARLY_REMOVE) || index >= block.count) return false;
    const bool wasFull = isFull(), hadUrgent = hasUrgent(), wasShown = index == block.current;
    inboxStore_Erase(self.store, index);
    if (block.current != 0 && (block.current > index || block.current == block.count))
        block.current--;
    // What the last emergency has covered has its turn, the newest first.
    if (wasShown && hadUrgent && !hasUrgent() && block.count != 0) block.current = block.count - 1;
    tellLimits();
    if (wasFull && !isFull()) tellRoom(true);
    inboxStore_Save(self.store);
    show(block.count != 0 ? CALL_LOG_REMOVED : CALL_LOG_EMPTY, tag);
    return true;
}

void recQueue_RemoveCurrent(uint8_t tag) { recQueue_Remove(block.current, tag); }

void recQueue_Clear(uint8_t tag) {
    if (!self.isStarted) return;
    const bool wasFull = isFull();
    inboxStore_Empty(self.store);
    inboxStore_Save(self.store);
    tellLimits();
    show(CALL_LOG_EMPTY, tag);
    if (wasFull) tellRoom(true);
}

void recQueue_RemoveMatching(uint32_t number, uint32_t serviceWord, const char* text,
                             size_t length) {
    if (serviceWord != SERVICE_WORD_NONE) return;
    removeCalls(number, {text, length}, [](const InboxEntry& call) { return !call.isUrgent; });
}
void recQueue_RemoveCallsOf(uint32_t number, std::string_view text) {
    removeCalls(number, text, [](const InboxEntry&) { return true; });
}

void recQueue_OnDeleteRequest(const CallLogDelete& request) {
    if (request.edition != 0 && request.edition != self.edition) return;
    if (request.what == CALL_LOG_DELETE_ALL) recQueue_Clear(request.tag);
    if (request.what == CALL_LOG_DELETE_CURRENT) recQueue_RemoveCurrent(request.tag);
}

void recQueue_OnShowRequest(const CallLogQuery& request) {
    switch (request.subject) {
        case CALL_LOG_ASK_CURRENT:
            return show(CALL_LOG_SHOWN, 0);
        case CALL_LOG_ASK_STATE:
            return showState();
    }
    sysErr_Record(ERROR_SHOW_REQUEST, request.subject);
}

void recQueue_OnNavigateRequest(const SelectionStep& request) {
    constexpr uint8_t TAG_OF_MOVES = 1;
    if (block.count == 0) return show(CALL_LOG_EMPTY, TAG_OF_MOVES);
    SelectionCursor cursor{block.current, block.count};
    if (selCursor_Step(&cursor, request.wraps != 0, request.forward != 0) != SELECTION_MOVED) {
        return show(CALL_LOG_AT_END, TAG_OF_MOVES);
    }
    block.current = cursor.index;
    inboxStore_Save(self.store);
    show(CALL_LOG_SHOWN, TAG_OF_MOVES);
}

bool recQueue_ClearIfAutoClear() {
    if (self.clearsItself && self.setting != 0 && block.ordinaryCount != 0) recQueue_Clear(0);
    return self.clearsItself;
}

void recQueue_SetAlarmArmed() {
    if (isStarted(ERROR_EARLY_ARM)) setAlarmArmed(true);
}
void recQueue_ClearAlarmArmed() {
    if (isStarted(ERROR_EARLY_DISARM)) setAlarmArmed(false);
}
bool recQueue_IsAlarmArmed() { return isStarted(ERROR_EARLY_ALARM_QUERY) && block.isAlarmArmed; }

InboxMode recQueue_GetMode() { return static_cast<InboxMode>(uint32_t{block.mode}); }

bool recQueue_IsTextPoolFull() { return !canHold(LEAST_FREE_TEXT_BYTES); }

void recQueue_PostHasEntries() {
    if (!isStarted(ERROR_EARLY_HAS_ENTRIES)) return;
    osMsg_SendEvent(TASK_ID_PERS, PERS_INBOX_HAS_ENTRIES, block.count != 0);
}

void recQueue_PostAutoClearValue(ChannelEntry channel, ChannelEntry scanChannel) {
    osMsg_Call<followChannel>(TASK_ID_PERS, channel, scanChannel);
}
void recQueue_PostSeen(uint8_t edition) { osMsg_Call<onSeen>(TASK_ID_PERS, edition); }
void recQueue_PostAlarmCleared(uint32_t number) {
    osMsg_Call<removeAlarmsOf>(TASK_ID_PERS, number);
}
void recQueue_PostPermissionMask(uint32_t mask) { osMsg_Call<setPermitted>(TASK_ID_PERS, mask); }
