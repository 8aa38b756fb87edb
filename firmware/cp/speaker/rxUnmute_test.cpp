// From a carrier on the air to the open speaker.
#include "cp/speaker/rxUnmute.h"

#include <gtest/gtest.h>

#include "cp/channel/signallingMode.h"
#include "cp/task/cpMessages.h"
#include "sim/air/air.h"
#include "sim/board/panel.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"
#include "sim/testing/twoRadios.h"

namespace {

constexpr uint16_t SIMPLEX = 1, CTCSS = 3;
constexpr uint16_t OWN = 885, FOREIGN = 1000;  // tones, 0.1 Hz
constexpr uint8_t VOLUME = 128;

void hear(uint16_t channel, uint16_t tone) {
    air_PutTestCarrier(channel == CTCSS ? 449'400'000 : 440'100'000, -800, tone);
}
void hearNothing() { air_PutTestCarrier(0, 0, 0); }

bool isOpen() { return panel_Do("audio").text.starts_with("speaker open"); }

struct RxUnmute : testing::Test {
    RxUnmute() {
        radio.Start();
        osMsg_Send(TASK_ID_CP, SpeakerLevel{.level = VOLUME});
    }
    RunningCp radio;
};

}  // namespace

TEST_F(RxUnmute, OpensTheSpeakerForWhatTheUserMayHear) {
    const struct {
        uint16_t channel;
        uint32_t level;  // of the channel, as the monitor key sets it
        uint16_t tone;
        bool open;
    } rows[] = {
        {SIMPLEX, 0, 0, true},      {SIMPLEX, 0, FOREIGN, true}, {CTCSS, 0, OWN, true},
        {CTCSS, 0, FOREIGN, false}, {CTCSS, 0, 0, false},        {CTCSS, 1, FOREIGN, false},
        {CTCSS, 2, FOREIGN, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        radio.Select(row.channel);
        convSig_SetPersValue(row.level);
        sim_RunFor(100);
        EXPECT_FALSE(isOpen());
        hear(row.channel, row.tone);
        sim_RunFor(300);
        EXPECT_EQ(isOpen(), row.open);
        hearNothing();
        sim_RunFor(100);
        EXPECT_FALSE(isOpen());
    }
    convSig_SetPersValue(CHANNEL_LEVEL_MONITOR);  // noise, too
    sim_RunFor(100);
    EXPECT_TRUE(isOpen());
}

TEST_F(RxUnmute, SaysWhatIsHeardAndWhenItIsOver) {
    radio.Select(CTCSS);
    hear(CTCSS, OWN);
    sim_RunFor(150);  // so long takes the tone, and then the speaker 50 ms
    EXPECT_EQ(panel_Do("audio").text, "speaker closed\n");
    sim_RunFor(80);
    EXPECT_EQ(panel_Do("audio").text, "speaker open, level 128, tone 88.5 Hz, 449.4000 MHz\n");
    hear(CTCSS, 0);  // the end of a transmission: first the tone, then the carrier
    sim_RunFor(60);
    EXPECT_EQ(panel_Do("audio").text, "speaker closed\n");
}

TEST_F(RxUnmute, HearsNothingWhileItTransmits) {
    radio.Select(SIMPLEX);
    convSig_SetPersValue(CHANNEL_LEVEL_MONITOR);
    sim_RunFor(100);
    EXPECT_TRUE(isOpen());
    osMsg_Send(TASK_ID_CP, TxRequest{});
    sim_RunFor(100);
    EXPECT_FALSE(isOpen());
    osMsg_Send(TASK_ID_CP, TxCancel{});
    sim_RunFor(200);
    EXPECT_TRUE(isOpen());
}

TEST_F(RxUnmute, FollowsTestModeAndThenTheRuleAgain) {
    radio.Select(SIMPLEX);
    const auto set = [](UnmuteOverride override) {
        osMsg_Call<rxUnmute_SetOverride>(TASK_ID_CP, override);
        sim_RunFor(100);
        return isOpen();
    };
    EXPECT_TRUE(set(UNMUTE_FORCED_OPEN));
    EXPECT_FALSE(set(UNMUTE_AUTOMATIC));
    hear(SIMPLEX, 0);
    sim_RunFor(100);
    EXPECT_FALSE(set(UNMUTE_FORCED_MUTE));
    EXPECT_TRUE(set(UNMUTE_AUTOMATIC));
    rxUnmute_PostHuntHold(HUNT_HOLD_IN_CALL);
    sim_RunFor(100);
    EXPECT_FALSE(isOpen());
}

TEST(Speech, IsHeardByTheOtherRadio) {
    const struct {
        uint16_t channel;
        uint32_t opensMs;  // at the latest, after the press
    } rows[] = {{SIMPLEX, 90}, {CTCSS, 230}};
    constexpr uint32_t SPEECH_MS = 1000, CLOSES_MS = 60;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.channel);
        const auto talk = [&row] {
            RunningCp radio;
            radio.Start();
            radio.Select(row.channel);
            sim_RunFor(100);
            osMsg_Send(TASK_ID_CP, TxRequest{});
            cyg_thread_delay(SPEECH_MS / 10);
            osMsg_Send(TASK_ID_CP, TxCancel{});
            sim_RunFor(500);
        };
        const auto listen = [&row] {  // it has started at the same time
            RunningCp radio;
            radio.Start();
            osMsg_Send(TASK_ID_CP, SpeakerLevel{.level = VOLUME});
            radio.Select(row.channel);
            sim_RunFor(100);
            uint32_t opened = 0, closed = 0;
            for (uint32_t ms = 10; ms <= SPEECH_MS + 200; ms += 10) {
                cyg_thread_delay(1);
                if (isOpen() && opened == 0) opened = ms;
                if (isOpen()) closed = ms + 10;
            }
            EXPECT_GT(opened, 0u);
            EXPECT_LE(opened, row.opensMs);
            EXPECT_LE(closed, SPEECH_MS + CLOSES_MS);
        };
        sim_TwoRadios(talk, listen);
    }
}
