#include "rf/synth/refClock.h"

#include <algorithm>

#include "hal/board/boardId.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/sysErr.h"
#include "rf/synth/bands.h"
#include "rf/synth/baseband.h"
#include "settings/board.h"

namespace {

constexpr uint32_t DEFAULT_CRYSTAL_HZ = 26'000'000;
constexpr uint32_t DEFAULT_SECOND_HZ = 107'000'000;
constexpr uint32_t DEFAULT_TARGET_HZ = 52'000'000;
// Below it, dividers make frequencies of 0 that others divide by.
constexpr int64_t LOWEST_CLOCK_HZ = 1'000'000;
constexpr int32_t MOST_ERROR_HZ = 100'000;
constexpr uint64_t FULL_DEVIATION_HZ = 7000;
constexpr uint32_t SAMPLE_CLOCK_A_HZ = 24'576'000;
constexpr uint32_t SAMPLE_CLOCK_B_HZ = 24'572'805;
constexpr uint32_t FRACTION = 32'768;

struct PlanRow : ReferencePlan {
    uint8_t doubler;
    uint16_t predivider;
    uint8_t multiplier;
    bool multiplies;
    uint8_t numerator;  // output = input x numerator / denominator
    uint8_t denominator;
};
constexpr PlanRow plans[] = {
    {{26'000'000, 52'000'000, 1, 13, 13}, 2, 1, 1, false, 2, 1},
    {{26'000'000, 182'000'000, 2, 3, 3}, 1, 1, 7, true, 7, 1},
    {{52'000'000, 34'666'667, 1, 1, 15}, 2, 3, 1, false, 2, 3},
    {{52'000'000, 69'333'333, 1, 1, 15}, 1, 3, 4, false, 4, 3},
    {{52'000'000, 78'000'000, 1, 1, 15}, 1, 2, 3, false, 3, 2},
    {{52'000'000, 86'666'667, 1, 1, 15}, 1, 3, 5, false, 5, 3},
    {{52'000'000, 91'000'000, 1, 1, 15}, 1, 4, 7, false, 7, 4},
    {{52'000'000, 104'000'000, 1, 1, 15}, 2, 1, 1, false, 2, 1},
    {{52'000'000, 121'333'333, 1, 1, 15}, 1, 3, 7, false, 7, 3},
    {{52'000'000, 138'666'667, 1, 1, 15}, 1, 3, 8, false, 8, 3},
    {{52'000'000, 156'000'000, 1, 1, 15}, 1, 1, 3, false, 3, 1},
    {{50'000'000, 100'000'000, 1, 1, 15}, 2, 1, 1, false, 2, 1},
};

struct Crystal {  // of a segment; by synthesizer there is only the first
    uint32_t inputHz;
    int32_t errorHz[2];  // of the receiver, of the transmitter
};

constinit struct {
    ReferenceKind kind;
    Crystal crystals[MOST_BANDS];
    uint32_t targetHz;  // or the second synthesizer's frequency
} self{};

bool isClock(int64_t hz) { return hz >= LOWEST_CLOCK_HZ && hz <= UINT32_MAX; }

uint32_t readClock(ParamField field, uint16_t band, uint32_t usual) {
    const uint32_t hz = rf_ReadBandFieldNotZero(field, band, usual);
    return isClock(hz) ? hz : usual;
}

int32_t limitError(int32_t hz) { return std::clamp(hz, -MOST_ERROR_HZ, MOST_ERROR_HZ); }

const PlanRow* findPlan(uint32_t inputHz, uint32_t outputHz) {
    for (const PlanRow& plan : plans) {
        if (plan.inputHz == inputHz && plan.outputHz == outputHz) return &plan;
    }
    return nullptr;
}

Crystal& crystalOf(uint16_t segment) {
    return self.crystals[self.kind == REFERENCE_BY_PLAN && segment < MOST_BANDS ? segment : 0];
}

const PlanRow& usualPlan(const Crystal& crystal) {
    const PlanRow* plan = findPlan(crystal.inputHz, self.targetHz);
    return plan != nullptr ? *plan : plans[0];
}

// The plan with an offset; the usual one when there is none, and the offset becomes 0.
const PlanRow& planFor(const Crystal& crystal, int32_t* offset, int code) {
    const PlanRow* plan = nullptr;
    if (*offset != 0) {
        plan = findPlan(crystal.inputHz, self.targetHz + static_cast<uint32_t>(*offset));
        if (plan == nullptr) sysErr_Record(code, static_cast<uint32_t>(*offset));
    }
    if (plan != nullptr) return *plan;
    *offset = 0;
    return usualPlan(crystal);
}

void fillFromPlan(int32_t offset, ReferencePart* part, uint16_t segment) {
    const PlanRow& plan = planFor(crystalOf(segment), &offset, 219);
    part->doubler = plan.doubler;
    part->multiplier = plan.multiplier;
    part->predivider = plan.predivider;
    part->register9 = static_cast<uint16_t>((rf_GetSynthBaseRegister(9) & 0xAFFF) |
                                            plan.multiplies << 14 | (plan.doubler == 2) << 12);
    part->register10 = static_cast<uint16_t>((rf_GetSynthBaseRegister(10) & 0xF07F) |
                                             (plan.multiplier << 7 & 0xF80));
    part->register12 =
        static_cast<uint16_t>((rf_GetSynthBaseRegister(12) & 0xF000) | (plan.predivider & 0xFFF));
}

uint32_t referenceWord(bool tx, int32_t offset) {
    const int64_t hz = static_cast<int64_t>(self.targetHz) + offset;
    const int64_t crystal =
        static_cast<int64_t>(self.crystals[0].inputHz) - self.crystals[0].errorHz[tx];
    if (crystal == 0) {
        sysErr_Record(193);
        return 0;
    }
    return static_cast<uint32_t>(((hz << 28) + crystal / 2) / crystal);
}

// The share of the word that moves the frequency by the full deviation. The last six of its 28 bits
// are multiplied in after the division: before it they wouldn't fit.
uint16_t modulationWordA(uint32_t frequency, int32_t offset) {
    if (frequency == 0) return 0;
    const uint64_t crystal = self.crystals[0].inputHz;
    const uint64_t second = self.targetHz + static_cast<uint32_t>(offset);
    const uint64_t scaled = ((second * FULL_DEVIATION_HZ << 22) + crystal / 2) / crystal << 6;
    const uint64_t word = (scaled + frequency / 2) / frequency;
    return static_cast<uint16_t>(word > UINT16_MAX ? UINT16_MAX : word);
}

void fill(bool tx, int32_t offset, ReferencePart* part, uint16_t segment) {
    *part = {};
    part->offset = offset;
    if (self.kind == REFERENCE_BY_PLAN) {
        fillFromPlan(offset, part, segment);
    } else {
        part->word = referenceWord(tx, offset);
    }
}

uint32_t prescaleOf(uint64_t clockHz, uint64_t sourceHz) {
    uint32_t prescale = 1;
    while (prescale * 2 <= clockHz * 512 / sourceHz) prescale *= 2;
    return prescale;
}

uint32_t dividerWord(uint64_t clockHz, uint64_t sourceHz) {
    const uint32_t prescale = prescaleOf(clockHz, sourceHz);
    const uint64_t ratio = (sourceHz * prescale * FRACTION + clockHz / 2) / clockHz;
    return (prescale - 1) << 24 | static_cast<uint32_t>(ratio);
}

}  // namespace

