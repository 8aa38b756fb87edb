#include "pers/channel/channelHolds.h"

#include <gtest/gtest.h>

#include "pers/channel/lowPower.h"
#include "pers/interface/functionMessages.h"
#include "settings/channels.h"
#include "settings/links.h"
#include "settings/powerUp.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/portScript.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

template <class Request>
void ask(Request request) {
    pers_PostFor(REQUESTER_UI, request);
    sim_RunFor(200);
}

void startTalkAround() {
    ask(FunctionRequest{.function = FUNCTION_TALK_AROUND, .action = FUNCTION_ON});
}

// 0.1 MHz; 0: the radio doesn't transmit.
uint32_t talksOn() {
    buttons_Talk(true);
    sim_RunFor(100);
    const RfOnAir air = rfBlock_OnAir();
    buttons_Talk(false);
    sim_RunFor(400);
    return air.keyed ? (air.transmitHz + 50'000) / 100'000 : 0;
}

}  // namespace

TEST(TalkAround, EndsWithItsChannelUnlessItIsKept) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        for (const RadioFunction function : {FUNCTION_TALK_AROUND, FUNCTION_TALK_AROUND_KEPT}) {
            SCOPED_TRACE(function);
            ask(ChannelRequest{.entry = REPEATER});
            ask(FunctionRequest{.function = function, .action = FUNCTION_ON});
            EXPECT_EQ(talksOn(), 4402u);
            ask(ChannelRequest{.entry = SIMPLEX});
            ask(ChannelRequest{.entry = REPEATER});
            EXPECT_EQ(talksOn(), function == FUNCTION_TALK_AROUND ? 4302u : 4402u);
            ask(FunctionRequest{.function = function, .action = FUNCTION_OFF});
            EXPECT_EQ(talksOn(), 4302u);
            ask(ChannelRequest{.entry = SIMPLEX});
            ask(ChannelRequest{.entry = REPEATER});
            EXPECT_EQ(talksOn(), 4302u) << "it has been switched off";
        }
    }));
    Personality forbids = pages_Default();
    forbids.set(channel_talkAround, REPEATER, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(forbids, [] {
        ask(ChannelRequest{.entry = REPEATER});
        startTalkAround();
        EXPECT_EQ(talksOn(), 4302u);
    }));
}

TEST(TalkAround, AndLowPowerOutliveAnEngineStartButNoNight) {
    constexpr const char* BREAKS[] = {"ignition off 800", "ignition off 20000", "ignition off 800"};
    const FleetMemory<unsigned> starts;
    const auto part = [&] {
        const unsigned start = starts.records[0]++;
        sim_RunFor(3000);
        if (start == 0) {
            startTalkAround();
            ask(FunctionRequest{.function = FUNCTION_LOW_POWER, .action = FUNCTION_ON});
        }
        EXPECT_EQ(talksOn(), start < 2 ? 4402u : 4302u) << start;
        EXPECT_EQ(limitMode_IsOn(), start < 2) << start;
        if (start == std::size(BREAKS)) return;
        eachStart_GoOff(BREAKS[start]);
    };
    const auto onRepeater = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, REPEATER); };
    sim_Fleet({{[&] { eachStart_Run(part); }, onRepeater}});
}

TEST(LowPower, OutlivesAnEngineStartInATrunkedSystem) {
    const FleetMemory<bool> hasStarted;
    const auto part = [&] {
        sim_RunFor(3000);
        if (!std::exchange(hasStarted.records[0], true)) {
            ask(FunctionRequest{.function = FUNCTION_LOW_POWER, .action = FUNCTION_ON});
            eachStart_GoOff("ignition off 800");
        }
        EXPECT_TRUE(limitMode_IsOn());
    };
    const auto inSystem = [](Personality& pages) { sim_PutIntoSystem(pages, SIM_DMR); };
    sim_Fleet({{[&] { eachStart_Run(part); }, inSystem}});
}

