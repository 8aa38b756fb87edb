// Radios that were used get new settings.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>

#include "settings/directory.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/zones.h"
#include "sim/board/stateFiles.h"
#include "sim/testing/newSettings.h"
#include "sim/testing/powerCut.h"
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
