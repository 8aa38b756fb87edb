#include "cp/speaker/audioArb.h"

#include <gtest/gtest.h>

#include <utility>

#include "cp/speaker/audioChan.h"
#include "sim/air/air.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

constexpr uint32_t RECEIVER = 0, ACCESSORY = 1, EXTERNAL = 12, ALERT = 13, USER_INTERFACE = 14;
constexpr uint32_t SILENCE = 8;
constexpr uint8_t RECEIVER_PATH = 23;  // input of the DSP's loudspeaker side

std::string nameOf(uint32_t source) {
    switch (source) {
        case ACCESSORY:
            return "accessory";
        case EXTERNAL:
            return "external";
        case ALERT:
            return "alert";
        case USER_INTERFACE:
            return "menu";
    }
    return "?";
}

std::string told;

template <uint32_t Source>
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
    for (const uint32_t source : {ACCESSORY, EXTERNAL, ALERT, USER_INTERFACE}) {
        if (requests & 1u << source) told += " " + nameOf(source);
    }
    told += inhibits == 1u << SILENCE ? " (silenced), " : ", ";
}

std::string activeChannels() {
    std::string channels;
    for (uint32_t channel = 0; channel < AUDIO_CHANNELS; channel++) {
        if (audioChan_IsActive(channel)) channels += std::to_string(channel);
    }
    return channels;
}

void set(void (*operation)(uint32_t, bool), uint32_t source, bool on) {
    static std::pair<uint32_t, bool> bit;
    static void (*put)(uint32_t, bool);
    bit = {source, on};
    put = operation;
    osMsg_PostCall(TASK_ID_CP, [] { put(bit.first, bit.second); });
}

}  // namespace

TEST(AudioArb, GivesTheAudioToTheHighestSource) {
    RunningCp radio;
    radio.Start();
    audioArb_RegisterClient(ALERT, client<ALERT>);
    audioArb_RegisterClient(USER_INTERFACE, client<USER_INTERFACE>);
    audioArb_AddListener(hearOfChange);
    const struct {
        void (*operation)(uint32_t source, bool on);
        uint32_t source;
        bool on;
        const char* told;
        const char* channels;
    } steps[] = {
        {audioArb_SetRequest, USER_INTERFACE, true, "menu starts, on for menu, menu plays, ", "2"},
        {audioArb_SetRequest, ALERT, true,
         "menu stops, on for alert menu, alert starts, alert plays, ", "02"},
        {audioArb_SetRequest, ACCESSORY, true, "on for accessory alert menu, ", "023"},
        {audioArb_SetRequest, ALERT, false, "menu starts, menu plays, on for accessory menu, ",
         "23"},
        {audioArb_SetRequest, USER_INTERFACE, false, "on for accessory, ", "3"},
        {audioArb_SetInhibit, SILENCE, true, "off for accessory (silenced), ", ""},
        {audioArb_SetRequest, EXTERNAL, true, "on for accessory external (silenced), ", "13"},
        {audioArb_SetRequest, EXTERNAL, false, "off for accessory (silenced), ", ""},
        {audioArb_SetInhibit, SILENCE, false, "on for accessory, ", "3"},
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
    EXPECT_TRUE(dspChip_IsRouted(RECEIVER_PATH));
    for (const uint32_t alertMs : {10, 30, 200}) {  // the receiver takes 50 ms to stop
        SCOPED_TRACE(alertMs);
        set(audioArb_SetRequest, ALERT, true);
        sim_RunFor(alertMs);
        EXPECT_FALSE(dspChip_IsRouted(RECEIVER_PATH));
        set(audioArb_SetRequest, ALERT, false);
        sim_RunFor(100);
        EXPECT_TRUE(dspChip_IsRouted(RECEIVER_PATH));
    }
}
