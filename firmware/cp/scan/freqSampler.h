// A short look at another frequency, between two syllables of the present one: its RSSI, and what
// the noise squelch makes of it. Looks wait for each other. In the CP task.
#pragma once
#include <cstdint>

#include "rf/receiver/noiseSquelch.h"

constexpr int16_t SAMPLE_NO_LEVEL = -2000;  // 0.1 dBm

struct SampleRequest {
    uint32_t frequency;  // 0: none
    uint32_t channelType;
    NoiseSquelchMode squelchMode;
    uint32_t squelchSetting;
    bool withSquelch;
    bool asksDsp;  // to let the receiver go
    uint32_t key;
    void (*done)(uint32_t key, uint32_t squelchSetting, bool squelchOpen, int16_t level);
};
void cp_QueueSample(const SampleRequest& request);

bool cp_SamplerBusy();
void cp_SamplerDspEvent57();  // the DSP has let the receiver go
void cp_SamplerDspEvent58();  // it keeps it
