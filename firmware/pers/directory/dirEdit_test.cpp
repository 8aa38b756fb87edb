// The user's own directory.
#include "pers/directory/dirEdit.h"

#include <gtest/gtest.h>

#include "pers/core/persEvents.h"
#include "pers/directory/dirLookup.h"
#include "pers/directory/dirRec.h"
#include "pers/lists/listTxt.h"
#include "settings/directory.h"
#include "settings/profiles.h"
#include "settings/zones.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/newSettings.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simLists.h"

namespace {

constexpr uint16_t DMR_PROFILE = 3;

// The user at his list, on a channel.
struct Editor {
    Editor(SimLists& client, ChannelEntry channel, ListType type = LIST_USER_DIRECTORY)
        : lists(client),
          slot(lists.open({.type = type, .option = dirList_Options(), .channel = channel})) {}

    template <class Answer>
    Answer await() {
        for (int turn = 0; turn < 100; turn++, sim_RunFor(100)) {
            if (const auto answer = lists.take<Answer>()) return *answer;
        }
        ADD_FAILURE() << "no answer";
        return {};
    }

    DirectoryStoreRequest request(DirectoryStoreOperation operation, uint16_t entry,
                                  const char* name, const char* address,
                                  DirectoryItemClass form = DIR_ITEM_UNIT) {
        DirectoryStoreRequest asked{
            .entry = entry, .operation = operation, .addressForm = form, .slot = slot};
        strcpy(asked.name, name);
        strcpy(asked.address, address);
        return asked;
    }

    DirectoryStoreResult store(const DirectoryStoreRequest& asked) {
        lists.ask(asked);
        return await<DirectoryStoreAnswer>().result;
    }

    DirectoryDetails details(DirectoryOperation operation) {
        lists.ask(ListSelectRequest{.slot = slot, .operation = operation});
        return await<DirectoryDetails>();
    }

    // As the screens do it: in the entry that the radio offers.
    DirectoryStoreResult add(const char* name, const char* address,
                             DirectoryItemClass form = DIR_ITEM_UNIT) {
        return store(request(DIR_STORE_NEW, details(DIR_NEW).entry, name, address, form));
    }

    ListResult operate(DirectoryOperation operation, int16_t move = 0) {
        lists.ask(ListSelectRequest{.slot = slot, .move = move, .operation = operation});
        return await<ListSelectAnswer>().result;
    }

    std::string items() { return lists.items(slot); }

    SimLists& lists;
    uint8_t slot;
};

std::string nameOf(uint32_t unit) {
    char name[40];
    listTxt_UnitText(unit, DMR_PROFILE, name);
    return name;
}

// Each check starts a whole radio.
bool isOneOfMany(const FlashStep&) {
    static unsigned steps;
    return steps++ % 61 == 0;
}

}  // namespace

TEST(UserDirectory, EntriesAreFoundByNameAndByNumberAlsoAfterARestart) {
    ASSERT_EQ(sim_Boot(~0u,
                       [] {
                           SimLists lists(pages_Default());
                           Editor user(lists, SIM_CHANNEL_DMR);
                           EXPECT_EQ(user.items(), "[(Empty)]");
                           EXPECT_EQ(nameOf(2002) + nameOf(2003) + nameOf(2004), "BaseUnit 2003");
                           EXPECT_EQ(user.add("carol", "2004"), DIR_STORED);
                           EXPECT_EQ(user.add("Jürgen", "2002"), DIR_STORED);
                           EXPECT_EQ(user.add("Alice", "7"), DIR_STORED);
                           EXPECT_EQ(user.items(), "[Alice], carol, Jürgen");
                           EXPECT_EQ(nameOf(2002), "Jürgen");
                       }),
              SIM_FINISHED);
    ASSERT_EQ(sim_Boot(~0u,
                       [] {
                           SimLists lists;
                           Editor user(lists, SIM_CHANNEL_DMR);
                           EXPECT_EQ(lists.search(user.slot, "587", LIST_MATCH_KEYPAD), "Jürgen");
                           EXPECT_EQ(nameOf(2002) + nameOf(7) + nameOf(2004), "JürgenAlicecarol");
                       }),
              SIM_FINISHED);
}