const ReferencePlan* rf_FindReferencePlan(uint32_t inputHz, uint32_t outputHz) {
    return findPlan(inputHz, outputHz);
}

ReferenceKind rf_BoardReferenceKind() {
    const uint32_t attribute = hal_ReferenceClockKind();
    if (attribute != 2 && attribute != 3) sysErr_FatalStop(attribute);
    return attribute == 2 ? REFERENCE_BY_SYNTHESIZER : REFERENCE_BY_PLAN;
}

void rf_RefPlanInit(ReferenceKind kind) {
    self.kind = kind;
    self.targetHz =
        readClock(reference_secondHz, 0,
                  self.kind == REFERENCE_BY_PLAN ? DEFAULT_TARGET_HZ : DEFAULT_SECOND_HZ);
    for (uint16_t i = 0; i < MOST_BANDS; i++) {
        self.crystals[i] = {
            .inputHz = readClock(band_crystalHz, i, DEFAULT_CRYSTAL_HZ),
            .errorHz = {limitError(rf_ReadBandFieldSigned(band_receiveCrystalErrorHz, i)),
                        limitError(rf_ReadBandFieldSigned(band_transmitCrystalErrorHz, i))},
        };
    }
}

ReferenceKind rf_ReferenceKind() { return self.kind; }

