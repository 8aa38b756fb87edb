// Where a radio is, told over DMR: to the site that asks, and inside its speech.
#include <gtest/gtest.h>

#include <utility>

#include "pers/core/persEvents.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/positionMessages.h"
#include "settings/dmrChannels.h"
#include "settings/dmrSystems.h"
#include "settings/links.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simSite.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr GnssPlace PLACE{-43.5125, 172.625};
constexpr char PLACE_TEXT[] = "position 43.51250 S 172.62500 E";

void takePlace(TrunkedRadio& radio) {
    gnssChip_SetPlace(PLACE);
    ASSERT_TRUE(radio.awaitService());
    sim_RunUntil(8000);
}

// As a controller would have them, but for their checks.
void collectRecords(std::string& records) {
    osMsg_Send(TASK_ID_PERS, TextsForwarded{.on = 1});
    sim_OverhearPers([&records](const TaskMessageBody& body) {
        if (const auto* text = sim_As<PortText>(body)) records += text->text + std::string(" ");
    });
}
constexpr char RECORD_OF_PLACE[] =
    "l215000020012"
    "10"
    "010"
    "01"
    "2B1E1D4C"
    "AC251388";

TEST(DmrSitePosition, TheRadioTellsItsPlaceOnlyWhereThePagesAllowIt) {
    for (const bool allowed : {false, true}) {
        const SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio) {
            takePlace(radio);
            site.type("locate 2001");
            EXPECT_TRUE(radio.awaitSite(site, allowed ? PLACE_TEXT : "no answer came from 2001"));
        };
        sim_TrunkedFleet(SIM_DMR, {part}, [=](Personality& pages) {
            if (allowed) pages.set(dataOptions_reportsOn, SIM_DMR, 0, 1);
        });
    }
}

// While the site waits for such an answer, it takes nobody's call.
TEST(DmrSitePosition, WhoeverCallsOrRingsIsFoundAsWell) {
    const SimSite site("dmr");
    const auto caller = [&](TrunkedRadio& radio) {
        takePlace(radio);
        radio.dial("2002");
        EXPECT_NE(radio.await("d4"), "");  // it rings there
        for (const char* unit : {"2001", "2002"}) {
            site.type(std::string("locate ") + unit);
            EXPECT_TRUE(radio.awaitSite(site, unit + std::string(": position"), 1000)) << unit;
            site.type("status " + std::string(unit) + " 127");
            EXPECT_TRUE(radio.awaitSite(site, unit + std::string(" has status 0"), 1000)) << unit;
        }
    };
    const auto called = [](TrunkedRadio& radio) {
        takePlace(radio);
        radio.listen(8000);
    };
    sim_TrunkedFleet(SIM_DMR, {caller, called},
                     [](Personality& pages) { pages.set(dataOptions_reportsOn, SIM_DMR, 0, 1); });
}

// The emergency call that follows such a request goes to a group that the radio doesn't have.
TEST(DmrSitePosition, ARequestWithARadiusMeansOnlyThoseWithinIt) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        takePlace(radio);
        const auto joins = [&](const std::string& circle) {
            site.type("locate all " + circle);
            site.type("call 999 emergency");
            const bool joined = radio.await("a5", 2000) != "";
            site.type("clear");
            radio.listen(3000);
            return joined;
        };
        EXPECT_FALSE(joins("-43.6125 172.625 10"));  // 11.1 km away
        EXPECT_FALSE(joins("43.5125 172.625 100"));
        EXPECT_TRUE(joins("-43.6125 172.625 12"));
    };
    sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
        pages.set(dataOptions_reportsOn, SIM_DMR, 0, 1);
        pages.set(dmrCalls_positions, SIM_DMR, 0, 1);
    });
}

// It may need longer for its answer than the site for the call.
TEST(DmrSitePosition, AComputerWithAMapSaysWhetherACallForHelpConcernsItsRadio) {
    constexpr struct {
        const char* answer;
        bool isFirst, joins;
    } rows[] = {{"0A01", true, true}, {"0A01", false, true}, {"0A00", false, false}};
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        takePlace(radio);
        for (const auto& row : rows) {
            SCOPED_TRACE(&row - rows);
            site.type("locate all -43.6125 172.625 12 1");
            EXPECT_EQ(radio.await("0a"), "0a00010c");
            if (row.isFirst) radio.send(row.answer);
            site.type("call 999 emergency");
            EXPECT_EQ(radio.await("a5", 1000) != "", row.isFirst);
            if (!row.isFirst) radio.send(row.answer);
            EXPECT_EQ(row.isFirst || radio.await("a5", 1000) != "", row.joins);
            site.type("clear");
            radio.listen(3000);
        }
    };
    sim_TrunkedFleet(SIM_DMR, {part}, [](Personality& pages) {
        constexpr uint32_t OUTSIDE = 1;
        pages.set(options_zonesMode, 0, 0, OUTSIDE);
        pages.set(dataOptions_reportsOn, SIM_DMR, 0, 1);
        pages.set(dmrCalls_positions, SIM_DMR, 0, 1);
    });
}

