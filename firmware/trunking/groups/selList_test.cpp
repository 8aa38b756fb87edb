// The selection list in a whole radio that has found no site.
#include "trunking/groups/selList.h"

#include <random>

#include "pers/core/everyMode.h"
#include "pers/interface/emergencyMessages.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/soak.h"
#include "storage/config/dbGet.h"
#include "trunking/calls/callEvents.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/huntCallEvents.h"

namespace {

using Change = std::function<void(Personality& pages)>;
constexpr uint32_t SAVED_MS = 2000;

SelResult lastResult;
TrunkStatus shown;

void watch() {
    sim_OverhearPers([](const TaskMessageBody& body) {
        if (const auto* reply = sim_As<SelectionReply>(body)) lastResult = reply->result;
        if (const auto* status = sim_As<TrunkStatus>(body)) shown = *status;
    });
}

template <class Request>
SelResult ask(Request request) {
    watch();
    pers_Post(request);
    sim_RunFor(20);
    return lastResult;
}

SelResult edit(SelectionOp op, uint8_t index, uint16_t group = SIM_GROUP_101) {
    return ask(SelectionEdit{
        .op = op, .index = index, .dirValue = SIM_ZONE_CITY, .dirA = SIM_ZONE_CITY, .dirB = group});
}

// The user's entries behind home and override, by their groups: "1+ 2- ".
struct Entry {
    uint16_t group;
    bool on;
};
std::string textOf(const std::vector<Entry>& entries) {
    std::string text;
    for (const Entry& entry : entries)
        text += std::to_string(entry.group) + (entry.on ? "+ " : "- ");
    return text;
}
std::string listed() {
    const SelectionListNotice& table = trkScan_Table();
    std::vector<Entry> entries;
    for (uint8_t i = SELECTION_FIRST_FREE; i < table.storedCount; i++) {
        entries.push_back({table.entries[i].dirB, (table.entries[i].flags & SEL_CHOSEN) != 0});
    }
    return textOf(entries);
}

void clearSelection(Personality& pages) { pages.of(*pages.schema->find("selection")).clear(); }

void setEntry(Personality& pages, uint16_t record, uint16_t group, uint16_t ident = 0) {
    pages.set(selection_system, record, 0, 0);
    pages.set(selection_kind, record, 0, SELECTION_KIND_FIXED);
    pages.set(selection_chosen, record, 0, 1);
    pages.set(selection_group, record, 0, group);
    pages.set(selection_zone, record, 0, record == 0 && group != 0 ? SIM_ZONE_CITY : 0);
    pages.set(selection_unit, record, 0, ident);
}

TEST(SelectionList, IsTheSameAtTheFirstStartAndAfterItWasSaved) {
    const struct {
        const char* name;
        Change change;
        size_t count;
        const char* followed;
    } cases[] = {
        {"default", [](Personality&) {}, 5, "101 102 103"},
        {"no records", clearSelection, 2, "101"},
        {"too many",
         [](Personality& pages) {
             clearSelection(pages);
             for (uint16_t i = 0; i < 40; i++)
                 setEntry(pages, i, i < 32 ? SIM_GROUP_102 : SIM_GROUP_103);
         },
         32, "102"},
        {"gaps",
         [](Personality& pages) {
             clearSelection(pages);
             for (uint16_t i = 0; i < 6; i++) setEntry(pages, i, 0);
             setEntry(pages, 0, SIM_GROUP_101);
             setEntry(pages, 5, SIM_GROUP_103);
         },
         6, "101 103"},
        {"no directory",
         [](Personality& pages) {
             clearSelection(pages);
             pages.set(directoryUse_directory, 0, 0, 0);
             for (uint16_t i = 0; i < 3; i++) setEntry(pages, i, 0, 201 + i);
         },
         3, "201 202 203"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        Personality pages = sim_TrunkedPages(SIM_DMR);
        row.change(pages);
        const auto check = [&] {
            EXPECT_EQ(trkScan_Table().storedCount, row.count);
            EXPECT_EQ(sim_Followed(), row.followed);
            EXPECT_EQ(ask(SelectionChooseAll{.set = true}), SEL_DONE);
            sim_RunFor(SAVED_MS);
        };
        EXPECT_TRUE(sim_WithNewRadio(pages, check));
        EXPECT_TRUE(sim_WithSameRadio(check));
    }
}

// Does the same to the model and, if it is to, to the radio.
void step(std::mt19937& random, std::vector<Entry>& model, bool withRadio) {
    const auto index = static_cast<uint8_t>(random() % 36);
    const auto group = static_cast<uint16_t>(random() % 7);  // 0 and 6 aren't the system's
    const uint32_t what = random() % 8;
    const bool isGroup = group >= SIM_GROUP_101 && group <= SIM_UNIT_2003;
    const bool isEntry = index >= 2 && index < model.size() + 2;
    SelResult result = SEL_DONE;
    if (what < 4) {
        const size_t place =
            index == 0 ? model.size() : std::clamp<size_t>(index, 2, model.size() + 2) - 2;
        if (isGroup && model.size() < 30) model.insert(model.begin() + place, {group, false});
        if (withRadio) result = edit(SEL_OP_ADD, index, group);
    } else if (what == 4) {
        if (isEntry) model.erase(model.begin() + index - 2);
        if (withRadio) result = edit(SEL_OP_REMOVE, index);
    } else if (what == 5) {
        if (isEntry && isGroup) model[index - 2].group = group;
        if (withRadio) result = edit(SEL_OP_SELECT, index, group);
    } else if (what == 6) {
        if (isEntry) model[index - 2].on = group % 2;
        if (withRadio) result = ask(SelectionChoose{.index = index, .set = group % 2 != 0});
    } else if (withRadio) {
        result = edit(group % 2 ? SEL_OP_TOGGLE_OVERRIDE : SEL_OP_GO_TO_POSITION, index);
    }
    if (withRadio) {
        ASSERT_EQ(listed(), textOf(model)) << what << " at " << +index << " gave " << result;
    }
}

TEST(SelectionList, FollowsItsModelOverRestarts) {
    std::mt19937 random(1);
    std::vector<Entry> model = {
        {SIM_GROUP_101, true}, {SIM_GROUP_102, true}, {SIM_GROUP_103, true}};
    const auto play = [&](bool withRadio) {
        for (int i = 0; i < 60 && !testing::Test::HasFailure(); i++) step(random, model, withRadio);
    };
    ASSERT_TRUE(sim_WithNewRadio(sim_TrunkedPages(SIM_DMR), [] {}));
    for (uint32_t start = 0; start < sim_Times(4); start++) {
        ASSERT_TRUE(sim_WithSameRadio([&] {
            EXPECT_EQ(listed(), textOf(model));
            play(true);
            sim_RunFor(SAVED_MS);
        })) << start;
        play(false);
    }
    EXPECT_GE(model.size(), 29u) << "it has been full";
}

TEST(SelectionList, IsTheOldOrTheNewOneAfterAPowerCut) {
    const auto start = [] {
        sim_StartRadio();
        sim_RunFor(SAVED_MS);
    };
    const auto state = [] { return listed() + sim_Followed(); };
    static bool isEdited;
    sim_CutPowerEverywhere(
        [&] {
            sim_MakeRadio(sim_TrunkedPages(SIM_DMR));
            start();
            edit(SEL_OP_REMOVE, 2);
            sim_RunFor(SAVED_MS);
        },
        [&] {
            start();
            sim_RunFor(SAVED_MS);
            isEdited = true;
            edit(SEL_OP_REMOVE, 3);
            selList_PostGasResult({.addresses = {555}});
            sim_RunFor(SAVED_MS);
        },
        [&] {
            start();
            EXPECT_TRUE(state() == "2+ 3+ 101 102 103" || state() == "2+ 101 102 555") << state();
        },
        {.chosen = [](const FlashStep&) { return isEdited; }});
}

TEST(SelectionList, KeepsAChoiceOfTheLastMomentBeforeARestart) {
    ASSERT_TRUE(sim_WithNewRadio(sim_TrunkedPages(SIM_DMR), [] {}));
    EXPECT_EQ(SIM_RESTARTED, sim_Boot(~0u, [] {
                  sim_StartRadio();
                  sim_RunFor(SAVED_MS);
                  sim_Select({.operation = TRUNK_SELECT_GROUP, .group = SIM_GROUP_102});
                  osMsg_Call<pers_PostRequest1d38>(TASK_ID_PERS, START_MODE_TRUNKED, SIM_DMR, true);
                  sim_RunFor(10'000);
              }));
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_EQ(trkScan_SecondLevel(0, true), SIM_GROUP_102); }));
}

