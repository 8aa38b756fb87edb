// Ports whose users call over the network, go away and come back.
#include <algorithm>
#include <optional>

#include "data/sock.h"
#include "hal/serial/dataPort.h"
#include "pers/core/persEvents.h"
#include "pers/interface/lineMessages.h"
#include "pers/messages/dmrInbox.h"
#include "platform/osMsg.h"
#include "platform/osVersion.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "settings/radio.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simCaller.h"
#include "sim/testing/simController.h"
#include "sim/testing/simNetwork.h"
#include "tools/terminal/terminalLink.h"

namespace {

constexpr uint16_t PORT = 4006;

void withPort(Personality pages, ParamField user, const std::function<void()>& test) {
    pages.set(user, 0, 0, 6);
    user_WithRadio(
        [&] {
            SimInterface mirror("10.0.0.2");
            mirror.comesBack = true;
            test();
        },
        pages);
}

}  // namespace

TEST(PortCallers, AControllerThatHasGoneHoldsNothingAndLeavesNothing) {
    withPort(pages_Default(), ports_commandPort, [] {
        const char* const leftBehind[] = {"f91", "v0020", "w00001", "t+", "f51", "f011"};
        for (const std::string command : leftBehind) {
            for (const bool isReplaced : {false, true}) {
                SCOPED_TRACE(command + (isReplaced ? ", replaced" : ""));
                std::optional<SimCaller> first(PORT);
                first->say(simController_Frame("f061"));
                first->say(simController_Frame(command));
                const bool talks = command == "f91" || command == "v0020" || command == "w00001";
                EXPECT_EQ(rfBlock_OnAir().keyed, talks);
                if (command != "t+") first->say("q00");
                if (!isReplaced) first.reset();
                SimCaller next(PORT);
                sim_RunFor(500);
                EXPECT_FALSE(rfBlock_OnAir().keyed);
                next.heard.clear();
                next.say(simController_Frame("q0"));
                EXPECT_EQ(next.heard, ".m0862103.069B\r.");
            }
        }
    });
}

TEST(PortCallers, AControllerThatHasGoneLeavesTheRadioAsStrongAsItWas) {
    withPort(pages_Default(), ports_commandPort, [] {
        SimCaller(PORT).say(simController_Frame("f071"));
        sim_RunFor(500);
        panel_Do("talk on");
        sim_RunFor(500);
        EXPECT_EQ(rfBlock_OnAir().powerMw, 5000u);
        panel_Do("talk off");
        sim_RunFor(500);

        {
            SimCaller caller(PORT);
            caller.say(simController_Frame("f075"));
            user_Presses("f3");  // the user wants low power
        }
        sim_RunFor(500);
        panel_Do("talk on");
        sim_RunFor(500);
        EXPECT_EQ(rfBlock_OnAir().powerMw, 1000u);
    });
}

