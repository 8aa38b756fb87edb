// Radios that were used get new settings.
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>

#include "pers/channel/userChannel.h"
#include "pers/core/persEvents.h"
#include "pers/records/inbox.h"
#include "personality/pagePlaces.h"
#include "personality/pages.h"
#include "settings/directory.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/zones.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/newSettings.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/trunkedRadios.h"
#include "storage/config/paramLinks.h"

namespace {

// A radio of a trunked system, whose flash goes from one start to the next.
struct UsedRadio {
    explicit UsedRadio(Personality pages) : settings(std::move(pages)) {}

    void start(const std::function<void()>& use) {
        const auto run = [&] {
            if (isUsed) memcpy(stateFiles_Map(STATE_NOR), chip, size);
            use();
            memcpy(chip, stateFiles_Map(STATE_NOR), size);
        };
        sim_Fleet({{run, [&](Personality& pages) { pages = settings; }}});
        isUsed = true;
    }
    void program(const Personality& after) {
        start([&] { sim_Program(settings, after); });
        settings = after;
    }

    Personality settings;
    bool isUsed = false;
    const size_t size = stateFiles_Size(STATE_NOR);
    void* chip = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
};

// The default ones, where a page has another text in place of one.
Personality pagesWithText(const std::string& page, const std::string& from, const std::string& to) {
    namespace fs = std::filesystem;
    const fs::path directory = fs::temp_directory_path() / ("pages" + std::to_string(getpid()));
    fs::remove_all(directory);
    fs::copy(DEFAULT_PAGES, directory);
    std::stringstream text;
    text << std::ifstream(directory / page).rdbuf();
    std::string changed = text.str();
    for (size_t at = 0; (at = changed.find(from, at)) != changed.npos; at += to.size())
        changed.replace(at, from.size(), to);
    std::ofstream(directory / page) << changed;
    Complaints complaints;
    Personality pages = pages_Read(SCHEMA_PAGE, directory, complaints);
    EXPECT_TRUE(complaints.empty()) << complaints[0];
    fs::remove_all(directory);
    return pages;
}

}  // namespace

TEST(NewSettings, AnotherNumberIsRegisteredAtTheSite) {
    const struct {
        SimSystem system;
        const char* site;
        uint32_t record, unit;
        const char* first;
        const char* second;
    } rows[] = {
        {SIM_DMR, "dmr", 0, 2005, "2001 registers", "2005 registers"},
        {SIM_MPT, "mpt", 1, 205, "1/200 registers", "1/205 registers"},
    };
    for (const auto& row : rows) {
        const SimSite site(row.site);
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, row.system, false);
        pages.set(huntingOptions_deregisters, row.record, 0, 0);
        pages.set(huntingOptions_registersAtStart, row.record, 0, 0);
        UsedRadio radio(pages);
        const auto getService = [] { EXPECT_TRUE(TrunkedRadio().awaitService(8000)); };
        radio.start(getService);
        radio.start(getService);
        EXPECT_EQ(site.timesPrinted(row.first), 1u);
        pages.set(ownUnit_unit, row.record, 0, row.unit);
        radio.program(pages);
        radio.start(getService);
        EXPECT_EQ(site.timesPrinted(row.second), 1u) << site.printed();
    }
}

// PTT must not lead to others than before because a channel or a group has come, or the one for
// switch-on is called otherwise.
TEST(NewSettings, TheUserStaysOnHisChannelOrInHisGroupWhateverItsNumberIsNow) {
    const auto chooseChannel = [] {
        pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = ChannelEntry{6}});
    };
    const auto chooseGroup = [] { simPanel_Press("down"); };
    const std::string channels = "channel:        zone     number", list = "Voting     Region ",
                      group = "\n\"Group 102\"    DMR\n";
    const struct {
        std::optional<SimSystem> system;
        void (*choose)();
        const char* chosen;
        const char* page;
        std::string from, to;
    } rows[] = {
        {{},
         chooseChannel,
         "DMR direct",
         "channels",
         channels,
         "channel: zone number receiveHz profile\nHarbour Local 6 441.3M Analog\n\n" + channels},
        {{}, chooseChannel, "DMR direct", "channels", "Simplex", "Yard"},
        {{},
         chooseChannel,
         "DMR direct",
         "channels",
         list,
         "More Local 12 4 scan scan Simplex 20\n" + list},
        {SIM_DMR, chooseGroup, "Group 102", "trunking", group, "\n\"Group 100\" DMR" + group},
        {SIM_DMR, chooseGroup, "Group 102", "trunking", "Group 101", "Yard"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.to);
        const SimSite site("dmr");
        const auto pagesWith = [&](const std::string& text) {
            Personality pages = pagesWithText(row.page, row.from, text);
            if (row.system) sim_PutIntoSystem(pages, *row.system);
            return pages;
        };
        UsedRadio radio(pagesWith(row.from));
        const auto isChosen = [&] {
            sim_RunFor(8000);
            return simPanel_Text().starts_with(row.chosen);
        };
        radio.start([&] {
            sim_StartRadio();
            EXPECT_FALSE(isChosen());
            row.choose();
            EXPECT_TRUE(isChosen()) << simPanel_Text();
        });
        radio.program(pagesWith(row.to));
        radio.start([&] {
            sim_StartRadio();
            EXPECT_TRUE(isChosen()) << simPanel_Text();
        });
    }
}

