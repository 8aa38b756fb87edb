#include "cp/speaker/audioArb.h"

#include <gtest/gtest.h>

#include <utility>

#include "cp/speaker/audioChan.h"
#include "sim/air/air.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

std::string nameOf(uint32_t source) {
    switch (source) {
        case AUDIO_APPLICATION:
            return "application";
        case AUDIO_SIDETONE:
            return "sidetone";
        case AUDIO_ALERTS:
            return "alert";
        case AUDIO_MICROPHONE:
            return "microphone";
    }
    return "?";
}

std::string told;

template <AudioSource Source>
constexpr AudioClientOps client = {
    .start = [](uint32_t) { told += nameOf(Source) + " starts, "; },
    .active = [](uint32_t) { told += nameOf(Source) + " plays, "; },
    .stop =
        [](uint32_t) {
            told += nameOf(Source) + " stops, ";
            audioArb_PostReleased(Source);
        },
};

void hearOfChange(bool active, uint16_t requests, uint16_t inhibits) {
    told += active ? "on for" : "off for";
    for (const uint32_t source :
         {AUDIO_APPLICATION, AUDIO_SIDETONE, AUDIO_ALERTS, AUDIO_MICROPHONE}) {
        if (requests & 1u << source) told += " " + nameOf(source);
    }
    told += inhibits == 1u << AUDIO_VOTE_SILENCE ? " (silenced), " : ", ";
}

std::string activeChannels() {
    std::string channels;
    for (uint32_t channel = 0; channel < AUDIO_CHANNELS; channel++) {
        if (audioChan_IsActive(channel)) channels += std::to_string(channel);
    }
    return channels;
}

void set(void (*operation)(AudioSource, bool), AudioSource source, bool on) {
    static std::pair<AudioSource, bool> bit;
    static void (*put)(AudioSource, bool);
    bit = {source, on};
    put = operation;
    osMsg_PostCall(TASK_ID_CP, [] { put(bit.first, bit.second); });
}

}  // namespace

TEST(AudioArb, GivesTheAudioToTheHighestSource) {
    RunningCp radio;
    radio.Start();
    audioArb_RegisterClient(AUDIO_ALERTS, client<AUDIO_ALERTS>);
    audioArb_RegisterClient(AUDIO_MICROPHONE, client<AUDIO_MICROPHONE>);
    audioArb_AddListener(hearOfChange);
    const struct {
        void (*operation)(AudioSource source, bool on);
        AudioSource source;
        bool on;
        const char* told;
        const char* channels;
    } steps[] = {
        {audioArb_SetRequest, AUDIO_MICROPHONE, true,
         "microphone starts, on for microphone, microphone plays, ", "2"},
        {audioArb_SetRequest, AUDIO_ALERTS, true,
         "microphone stops, on for alert microphone, alert starts, alert plays, ", "02"},
        {audioArb_SetRequest, AUDIO_APPLICATION, true, "on for application alert microphone, ",
         "023"},
        {audioArb_SetRequest, AUDIO_ALERTS, false,
         "microphone starts, microphone plays, on for application microphone, ", "23"},
        {audioArb_SetRequest, AUDIO_MICROPHONE, false, "on for application, ", "3"},
        {audioArb_SetInhibit, AUDIO_VOTE_SILENCE, true, "off for application (silenced), ", ""},
        {audioArb_SetRequest, AUDIO_SIDETONE, true, "on for application sidetone (silenced), ",
         "13"},
        {audioArb_SetRequest, AUDIO_SIDETONE, false, "off for application (silenced), ", ""},
        {audioArb_SetInhibit, AUDIO_VOTE_SILENCE, false, "on for application, ", "3"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        set(step.operation, step.source, step.on);
        sim_RunFor(100);
        EXPECT_EQ(std::exchange(told, {}), step.told);
        EXPECT_EQ(activeChannels(), step.channels);
    }
}

TEST(AudioArb, GivesTheReceiverItsPathBack) {
    RunningCp radio;
    radio.Start();
    radio.Select(1);
    air_PutTestCarrier(440'100'000, -800, 0);
    sim_RunFor(100);
    EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_RECEIVER));
    for (const uint32_t alertMs : {10, 30, 200}) {  // the receiver takes 50 ms to stop
        SCOPED_TRACE(alertMs);
        set(audioArb_SetRequest, AUDIO_ALERTS, true);
        sim_RunFor(alertMs);
        EXPECT_FALSE(dspChip_IsRouted(DSP_SINK_OF_RECEIVER));
        set(audioArb_SetRequest, AUDIO_ALERTS, false);
        sim_RunFor(100);
        EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_RECEIVER));
    }
}
