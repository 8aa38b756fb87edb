#include "rf/synth/synthesizer.h"

#include "hal/board/boardId.h"
#include "hal/board/gpio.h"
#include "hal/power/supply.h"
#include "platform/sysErr.h"
#include "rf/synth/bands.h"
#include "rf/synth/baseband.h"
#include "rf/synth/synthKinds.h"
#include "settings/board.h"

namespace {

constexpr uint32_t MODULATION_BITS = 28;

constinit struct {
    SynthKind kind = SYNTH_UNKNOWN;
    uint32_t modulationConstant;
    bool modulationHeld;
    ModulationWords modulation;
} self{};

const SynthOps& ops() {
    switch (self.kind) {
        case SYNTH_WORDS:
            return synthWordOps;
        case SYNTH_REGISTERS:
            return synthRegisterOps;
        case SYNTH_UNKNOWN:
            break;
    }
    sysErr_FatalStop(self.kind);
}

void selectIf() {
    const IfCode code = rf_SegmentIfCode(0);
    if (code == IF_OTHER) {
        sysErr_Record(129, code);
    } else {
        rf_WriteBasebandRegMasked(BB_HIGHER_IF, code == IF_45_1_MHZ);
    }
}

void writeModulation() {
    rf_WriteBasebandRegMasked(BB_MODULATION_A, self.modulation.a);
    rf_WriteBasebandRegMasked(BB_MODULATION_B, self.modulation.b);
}

}  // namespace

SynthKind rf_BoardSynthKind() {
    const uint32_t variant = hal_HardwareVariant();
    if (variant != 2 && variant != 3) sysErr_FatalStop(variant);
    return variant == 2 ? SYNTH_WORDS : SYNTH_REGISTERS;
}

void rf_SynthInit(SynthKind kind) {
    self.kind = kind;
    self.modulationConstant = rf_ReadBandField(band_modulationReference, 0, MODULATION_CONSTANT);
    ops().init();
}

void rf_SynthStart() {
    supply_RequestRf();
    gpio_PortBitSet(GPIO_RF_SWITCH);
    rf_LoadCalSegments();
    selectIf();
    rf_ClearModulationHold();
    self.modulation.b = static_cast<uint16_t>(rf_ReadBandField(band_modulationWordB, 0, 0));
    rf_WriteBasebandRegMasked(BB_MODULATION_B, self.modulation.b);
    SynthRegisterWrite write;
    for (uint32_t i = 0; ops().startWrite(i, &write); i++) {
        rf_WriteSynthPort(write.address, write.value);
    }
}

int32_t rf_SynthComputeDividers(uint32_t frequency, SynthRecord* record, bool tx,
                                uint16_t segment) {
    record->kind = self.kind;
    return ops().computeDividers(frequency, record, tx, segment);
}

bool rf_SetRefOffsetOverride(int32_t offset) { return ops().setOffset(offset); }
void rf_ReleaseRefOffsetOverride() { ops().releaseOffset(); }

bool rf_SetSynthSetting(SynthSetting setting, bool tx, uint32_t value) {
    if (setting == SYNTH_INPUT_OSCILLATOR) return rf_SetInputOscillatorFrequency(value);
    if (setting == SYNTH_TARGET_REFERENCE) return rf_SetTargetReference(value);
    return ops().set(setting, tx, value);
}

uint32_t rf_GetSynthSetting(SynthSetting setting, bool tx) {
    if (setting == SYNTH_INPUT_OSCILLATOR) return rf_InputOscillatorFrequency();
    if (setting == SYNTH_TARGET_REFERENCE) return rf_TargetReference();
    return ops().get(setting, tx);
}

RfRatio rf_SynthRatio(const SynthRecord& record) { return ops().ratio(record); }
int32_t rf_SynthScaledRatio(int32_t factor, bool tx, const SynthRecord& record) {
    return ops().scaledRatio(factor, tx, record);
}

uint16_t rf_ReadSynthRegister(uint32_t address) { return rf_GetSynthBaseRegister(address); }

void rf_WriteSynthRegister(uint32_t address, uint16_t value) {
    if (address > LAST_SYNTH_REGISTER) return;
    rf_SetSynthBaseRegister(address, value);
    rf_WriteSynthPort(static_cast<uint8_t>(address), value);
}

void rf_SetModulationHold() {
    self.modulationHeld = true;
    self.modulation = {};
    writeModulation();
}

void rf_ClearModulationHold() { self.modulationHeld = false; }
bool rf_IsModulationFree() { return !self.modulationHeld; }

void rf_SetModWordA(uint16_t word) {
    if (self.modulationHeld) return;
    self.modulation.a = word;
    rf_WriteBasebandRegMasked(BB_MODULATION_A, word);
}

bool rf_SetModWordAFromFrequency(int32_t hz) {
    if (self.modulationHeld || hz < 0) return false;
    uint64_t word = 0;
    if (rf_ReferenceKind() == REFERENCE_BY_SYNTHESIZER) {
        const uint64_t crystal = rf_InputOscillatorFrequency();
        word = ((static_cast<uint64_t>(hz) << MODULATION_BITS) + crystal / 2) / crystal;
    }
    if (word > UINT16_MAX) return false;
    rf_SetModWordA(static_cast<uint16_t>(word));
    return true;
}

bool rf_SetModWordB(uint16_t word) {
    if (self.modulationHeld) return false;
    self.modulation.b = word;
    rf_WriteBasebandRegMasked(BB_MODULATION_B, word);
    return true;
}

void rf_SetReferenceWord(uint32_t word) {
    if (!self.modulationHeld) rf_WriteBasebandRegMasked(BB_REFERENCE_WORD, word);
}

uint16_t rf_GetModWordA() { return self.modulation.a; }

int16_t rf_GetModWordAAsFrequency() {
    if (rf_ReferenceKind() != REFERENCE_BY_SYNTHESIZER) return 0;
    const uint64_t crystal = rf_InputOscillatorFrequency();
    return static_cast<int16_t>(crystal * self.modulation.a >> MODULATION_BITS);
}

int16_t rf_GetModWordB() { return static_cast<int16_t>(self.modulation.b); }
uint32_t rf_GetReferenceWord() { return rf_ReadBasebandField(BB_REFERENCE_WORD); }

ModulationWords rf_TakeModulation(const SynthRecord& record) {
    if (!self.modulationHeld) {
        self.modulation = {record.reference.modulationWordA, record.kind == SYNTH_WORDS
                                                                 ? record.words.modulationDivisor
                                                                 : record.registers.deviationScale};
    }
    return self.modulation;
}

void rf_SetModulationConstant(uint32_t constant) { self.modulationConstant = constant; }
uint32_t rf_ModulationConstant() { return self.modulationConstant; }
