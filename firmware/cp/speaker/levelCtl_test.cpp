#include "cp/speaker/levelCtl.h"

#include <gtest/gtest.h>

#include "cp/speaker/audioArb.h"
#include "cp/speaker/audioChan.h"
#include "cp/task/cpMessages.h"
#include "sim/board/panel.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

constexpr uint16_t MINIMUM = 102;  // 8 of 20 steps

uint16_t sentLevel() { return dspChip_Word(dspChip_Last(119), 0); }

template <bool On>
void want(AudioSource source) {
    osMsg_Call<audioArb_SetRequest>(TASK_ID_CP, source, On);
    sim_RunFor(100);
}

}  // namespace

TEST(LevelCtl, KeepsAlertsAudibleAndOtherwiseObeys) {
    const struct {
        AudioSource source;
        uint8_t level;
        SpeakerLevelKind kind;
        uint16_t sent;
    } steps[] = {
        {AUDIO_SERIAL_REQUEST, 30, LEVEL_OF_USER, 30},
        {AUDIO_ALERTS, 30, LEVEL_OF_USER, MINIMUM},
        {AUDIO_ALERTS, 200, LEVEL_HELD, 200},
        {AUDIO_SERIAL_REQUEST, 30, LEVEL_OF_USER, 200},  // held
        {AUDIO_SERIAL_REQUEST, 40, LEVEL_RESTORED, 40},
    };
    RunningCp radio;
    radio.Start();
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        osMsg_Send(TASK_ID_CP, SpeakerLevel{.level = step.level, .levelKind = step.kind});
        want<true>(step.source);
        EXPECT_EQ(sentLevel(), step.sent);
        want<false>(step.source);
        EXPECT_EQ(sentLevel(), 0);
    }
}

TEST(LevelCtl, MakesAnAlertRightBehindAQuieterOneAsLoudAsItIs) {
    RunningCp radio;
    radio.Start();
    want<true>(AUDIO_ALERTS);
    EXPECT_EQ(sentLevel(), MINIMUM);
    osMsg_Call<levelCtl_SetMinimumLevel>(TASK_ID_CP, uint8_t{200});
    sim_RunFor(100);
    EXPECT_EQ(sentLevel(), 200);
}

TEST(LevelCtl, OpensTheSpeakerForWhoeverDemandsIt) {
    const auto text = [] { return panel_Do("audio").text.substr(0, sizeof "speaker open" - 1); };
    RunningCp radio;
    radio.Start();
    radio.Select(1);
    osMsg_Send(TASK_ID_CP, SpeakerLevel{.level = 7});  // not yet heard
    want<true>(AUDIO_SERIAL_REQUEST);
    EXPECT_EQ(text(), "speaker clos");
    osMsg_Send(TASK_ID_CP, SpeakerLevel{.level = 8});
    sim_RunFor(100);
    EXPECT_EQ(text(), "speaker open");
    osMsg_Send(TASK_ID_CP, SpeakerForceOff{PersMessage{.receiverUnit = 1}, true});
    sim_RunFor(100);
    EXPECT_EQ(text(), "speaker clos");
    osMsg_Send(TASK_ID_CP, SpeakerForceOff{PersMessage{.receiverUnit = 1}, false});
    want<false>(AUDIO_SERIAL_REQUEST);
    EXPECT_EQ(text(), "speaker clos");
    want<true>(AUDIO_MICROPHONE);  // plays elsewhere, unless it is told to use the speaker
    EXPECT_EQ(text(), "speaker clos");
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_SECOND_SPEAKER, 1);
    sim_RunFor(100);
    EXPECT_EQ(text(), "speaker open");
}

// An alert's channel waits until each unit that has a speaker says that it is open.
TEST(LevelCtl, AnswersOnceTheSpeakerIsOpen) {
    RunningCp radio;
    radio.Start();
    const auto activeAfter = [](uint32_t ms) {
        osMsg_Call<audioArb_SetRequest>(TASK_ID_CP, AUDIO_ALERTS, true);
        sim_RunFor(ms);
        const bool active = audioChan_IsActive(0);
        sim_RunFor(700);
        EXPECT_TRUE(audioChan_IsActive(0));
        want<false>(AUDIO_ALERTS);
        return active;
    };
    EXPECT_FALSE(activeAfter(30));
    EXPECT_TRUE(activeAfter(80));
    AudioUnitPresent silent{};  // a second unit that never answers
    silent.receiverUnit = 9;
    osMsg_Send(TASK_ID_CP, silent);
    EXPECT_FALSE(activeAfter(500));
}