TEST(SelectionList, OnlyTheCurrentEntryIsFollowedWithoutAllGroups) {
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(directoryUse_allGroups, 0, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        EXPECT_EQ(sim_Followed(), "101");
        edit(SEL_OP_SET_OVERRIDE, 0, SIM_GROUP_103);
        sim_Select({.operation = TRUNK_TOGGLE_HOME});
        EXPECT_EQ(sim_Followed(), "103");
        EXPECT_TRUE(shown.onHome);
        sim_Select({.operation = TRUNK_CLEAR_CHOICES, .entry = 3});
        EXPECT_EQ(sim_Followed(), "102");
        EXPECT_STREQ(shown.text.text, "Group 102");
        sim_Select({.operation = TRUNK_SELECT_GROUP, .group = SIM_GROUP_103});
        EXPECT_EQ(sim_Followed(), "103") << "the user's choice counts, also from another entry";
        sim_Select({.operation = TRUNK_SELECT_GROUP, .group = SIM_UNIT_2002});
        EXPECT_EQ(sim_Followed(), "");
        EXPECT_EQ(shown.type, TRUNK_SHOWS_UNIT);
    }));
}

TEST(SelectionList, HomeMayBeFollowedBesideTheOverride) {
    const struct {
        bool homeStays, allGroups;
        const char* followed;
    } cases[] = {{false, true, "103"}, {true, true, "101 103"}, {true, false, "103"}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        Personality pages = sim_TrunkedPages(SIM_DMR);
        clearSelection(pages);
        pages.set(ownUnit_homeStays, 0, 0, row.homeStays);
        pages.set(directoryUse_allGroups, 0, 0, row.allGroups);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&row] {
            edit(SEL_OP_SET_OVERRIDE, 0, SIM_GROUP_103);
            sim_Select({.operation = TRUNK_TOGGLE_HOME});
            EXPECT_EQ(sim_Followed(), row.followed);
        }));
    }
}

