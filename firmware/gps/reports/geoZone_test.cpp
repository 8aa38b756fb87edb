#include "gps/reports/geoZone.h"

#include <gtest/gtest.h>

#include <cmath>

#include "api/core/apiHandler.h"
#include "cp/channel/presentChannel.h"
#include "cp/task/powerDown.h"
#include "gps/reports/zoneActions.h"
#include "pers/core/persEvents.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/directoryMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/trunkNotices.h"
#include "personality/pages.h"
#include "settings/calls.h"
#include "settings/directory.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/signalling.h"
#include "sim/board/buttons.h"
#include "sim/board/gnssChip.h"
#include "sim/sim.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr int32_t DEGREE = 600'000;
constexpr double METRE = 1.0 / 110'808;  // of latitude, as the zones count it

enum Code : uint32_t {
    CHANNEL = 3,
    FUNCTION_ON = 5,
    ALARM_ON = 8,
    ALARM_OFF,
    CALL = 11,
    PAUSE = 13,
    OUTPUT_ON = 17,
    OUTPUT_OFF
};
using Actions = std::vector<std::pair<Code, uint32_t>>;

struct Map {
    Personality pages = pages_Default();
    uint32_t zones = 0, points = 0, actions = 0;

    void add(GeoZone::Shape shape, std::vector<std::pair<double, double>> corners, Actions entry,
             Actions exit = {}) {
        const auto set = [&](ParamField field, size_t value) {
            pages.set(field, zones, 0, static_cast<uint32_t>(value));
        };
        set(locationZone_shape, shape);
        set(locationZone_radius, 2);
        set(locationZone_firstPoint, points);
        set(locationZone_points, corners.size());
        set(locationZone_firstEntryAction, actions);
        set(locationZone_entryActions, entry.size());
        set(locationZone_firstExitAction, exit.empty() ? 0 : actions + entry.size());
        set(locationZone_exitActions, exit.size());
        zones++;
        for (const auto& [latitude, longitude] : corners) {
            pages.set(zonePoint_latitude, points, 0,
                      static_cast<uint32_t>(lround(latitude * DEGREE)));
            pages.set(zonePoint_longitude, points++, 0,
                      static_cast<uint32_t>(lround(longitude * DEGREE)));
        }
        entry.insert(entry.end(), exit.begin(), exit.end());
        for (const auto& [code, value] : entry) {
            pages.set(zoneAction_kind, actions, 0, code);
            pages.set(zoneAction_value, actions++, 0, value);
        }
    }
};

std::string outputs;
void watchOutputs() {
    geoZone_RegisterOutputHandler([](uint32_t function, bool on) {
        outputs += std::to_string(function) + (on ? "+ " : "- ");
    });
}

// What the outputs have done, and the channel.
std::string driveTo(double latitude, double longitude, uint32_t ms = 4000) {
    gnssChip_SetPlace({latitude, longitude});
    sim_RunFor(ms);
    return std::exchange(outputs, "") + "on " + std::to_string(radioSvc_QueryProviderValue16());
}