TEST(UserDirectory, AnEditorGetsAShortNumberAndMayStoreItAsItIs) {
    SimLists lists(pages_Default());
    Editor user(lists, SIM_CHANNEL_DMR);
    const struct {
        const char* typed;
        std::string shown;
        uint32_t number;
    } cases[] = {{"2002", "002", 2002}, {"0150", "0150", 150}, {"12345678", "12345678", 12345678}};
    ASSERT_EQ(user.add("Ann", "1"), DIR_STORED);
    for (const auto& row : cases) {
        EXPECT_EQ(user.store(user.request(DIR_STORE_ADDRESS, 0, "", row.typed)), DIR_STORED);
        EXPECT_EQ(user.details(DIR_EDIT).addressText.text, row.shown);
        EXPECT_EQ(user.store(user.request(DIR_STORE_ADDRESS, 0, "", row.shown.c_str())),
                  DIR_STORED);
        EXPECT_EQ(user.details(DIR_EDIT).number, row.number);
    }
}

TEST(UserDirectory, WrongRequestsChangeNothing) {
    SimLists lists(pages_Default());
    Editor user(lists, SIM_CHANNEL_DMR);
    for (const char* name : {"Gone", "Ann", "Bob"}) ASSERT_EQ(user.add(name, "2005"), DIR_STORED);
    ASSERT_EQ(user.operate(DIR_DELETE, 1), LIST_DONE);  // the first record is free now
    DirectoryStoreRequest withoutList = user.request(DIR_STORE_NEW, 0, "Cy", "1");
    withoutList.slot = LIST_NO_SLOT;
    const struct {
        DirectoryStoreRequest request;
        DirectoryStoreResult result;
    } cases[] = {
        {user.request(DIR_CHECK_NAME, 0, "BOB", ""), DIR_NAME_IN_USE},
        {user.request(DIR_CHECK_NAME, 2, "BOB", ""), DIR_STORED},
        {user.request(DIR_STORE_NAME, 1, "bob", ""), DIR_NAME_IN_USE},
        {user.request(DIR_STORE_NAME, 0, "Cy", ""), DIR_STORE_FAILED},
        {user.request(DIR_STORE_NEW, 1, "Cy", "1"), DIR_STORE_FAILED},
        {user.request(DIR_STORE_NEW, 100, "Cy", "1"), DIR_STORE_FAILED},
        {user.request(DIR_STORE_NEW, 0, " Cy", "1"), DIR_STORE_FAILED},
        {user.request(DIR_STORE_NEW, 0, "\xC3", "1"), DIR_STORE_FAILED},
        {user.request(DIR_STORE_NEW, 0, "Cy", "0"), DIR_ADDRESS_UNUSABLE},
        {user.request(DIR_STORE_NEW, 0, "Cy", "99999999"), DIR_ADDRESS_UNUSABLE},
        {user.request(DIR_STORE_NEW, 0, "Cy", "12x"), DIR_ADDRESS_UNUSABLE},
        {user.request(DIR_STORE_NEW, 0, "Cy", "77", DIR_ITEM_CHANNEL), DIR_ADDRESS_UNUSABLE},
        {user.request(DIR_STORE_NEW, 0, "Cy", "1234567", DIR_ITEM_CODE), DIR_STORE_FAILED},
        {user.request(DIR_LOOK_UP_ADDRESS, 0, "", "2005"), DIR_ADDRESS_KNOWN},
        {withoutList, DIR_STORE_FAILED},
    };
    for (const auto& row : cases) EXPECT_EQ(user.store(row.request), row.result) << &row - cases;
    EXPECT_EQ(user.operate(DIR_DELETE, 5), LIST_NOT_STORED);
    EXPECT_EQ(user.items(), "[Ann], Bob");

    lists.ask(user.request(DIR_LOOK_UP_ADDRESS, 0, "Cy", "2006"));
    const auto unknown = user.await<DirectoryDetails>();
    EXPECT_TRUE(unknown.mode == DIR_DETAILS_UNKNOWN && unknown.entry == 0 &&
                unknown.number == 2006);
    EXPECT_EQ(user.add("Cy", "2006"), DIR_STORED);
    EXPECT_EQ(user.items(), "Ann, Bob, [Cy]");
}

