#include "pers/talk/monitorLevel.h"

#include <gtest/gtest.h>

#include "pers/channel/activityList.h"
#include "pers/core/normalMode.h"
#include "pers/core/persNotices.h"
#include "pers/talk/transmitting.h"
#include "settings/profiles.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

constexpr uint16_t PLAIN = 1;  // entries of two profiles
constexpr uint16_t OPEN = 5;

int told = -1;  // the level that others have heard of

bool handlePers(const TaskMessageBody& body) {
    if (body.id == MonitorLevelNotice::ID) {
        told = static_cast<int>(static_cast<const MonitorLevelNotice&>(body).level);
    }
    if (body.id == ProfileChanged::ID) sysman_OnNormalModeMessage(body);
    return true;
}

void transmit() { persAct_OnActivityStarted({}); }
void stopTransmitting() { persAct_OnActivityStopped(); }

}  // namespace

TEST(MonitorLevel, FollowsTheUserTheTimeAndTheChannel) {
    const struct {
        const char* name;
        void (*act)();
        uint32_t seconds;
        int level;
    } steps[] = {
        {"a plain channel", [] { chanSel_Select(PLAIN, 0); }, 0, 0},
        {"open for a time", [] { chanLevel_Step(MONITOR_TIMED); }, 9, 1},
        {"which is over", nullptr, 1, 0},
        {"it stands still in a transmission",
         [] {
             chanLevel_Step(MONITOR_TIMED);
             sim_RunFor(5000);
             transmit();
         },
         60, 1},
        {"and begins anew", stopTransmitting, 9, 1},
        {"to its end", nullptr, 1, 0},
        {"two want it open",
         [] {
             chanLevel_Open(MONITOR_FOR_CALL);
             chanLevel_Open(MONITOR_FOR_TONES);
             chanLevel_Close(MONITOR_FOR_CALL);
         },
         0, 1},
        {"nobody does any more", [] { chanLevel_Close(MONITOR_FOR_TONES); }, 0, 0},
        {"everything is heard", [] { chanLevel_Step(MONITOR_HELD); }, 3600, 3},
        {"on an open channel, too", [] { chanSel_Select(OPEN, 0); }, 0, 3},
        {"which stays open", [] { chanLevel_Step(MONITOR_TOGGLE_HELD); }, 3600, 2},
        {"until another one comes", [] { chanSel_Select(PLAIN, 0); }, 0, 0},
    };
    Personality radio = pages_Default();
    const uint16_t open = 2;  // the profile "Selective"
    radio.set(profile_monitorSeconds, 1, 0, 10);
    radio.set(profile_heldOpensFully, 1, 0, 0);
    radio.set(profile_opensSquelch, open, 0, 1);
    radio.set(profile_opensFully, open, 0, 1);
    const RunningRf board(radio);
    sim_StartTask(TASK_ID_PERS, handlePers);
    actList_Init();
    chanLevel_Init();
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        if (step.act) step.act();
        sim_RunFor(step.seconds * 1000);
        EXPECT_EQ(told, step.level);
        EXPECT_EQ(chanLevel_GetLevel(), static_cast<uint32_t>(step.level));
    }
}