TEST(GeoZone, ActsOnADriveThroughEachShape) {
    Map map;
    map.add(GeoZone::CIRCLE, {{60, -10}}, {{OUTPUT_ON, 13}, {CHANNEL, 2}}, {{OUTPUT_OFF, 13}});
    map.add(GeoZone::RECTANGLE, {{-1, 1}, {-2, 2}}, {{CHANNEL, 3}}, {{OUTPUT_ON, 14}});
    map.add(GeoZone::POLYGON, {{10, 10}, {10, 14}, {14, 14}, {11, 12}, {14, 10}}, {{CHANNEL, 4}});
    map.add(GeoZone::CIRCLE, {{-1.5, 1.5}}, {{CHANNEL, 5}, {OUTPUT_ON, 15}});  // the rectangle wins
    map.add(GeoZone::POLYGON, {{0, 0}, {50, 50}}, {{OUTPUT_ON, 16}});
    map.pages.set(zoneDefault_kind, 0, 0, CHANNEL);
    map.pages.set(zoneDefault_value, 0, 0, 1);
    const struct {
        double latitude, longitude;
        const char* result;
    } drive[] = {
        {60 + 103 * METRE, -10, "on 1"},
        {60 + 97 * METRE, -10, "13+ on 2"},
        {60 + 115 * METRE, -10, "on 2"},  // less than 25 m from where it has entered
        {60 + 130 * METRE, -10, "13- on 1"},
        {60, -10 + 190 * METRE, "13+ on 2"},  // a degree is half as wide here
        {-2, 1, "13- on 3"},
        {-1.5, 1.5, "on 3"},
        {13, 12, "14+ on 1"},
        {13, 13.5, "on 4"},
    };
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [&] {
        watchOutputs();
        sim_NewErrors();
        for (const auto& step : drive)
            EXPECT_EQ(driveTo(step.latitude, step.longitude), step.result) << &step - drive;
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

// Someone who works alone there may lie on the ground.
TEST(GeoZone, WatchesOverItsUserFromItsBorderOn) {
    for (const uint32_t isTrunked : {0, 1}) {
        Map map;
        map.add(GeoZone::CIRCLE, {{60, -10}}, {{ALARM_ON, 0}}, {{ALARM_OFF, 0}});
        map.pages.set(radio_startsTrunked, 0, 0, isTrunked);
        map.pages.set(manDown_feature, isTrunked, 0, MAN_DOWN_FEATURE_SWITCHABLE);
        map.pages.set(manDown_startState, isTrunked, 0, MAN_DOWN_START_STATE_LAST);
        ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
            for (const double latitude : {50, 60, 50, 60}) {
                driveTo(latitude, -10);
                EXPECT_EQ(alarmMon_IsOn(), latitude == 60) << latitude;
            }
        })) << isTrunked;
        gnssChip_SetPlace({60, -10});
        ASSERT_TRUE(sim_WithSameRadio([] {
            sim_RunFor(4000);
            EXPECT_TRUE(alarmMon_IsOn());
            driveTo(50, -10);
            EXPECT_FALSE(alarmMon_IsOn());
        })) << isTrunked;
    }
}

TEST(GeoZone, RemembersItsZonesOverSwitchingOff) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{OUTPUT_ON, 13}, {FUNCTION_ON, 1}}, {{OUTPUT_OFF, 13}});
    const auto switchOff = [] {
        osMsg_Call<powerDown_Start>(TASK_ID_PERS, POWER_DOWN_TO_STANDBY);
        sim_RunFor(100);
    };
    gnssChip_SetSky(GNSS_NO_FIX);
    for (const char* expected : {"13+ 14+ on 1", "13+ on 1"}) {
        const auto run = [&] {
            watchOutputs();
            EXPECT_EQ(driveTo(1, 1), expected);
            switchOff();
        };
        ASSERT_TRUE(expected[4] == '1' ? sim_WithNewRadio(map.pages, run) : sim_WithSameRadio(run));
    }
    ASSERT_TRUE(sim_WithSameRadio([] {
        watchOutputs();
        EXPECT_EQ(driveTo(2, 2), "13- on 1");
    }));
}

TEST(GeoZone, OfTheLastSwitchOffDoesNotCountBehindAPowerCut) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CHANNEL, 2}});
    map.add(GeoZone::CIRCLE, {{3, 3}}, {{CHANNEL, 3}});
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        EXPECT_EQ(driveTo(1, 1), "on 2");
        osMsg_Call<powerDown_Start>(TASK_ID_PERS, POWER_DOWN_TO_STANDBY);
        sim_RunFor(100);
    }));
    ASSERT_TRUE(sim_WithSameRadio([] { EXPECT_EQ(driveTo(3, 3), "on 3"); }));
    gnssChip_SetSky(GNSS_NO_FIX);
    ASSERT_TRUE(sim_WithSameRadio([] {
        sim_RunFor(4000);
        EXPECT_EQ(radioSvc_QueryProviderValue16(), 3);
    }));
}

// The third start has neither a position nor a zone to begin with.
TEST(GeoZone, ThatWasLeftDoesNotCountAtTheNextStart) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{OUTPUT_ON, 13}}, {{OUTPUT_OFF, 13}});
    const auto run = [](std::vector<std::pair<double, const char*>> drive) {
        return [drive] {
            watchOutputs();
            for (const auto& [place, result] : drive) EXPECT_EQ(driveTo(place, place), result);
            osMsg_Call<powerDown_Start>(TASK_ID_PERS, POWER_DOWN_TO_STANDBY);
            sim_RunFor(100);
        };
    };
    ASSERT_TRUE(sim_WithNewRadio(map.pages, run({{1, "13+ on 1"}, {2, "13- on 1"}})));
    ASSERT_TRUE(sim_WithSameRadio(run({{3, "on 1"}})));
}

