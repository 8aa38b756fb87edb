// From a request to what sounds, in a whole radio.
#include "cp/audio/alertTones.h"

#include <gtest/gtest.h>

#include <cstring>
#include <utility>

#include "personality/pages.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "sim/board/panel.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"

namespace {

std::string told;

void note(const AlertStarted& alert) { told += std::to_string(alert.tone) + ' '; }
void hear(uint32_t tone, AlertKind, uint16_t) { told += '(' + std::to_string(tone) + ") "; }

template <uint16_t Tone, AlertAction Action = ALERT_START>
void ask() {
    AlertRequest request{};
    request.requestKind = ALERT_TONE;
    request.event = Tone;
    request.action = Action;
    osMsg_Send(TASK_ID_PERS, request);
}
template <AlertSwitch Command>
void command() {
    AlertCommand message{};
    message.command = Command;
    osMsg_Send(TASK_ID_PERS, message);
}
template <bool On>
void suppress() {
    AlertSuppress message{};
    message.suppress = On;
    osMsg_Send(TASK_ID_PERS, message);
}

void play(const std::function<void()>& program, const Personality& pages = pages_Default()) {
    ASSERT_EQ(sim_Boot(~0u, [&] { sim_StartDatabases(pages); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [&] {
        sim_StartRadio();
        sim_RunFor(2000);
        alertQ_SetEventTones([](uint16_t event) -> uint32_t { return event; });
        alertQ_SetStartHook(note);
        program();
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

}  // namespace

TEST(AlertTones, SoundInTheOrderOfTheirPriority) {
    const struct {
        void (*actions[4])();  // one after the other, at once
        const char* told;
    } steps[] = {
        {{ask<34>}, "34 "},
        {{ask<46>, ask<34>, ask<35>}, "46 34 35 "},
        {{ask<34>, ask<46>, ask<82>}, "34 82 46 "},
        {{ask<99>}, ""},                          // the radio has no such tone
        {{ask<34>, ask<46>, ask<81>}, "34 81 "},  // "go ahead" silences all others
        {{ask<48>}, "48 48 "},                    // until it is stopped,
        {{ask<82>}, "82 48 48 "},                 // or a more urgent one wants to be heard
        {{ask<48, ALERT_STOP>}, ""},
        {{command<ALERTS_OFF>, ask<34>}, ""},
        {{command<ALERTS_ON>, suppress<true>, ask<46>, ask<35>}, "35 "},
        {{suppress<false>, ask<46>}, "46 "},
    };
    play([&] {
        for (const auto& step : steps) {
            SCOPED_TRACE(&step - steps);
            for (auto action : step.actions) {
                if (action) action();
            }
            sim_RunFor(200);
            EXPECT_EQ(panel_Do("audio").text == "speaker closed\n", *step.told == 0);
            sim_RunFor(2800);
            EXPECT_EQ(std::exchange(told, {}), step.told);
        }
    });
}

// An alert takes his microphone off the air.
TEST(AlertTones, ALongOneDoesntSilenceWhoeverTalks) {
    play([] {
        panel_Do("talk on");
        sim_RunFor(500);
        ask<48>();
        sim_RunFor(2000);
        EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_MICROPHONE));
        sim_RunFor(3000);
        EXPECT_EQ(std::exchange(told, {}), "48 ");
        panel_Do("talk off");
        sim_RunFor(2800);
        EXPECT_EQ(std::exchange(told, {}), "48 48 ");
        panel_Do("talk on");
        sim_RunFor(400);
        EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_MICROPHONE));
        sim_RunFor(1600);
        ask<48, ALERT_STOP>();
        panel_Do("talk off");
        sim_RunFor(3000);
        EXPECT_EQ(std::exchange(told, {}), "");
        ask<ALERT_TONE_EMERGENCY>();
        sim_RunFor(100);
        panel_Do("talk on");
        sim_RunFor(400);
        EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_MICROPHONE));
    });
}

// One that repeats would begin again and again at the same moment.
TEST(AlertTones, AreNotPlayedIfTheyTakeNoTime) {
    const struct {
        uint32_t slots, slotMs;
        const char* told;
    } cases[] = {{0, 100, ""}, {16, 0, ""}, {16, 0x1000, "48 "}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        Personality pages = pages_Default();
        for (size_t i = 0; i < pages.of(*pages.schema->find("tonePattern")).size(); i++) {
            pages.set(tonePattern_slots, i, 0, 0xFFFF);
            pages.set(tonePattern_slotCount, i, 0, row.slots);
            pages.set(tonePattern_slotMs, i, 0, row.slotMs);
        }
        play(
            [&] {
                ask<48>();
                sim_RunFor(3000);
                EXPECT_EQ(std::exchange(told, {}), row.told);
            },
            pages);
    }
}

// Whoever has set up a tone to repeat that nothing stops would hear nobody any more.
TEST(AlertTones, OnlyRepeatWhereTheyAreStopped) {
    Personality pages = pages_Default();
    for (size_t i = 0; i < pages.of(*pages.schema->find("alertTone")).size(); i++)
        pages.set(alertTone_repeats, i, 0, 1);
    play(
        [] {
            ask<ALERT_TONE_EMERGENCY>();
            sim_RunFor(6000);
            EXPECT_EQ(std::exchange(told, {}), "111 ");
            ask<ALERT_TONE_EMERGENCY_RING>();
            sim_RunFor(4000);
            EXPECT_GT(std::exchange(told, {}).size(), strlen("49 "));
        },
        pages);
}

// A processor that is held up for too long loses what the DSP tells it.
TEST(AlertTones, EndAlsoWhenTheDspIsNotHeard) {
    play([] {
        ask<34>();
        sim_RunFor(60);
        {
            const SchedulerLock lock;
            for (int i = 0; i < 20; i++) dspChip_ReportWords(DSP_EVENT_TEST, 0);
            osClock_BusyWaitUs(200'000);
        }
        sim_RunFor(1000);
        EXPECT_EQ(panel_Do("audio").text, "speaker closed\n");
        ask<35>();
        sim_RunFor(1000);
        EXPECT_EQ(std::exchange(told, {}), "34 35 ");
    });
}

TEST(AlertTones, TellWhenAllMayGoAhead) {
    play([] {
        osMsg_Call<alertQ_Play>(TASK_ID_PERS, ALERT_TONE_CALL_ENDS, hear, 0);
        alertQ_SetFollowUpGate(true);
        alertQ_ArmFollowUp([] { told += "go "; });
        sim_RunFor(2000);
        EXPECT_EQ(std::exchange(told, {}), "46 (46) 81 go ");

        // Whoever waits for it also goes on when it is not to sound any more.
        for (void (*silence)() : {command<ALERTS_OFF>, ask<81, ALERT_STOP>}) {
            command<ALERTS_ON>();
            sim_RunFor(100);
            {
                const SchedulerLock lock;
                alertQ_ArmFollowUp([] { told += "go "; });
                silence();
            }
            sim_RunFor(1000);
            EXPECT_EQ(std::exchange(told, {}), "go ");
        }
        command<ALERTS_ON>();
        ask<48>();
        sim_RunFor(300);
        alertQ_Pause(true, [] { told += "off "; });
        sim_RunFor(1000);
        ask<34>();
        sim_RunFor(1000);
        EXPECT_EQ(std::exchange(told, {}), "48 off ");
    });
}