uint32_t rf_RefFrequency(bool tx, uint16_t segment, int32_t offset) {
    if (self.kind == REFERENCE_BY_SYNTHESIZER) {
        const int64_t moved = int64_t{self.targetHz} + offset;
        return isClock(moved) ? static_cast<uint32_t>(moved) : self.targetHz;
    }
    const Crystal& crystal = crystalOf(segment);
    const PlanRow& plan = planFor(crystal, &offset, 198);
    const int32_t error = crystal.errorHz[tx] * plan.numerator / plan.denominator;
    return self.targetHz + static_cast<uint32_t>(offset - error);
}

void rf_RefPartRx(int32_t offset, ReferencePart* part, uint16_t segment) {
    fill(false, offset, part, segment);
}

void rf_RefPartTx(uint32_t frequency, int32_t offset, ReferencePart* part, uint16_t segment) {
    fill(true, offset, part, segment);
    if (self.kind == REFERENCE_BY_SYNTHESIZER) {
        part->modulationWordA = modulationWordA(frequency, offset);
    }
}

RfRatio rf_ReferenceRatio(const ReferencePart& part) {
    if (self.kind == REFERENCE_BY_SYNTHESIZER) return {part.word, int64_t{1} << 28};
    return {part.doubler * part.multiplier, part.predivider};
}

void rf_SetupSampleClocks(int32_t crystalErrorHz) {
    const uint32_t input = rf_InputOscillatorFrequency();
    const int32_t step =
        static_cast<int32_t>(SAMPLE_CLOCK_A_HZ / prescaleOf(SAMPLE_CLOCK_A_HZ, input));
    const int64_t correction =
        baseLib_DivRound64(-static_cast<int64_t>(crystalErrorHz) * FRACTION, step);
    rf_WriteBasebandRegMasked(BB_CLOCK_CORRECTION, static_cast<uint32_t>(correction));
    const uint32_t source = input - static_cast<uint32_t>(crystalErrorHz);
    rf_WriteBasebandRegMasked(BB_SAMPLE_CLOCK_A, dividerWord(SAMPLE_CLOCK_A_HZ, source));
    rf_WriteBasebandRegMasked(BB_SAMPLE_CLOCK_B, dividerWord(SAMPLE_CLOCK_B_HZ, source));
}

RfRatio rf_SampleClockRatio() {
    const uint64_t source = rf_InputOscillatorFrequency();
    const uint64_t whole = uint64_t{prescaleOf(SAMPLE_CLOCK_A_HZ, source)} * FRACTION;
    const uint64_t ratio = (source * whole + SAMPLE_CLOCK_A_HZ / 2) / SAMPLE_CLOCK_A_HZ;
    return {static_cast<int64_t>(ratio), static_cast<int64_t>(whole)};
}

int32_t rf_OscillatorCorrection(bool tx, uint32_t frequency) {
    return crystalOf(rf_FindCalBandIndex(frequency)).errorHz[tx];
}

void rf_SetOscillatorCorrection(bool tx, int32_t hz, uint32_t frequency) {
    crystalOf(rf_FindCalBandIndex(frequency)).errorHz[tx] = limitError(hz);
    if (!tx) rf_SetupSampleClocks(limitError(hz));
}

uint32_t rf_InputOscillatorFrequency() { return self.crystals[0].inputHz; }

bool rf_SetInputOscillatorFrequency(uint32_t hz) {
    if (!isClock(hz)) return false;
    for (Crystal& crystal : self.crystals) crystal.inputHz = hz;
    return true;
}

uint32_t rf_TargetReference() { return self.targetHz; }

bool rf_SetTargetReference(uint32_t hz) {
    if (!isClock(hz)) return false;
    self.targetHz = hz;
    return true;
}
