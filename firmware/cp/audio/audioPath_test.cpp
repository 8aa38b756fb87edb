#include "cp/audio/audioPath.h"

#include <gtest/gtest.h>

#include <utility>

#include "cp/audio/audioSources.h"
#include "cp/speaker/audioArb.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

constexpr ToneSequenceRecord sequence[] = {
    {.pattern = 0xF0F0, .slots = 8, .frequency1 = 8000, .slotMs = 20, .following = 1},
    {.pattern = 0x8000, .slots = 1, .frequency1 = 5000, .slotMs = 50},
};

std::string told;

template <char Name>
void done(AudioStatus status) {
    (told += Name) += std::to_string(status) + ' ';
}

const AudioItem tones = {AUDIO_SRC_TONE_SEQUENCE,
                         done<'t'>,
                         {.argument = reinterpret_cast<uintptr_t>(sequence), .holdMs = 50}};
const AudioItem silence = {AUDIO_SRC_PAUSE, done<'p'>, {.argument = 100}};
const AudioItem missing = {AUDIO_SRC_VA_SLOT, done<'m'>, {.argument = 9999}};
const AudioItem endless = {AUDIO_SRC_DSP_TONE, done<'e'>, {.argument = 1000}};

template <size_t Count>
void play(const AudioItem (&items)[Count], uint32_t ms) {
    EXPECT_EQ(audioPath_Enqueue(Count, items), AUDIO_PATH_PLAYS);
    sim_RunFor(ms);
}

struct AudioPath : testing::Test {
    AudioPath() {
        radio.Start();
        audioPath_SetActivityHook([](bool active) { told += active ? "on " : "off "; });
    }
    RunningCp radio;
};

}  // namespace

TEST_F(AudioPath, PlaysAllThatItCan) {
    radio.Traffic();
    play({tones, missing, silence}, 1000);
    EXPECT_EQ(std::exchange(told, {}), "on t0 m3 p0 off ");
    std::string segments;  // equal slots are one
    const std::string traffic = radio.Traffic();
    for (size_t at = 0; (at = traffic.find("11: 0000 ", at)) != std::string::npos; at++) {
        const std::string ms = traffic.substr(at + 29, 4);
        if (ms != "0000") segments += traffic.substr(at + 9, 5) + ms + ' ';
    }
    EXPECT_EQ(segments, "1F40 0050 3A98 0050 1388 0032 ");

    play({tones}, 300);
    play({tones}, 1000);  // while it still has the speaker
    EXPECT_EQ(std::exchange(told, {}), "on t0 t0 off ");
    const AudioItem unknown = {AUDIO_SRC_KINDS};
    EXPECT_EQ(audioPath_Enqueue(1, &unknown), AUDIO_PATH_BAD_REQUEST);
}

TEST_F(AudioPath, StopsWhenItIsTold) {
    constexpr uint32_t AFTER_MS[] = {0, 10, 30, 100, 150, 200, 250, 300, 400, 500, 600};
    for (const uint32_t ms : AFTER_MS) {
        SCOPED_TRACE(ms);
        play({tones, silence, endless, tones}, ms);
        told = "";
        audioPath_AbortAll(done<'a'>);
        sim_RunFor(400);
        EXPECT_NE(told.find("a7 "), std::string::npos) << told;
        told = "";
        play({silence}, 500);
        EXPECT_EQ(std::exchange(told, {}), "on p0 off ");
    }
}

TEST_F(AudioPath, GivesUpWhenNobodyLeavesItTheSpeaker) {
    audioArb_RegisterClient(AUDIO_MICROPHONE, {.stop = [](uint32_t) {}});
    osMsg_Call<audioArb_SetRequest>(TASK_ID_CP, AUDIO_MICROPHONE, true);
    sim_RunFor(100);
    play({tones, silence}, 200);
    EXPECT_EQ(std::exchange(told, {}), "t7 p7 ");
    osMsg_Call<audioArb_SetRequest>(TASK_ID_CP, AUDIO_MICROPHONE, false);
    audioArb_PostReleased(AUDIO_MICROPHONE);
    sim_RunFor(100);
    play({silence}, 500);
    EXPECT_EQ(std::exchange(told, {}), "on p0 off ");
}
