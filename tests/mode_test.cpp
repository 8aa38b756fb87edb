// Which mode the whole radio comes up in, and how it goes off.
#include <gtest/gtest.h>

#include "cp/task/powerDown.h"
#include "hal/serial/serialChannels.h"
#include "pers/calls/serviceWords.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/controls.h"
#include "settings/ports.h"
#include "settings/radio.h"
#include "sim/board/panel.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simBoot.h"

namespace {

void expectStart(char command, PersMode mode, StartStatus status) {
    SCOPED_TRACE(command);
    const SimEnd end = sim_Boot(~0u, [=] {
        sim_StartRadio(command);
        sim_RunFor(2000);
        EXPECT_EQ(sysman_GetModeHandlerIndex(), mode);
        EXPECT_EQ(sysman_GetStartStatus(), status);
        EXPECT_EQ(sysErr_FatalCounter(), 0);
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

// --- A radio that restarts: the last note tells how long it took.

uint64_t began;
void noteTime(SimEvent* event) {
    sim_Note(static_cast<uint32_t>(osClock_RawToMs(simClock_Now() - began)));
    simClock_At(event, simClock_Now() + osClock_MsToRaw(10));
}
SimEvent noting{.run = noteTime};

void answer(void (*done)()) { done(); }
void keepSilent(void (*)()) {}

template <PowerDownClient Client>
void registerClient() {
    ASSERT_TRUE(powerDown_RegisterClient(Client));
}

// It is off if it restarts then.
void pressEmergencyButtonAfter(uint32_t ms, const char* command = "line 33 1") {
    static const char* pressed;
    pressed = command;
    static SimEvent press{.run = [](SimEvent*) { panel_Do(pressed); }};
    simClock_At(&press, simClock_Now() + osClock_MsToRaw(ms));
    sim_RunFor(ms + 10'000);
}

}  // namespace

TEST(Mode, FollowsSettingsAndBootLoader) {
    expectStart(0, PERS_MODE_MINIMAL, START_WITHOUT_SETTINGS);
    expectStart('%', PERS_MODE_MINIMAL, START_WITHOUT_SETTINGS);
    sim_MakeRadio();
    expectStart(0, PERS_MODE_NORMAL, START_TO_PROGRAM);
    expectStart('%', PERS_MODE_RESTRICTED, START_TO_PROGRAM);
    expectStart('#', PERS_MODE_MINIMAL, START_TO_PROGRAM);
    expectStart('!', PERS_MODE_MINIMAL, START_BY_MARK_11);
}

TEST(Mode, ARestartWaitsForModulesButNotForEver) {
    sim_MakeRadio();
    const struct {
        void (*addClient)();
        uint32_t leastMs;
        uint32_t mostMs;
    } rows[] = {{registerClient<answer>, 0, 1000}, {registerClient<keepSilent>, 4900, 5100}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.leastMs);
        const SimEnd end = sim_Boot(~0u, [&] {
            sim_StartRadio();
            sim_RunFor(2000);
            osMsg_PostCall(TASK_ID_PERS, row.addClient);
            began = simClock_Now();
            noteTime(&noting);
            powerDown_RequestOnce();
            sim_RunFor(20'000);
        });
        EXPECT_EQ(end, SIM_RESTARTED);
        EXPECT_GE(sim_Noted(), row.leastMs);
        EXPECT_LE(sim_Noted(), row.mostMs);
    }
}

TEST(Mode, AnotherModeHoldsForOneStart) {
    Personality radio = pages_Default();
    radio.set(radio_startsIn, 0, 0, 0);
    sim_MakeRadio(radio);
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        sim_RunFor(2000);
        osMsg_Call<pers_PostRequest1d38>(TASK_ID_PERS, START_MODE_TRUNKED, SELECTION_CURRENT, true);
        sim_RunFor(20'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
    expectStart(0, PERS_MODE_TRUNKED, START_TO_PROGRAM);
    expectStart(0, PERS_MODE_NORMAL, START_TO_PROGRAM);
}

TEST(Mode, OfARadioThatIsOffIsNormalOnceAnEmergencyButtonIsPressed) {
    constexpr uint16_t SECOND_BUTTON = 8;
    Personality radio = pages_Default();
    radio.set(ioLine_line, SECOND_BUTTON, 0, 27);
    radio.set(ioLine_function, SECOND_BUTTON, 0, INPUT_FN_EMERGENCY);
    for (const char* press : {"line 36 1", "line 33 1"}) {
        SCOPED_TRACE(press);
        sim_MakeRadio(radio);
        const SimEnd end = sim_Boot(~0u, [press] {
            sim_StartRadio();
            sim_RunFor(2000);
            panel_Do("ignition off");
            pressEmergencyButtonAfter(20'000, press);
        });
        EXPECT_EQ(end, SIM_RESTARTED);
    }
    const SimEnd endWithoutIgnition = sim_Boot(~0u, [] {
        panel_Do("ignition off");
        panel_Do("line 33 1");
        sim_RestartRadio();
        sim_RunFor(5000);
        ASSERT_TRUE(sysman_IsInEmergency());
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        // It goes off meanwhile, and the button, which is still down, doesn't wake it again.
        static SimEvent release{.run = [](SimEvent*) {
            sim_Note(1);
            panel_Do("line 33 0");
        }};
        simClock_At(&release, simClock_Now() + osClock_MsToRaw(400'000));
        pressEmergencyButtonAfter(420'000);
    });
    EXPECT_EQ(endWithoutIgnition, SIM_RESTARTED);
    EXPECT_EQ(sim_Noted(), 1u);
}

TEST(Mode, OfARadioThatGetsItsSupplyWithoutIgnitionIsNormalOnceAnEmergencyButtonIsPressed) {
    sim_MakeRadio();
    const SimEnd end = sim_Boot(~0u, [] {
        panel_Do("ignition off");
        sim_StartRadio();
        pressEmergencyButtonAfter(20'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
}

// It starts where it was disabled, so it would restart for as long as it stays there.
TEST(Mode, OfADisabledRadioIsLeftAloneByAPlaceThatWantsAnotherOne) {
    Personality radio = pages_Default();
    fleetUser_Program(radio, 1);
    sim_MakeRadio(radio);
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        sim_RunFor(2000);
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED);
        panel_Do("gnss fix 48.1 8.25");
        sim_RunFor(20'000);
        EXPECT_EQ(simPanel_Text(), "This radio has / been disabled");
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

// Also if it begins while the radio goes down, and once the radio has stopped by a fault.
TEST(Mode, AnEmergencyOutlastsARestart) {
    constexpr uint32_t FAULT = 1000;
    const auto expectEmergency = [](bool isOn, bool isSilent) {
        const SimEnd end = sim_Boot(~0u, [=] {
            sim_RestartRadio();
            sim_RunFor(8000);
            EXPECT_EQ(sysman_IsInEmergency(), isOn);
            EXPECT_EQ(emergency_GetKind() == EMERGENCY_KIND_SILENT, isOn && isSilent);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
            sim_RunFor(5000);
            EXPECT_FALSE(sysman_IsInEmergency());
        });
        EXPECT_EQ(end, SIM_FINISHED);
    };
    for (const uint32_t ms : {0u, 5u, 20u, 50u, 100u, 200u, FAULT}) {
        for (const bool isSilent : {false, true}) {
            SCOPED_TRACE(std::to_string(ms) + (isSilent ? " ms, silent" : " ms"));
            sim_MakeRadio();
            const SimEnd end = sim_Boot(~0u, [=] {
                sim_StartRadio();
                sim_RunFor(3000);
                if (ms != FAULT)
                    osMsg_Call<pers_PostRequest1d38>(TASK_ID_PERS, START_MODE_CONVENTIONAL, 0u,
                                                     true);
                if (ms != 0) sim_RunFor(ms);
                pers_PostFor(
                    REQUESTER_UI,
                    EmergencyRequest{.code = isSilent ? EMERGENCY_START_SILENT : EMERGENCY_START});
                sim_RunFor(2000);
                if (ms == FAULT) sysErr_FatalStop();
                sim_RunFor(20'000);
            });
            EXPECT_EQ(end, ms == FAULT ? SIM_STOPPED : SIM_RESTARTED);
            expectEmergency(true, isSilent);
            expectEmergency(false, isSilent);
        }
    }
}

TEST(Mode, AnEmergencyThatIsEndedWhileTheRadioGoesDownIsOver) {
    for (const uint32_t ms : {0u, 5u, 20u, 50u, 100u, 200u}) {
        for (const EmergencyRequestCode request : {EMERGENCY_TOGGLE, EMERGENCY_CANCEL}) {
            SCOPED_TRACE(std::to_string(ms) + " ms, request " + std::to_string(request));
            sim_MakeRadio();
            const SimEnd end = sim_Boot(~0u, [=] {
                sim_StartRadio();
                sim_RunFor(3000);
                pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
                sim_RunFor(3000);
                pers_Post(RestartRequest{.reason = RESTART_ASKED_FOR});
                if (ms != 0) sim_RunFor(ms);
                pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = request});
                sim_RunFor(20'000);
            });
            EXPECT_EQ(end, SIM_RESTARTED);
            const SimEnd next = sim_Boot(~0u, [] {
                sim_RestartRadio();
                sim_RunFor(8000);
                EXPECT_FALSE(sysman_IsInEmergency());
            });
            EXPECT_EQ(next, SIM_FINISHED);
        }
    }
}

TEST(Mode, GivesAPortToWhomTheSettingsName) {
    ASSERT_EQ(sim_Boot(~0u,
                       [] {
                           Personality radio = pages_Default();
                           radio.set(dataPort_port, 0, 0, 1);
                           sim_StartDatabases(radio);
                       }),
              SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        sim_RunFor(2000);
        EXPECT_TRUE(periph_ChannelOwner(SERIAL_OWNER_DATA_PORT, 1));
    });
    EXPECT_EQ(end, SIM_FINISHED);
}