// Those with the numbers 4 and 5, in either form.
TEST(DmrSitePosition, WhoeverIsSentOneReadsWhereThatIsAlsoWithoutADataTerminal) {
    const SimSite site("dmr");
    const auto driver = [](TrunkedRadio& radio) {
        takePlace(radio);
        for (const char* number : {"*23*4*2002", "*24*5*2002"}) {
            radio.dial(number);
            radio.listen(6000);
        }
    };
    const auto colleague = [] {
        std::string shown;
        sim_StartRadio();
        sim_OverhearPers([&](const TaskMessageBody& body) {
            const auto* notice = sim_As<UnitPositionNotice>(body);
            if (notice && notice->reason == POSITION_RECEIVED)
                shown += std::to_string(notice->unitId) + " " +
                         std::to_string(notice->position.distanceM / 100) + ", ";
        });
        gnssChip_SetPlace({PLACE.latitude - 0.01, PLACE.longitude});
        sim_RunUntil(22'000);
        EXPECT_EQ(shown, "2001 11, 2001 11, ");
    };
    const auto withoutTerminal = [](Personality& pages) {
        sim_PutIntoSystem(pages, SIM_DMR);
        pages.set(ports_map27On, 0, 0, 0);
    };
    sim_Fleet({sim_TrunkedRadio(SIM_DMR, driver), {colleague, withoutTerminal}});
}

// Such a call may also mean whoever a location zone leads to the same groups.
TEST(DmrSitePosition, ALocationZoneChoosesTheGroupsAndWhoIsCalledForThem) {
    constexpr uint32_t DEGREE = 600'000, CHOOSES_GROUPS = 10;
    constexpr GnssPlace IN_CITY{10, 10}, IN_COUNTRY{20, 20}, NEAR_COUNTRY{20.1, 20};
    const SimSite site("dmr");
    const auto drives = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        const struct {
            GnssPlace place;
            uint16_t zone;
            std::vector<std::string> calls, others;  // a radius, and a zone of groups
        } steps[] = {
            {IN_CITY, SIM_ZONE_CITY, {"1 1"}, {"1 2"}},
            {IN_COUNTRY, SIM_ZONE_COUNTRY, {"1 2"}, {"1 1", "1 3"}},
            {NEAR_COUNTRY, SIM_ZONE_COUNTRY, {"12 2"}, {"9 2"}},  // 10 km from its border
        };
        for (const auto& [place, zone, calls, others] : steps) {
            gnssChip_SetPlace(place);
            radio.listen(5000);
            uint16_t ofUser, group;
            EXPECT_TRUE(trkScan_CurrentPair(false, &ofUser, &group));
            EXPECT_EQ(ofUser, zone);
            const auto joins = [&](const std::string& whom) {
                site.type("locate all 0 0 " + whom);
                site.type("call 999 emergency");
                const bool joined = radio.await("a5", 2000) != "";
                site.type("clear");
                radio.listen(3000);
                radio.heard();
                return joined;
            };
            for (const std::string& call : calls) EXPECT_TRUE(joins(call)) << zone << ": " << call;
            for (const std::string& call : others)
                EXPECT_FALSE(joins(call)) << zone << ": " << call;
        }
    };
    sim_TrunkedFleet(SIM_DMR, {drives}, [&](Personality& pages) {
        pages.set(dataOptions_reportsOn, SIM_DMR, 0, 1);
        pages.set(dmrCalls_positions, SIM_DMR, 0, 1);
        pages.set(trunkZone_system, SIM_ZONE_COUNTRY, 0, SIM_DMR);
        pages.set(trunkPair_group, 1, 0, SIM_GROUP_101);
        pages.set(trunkPair_zone, 1, 0, SIM_ZONE_COUNTRY);
        for (const uint32_t i : {0, 1}) {
            const GnssPlace& centre = i == 0 ? IN_CITY : IN_COUNTRY;
            pages.set(zonePoint_latitude, i, 0, static_cast<uint32_t>(centre.latitude * DEGREE));
            pages.set(zonePoint_longitude, i, 0, static_cast<uint32_t>(centre.longitude * DEGREE));
            pages.set(zoneAction_kind, i, 0, CHOOSES_GROUPS);
            pages.set(zoneAction_value, i, 0, SIM_ZONE_CITY + i);
            pages.set(locationZone_shape, i, 0, LOCATION_ZONE_SHAPE_CIRCLE);
            pages.set(locationZone_radius, i, 0, 20);
            pages.set(locationZone_firstPoint, i, 0, i);
            pages.set(locationZone_points, i, 0, 1);
            pages.set(locationZone_firstEntryAction, i, 0, i);
            pages.set(locationZone_entryActions, i, 0, 1);
        }
    });
}

