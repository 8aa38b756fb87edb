// The two kinds of synthesizer behind rf/synth/synthesizer.h.
#pragma once
#include "rf/synth/synthesizer.h"

struct SynthRegisterWrite {
    uint8_t address;
    uint16_t value;
};

struct SynthOps {
    void (*init)();
    bool (*startWrite)(uint32_t index, SynthRegisterWrite* write);  // false: that was all
    int32_t (*computeDividers)(uint32_t frequency, SynthRecord* record, bool tx, uint16_t segment);
    bool (*setOffset)(int32_t offset);
    void (*releaseOffset)();
    bool (*set)(SynthSetting setting, bool tx, uint32_t value);
    uint32_t (*get)(SynthSetting setting, bool tx);
    RfRatio (*ratio)(const SynthRecord& record);
    int32_t (*scaledRatio)(int32_t factor, bool tx, const SynthRecord& record);
};
extern const SynthOps synthWordOps;
extern const SynthOps synthRegisterOps;

uint32_t rf_ModulationConstant();
