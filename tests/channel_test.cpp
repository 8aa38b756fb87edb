// The whole radio finds its channel at switch-on, and keeps the one that the user chooses.
#include <gtest/gtest.h>

#include "pers/core/persEvents.h"
#include "pers/interface/channelMessages.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "settings/profiles.h"
#include "sim/air/audioPage.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/portScript.h"
#include "sim/testing/simBoot.h"

namespace {

void expectListening(uint32_t hz) {
    sim_RunFor(1000);
    EXPECT_TRUE(rfBlock_OnAir().receives);
    EXPECT_NEAR(rfBlock_OnAir().receiveHz, hz, 10);
    EXPECT_EQ(sysErr_FatalCounter(), 0);
}

void choose(ChannelEntry entry) { pers_PostFor({3, 2}, ChannelRequest{.entry = entry}); }

}  // namespace

TEST(Channel, IsThereAfterSwitchOnAndAfterARestart) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd first = sim_Boot(~0u, [] {
        sim_StartRadio();
        expectListening(440'100'000);
        choose(4);
        expectListening(448'000'000);
        choose(999);
        expectListening(448'000'000);
        sim_RunFor(5000);
    });
    EXPECT_EQ(first, SIM_FINISHED);
    const SimEnd second = sim_Boot(~0u, [] {
        sim_StartRadio();
        expectListening(448'000'000);
    });
    EXPECT_EQ(second, SIM_FINISHED);
}

// Else the radio would talk and listen with the old one, though its display marks the channel.
TEST(Channel, HasTheTonePresetThatWasChosenWhileTheRadioTalked) {
    const auto withPreset = [](Personality& pages) {
        pages.set(tonePreset_receiveKind, 0, 0, 0);
        for (const ParamField field : {tonePreset_receiveKind, tonePreset_receiveTone,
                                       tonePreset_transmitKind, tonePreset_transmitTone}) {
            pages.set(field, 1, 0, 1);
        }
        pages.set(profile_toneChoice, 1, 0, 1);
    };
    const auto chooses = [] { pers_Post(PresetRequest{.preset = 1, .entry = ChannelEntry{1}}); };
    const auto hears = [](const char* tone) {
        return [tone] { EXPECT_NE(audioPage_Text().find(tone), std::string::npos); };
    };
    sim_PlayScript(
        {
            {{{"panel talk on"}}, 500, {"p07"}},
            {{{chooses}, {hears("no tone")}}, 500, {}},
            {{{"panel talk off"}}, 500, {"p08"}},
            {{{"panel talk on"}}, 500, {"p07"}},
            {{{"panel talk off"}, {hears("tone 88.5 Hz")}}, 500, {"p08"}},
        },
        withPreset);
}