TEST(UserDirectory, HiddenEntriesKeepTheirPlacesAndTheHundredAndFirstIsRefused) {
    Personality radio = pages_Default();
    for (uint16_t entry = 0; entry < 99; entry++) {
        radio.set(userEntry_name, entry, "Unit " + std::to_string(entry));
        radio.set(userAddress_kind, entry, 0, ENTRY_ADDRESS_KIND_UNIT);
        radio.set(userAddress_contactList, entry, 0, entry < 50 ? 1 : 7);
        radio.set(userAddress_unit, entry, 0, 5000 + entry);
    }
    SimLists lists(radio);
    Editor user(lists, SIM_CHANNEL_ANALOG);
    EXPECT_EQ(user.items(), "[(Empty)]");
    EXPECT_EQ(user.operate(DIR_DELETE), LIST_NOT_STORED);
    EXPECT_EQ(user.add("Third", "3", DIR_ITEM_CHANNEL), DIR_STORED);
    EXPECT_EQ(user.items(), "[Third]");
    EXPECT_EQ(nameOf(5000) + nameOf(5049) + nameOf(5050), "Unit 0Unit 49");
    EXPECT_EQ(user.operate(DIR_NEW), LIST_FULL);
    EXPECT_EQ(Editor(lists, SIM_CHANNEL_ANALOG, LIST_DIRECTORY).operate(DIR_COPY), LIST_FULL);

    EXPECT_EQ(user.operate(DIR_DELETE_ALL), LIST_DONE);
    EXPECT_EQ(Editor(lists, SIM_CHANNEL_DMR).items(), "[(Empty)]");
    EXPECT_EQ(nameOf(5000), "");
}

TEST(UserDirectory, CopiesCanBeCalledAsTheirOriginals) {
    SimLists lists(pages_Default());
    Editor programmed(lists, SIM_CHANNEL_DMR, LIST_DIRECTORY);
    Editor user(lists, SIM_CHANNEL_DMR);
    for (const int16_t entry : {0, 1, 2}) EXPECT_EQ(programmed.operate(DIR_COPY, entry), LIST_DONE);
    EXPECT_EQ(programmed.operate(DIR_COPY), LIST_NAME_IN_USE);
    EXPECT_EQ(programmed.operate(DIR_COPY_REPLACING), LIST_DONE);
    EXPECT_EQ(user.items(), "[Base/Team], Home/Team, Workshop/Team");

    const auto call = [&](uint16_t entry) {
        lists.ask(DirectoryCallRequest{.list = LIST_USER_DIRECTORY,
                                       .entry = entry,
                                       .addressing = DIR_BY_ADDRESS,
                                       .channel = SIM_CHANNEL_DMR});
    };
    call(0);
    EXPECT_EQ(lists.take<CallTypeStart>().value().value, 2002u);
    call(1);
    EXPECT_EQ(lists.take<ChannelValue>().value().value, 1);
    call(2);
    EXPECT_EQ(lists.take<ChannelRequest>().value().entry, 1u);
}

// Its channel is the first of a zone that has another number now.
TEST(UserDirectory, AContactLeadsToItsChannelAlsoWithNewSettings) {
    const Personality before = pages_Default();
    Personality after = before;
    constexpr uint16_t CHANNEL = 1, OTHER = 8;
    const auto swap = [&](ParamField field, uint32_t one, uint32_t other) {
        std::vector<PersonalityRecord>& records = after.records.at(field | 0xFF);
        std::swap(records[one].fields[field & 0xFF], records[other].fields[field & 0xFF]);
    };
    const auto valueOf = [&](ParamField field, uint32_t record) {
        return before.records.at(field | 0xFF)[record].fields[field & 0xFF][0];
    };
    swap(channelEntry_channel, CHANNEL, OTHER);
    for (const ParamField link : {channelEntry_zone, channelEntry_name})
        swap(listItem_name, valueOf(link, CHANNEL), valueOf(link, OTHER));

    const auto call = [](SimLists& lists) {
        lists.ask(DirectoryCallRequest{.list = LIST_USER_DIRECTORY,
                                       .entry = 0,
                                       .addressing = DIR_BY_ADDRESS,
                                       .channel = SIM_CHANNEL_DMR});
        return uint32_t{lists.take<ChannelRequest>().value().entry};
    };
    ASSERT_EQ(sim_Boot(~0u,
                       [&] {
                           SimLists lists(before);
                           Editor programmed(lists, SIM_CHANNEL_DMR, LIST_DIRECTORY);
                           EXPECT_EQ(programmed.operate(DIR_COPY, 2), LIST_DONE);
                           EXPECT_EQ(call(lists), CHANNEL);
                       }),
              SIM_FINISHED);
    ASSERT_EQ(sim_Boot(~0u, [&] { sim_Program(before, after); }), SIM_FINISHED);
    ASSERT_EQ(sim_Boot(~0u,
                       [&] {
                           SimLists lists;
                           EXPECT_EQ(call(lists), OTHER);
                       }),
              SIM_FINISHED);
}

