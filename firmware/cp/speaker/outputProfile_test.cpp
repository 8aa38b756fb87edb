#include "cp/speaker/outputProfile.h"

#include <gtest/gtest.h>

#include "cp/audio/audioOut.h"
#include "cp/speaker/audioProf.h"
#include "cp/task/cpMessages.h"
#include "settings/controls.h"
#include "sim/air/air.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

constexpr uint32_t MICROPHONE = 0, HEADSET = 2, NOBODY = 3;  // who talks
constexpr uint32_t WHILE_BUSY = 1, WHILE_NOBODY_TALKS = 4;

uint16_t sent(uint16_t command, size_t word = 0) {
    return dspChip_Word(dspChip_Last(command), 0, word);
}
// The DSP is told what to keep quiet.
std::string outputs() { return std::string(sent(33) ? "" : "1") + (sent(34) ? "" : "2"); }

}  // namespace

TEST(OutputProfile, SwitchesItsOutputsByConditionAndByHand) {
    Personality personality = pages_Default();
    personality.set(audioPath_firstCondition, 0, 0, WHILE_NOBODY_TALKS);
    personality.set(audioPath_secondCondition, 0, 0, WHILE_BUSY);
    RunningCp radio(personality);
    radio.Start();
    radio.Select(1);
    EXPECT_EQ(outputs(), "1");
    air_PutTestCarrier(440'100'000, -800, 0);
    sim_RunFor(100);
    EXPECT_EQ(outputs(), "12");
    const struct {
        OutputMaskBit bit;
        bool on;
        const char* outputs;
    } steps[] = {
        {OUTPUT_2_FORCED_OFF, true, "1"},   {OUTPUT_2_FORCED_ON, true, "12"},  // the last one
        {OUTPUT_2_FORCED_ON, false, "1"},   {OUTPUT_2_FORCED_OFF, false, "12"},
        {OUTPUT_1_FORCED_OFF, true, "2"},   {OUTPUT_1_FORCED_ON, true, "12"},
        {OUTPUT_1_FORCED_OFF, false, "12"}, {OUTPUT_1_FORCED_ON, false, "12"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        radioSvc_PostMaskBit(step.bit, step.on);
        sim_RunFor(20);
        EXPECT_EQ(outputs(), step.outputs);
    }
    osMsg_Send(TASK_ID_CP, TalkSourceInUse{.source = MICROPHONE});
    sim_RunFor(20);
    EXPECT_EQ(outputs(), "2");
}

TEST(OutputProfile, PlaysAsThePersonalityHasItForWhoTalks) {
    constexpr uint16_t HEADSET_PATH = 1, MISSING = 77;
    Personality personality = pages_Default();
    personality.set(audioPath_talkAudio, 0, 0, 2);
    personality.set(audioPath_talkAudio, HEADSET_PATH, 0,
                    9);  // by itself: in the headset, when there is one
    personality.set(transmitKey_audio, HEADSET, 0, HEADSET_PATH);
    personality.set(transmitKey_audio, 1, 0, MISSING);
    RunningCp radio(personality);
    radio.Start();
    const auto modeFor = [](uint32_t source, bool overBluetooth) {
        osMsg_Send(TASK_ID_CP, TalkSourceInUse{.source = source, .overBluetooth = overBluetooth});
        sim_RunFor(20);
        return sent(120);
    };
    EXPECT_EQ(sent(142, 2), 21);
    EXPECT_EQ(modeFor(MICROPHONE, false), 1);
    EXPECT_EQ(modeFor(HEADSET, true), 2);
    audioOut_PostBtDisconnected();
    sim_RunFor(20);
    EXPECT_EQ(sent(120), 0);
    EXPECT_EQ(modeFor(1, false), 1);
    EXPECT_EQ(modeFor(NOBODY, false), 1);
}

TEST(AudioProf, KeepsGainsInTheirRange) {
    RunningCp radio;
    radio.Start();
    const struct {
        int16_t offset;
        uint16_t gainA, gainB;
    } rows[] = {{0, 21, 16}, {10, 28, 26}, {-18, 3, 0}};
    for (const auto& row : rows) {
        osMsg_Call<audioProf_SetConfig>(TASK_ID_CP, AudioProfileConfig{.offsetMode1 = row.offset});
        sim_RunFor(10);
        EXPECT_EQ(sent(142, 2), row.gainA);
        EXPECT_EQ(sent(142, 3), row.gainB);
    }
}