TEST(SelectionList, RefusesWhatTheSystemHasNoRoomFor) {
    Personality pages = sim_TrunkedPages(SIM_MPT);
    pages.set(ownUnit_choosesNew, 1, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        const SelectionEdit add{
            .op = SEL_OP_ADD, .dirB = SIM_GROUP_6001, .commitFlags = SEL_COMMIT_MUST_FIT};
        for (int counted = 3; counted < 16; counted++) ASSERT_EQ(ask(add), SEL_DONE) << counted;
        const std::string before = listed();
        EXPECT_EQ(ask(add), SEL_FULL);
        EXPECT_EQ(listed(), before);
    }));
}

// The menus leave such a group out; keys, codes and applications ask all the same.
TEST(SelectionList, NobodySwitchesOnAGroupThatIsNotToBeChosen) {
    constexpr uint8_t ADDED = SELECTION_FIRST_FREE;
    constexpr uint16_t PAIR_OF_103 = 2;
    const auto with103 = [](SelectionOp op, uint8_t index) {
        ask(SelectionEdit{.op = op,
                          .index = index,
                          .dirValue = SIM_ZONE_COUNTRY,
                          .dirA = SIM_ZONE_COUNTRY,
                          .dirB = SIM_GROUP_103});
    };
    const struct {
        const char* name;
        std::function<void()> ask;
    } ways[] = {
        {"added", [] {}},
        {"in place of another",
         [&] {
             edit(SEL_OP_SELECT, ADDED, SIM_GROUP_102);
             ask(SelectionChoose{.index = ADDED, .set = true});
             with103(SEL_OP_SELECT, ADDED);
         }},
        {"added once more", [&] { with103(SEL_OP_ADD_PAIR, 0); }},
        {"switched on", [] { ask(SelectionChoose{.index = ADDED, .set = true}); }},
        {"with all others", [] { ask(SelectionChooseAll{.set = true}); }},
        {"with priority", [] { edit(SEL_OP_PRIORITY, ADDED); }},
        {"as override",
         [&] {
             edit(SEL_OP_REMOVE, ADDED);
             with103(SEL_OP_SET_OVERRIDE, 0);
         }},
    };
    const struct {
        const char* name;
        ParamField flag;
        uint16_t record;
    } bars[] = {{"open", trunkGroup_notChosen, 0},
                {"group barred", trunkGroup_notChosen, SIM_GROUP_103},
                {"zone barred", trunkZone_notChosen, SIM_ZONE_COUNTRY}};
    for (const auto& bar : bars) {
        for (const auto& way : ways) {
            SCOPED_TRACE(std::string(way.name) + ", " + bar.name);
            Personality pages = sim_TrunkedPages(SIM_DMR);
            clearSelection(pages);
            pages.set(directoryUse_allGroups, 0, 0, 1);
            pages.set(ownUnit_choosesNew, 0, 0, 1);
            pages.set(trunkZone_system, SIM_ZONE_COUNTRY, 0, SIM_DMR);
            pages.set(trunkPair_zone, PAIR_OF_103, 0, SIM_ZONE_COUNTRY);
            if (bar.record != 0) pages.set(bar.flag, bar.record, 0, 1);
            EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
                with103(SEL_OP_ADD, ADDED);
                way.ask();
                EXPECT_EQ(sim_Followed().find("103") == std::string::npos, bar.record != 0)
                    << sim_Followed() << ", " << listed();
            }));
        }
    }
}

