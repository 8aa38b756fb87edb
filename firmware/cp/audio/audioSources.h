// What audio items are made of (audioSrc_): tones (toneSeq_), pauses, spoken texts (vaPlay_). In
// the CP task.
#pragma once
#include "cp/audio/audioPath.h"

struct AudioSourceOps {
    void (*init)();
    void (*deinit)();
    bool (*start)(const AudioItemParams& params);  // false: it can't; else its end is reported
    void (*stop)();
};
extern const AudioSourceOps audioSources[AUDIO_SRC_KINDS];

// A sequence is an array of these.
struct ToneSequenceRecord {
    uint16_t pattern;  // of slots, the first in the highest bit; 1: sounds
    uint8_t slots;     // 1 to 16
    uint16_t frequency1;
    uint16_t frequency2;
    uint16_t slotMs;
    uint8_t following;  // how many records
};

constexpr uint8_t AUDIO_LEVEL_HIGHEST = 5;
void audioSrc_SetToneLevel(uint8_t step);  // each step doubles it

void audioSrc_LoadSilence();

// Events of the DSP.
void toneSeq_OnSegmentDone();
void vaPlay_OnPlaybackEvent();
