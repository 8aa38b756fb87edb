#include "cp/speaker/accessoryAudio.h"

#include <gtest/gtest.h>

#include <random>
#include <span>
#include <utility>

#include "cp/speaker/audioArb.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/runningCp.h"
#include "sim/testing/soak.h"

namespace {

std::string told;

template <char Name>
void client(AccessoryNotice notice) {
    constexpr const char* names[] = {"granted ", "stopped ",   "active ",
                                     "refused ", "not yours ", "closed "};
    ((told += Name) += ' ') += names[notice];
}

std::string after(void (*action)()) {
    osMsg_PostCall(TASK_ID_CP, action);
    sim_RunFor(100);
    return std::exchange(told, {});
}

int playingMode() { return dspChip_Word(dspChip_Last(120), 0); }

constexpr void (*uses[])() = {
    [] { accClientA_Register(4, client<'a'>); },
    [] { accClientB_Register(AUDIO_OF_RADIO, false, client<'b'>); },
    [] { accClientB_Register(AUDIO_OF_ACCESSORY, true, client<'b'>); },
    [] { accClientA_PostSetRoute(true); },
    [] { accClientA_PostRouteConfig(true); },
    [] { accRoute_PostOn(AUDIO_OF_ACCESSORY); },
    [] { accPath_Engage(); },
    [] { accPath_SelectExternal(EXTERNAL_AUDIO_TONE_BURST); },
    [] { accPath_SelectExternal(EXTERNAL_AUDIO_TONES); },
    [] { accPath_SelectExternal(EXTERNAL_AUDIO_DATA); },
    [] { accPath_SelectExternal(EXTERNAL_AUDIO_OTHER); },
    [] { audioArb_SetRequest(AUDIO_ALERTS, true); },
};
constexpr void (*ends[])() = {
    [] { accClientA_Unregister(client<'a'>); },
    [] { accClientB_Unregister(client<'b'>); },
    [] { accClientA_PostSetRoute(false); },
    [] { accClientA_PostRouteConfig(false); },
    [] { accRoute_PostOff(); },
    [] { accPath_Disengage(); },
    [] { accPath_ReleaseExternal(); },
    [] { audioArb_SetRequest(AUDIO_ALERTS, false); },
};

}  // namespace

TEST(AccessoryAudio, ServesOneClientAtATimeBelowAlerts) {
    RunningCp radio;
    radio.Start();
    const struct {
        void (*action)();
        const char* told;
    } steps[] = {
        {[] { accClientB_Register(AUDIO_OF_RADIO, false, client<'a'>); }, "a granted a active "},
        {[] { accClientB_Register(AUDIO_OF_RADIO, false, client<'b'>); }, "b refused "},
        {[] { accClientB_Unregister(client<'b'>); }, "b not yours "},
        {[] { audioArb_SetRequest(AUDIO_ALERTS, true); }, "a stopped "},
        {[] { audioArb_SetRequest(AUDIO_ALERTS, false); }, "a granted a active "},
        {[] { accClientB_Register(AUDIO_OF_RADIO, false, client<'b'>); }, "b refused "},
        {[] { accClientB_Unregister(client<'a'>); }, "a closed b granted b active "},
        {[] { accClientB_Unregister(client<'b'>); }, "b closed "},
        {[] { accClientB_Register(AUDIO_OF_ACCESSORY, true, client<'b'>); }, "b granted b active "},
        {[] {
             accClientB_Unregister(client<'b'>);
             accClientB_Register(AUDIO_OF_RADIO, false, client<'a'>);
         },
         "b closed a granted a active "},
        {[] { accClientB_Unregister(client<'a'>); }, "a closed "},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        EXPECT_EQ(after(step.action), step.told);
    }
    EXPECT_TRUE(audioArb_IsIdle());
}

TEST(AccessoryAudio, MayLeaveWhileAnAlertTakesItsPlace) {
    RunningCp radio;
    radio.Start();
    after([] { accClientA_Register(4, client<'a'>); });
    after([] {
        audioArb_SetRequest(AUDIO_ALERTS, true);  // which asks the client to stop,
        osMsg_PostCall(TASK_ID_CP, [] { accClientA_Unregister(client<'a'>); });
    });
    after([] { audioArb_SetRequest(AUDIO_ALERTS, false); });
    EXPECT_EQ(after([] { accClientA_Register(5, client<'b'>); }), "b granted b active ");
    EXPECT_EQ(accClientA_Value(), 5u);
}

TEST(AccessoryAudio, LeavesSpeechTheWayThatWasChosenForIt) {
    RunningCp radio;
    radio.Start();
    radio.Select(1);
    const struct {
        void (*action)();
        int mode;
    } steps[] = {
        {[] { accClientB_Register(AUDIO_OF_ACCESSORY, false, client<'b'>); }, 1},
        {[] { accClientB_Unregister(client<'b'>); }, 0},
        {[] { accClientB_Register(AUDIO_OF_ACCESSORY, false, client<'b'>); }, 1},
        {[] { radioSvc_PostApplyMode(AUDIO_OF_OTHER); }, 3},  // for a call for help
        {[] { accClientB_Unregister(client<'b'>); }, 3},
        {[] { accRoute_PostOn(AUDIO_OF_ACCESSORY); }, 1},  // public address
        {[] { accRoute_PostOff(); }, 3},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        after(step.action);
        EXPECT_EQ(playingMode(), step.mode);
    }
}

TEST(AccessoryAudio, IsAsBeforeAfterAnyUse) {
    sim_PlaySeeds(10, [](uint32_t seed) {
        EXPECT_EQ(SIM_FINISHED, sim_Boot(~0u, [seed] {
                      std::mt19937 chance(seed);
                      RunningCp radio;
                      radio.Start();
                      radio.Select(1);
                      after([] { accRoute_PostOn(AUDIO_OF_RADIO); });
                      after([] { accRoute_PostOff(); });
                      const std::string before = dspChip_Routes();
                      for (int i = 0; i < 200; i++) {
                          using Actions = std::span<void (*const)()>;
                          const Actions actions = chance() % 2 ? Actions(uses) : Actions(ends);
                          osMsg_PostCall(TASK_ID_CP, actions[chance() % actions.size()]);
                          if (chance() % 3 == 0) sim_RunFor(chance() % 100);
                      }
                      for (const auto end : ends) after(end);
                      EXPECT_TRUE(audioArb_IsIdle());
                      EXPECT_EQ(dspChip_Routes(), before);
                      EXPECT_EQ(playingMode(), 0);
                  }));
    });
}