TEST(SelectionList, StaysWhereItsUserMayNeitherSwitchNorEditIt) {
    for (const bool isAllowed : {true, false}) {
        SCOPED_TRACE(isAllowed);
        Personality pages = sim_TrunkedPages(SIM_DMR);
        pages.set(ownUnit_maySwitchGroups, 0, 0, isAllowed);
        pages.set(ownUnit_mayEditGroups, 0, 0, isAllowed);
        EXPECT_TRUE(sim_WithNewRadio(pages, [=] {
            edit(SEL_OP_GO_TO_POSITION, 0);
            const std::string before = listed();
            const SelResult results[] = {
                ask(SelectionChooseAll{}), ask(SelectionChoose{.index = SELECTION_FIRST_FREE}),
                edit(SEL_OP_ADD, 0, SIM_GROUP_103), edit(SEL_OP_REMOVE, SELECTION_FIRST_FREE)};
            for (const SelResult result : results)
                EXPECT_EQ(result, isAllowed ? SEL_DONE : SEL_REFUSED) << &result - results;
            EXPECT_EQ(listed() == before, !isAllowed);
        }));
    }
}

TEST(SelectionList, APairOfAnotherSystemLeadsThere) {
    constexpr uint16_t PAIR_OF_2003 = 4, PAIR_OF_6002 = 7;
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(trunkPair_kind, PAIR_OF_2003, 0, TRK_PAIR_REDIRECT);
    pages.set(trunkPair_address, PAIR_OF_2003, 0, PAIR_OF_6002);
    ASSERT_TRUE(sim_WithNewRadio(pages, [] {}));
    EXPECT_EQ(
        SIM_RESTARTED, sim_Boot(~0u, [] {
            sim_StartRadio();
            sim_RunFor(SAVED_MS);
            sim_Select(
                {.operation = TRUNK_SELECT_GROUP, .group = SIM_UNIT_2003, .delay = SEL_DELAY_2_S});
            sim_Select({.operation = TRUNK_SELECT_GROUP, .group = SIM_GROUP_102});
            sim_RunFor(5000);
            sim_Note(1);  // the user has stepped over it
            sim_Select(
                {.operation = TRUNK_SELECT_GROUP, .group = SIM_UNIT_2003, .delay = SEL_DELAY_2_S});
            osMsg_Call<callMgr_SetBusy>(TASK_ID_PERS, true);
            sim_RunFor(5000);
            sim_Note(2);  // a call goes first
            osMsg_Call<callMgr_SetBusy>(TASK_ID_PERS, false);
            pers_Post(EmergencyRequest{.code = EMERGENCY_START});
            sim_RunFor(10'000);
            sim_Note(3);  // and an emergency
            pers_Post(EmergencyRequest{.code = EMERGENCY_CANCEL});
            sim_RunFor(10'000);
        }));
    EXPECT_EQ(sim_Noted(), 3u);
    EXPECT_TRUE(sim_WithSameRadio([] {
        EXPECT_EQ(dbGet_CurrentSelection(), SIM_MPT);
        EXPECT_EQ(trkScan_SecondLevel(0, true), SIM_GROUP_6002);
        EXPECT_EQ(sim_Followed(), "6000 6001 6002") << "with the groups of the personality";
    }));
}

// The group that a call for help goes to.
uint32_t helpers() {
    TrunkCallRecord call;
    EXPECT_TRUE(emerg_FillRecordFromRequest(&call));
    EXPECT_TRUE(call.callFlags & TRUNK_FLAG_GROUP);
    return call.calledAddress.address.value;
}

TEST(SelectionList, WithoutADirectoryTheHomeScreenSaysWhichGroupsAreOn) {
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(numbering_emergencyToCurrent, SIM_DMR, 0, 1);
    clearSelection(pages);
    pages.set(directoryUse_directory, 0, 0, 0);
    for (uint16_t i = 0; i < 3; i++) setEntry(pages, i, 0, 201 + i);
    for (uint16_t i = 1; i < 3; i++) {
        pages.set(selection_kind, i, 0, SELECTION_KIND_CATEGORY_B);
        pages.set(selection_category, i, 0, 1);
    }
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        ask(SelectionChoose{.index = 2, .set = false});
        EXPECT_EQ(shown.type, TRUNK_SHOWS_SOME_GROUPS);
        ask(SelectionChoose{.index = 2, .set = true, .exclusive = SEL_EXCLUSIVE});
        EXPECT_EQ(shown.type, TRUNK_SHOWS_GROUP);
        EXPECT_STREQ(shown.text.text, "203");
        EXPECT_EQ(helpers(), 203u);
        ask(SelectionChooseCategory{.category = 1, .set = true});
        EXPECT_STREQ(shown.text.text, "DMR groups");
        EXPECT_EQ(helpers(), 101u) << "as the personality says";
        ask(SelectionChooseAll{.set = true});
        EXPECT_EQ(shown.type, TRUNK_SHOWS_ALL_GROUPS);
        ask(SelectionChooseAll{.set = false});
        EXPECT_EQ(shown.type, TRUNK_SHOWS_NO_GROUP);
        EXPECT_EQ(sim_Followed(), "");
    }));
}

TEST(SelectionList, TakesRequestsOfAnyKind) {
    EXPECT_TRUE(sim_WithNewRadio(sim_TrunkedPages(SIM_DMR), [] {
        std::mt19937 random(2);
        const auto small = [&](unsigned limit) {
            return static_cast<uint8_t>(random() % 8 ? random() % limit : random());
        };
        for (uint32_t i = 0; i < sim_Times(1500); i++) {
            const TrunkOperation operation{small(35)};
            if (operation == TRUNK_CALL_PAIR || operation == TRUNK_BROADCAST_TO_PAIR) continue;
            pers_Post(TrunkSelectRequest{{},
                                         operation,
                                         small(3),
                                         small(36),
                                         small(255),
                                         small(5),
                                         small(12),
                                         small(6),
                                         small(8) == 0,
                                         small(4)});
            if (i % 50 == 0)
                selList_PostGasResult(
                    {.mode = GasResultMode{small(2)}, .addresses = {small(9), small(9)}});
            sim_RunFor(1);
        }
        sim_RunFor(100);
        EXPECT_TRUE(trkDir_InRangeB(trkScan_SecondLevel(SELECTION_HOME, false)));
    }));
}

}  // namespace