TEST(TalkAround, ThatIsKeptOverChangesOfChannelIsSoBehindAnEngineStart) {
    const FleetMemory<bool> hasStarted;
    const auto part = [&] {
        sim_RunFor(3000);
        if (!std::exchange(hasStarted.records[0], true)) {
            ask(FunctionRequest{.function = FUNCTION_TALK_AROUND_KEPT, .action = FUNCTION_ON});
            eachStart_GoOff("ignition off 800");
        }
        ask(ChannelRequest{.entry = SIMPLEX});
        ask(ChannelRequest{.entry = REPEATER});
        EXPECT_EQ(talksOn(), 4402u);
    };
    const auto onRepeater = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, REPEATER); };
    sim_Fleet({{[&] { eachStart_Run(part); }, onRepeater}});
}

TEST(TalkAround, EndsAsItsUserGoesToATrunkedSystem) {
    const FleetMemory<unsigned> starts;
    const auto part = [&] {
        const unsigned start = starts.records[0]++;
        sim_RunFor(5000);
        if (start == 0) startTalkAround();
        if (start == 2) {
            EXPECT_EQ(talksOn(), 4302u);
            return;
        }
        user_Chooses(start == 0 ? "Settings/Trunked mode" : "Settings/Conventional mode");
        simPanel_Press("right");
        eachStart_AwaitEnd();
    };
    const auto onRepeater = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, REPEATER); };
    sim_Fleet({{[&] { eachStart_Run(part); }, onRepeater}});
}

// The repeater's output has a tone that its input lacks, and nobody is at the repeater.
TEST(TalkAround, ReachesWhoeverIsNearWithAllThatTheRadioSends) {
    const auto withTone = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, REPEATER);
        pages.set(channel_receiveToneKind, REPEATER, 0, CHANNEL_RECEIVE_TONE_KIND_CTCSS_TONE);
        pages.set(channel_receiveTone, REPEATER, 0, 1);
        pages.set(ports_leadIn, 0, 0, 60);
    };
    const ScriptDeed talksNormally = [] {
        ask(FunctionRequest{.function = FUNCTION_TALK_AROUND, .action = FUNCTION_OFF});
    };
    const ScriptDeed hears = [] { EXPECT_NE(audioPage_Text(), "speaker closed\n"); };
    const std::string toNobody = "s3C00002009Hello";
    sim_PlayScript(
        {
            {{{startTalkAround}, {startTalkAround}}, 500, {}},
            {{{}, {"f91"}}, 1000, {"", "p07"}},
            {{{"s3C00002002Hello"}}, 100, {}},
            {{{hears}, {"f90"}}, 5000, {"p1D1", "p08 r14000FF sHello"}},
            {{{"f91"}}, 1000, {"p07"}},
            {{{"f90"}, {hears}}, 1000, {"p08"}},
            {{{"f20"}}, 2000, {"p03"}},
            {{{"f22"}, {hears}}, 2000, {"p04 p3A"}},
            {{{toNobody}}, 3000, {}},
            {{{"f20"}}, 2000, {"p03 p1D0"}},
            {{{"f22"}, {hears}}, 2000, {"p04 p3A"}},
            {{{talksNormally}}, 500, {}},
            {{{toNobody}}, 1500, {}},
            {{{startTalkAround}}, 500, {}},
            {{{"f91"}}, 1000, {"p07"}},
            {{{"f90"}, {hears}}, 1000, {"p08"}},
        },
        withTone);
}

TEST(ChannelHolds, GiveTheUsersChannelBack) {
    Personality pages = pages_Default();
    pages.set(channel_bandwidth, WITH_CTCSS, 0, 7);  // damaged
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        static uint8_t slot;
        sim_OverhearPers([](const TaskMessageBody& body) {
            const auto* name = sim_As<ChannelName>(body);
            if (name && name->held) slot = name->holdSlot;
        });
        ask(ApiChannelHold{.entry = WITH_CTCSS});
        EXPECT_EQ(talksOn(), 4401u);
        ask(ApiChannelHold{.entry = WITH_DCS});
        EXPECT_EQ(talksOn(), 4480u);
        ask(ChannelRequest{.entry = REPEATER});
        ask(ApiChannelRelease{.slot = 77});
        EXPECT_EQ(talksOn(), 4480u);
        ask(ApiChannelRelease{.slot = slot});
        EXPECT_EQ(talksOn(), 4302u);

        ask(SelectionRequest{.subject = 1, .value = 1});
        EXPECT_EQ(talksOn(), 0u);
        ask(SelectionRequest{.subject = 1, .value = 0});
        EXPECT_EQ(talksOn(), 4302u);
    }));
}