TEST(UserDirectory, CodesAndShortNamesAreShownAndNamed) {
    Personality radio = pages_Default();
    radio.set(profile_textAllowed, 1, 0, 1);
    radio.set(profile_textMode, 1, 0, 2);
    radio.set(profile_shortNameList, DMR_PROFILE, 0, 4);
    SimLists lists(radio);
    Editor analog(lists, SIM_CHANNEL_ANALOG);
    Editor dmr(lists, SIM_CHANNEL_DMR);
    EXPECT_EQ(analog.add("Depot", "0000200*", DIR_ITEM_CODE), DIR_STORED);
    EXPECT_EQ(dmr.add("Desk", "0815", DIR_ITEM_DIAL_TEXT), DIR_STORED);
    EXPECT_EQ(analog.items() + dmr.items(), "[Depot][Desk]");
    char name[40];
    EXPECT_TRUE(dirLookup_NameForCode("0000200*", false, name));
    EXPECT_STREQ(name, "Depot");
    EXPECT_TRUE(listTxt_AddressText("0815", DMR_PROFILE, name));
    EXPECT_STREQ(name, "Desk");
    EXPECT_FALSE(listTxt_AddressText("0815", 1, name));
}

TEST(UserDirectory, APowerCutLeavesTheOldEntryOrTheNewOne) {
    sim_CutPowerEverywhere(
        [] {
            SimLists lists(pages_Default());
            ASSERT_EQ(Editor(lists, SIM_CHANNEL_DMR).add("Ann", "2005"), DIR_STORED);
        },
        [] {
            SimLists lists;
            Editor user(lists, SIM_CHANNEL_DMR);
            EXPECT_EQ(user.add("Bob", "2006"), DIR_STORED);
            sim_Note(1);
        },
        [] {
            SimLists lists;
            const std::string found =
                Editor(lists, SIM_CHANNEL_DMR).items() + " " + nameOf(2005) + nameOf(2006);
            const bool isOld = found == "[Ann] Ann" && sim_Noted() == 0;
            EXPECT_TRUE(isOld || found == "[Ann], Bob AnnBob") << found;
        },
        {.chosen = isOneOfMany});
}

TEST(UserDirectory, TheTalkKeyCallsWhomTheDisplayHasShown) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    SimLists lists(pages);
    sim_RunFor(15'000);
    Editor user(lists, ENTRY_NONE);
    for (const char* name : {"Ann", "Bob"}) ASSERT_EQ(user.add(name, "2005"), DIR_STORED);
    EXPECT_EQ(user_Chooses("My contacts"), "My contacts / [Ann] / Bob / Back  Options");
    user_Presses("down");
    panel_Do("key up");  // the next frame comes 200 ms after the one that this asks for
    sim_RunFor(100);
    lists.post(ListSelectRequest{.slot = user.slot, .move = -1, .operation = DIR_DELETE});
    sim_RunFor(30);
    EXPECT_EQ(simPanel_Text(), "My contacts / [Ann] / Bob / Back  Options");
    lists.forget();
    user_Does("key talk down");
    EXPECT_FALSE(lists.take<DirectoryCallRequest>());
    EXPECT_EQ(user_Does("key talk up"), "My contacts / [Bob] / Back  Options");
    user_Does("key talk down");
    EXPECT_TRUE(lists.take<DirectoryCallRequest>());
}
