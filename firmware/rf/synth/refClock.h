// The PLL reference, made from the TCXO: the frequency that feeds the synthesizer, and the clocks
// that the baseband block derives from the same crystal. The board decides between two ways to make
// it. In IO_HI.
#pragma once
#include <cstdint>

enum ReferenceKind : uint32_t {
    REFERENCE_BY_SYNTHESIZER,  // a second synthesizer makes a fixed frequency
    REFERENCE_BY_PLAN,         // doubler, divider and multiplier, set as a table of plans says
};

// The part of a frequency's setting that belongs to the reference.
struct ReferencePart {
    int32_t offset;  // Hz beside the usual reference
    // By synthesizer.
    uint32_t word;
    uint16_t modulationWordA;  // 0 for the receiver
    // By plan.
    uint8_t doubler;  // 1: off, 2: on
    uint8_t multiplier;
    uint16_t predivider;
    uint16_t register9;
    uint16_t register10;
    uint16_t register12;
};

struct RfRatio {
    int64_t numerator;
    int64_t denominator;
};

struct ReferencePlan {
    uint32_t inputHz;
    uint32_t outputHz;
    uint8_t divider;  // of the synthesizer behind it
    uint8_t txCharge;
    uint8_t rxCharge;
};
// The plan from this input to this output; null: there is none.
const ReferencePlan* rf_FindReferencePlan(uint32_t inputHz, uint32_t outputHz);

ReferenceKind rf_BoardReferenceKind();
void rf_RefPlanInit(ReferenceKind kind);
ReferenceKind rf_ReferenceKind();
uint32_t rf_RefFrequency(bool tx, uint16_t segment, int32_t offset);
void rf_RefPartRx(int32_t offset, ReferencePart* part, uint16_t segment);
void rf_RefPartTx(uint32_t frequency, int32_t offset, ReferencePart* part, uint16_t segment);
RfRatio rf_ReferenceRatio(const ReferencePart& part);  // of the reference to the crystal

void rf_SetupSampleClocks(int32_t crystalErrorHz);
RfRatio rf_SampleClockRatio();  // of the crystal to the sample clock

// How far the crystal is off, for a direction and the band of a frequency. Setting that of the
// receiver also corrects the sample clocks.
int32_t rf_OscillatorCorrection(bool tx, uint32_t frequency);
void rf_SetOscillatorCorrection(bool tx, int32_t hz, uint32_t frequency);

uint32_t rf_InputOscillatorFrequency();
[[nodiscard]] bool rf_SetInputOscillatorFrequency(uint32_t hz);  // false: too low
uint32_t rf_TargetReference();
[[nodiscard]] bool rf_SetTargetReference(uint32_t hz);
