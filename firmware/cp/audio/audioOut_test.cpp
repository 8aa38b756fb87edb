#include "cp/audio/audioOut.h"

#include <gtest/gtest.h>

#include <utility>

#include "cp/audio/btAudio.h"
#include "hal/dsp/dspCommands.h"
#include "settings/radio.h"
#include "sim/board/panel.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

uint16_t boost() { return dspChip_Word(dspChip_Last(87), 0); }
std::string where() {
    const std::string text = panel_Do("audio").text;
    return text == "speaker closed\n" ? "nowhere" : text.substr(0, text.find_first_of(" ,"));
}
void post(void (*action)()) {
    osMsg_PostCall(TASK_ID_CP, action);
    sim_RunFor(20);
}

int linkRequests;
void (*linkOpened)(bool success);

}  // namespace

TEST(AudioOut, PlaysWhereThereIsSomebodyToHear) {
    Personality personality = pages_Default();
    personality.set(options_boostInternal, 0, 0, 1);
    RunningCp radio(personality);
    radio.Start();
    btAudio_SetConnector([](void (*opened)(bool)) {
        linkRequests++;
        linkOpened = opened;
    });
    audioOut_Init();
    post([] {
        dsp_Cmd119(100);
        audioOut_SetSpeakerSelection(SPEAKER_SELECT_ON);
    });
    EXPECT_EQ(where(), "speaker");
    EXPECT_EQ(boost(), 15024);

    audioOut_PostBtConnected(0);  // without audio
    sim_RunFor(20);
    EXPECT_EQ(where(), "speaker");
    audioOut_PostBtConnected(1);
    sim_RunFor(20);
    EXPECT_EQ(where(), "headset");
    EXPECT_EQ(boost(), 7512);
    EXPECT_EQ(linkRequests, 1);
    post(audioMode_Set2);
    EXPECT_EQ(linkRequests, 1);  // one at a time
    linkOpened(false);
    post(audioMode_Set0);
    EXPECT_EQ(where(), "speaker");
    post(audioMode_Set2);
    EXPECT_EQ(linkRequests, 2);
    linkOpened(true);
    sim_RunFor(20);
    EXPECT_EQ(where(), "headset");

    audioOut_PostTestSetting(0, 4);  // silence
    sim_RunFor(20);
    EXPECT_EQ(where(), "nowhere");
    audioOut_PostBtDisconnected();
    sim_RunFor(20);
    EXPECT_EQ(where(), "nowhere");
    audioOut_PostTestSetting(3, 4);
    sim_RunFor(20);
    EXPECT_EQ(where(), "speaker");
}

TEST(AudioOut, AHeadsetThatEndsItsSoundLinkIsAskedAgainForTheNextTalker) {
    RunningCp radio;
    radio.Start();
    btAudio_SetConnector([](void (*opened)(bool)) {
        linkRequests++;
        linkOpened = opened;
    });
    audioOut_Init();
    const auto heardBy = [](void (*answer)()) {
        post([] { audioOut_SetSpeakerSelection(SPEAKER_SELECT_IDLE); });
        post([] {
            dsp_Cmd119(100);
            audioOut_SetSpeakerSelection(SPEAKER_SELECT_READY);
        });
        answer();
        post([] { audioOut_SetSpeakerSelection(SPEAKER_SELECT_ON); });
        return where();
    };
    audioOut_PostBtConnected(1);
    sim_RunFor(20);
    EXPECT_EQ(heardBy([] { linkOpened(true); }), "headset");
    btAudio_OnLinkEnded();
    sim_RunFor(20);
    EXPECT_EQ(where(), "speaker") << "the rest of his speech";
    EXPECT_EQ(heardBy([] { linkOpened(false); }), "speaker");
    EXPECT_EQ(heardBy([] { linkOpened(true); }), "headset");
    EXPECT_EQ(heardBy([] {}), "headset");
    EXPECT_EQ(linkRequests, 3);
}
