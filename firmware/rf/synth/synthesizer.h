// PLL dividers: from the frequency of an oscillator to the words that set it, and the scale of the
// transmitter's modulation. Two kinds of synthesizer exist; the board decides at the start. In
// IO_HI.
#pragma once
#include <cstdint>

#include "rf/synth/refClock.h"

enum SynthKind : uint32_t {
    SYNTH_WORDS,      // seven words of 24 bits
    SYNTH_REGISTERS,  // 126 registers of 16 bits
    SYNTH_UNKNOWN,
};

struct SynthWords {
    uint32_t integer;
    uint32_t fraction;
    uint32_t modulus;
    uint16_t divider;  // of the reference
    uint16_t modulationDivisor;
    uint32_t words[7];
};

struct SynthRegisters {
    uint16_t charge;
    uint16_t divider;  // of the reference
    uint32_t integer;
    uint32_t numerator;
    uint32_t denominator;
    uint16_t outputDivider;
    uint8_t outputCode;
    uint16_t deviationScale;
    uint16_t register0;
    uint16_t register11;
    uint16_t register14;
    uint16_t register37;
    uint16_t register44;
    uint16_t register45;
    uint16_t register75;
    uint16_t register114;
};

// How to tune to one frequency in one direction.
struct SynthRecord {
    SynthKind kind;
    union {
        SynthWords words;
        SynthRegisters registers;
    };
    ReferencePart reference;
    uint32_t frequency;  // of the oscillator
    uint8_t filter;
    uint8_t commonFilter;
    bool highSide;  // the oscillator runs above the received frequency
    bool transmits;
    uint32_t ifCode;
};

SynthKind rf_BoardSynthKind();
void rf_SynthInit(SynthKind kind);
void rf_SynthStart();

// Fills the record but for its reference; gives the offset of the reference that it needs.
int32_t rf_SynthComputeDividers(uint32_t frequency, SynthRecord* record, bool tx, uint16_t segment);

// Keeps the reference from being moved away from spurs, for the next frequencies that are set.
[[nodiscard]] bool rf_SetRefOffsetOverride(int32_t offset);  // false: no plan has it
void rf_ReleaseRefOffsetOverride();

// Settings for tests. The first four belong to a direction.
enum SynthSetting : uint32_t {
    SYNTH_DIVIDER,
    SYNTH_WORD_6_SELECT,
    SYNTH_WORD_6_VALUE,
    SYNTH_CHARGE,
    SYNTH_INPUT_OSCILLATOR,
    SYNTH_TARGET_REFERENCE,
};
// Counts for records made from now on. False: out of range.
[[nodiscard]] bool rf_SetSynthSetting(SynthSetting setting, bool tx, uint32_t value);
uint32_t rf_GetSynthSetting(SynthSetting setting, bool tx);

// The oscillator's frequency as a multiple of the reference; the same, multiplied by a number.
RfRatio rf_SynthRatio(const SynthRecord& record);
int32_t rf_SynthScaledRatio(int32_t factor, bool tx, const SynthRecord& record);

// The registers' start values, from which settings are made; a written one is also sent.
constexpr uint32_t LAST_SYNTH_REGISTER = 125;
uint16_t rf_GetSynthBaseRegister(uint32_t address);
void rf_SetSynthBaseRegister(uint32_t address, uint16_t value);
uint16_t rf_ReadSynthRegister(uint32_t address);
void rf_WriteSynthRegister(uint32_t address, uint16_t value);

// Modulation. While it is held, its two words are 0 and stay so.
void rf_SetModulationHold();
void rf_ClearModulationHold();
bool rf_IsModulationFree();
void rf_SetModWordA(uint16_t word);
[[nodiscard]] bool rf_SetModWordAFromFrequency(int32_t hz);
[[nodiscard]] bool rf_SetModWordB(uint16_t word);
void rf_SetReferenceWord(uint32_t word);
uint16_t rf_GetModWordA();
int16_t rf_GetModWordAAsFrequency();
int16_t rf_GetModWordB();
uint32_t rf_GetReferenceWord();

struct ModulationWords {
    uint16_t a;
    uint16_t b;
};
ModulationWords rf_TakeModulation(const SynthRecord& record);  // as its bank has to carry them

constexpr uint32_t MODULATION_CONSTANT = 145'640'000;
void rf_SetModulationConstant(uint32_t constant);