TEST(PortCallers, AControllerMaySendAnyNumberOfCommandsAtOnce) {
    constexpr struct {
        bool isTrunked;
        const char* command;
    } cases[] = {{false, "d01"}, {true, "v0020"}};  // a call, keys
    for (const auto& [isTrunked, command] : cases) {
        SCOPED_TRACE(command);
        Personality pages = pages_Default();
        pages.set(radio_startsTrunked, 0, 0, isTrunked);
        withPort(pages, ports_commandPort, [command] {
            SimCaller caller(PORT);
            const std::string frame = simController_Frame(command);
            std::string frames;
            while (frames.size() < 11'000) frames += frame;
            caller.say(frames);
            sim_RunFor(3000);
            caller.heard.clear();
            caller.say(simController_Frame("q0"));
            EXPECT_EQ(caller.heard, ".m0862103.069B\r.");
        });
    }
}

// It would be acknowledged, though a full call log has turned it away.
TEST(PortCallers, AControllerThatHasGoneGetsNoTextsInTheUsersPlace) {
    withPort(pages_Default(), ports_commandPort, [] {
        {
            SimCaller caller(PORT);
            caller.say(simController_Frame("q0"));
            EXPECT_TRUE(dmrRx_ControllerTakesTexts());
        }
        sim_RunFor(500);
        EXPECT_FALSE(dmrRx_ControllerTakesTexts());
    });
}

// Such as the line of a telephone.
TEST(PortCallers, AControllerThatGoesLeavesSilentWhatOthersHaveSilenced) {
    withPort(pages_Default(), ports_commandPort, [] {
        panel_Do("carrier 440.1 -70");
        osMsg_Send(TASK_ID_PERS,
                   InputFunctionRequest{.function = INPUT_FN_SILENCE, .active = true});
        SimCaller(PORT).say(simController_Frame("q00"));
        sim_RunFor(1000);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker closed")) << audioPage_Text();
    });
}

// Open, it takes the channel from speech and messages.
TEST(PortCallers, ADataConnectionEndsWithItsController) {
    Personality pages = pages_Default();
    pages.set(dataLink_driver, 1, 0, DATA_LINK_DRIVER_FRAMED);
    pages.set(dataLink_frameLength, 1, 0, 5);
    withPort(pages, ports_commandPort, [] {
        const auto delay = [] { osMsg_PostCall(TASK_ID_PERS, [] { osTask_SleepMs(100); }); };
        const std::string open = simController_Frame("z001");
        enum { HANGS_UP, IS_REPLACED, IS_REPLACED_WHILE_IT_OPENS };
        for (const int how : {HANGS_UP, IS_REPLACED, IS_REPLACED_WHILE_IT_OPENS}) {
            SCOPED_TRACE(how);
            std::optional<SimCaller> first(PORT);
            if (how == IS_REPLACED_WHILE_IT_OPENS) delay();
            sock_TcpWrite(first->slot, open.data(), static_cast<uint16_t>(open.size()));
            sim_RunFor(20);
            if (how == IS_REPLACED_WHILE_IT_OPENS) delay();
            sim_RunFor(100);
            if (how == HANGS_UP) first.reset();
            SimCaller next(PORT);
            sim_RunFor(500);
            next.heard.clear();
            next.say(open);
            EXPECT_NE(next.heard.find("p0622010B"), std::string::npos) << next.heard;
        }
    });
}

// As "printf ... | nc" does.
TEST(PortCallers, WhoeverHangsUpBehindHisCommandIsHeardFirst) {
    withPort(pages_Default(), ports_commandPort, [] {
        const std::string commands = simController_Frame("f041") + simController_Frame("f91");
        {
            const SimCaller caller(PORT);
            osMsg_PostCall(TASK_ID_PERS, [] { osTask_SleepMs(100); });  // as it waits for the flash
            sock_TcpWrite(caller.slot, commands.data(), static_cast<uint16_t>(commands.size()));
        }
        sim_RunFor(1000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    });
}

TEST(PortCallers, AControllerThatHasGoneTalksNoMoreOnceAReportElsewhereIsOver) {
    constexpr uint16_t TRACKED = 5;  // its profile
    Personality pages = pages_Default();
    pages.set(reportTriggers_everySeconds, 0, 0, 10);
    pages.set(channel_profile, SIMPLEX, 0, TRACKED);
    pages.set(channel_reportTo, SIMPLEX, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
    pages.set(channel_reportChannel, SIMPLEX, 0, REPEATER);
    withPort(pages, ports_commandPort, [] {
        const std::string talk = simController_Frame("f91");
        while (!rfBlock_OnAir().keyed) sim_RunFor(20);
        EXPECT_EQ(scene_Transmits(), "Repeater");
        {
            const SimCaller caller(PORT);
            sock_TcpWrite(caller.slot, talk.data(), static_cast<uint16_t>(talk.size()));
        }
        sim_RunFor(3000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    });
}

// What follows the end of speech waits until that has left the air.
TEST(PortCallers, WhoeverHangsUpAsHeTalksAnewTalksNoMore) {
    withPort(pages_Default(), ports_commandPort, [] {
        const std::string again = simController_Frame("f90") + simController_Frame("f91");
        {
            SimCaller caller(PORT);
            caller.say(simController_Frame("f91"));
            EXPECT_TRUE(rfBlock_OnAir().keyed);
            sock_TcpWrite(caller.slot, again.data(), static_cast<uint16_t>(again.size()));
        }
        sim_RunFor(3000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    });
}

TEST(PortCallers, DataOfAControllerThatHasGoneGoOutAndTheNextOneCommands) {
    withPort(pages_Default(), ports_commandPort, [] {
        for (const uint32_t laterMs : {0, 1000, 10'000}) {
            SCOPED_TRACE(laterMs);
            {
                SimCaller caller(PORT);
                caller.say(simController_Frame("t+"));
                caller.say(std::string(300, 'x'));
            }
            EXPECT_TRUE(rfBlock_OnAir().keyed);
            sim_RunFor(laterMs);
            EXPECT_EQ(rfBlock_OnAir().keyed, laterMs < 1500);
            SimCaller next(PORT);
            next.heard.clear();
            next.say(simController_Frame("q0"));
            EXPECT_EQ(next.heard, ".m0862103.069B\r.");
            EXPECT_FALSE(rfBlock_OnAir().keyed);
        }
    });
}

TEST(PortCallers, ATerminalBeginsWithALineOfItsOwn) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    withPort(pages, ports_map27Port, [] {
        SimCaller(PORT).say("B0 8");
        SimCaller next(PORT);
        next.say("B083\r");
        const std::string version = terminalLink_ToHex(baseLib_VersionString());
        EXPECT_NE(next.heard.find("\r0603" + version), std::string::npos) << next.heard;
    });
}

TEST(PortCallers, ATerminalMayWriteAnyNumberOfLinesAtOnce) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_MPT);
    withPort(pages, ports_map27Port, [] {
        SimCaller caller(PORT);
        std::string lines;
        while (lines.size() < 11'000) lines += "90 0000\r";
        caller.say(lines);
        sim_RunFor(3000);
        sim_NewErrors();
        caller.heard.clear();
        caller.say("B083\r");
        const std::string version = terminalLink_ToHex(baseLib_VersionString());
        EXPECT_NE(caller.heard.find("0603" + version), std::string::npos) << caller.heard;
    });
}

TEST(PortCallers, ASessionEndsWithItsTerminal) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_MPT);
    pages.set(dataLink_frameLength, 0, 0, 5);
    withPort(pages, ports_map27Port, [] {
        SimCaller(PORT).say("90 0000\r");
        SimCaller next(PORT);
        next.heard.clear();
        next.say("90 0000\r");
        EXPECT_NE(next.heard.find("90000000\r"), std::string::npos) << next.heard;
    });
}

// A packet longer than the socket's ring, while the task that empties the ring writes it.
TEST(PortCallers, AComputerGetsLongPacketsAtOnceAndNoneOfAnEarlierCaller) {
    withPort(pages_Default(), dataPort_port, [] {
        const auto send = [](char letter) {
            sim_InNetworkTask([letter] {
                const uint32_t channel = periph_FindOwnerChannels(SERIAL_OWNER_DATA_PORT).first;
                const std::string packet(3000, letter);
                dataPort_Write(periph_ChannelDevice(channel), packet.data(), 3000);
            });
            sim_RunFor(1500);
        };
        {
            SimCaller first(PORT);
            first.say("AT\r");
            first.heard.clear();
            send('a');
            EXPECT_EQ(std::ranges::count(first.heard, 'a'), 3000);
        }
        send('b');
        SimCaller next(PORT);
        next.say("AT\r");
        EXPECT_EQ(next.heard.find('b'), std::string::npos);
        EXPECT_NE(next.heard.find("OK"), std::string::npos);
    });
}