void reportSwitchingOff(Personality& pages) {
    constexpr uint32_t DISPATCHER = 2002, KEY = 1;
    pages.set(dataOptions_alarmOn, SIM_DMR, 0, KEY);
    pages.set(dataOptions_alarmUnit, SIM_DMR, 0, DISPATCHER);
    pages.set(dataOptions_reportUnit, SIM_DMR, 0, DISPATCHER);
    pages.set(reportTriggers_key, 0, 0, KEY);
    pages.set(reportTriggers_switchOff, 0, 0, 1);
}

TEST(DmrSitePosition, ARadioThatIsSwitchedOffTellsItsPlaceBeforeItSignsOff) {
    for (const bool isInCall : {false, true}) {
        SCOPED_TRACE(isInCall);
        const SimSite site("dmr");
        const auto goesOff = [&](TrunkedRadio& radio) {
            takePlace(radio);
            radio.listen(3000);
            panel_Do("ignition off");
            EXPECT_TRUE(radio.awaitSite(site, PLACE_TEXT, 2000));
            EXPECT_TRUE(radio.awaitSite(site, "2001 deregisters", 3000));
        };
        const auto colleague = [&](TrunkedRadio& radio) {
            if (isInCall) simDmr_Talk(9000, 18'000);
            radio.listen(1000);
        };
        sim_TrunkedFleet(SIM_DMR, {goesOff, colleague}, reportSwitchingOff);
    }
}

TEST(DmrSitePosition, ADispatchersTerminalGetsBothFormsOfAReport) {
    const SimSite site("dmr");
    const auto driver = [](TrunkedRadio& radio) {
        takePlace(radio);
        radio.dial("*23*1*2002");
        radio.listen(6000);
        radio.dial("*24*1*2002");
        radio.listen(6000);
    };
    const auto dispatcher = [](TrunkedRadio& radio) {
        constexpr char POSITION[] = "810007d1007708";
        radio.listen(20'000);
        const std::string heard = radio.heard();
        EXPECT_NE(heard.find(POSITION), std::string::npos) << heard;
        EXPECT_NE(heard.find(POSITION), heard.rfind(POSITION)) << heard;
    };
    sim_TrunkedFleet(SIM_DMR, {driver, dispatcher});
}

void callGroupFromPlace(TrunkedRadio& radio, uint32_t talksUntilMs) {
    takePlace(radio);
    radio.dial("*1*101");
    simDmr_Talk(9500, talksUntilMs);
}

PagesChange withPositionInSpeech(uint32_t format) {
    return [=](Personality& pages) {
        pages.set(dmrData_positionInHeader, SIM_DMR, 0, 1);
        pages.set(dmrData_positionParameter, SIM_DMR, 0, format);
    };
}

TEST(DmrSitePosition, SpeechCarriesItInEachFormat) {
    for (uint32_t format = 0; format <= 4; format++) {
        SCOPED_TRACE(format);
        const SimSite site("dmr");
        const auto talker = [&](TrunkedRadio& radio) {
            callGroupFromPlace(radio, 15'000);
            radio.listen(1000);
        };
        const auto listener = [&](TrunkedRadio& radio) {
            std::string records;
            collectRecords(records);
            radio.listen(14'000);
            EXPECT_EQ(records.find(RECORD_OF_PLACE) != std::string::npos, format == 1) << records;
            EXPECT_EQ(records.find("l1A") != std::string::npos, format == 3) << records;
        };
        sim_TrunkedFleet(SIM_DMR, {talker, listener}, withPositionInSpeech(format));
        EXPECT_TRUE(site.hasPrinted("2001 talks, position 43.512"));
    }
}

void withPosition(Personality& pages) {
    pages.set(dmrProfile_locationOn, SIM_DMR_SETTINGS, 0, 1);
    pages.set(dmrProfile_positionFormat, SIM_DMR_SETTINGS, 0, 1);
}

TEST(DmrSitePosition, SpeechOnAConventionalChannelCarriesItToo) {
    const auto talker = [] {
        gnssChip_SetPlace(PLACE);
        simDmr_Talk(8000, 12'000);
    };
    const auto listener = [] {
        std::string records;
        collectRecords(records);
        sim_RunUntil(12'000);
        EXPECT_NE(records.find(RECORD_OF_PLACE), std::string::npos) << records;
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talker, withPosition),
               simDmr_Radio(SIM_DMR_DIRECT, listener)});
}

// It comes between the parts that name the talker, of which the first one is lost here.
TEST(DmrSitePosition, SpeechOnAConventionalChannelTellsThePlaceOfNobodyWhoWasHeardBefore) {
    const auto talker = [](uint32_t fromMs) {
        return [=] {
            gnssChip_SetPlace(PLACE);
            simDmr_Lose([isFirst = true](const AirBurst& burst) mutable {
                return burst.type == BURST_SPEECH && std::exchange(isFirst, false);
            });
            simDmr_Talk(fromMs, fromMs + 2000);
            sim_RunUntil(12'000);
        };
    };
    const auto listener = [] {
        std::string records;
        collectRecords(records);
        sim_RunUntil(12'000);
        EXPECT_EQ(simDmr_Count(records, "l21500002001"), 2u) << records;
        EXPECT_EQ(simDmr_Count(records, "l21500002002"), 2u) << records;
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talker(4000), withPosition),
               simDmr_Radio(SIM_DMR_DIRECT, talker(8000), withPosition),
               simDmr_Radio(SIM_DMR_DIRECT, listener)});
}

// Of a talker whose voice headers are lost, it may come before his name.
TEST(DmrSitePosition, SpeechInATrunkedCallTellsThePlaceOfNobodyWhoWasHeardBefore) {
    const SimSite site("dmr");
    const auto caller = [&](TrunkedRadio& radio) {
        callGroupFromPlace(radio, 11'000);
        radio.listen(6000);
    };
    const auto answerer = [&](TrunkedRadio& radio) {
        takePlace(radio);
        simDmr_Lose([isFirst = true](const AirBurst& burst) mutable {
            return burst.type == BURST_VOICE_HEADER ||
                   (burst.type == BURST_SPEECH && std::exchange(isFirst, false));
        });
        simDmr_Talk(13'000, 17'000);
        radio.listen(1000);
    };
    const auto listener = [&](TrunkedRadio& radio) {
        radio.listen(10'500);
        EXPECT_NE(radio.heard().find("810007d1007706"), std::string::npos);
        radio.listen(6000);
        const std::string heard = radio.heard();
        EXPECT_EQ(heard.find("810007d1"), std::string::npos) << heard;
        EXPECT_NE(heard.find("810007d2007706"), std::string::npos) << heard;
    };
    sim_TrunkedFleet(SIM_DMR, {caller, answerer, listener}, withPositionInSpeech(1));
}

// Another unit's report, as the signalling hands it on.
TEST(DmrSitePosition, AUnitThatHasToldItsPlaceIsAmongThoseHeard) {
    const SimSite site("dmr");
    const auto part = [](TrunkedRadio& radio) {
        takePlace(radio);
        UnitPosition shown{};
        sim_OverhearPers([&shown](const TaskMessageBody& body) {
            const auto* notice = sim_As<UnitPositionNotice>(body);
            if (notice && notice->reason == POSITION_SELECTED) shown = notice->position;
        });
        constexpr PositionBlock north{.status = FIX_VALID,
                                      .latitude = {43, 29, 7500, HEMISPHERE_SOUTH},
                                      .longitude = {172, 37, 5000, HEMISPHERE_EAST}};
        osMsg_Call<hunt_SendPosition>(TASK_ID_CP, TrunkAddress{TRUNK_SCHEME_LONG, 2002}, north);
        radio.listen(100);
        pers_Post(PositionRequest{.subject = POSITION_SELECT_HEARD, .value = 2002});
        radio.listen(100);
        EXPECT_NEAR(shown.distanceM, 1853, 5);
        EXPECT_EQ(shown.bearing, 0);
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

}  // namespace