TEST(GeoZone, LeavesTheUserHisChannelWhenThePositionIsLostForAMoment) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CHANNEL, 2}});
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        EXPECT_EQ(driveTo(1, 1), "on 2");
        for (const double place : {1, 2}) {
            driveTo(place, place);
            pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = 3});
            sim_RunFor(2000);
            gnssChip_SetSky(GNSS_NO_FIX);
            sim_RunFor(4000);
            EXPECT_EQ(driveTo(place, place), "on 3") << place;
        }
    }));
}

TEST(GeoZone, KeepsItsChannelForAsLongAsTheRadioIsThere) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CHANNEL, 2}});
    map.pages.set(options_autoZone, 0, 0, 1);
    map.pages.set(options_zoneHoldSeconds, 0, 0, 10);
    map.pages.set(options_startZoneValue, 0, 0, 1);
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        EXPECT_EQ(driveTo(1, 1), "on 2");
        EXPECT_EQ(driveTo(1, 1, 30'000), "on 2");
    }));
}

TEST(GeoZone, LeavesTheAnswersToAnApplicationsTextsAlone) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CALL, 99}});
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        DialAnswer answer{.result = TRUNK_TEXT_SENT};
        static_cast<TaskMessageBody&>(answer) = {sizeof answer, answer.ID, MSG_KIND_INLINE};
        answer.senderHost = API_HOST_TRUNKED_TEXTS;
        EXPECT_FALSE(geoZone_OnPersMessage(answer));
    }));
}

TEST(GeoZone, RepeatsACallThatFailsAndThenGoesOn) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CALL, 0}}, {{PAUSE, 0}});
    map.add(GeoZone::CIRCLE, {{2, 2}}, {{CHANNEL, 3}});
    // The radio itself says nothing of it.
    scene_CallFromContacts(map.pages, 0, SIMPLEX, PRESET_SENDS_NOTHING, 0);
    map.pages.set(options_zoneMessageTime, 0, 0, 5);
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        unsigned calls = 0;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (auto* call = sim_As<DirectoryCallRequest>(body)) {
                const Requester requester = pers_RequesterOf(*call);
                if (++calls % 2 != 0) {
                    pers_PostFor(requester,
                                 SendOutcome{.outcome = CALL_FAILED, .value = CALL_NO_ANSWER});
                } else {
                    pers_PostFor(requester, JobNotice{.result = {JOB_FAILED, JOB_NOT_ANSWERED}});
                }
            }
        });
        driveTo(1, 1, 26'000);
        EXPECT_EQ(calls, 3u);  // every 10 s, for 25 s
        EXPECT_EQ(driveTo(2, 2, 24'000), "on 1");
        EXPECT_EQ(driveTo(2, 2), "on 3");
    }));
}

// The first contact calls the workshop by tones, and goes to that channel for it.
void callWorkshopOn(Personality& pages, uint16_t channel) {
    constexpr uint32_t TO_WORKSHOP = 1;
    scene_CallFromContacts(pages, 0, channel, PRESET_SENDS_SELECTIVE_CALL, TO_WORKSHOP);
}

// The driver may talk as he arrives, and an entry may lead to another channel.
TEST(GeoZone, TellsADeskOfEachArrivalFromAChannelWithoutSuchCalls) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CALL, 0}});
    map.add(GeoZone::CIRCLE, {{2, 2}}, {{CHANNEL, 2}});
    map.add(GeoZone::CIRCLE, {{3, 3}}, {{CHANNEL, 3}});
    callWorkshopOn(map.pages, SELECTIVE);
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        for (const int from : {2, 3}) {
            EXPECT_EQ(driveTo(from, from), "on " + std::to_string(from));
            buttons_Talk(from == 3);
            driveTo(1, 1, 3000);
            buttons_Talk(false);
            EXPECT_EQ(driveTo(1, 1, 12'000), "on 5") << from;
        }
    }));
}