TEST(NewSettings, TheUserStaysOnHisChannelAlsoWhereTwoHaveOneName) {
    Personality pages = pages_Default();
    std::vector<PersonalityRecord>& entries = pages.records.at(table_channelEntry);
    entries[3].fields[channelEntry_name & 0xFF] = entries[2].fields[channelEntry_name & 0xFF];
    UsedRadio radio(pages);
    radio.start([] {
        sim_StartRadio();
        sim_RunFor(5000);
        pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = ChannelEntry{3}});
        sim_RunFor(5000);
    });
    pages.set(channel_receiveHz, 1, 0, 441'000'000);
    radio.program(pages);
    radio.start([] {
        sim_StartRadio();
        EXPECT_EQ(pers_GetUserChannel(), 3);
    });
}

TEST(NewSettings, AMissedCallIsReturnedOnItsChannelWhateverItsNumberIsNow) {
    constexpr ChannelEntry DMR_DIRECT{6};
    const std::string channels = "channel:        zone     number";
    UsedRadio radio(pages_Default());
    radio.start([] {
        sim_StartRadio();
        sim_RunFor(3000);
        InboxItem call{.stores = true, .sender = {.number = 2002}, .channelEntry = DMR_DIRECT};
        call.sender.shortName.set("2002");
        recQueue_Add(call);
        sim_RunFor(2000);
    });
    radio.program(pagesWithText(
        "channels", channels,
        "channel: zone number receiveHz profile\nHarbour Local 6 441.3M Analog\n\n" + channels));
    radio.start([] {
        sim_StartRadio();
        sim_RunFor(5000);
        simPanel_Press("f4 right right");
        EXPECT_TRUE(simPanel_WaitFor("Calling / Base / End")) << simPanel_Text();
    });
}

TEST(NewSettings, GroupsThatADispatcherHasGivenAreFollowedAlsoWhereGroupsHaveCome) {
    const std::string group = "\n\"Group 102\"    DMR\n";
    const auto pagesWith = [&](const std::string& text) {
        Personality pages = pagesWithText("trunking", group, text);
        sim_PutIntoSystem(pages, SIM_DMR, false);
        pages.set(numbering_groupLists, 0, 0, 1);
        return pages;
    };
    const SimSite site("dmr");
    UsedRadio radio(pagesWith(group));
    radio.start([&] {
        TrunkedRadio user;
        ASSERT_TRUE(user.awaitService(8000));
        site.type("groups 2001 500");
        user.listen(8000);
        EXPECT_EQ(sim_Followed(), "101 102 103 500");
    });
    radio.program(pagesWith("\n\"Group 100\" DMR" + group));
    radio.start([&] {
        TrunkedRadio user;
        ASSERT_TRUE(user.awaitService(8000));
        EXPECT_EQ(sim_Followed(), "101 102 103 500");
    });
}

// In another system his number may be somebody else's.
TEST(NewSettings, AContactOfATrunkedSystemStaysThereOrLeadsNowhere) {
    constexpr uint32_t DMR = 0, MPT = 1, CONTACT = 0;
    Personality before = pages_Default();
    before.set(userTrunk_kind, CONTACT, 0, ENTRY_TRUNK_KIND_UNIT);
    before.set(userTrunk_system, CONTACT, 0, DMR);
    const auto rename = [](Personality& pages, uint32_t system, const char* name) {
        const auto& links = pages.records.at(table_system)[system].fields;
        pages.set(listItem_name, links[system_name & 0xFF][0], name);
    };
    const struct {
        std::function<void(Personality& pages)> change;
        const char* leadsTo;
    } rows[] = {
        {[&](Personality& pages) { rename(pages, DMR, "City"); }, "City"},
        {[&](Personality& pages) {
             rename(pages, DMR, "MPT1327");
             rename(pages, MPT, "DMR");
         },
         "DMR"},
        {[&](Personality& pages) {
             rename(pages, DMR, "City");
             pages.set(dmrNetwork_network, 0, 0, 77);
         },
         ""},
    };
    for (const auto& row : rows) {
        Personality after = before;
        row.change(after);
        sim_MakeRadio(before);
        ASSERT_EQ(sim_Boot(~0u, [&] { sim_Program(before, after); }), SIM_FINISHED);
        const auto look = [&] {
            sim_StartRadio();
            const uint32_t number = paramDb_ReadField(userTrunk_system, CONTACT);
            const uint16_t system = paramDb_FindFirst({{system_number, number}});
            char name[40] = "";
            if (system != PARAM_NO_RECORD)
                paramDb_ReadText(listItem_name, paramDb_ReadField(system_name, system), name);
            EXPECT_STREQ(name, row.leadsTo);
        };
        EXPECT_EQ(sim_Boot(~0u, look), SIM_FINISHED);
    }
}