TEST(GeoZone, GoesOnAtOnceBehindAnEntryThatCannotBeCalled) {
    struct Case {
        uint16_t channel;
        ParamPresetSends sends;
        uint32_t operation;
    };
    constexpr uint32_t TO_WORKSHOP = 1, UNKNOWN = 99;
    constexpr Case cases[] = {
        {0, PRESET_SENDS_SELECTIVE_CALL, TO_WORKSHOP},
        {SIMPLEX, PRESET_SENDS_SELECTIVE_CALL, TO_WORKSHOP},
        {SELECTIVE, PRESET_SENDS_SELECTIVE_CALL, UNKNOWN},
        {SIMPLEX, PRESET_SENDS_FUNCTION, UNKNOWN},
    };
    for (const Case& row : cases) {
        Map map;
        map.add(GeoZone::CIRCLE, {{1, 1}}, {{CALL, 0}});
        map.add(GeoZone::CIRCLE, {{2, 2}}, {{CHANNEL, 2}});
        scene_CallFromContacts(map.pages, 0, row.channel, row.sends, row.operation);
        EXPECT_TRUE(sim_WithNewRadio(map.pages,
                                     [] {
                                         driveTo(1, 1);
                                         EXPECT_EQ(driveTo(2, 2), "on 2");
                                     }))
            << row.channel << " " << row.sends;
    }
}

TEST(GeoZone, CallsATelephoneOnce) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CALL, 0}});
    map.add(GeoZone::CIRCLE, {{2, 2}}, {{CHANNEL, 2}});
    scene_AddStoredCall(map.pages);
    map.pages.set(dtmf_numberList, 0, 0, 0);  // dials at once
    scene_CallFromContacts(map.pages, 0, SIMPLEX, PRESET_SENDS_DTMF_STATUS, SCENE_TELEPHONE);
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        unsigned calls = 0;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (sim_As<DirectoryCallRequest>(body)) calls++;
        });
        driveTo(1, 1, 40'000);
        EXPECT_EQ(calls, 1u);
        EXPECT_EQ(driveTo(2, 2), "on 2");
    }));
}

TEST(GeoZone, WaitsForTheEndOfATelephoneCall) {
    Map map;
    map.add(GeoZone::CIRCLE, {{2, 2}}, {{CHANNEL, 2}});
    scene_AddStoredCall(map.pages);
    map.pages.set(dtmf_numberList, 0, 0, 0);  // dials at once
    const auto drives = [](const char* meanwhile) {
        scene_SendStoredCall(SIMPLEX);
        sim_RunFor(8000);
        EXPECT_EQ(driveTo(2, 2, 10'000), meanwhile);
        EXPECT_EQ(driveTo(2, 2, 30'000), "on 2");
    };
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [&] { drives("on 1"); }));
    map.pages.set(dtmfStatus_digitsAfter, 0, "");  // only a status
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [&] { drives("on 2"); }));
}

TEST(GeoZone, CallsAsSoonAsThereIsServiceAgain) {
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CALL, 99}});
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        unsigned calls = 0;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (sim_As<DirectoryCallRequest>(body)) calls++;
        });
        pers_Post(NetworkState{.bearerActive = 1, .state = NETWORK_NO_SERVICE});
        driveTo(1, 1, 8000);
        EXPECT_EQ(calls, 0u);
        pers_Post(NetworkState{.bearerActive = 1, .state = NETWORK_IN_SERVICE});
        sim_RunFor(1000);
        EXPECT_EQ(calls, 1u);
    }));
}

TEST(GeoZone, GoesOnSoonBehindAnEntryThatOnlyChoosesAGroup) {
    constexpr uint16_t DMR_DIRECT = 6, WORKSHOP = 1;
    Map map;
    map.add(GeoZone::CIRCLE, {{1, 1}}, {{CHANNEL, DMR_DIRECT}, {CALL, WORKSHOP}, {OUTPUT_ON, 13}},
            {{OUTPUT_OFF, 13}});
    ASSERT_TRUE(sim_WithNewRadio(map.pages, [] {
        watchOutputs();
        EXPECT_EQ(driveTo(1, 1), "13+ on 6");
        EXPECT_EQ(driveTo(2, 2, 12'000), "13- on 6");
    }));
}

}  // namespace
