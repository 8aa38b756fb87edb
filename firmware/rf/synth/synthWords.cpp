// The synthesizer that takes seven words of 24 bits.
#include <algorithm>
#include <iterator>

#include "platform/BaseLibrary/tables.h"
#include "rf/receiver/rxCurves.h"
#include "rf/synth/bands.h"
#include "rf/synth/baseband.h"
#include "rf/synth/synthKinds.h"
#include "settings/board.h"

namespace {

// Where the synthesizer's words hold what: the word, then the bits.
constexpr RegisterField FRACTION_LOW{0, 12, 1};
constexpr RegisterField INTEGER_LOW{0, 4, 13};
constexpr RegisterField INTEGER_HIGH{0, 7, 17};
constexpr RegisterField MODULUS_LOW{1, 12, 4};
constexpr RegisterField DIVIDER{1, 6, 16};
constexpr RegisterField PRESCALES_BY_16{1, 1, 22};
constexpr RegisterField CHARGE{3, 4, 16};
constexpr RegisterField FRACTION_HIGH{5, 10, 4};
constexpr RegisterField MODULUS_HIGH{5, 10, 14};
constexpr RegisterField WORD_6_VALUE{6, 14, 4};
constexpr RegisterField WORD_6_SELECT{6, 4, 18};
constexpr uint32_t TX_WORD_3 = 0x7B0C87;
constexpr uint32_t startWords[] = {0, 3, 0x83C285, 0x730C87, 0x20C549, 11, 13};
constexpr unsigned FRACTION_SPLIT = 12;

constexpr uint32_t DEFAULT_DIVIDER = 5;
constexpr uint32_t DEFAULT_MODULUS = 4'194'301;
constexpr uint32_t HIGHEST_MODULUS = 4'194'302;
constexpr uint32_t DEFAULT_SPUR_STEP_HZ = 50'000;

// A spur comes near a multiple of the comparison frequency, and a weaker one, at some distance from
// it, near a multiple of its sixth part.
constexpr uint32_t SPUR_HZ = 200'000;
constexpr uint32_t WEAK_SPUR_FROM_HZ = 600'000;
constexpr uint32_t WEAK_SPUR_TO_HZ = 1'500'000;
constexpr uint32_t WEAK_SPUR_HZ = 30'000;
constexpr int32_t WEAK_SPUR_STEP_HZ = 4'000;

struct Setting {
    SynthSetting setting;
    uint32_t highest;
    RegisterField field;
};
constexpr Setting settings[] = {
    {SYNTH_DIVIDER, 63, DIVIDER},
    {SYNTH_WORD_6_SELECT, 15, WORD_6_SELECT},
    {SYNTH_WORD_6_VALUE, 16'383, WORD_6_VALUE},
    {SYNTH_CHARGE, 15, CHARGE},
};
static_assert(table_IsIndexedBy(&Setting::setting, settings));

constinit struct {
    uint32_t chosen[std::size(settings)][2];  // of the receiver, of the transmitter
    uint32_t modulus = DEFAULT_MODULUS;
    uint32_t prescaler;
    int32_t spurStep;
    int32_t offset;
    bool offsetForced;
} self{};

void put(uint32_t (&words)[7], RegisterField field, uint32_t value) {
    words[field.reg] = rf_InsertField(words[field.reg], field, value);
}

void setBoth(SynthSetting setting, uint32_t rx, uint32_t tx) {
    self.chosen[setting][false] = rx;
    self.chosen[setting][true] = tx;
}

void init() {
    self.prescaler = rf_ReadBandField(band_prescaler, 0, 8) == 16 ? 16 : 8;
    uint32_t divider = rf_ReadBandFieldNotZero(reference_divider, 0, DEFAULT_DIVIDER);
    if (divider > settings[SYNTH_DIVIDER].highest) divider = DEFAULT_DIVIDER;
    setBoth(SYNTH_DIVIDER, divider, divider);
    self.modulus = rf_ReadBandFieldNotZero(reference_modulus, 0, DEFAULT_MODULUS);
    if (self.modulus > HIGHEST_MODULUS) self.modulus = DEFAULT_MODULUS;
    setBoth(SYNTH_WORD_6_SELECT, 15, 15);
    setBoth(SYNTH_WORD_6_VALUE, rf_ReadBandField(reference_receiveSixthWord, 0, 8500),
            rf_ReadBandField(reference_transmitSixthWord, 0, 0));
    setBoth(SYNTH_CHARGE, rf_ReadBandField(reference_receiveChargePump, 0, 3),
            rf_ReadBandField(reference_transmitChargePump, 0, 11));
    self.spurStep =
        static_cast<int32_t>(rf_ReadBandField(reference_spurStepHz, 0, DEFAULT_SPUR_STEP_HZ));
}

// How far to move the reference so that the frequency has no spur.
int32_t offsetFor(uint32_t frequency, uint32_t reference, uint32_t divider) {
    const uint32_t comparison = reference / divider;
    const uint32_t above = frequency % comparison;
    const bool clean = above > SPUR_HZ && above + SPUR_HZ < comparison;
    const int32_t offset = clean ? 0 : self.spurStep;

    const uint32_t moved = (reference + static_cast<uint32_t>(offset)) / divider;
    const uint32_t movedAbove = frequency % moved;
    if (movedAbove < WEAK_SPUR_FROM_HZ || movedAbove > WEAK_SPUR_TO_HZ) return offset;
    const uint32_t sixth = moved / 6;
    const uint32_t aboveSixth = frequency % sixth;
    const bool weakSpur = aboveSixth <= WEAK_SPUR_HZ || aboveSixth + WEAK_SPUR_HZ >= sixth;
    return weakSpur ? offset + WEAK_SPUR_STEP_HZ : offset;
}

void fillWords(SynthWords& values, bool tx) {
    uint32_t(&words)[7] = values.words;
    std::copy(std::begin(startWords), std::end(startWords), words);
    if (tx) words[CHARGE.reg] = TX_WORD_3;
    for (const Setting& row : settings) put(words, row.field, self.chosen[row.setting][tx]);
    put(words, INTEGER_HIGH, values.integer / self.prescaler);
    put(words, INTEGER_LOW, values.integer % self.prescaler);
    put(words, FRACTION_LOW, values.fraction);
    put(words, FRACTION_HIGH, values.fraction >> FRACTION_SPLIT);
    put(words, MODULUS_LOW, self.modulus);
    put(words, MODULUS_HIGH, self.modulus >> FRACTION_SPLIT);
    put(words, PRESCALES_BY_16, self.prescaler == 16);
}

uint16_t modulationDivisor(uint32_t frequency) {
    const uint32_t gain = rf_VcoGain(frequency);
    const uint32_t divisor = gain == 0 ? UINT16_MAX : rf_ModulationConstant() / gain;
    return static_cast<uint16_t>(divisor > UINT16_MAX ? UINT16_MAX : divisor);
}

int32_t computeDividers(uint32_t frequency, SynthRecord* record, bool tx, uint16_t segment) {
    const uint32_t divider = self.chosen[SYNTH_DIVIDER][tx];
    if (!self.offsetForced) {
        self.offset = offsetFor(frequency, rf_RefFrequency(tx, segment, 0), divider);
    }
    const uint64_t reference = rf_RefFrequency(tx, segment, self.offset);
    const uint64_t multiple = uint64_t{divider} * frequency;
    const uint64_t rest = multiple % reference;
    SynthWords& values = record->words;
    values.integer = static_cast<uint32_t>(multiple / reference);
    values.fraction = static_cast<uint32_t>((rest * self.modulus + reference / 2) / reference);
    values.modulus = self.modulus;
    values.divider = static_cast<uint16_t>(divider);
    values.modulationDivisor = tx ? modulationDivisor(frequency) : 0;
    fillWords(values, tx);
    return self.offset;
}

bool setOffset(int32_t offset) {
    // The reference stays where it is when it can't be moved so far.
    if (offset != 0 && rf_RefFrequency(false, 0, offset) == rf_RefFrequency(false, 0, 0)) {
        return false;
    }
    self.offset = offset;
    self.offsetForced = true;
    return true;
}

void releaseOffset() {
    self.offset = 0;
    self.offsetForced = false;
}

bool set(SynthSetting setting, bool tx, uint32_t value) {
    const Setting& row = settings[setting];
    // A divider of 0 would be one of the next frequency.
    if (value > row.highest || (setting == SYNTH_DIVIDER && value == 0)) return false;
    self.chosen[setting][tx] = value;
    return true;
}

uint32_t get(SynthSetting setting, bool tx) { return self.chosen[setting][tx]; }

RfRatio ratio(const SynthRecord& record) {
    const SynthWords& values = record.words;
    return {int64_t{values.integer} * values.modulus + values.fraction,
            int64_t{values.modulus} * values.divider};
}

int32_t scaledRatio(int32_t factor, bool tx, const SynthRecord& record) {
    const int64_t whole = int64_t{record.words.integer} * self.modulus + record.words.fraction;
    return static_cast<int32_t>(factor * whole /
                                (int64_t{self.chosen[SYNTH_DIVIDER][tx]} * self.modulus));
}

}  // namespace

constexpr SynthOps synthWordOps = {
    .init = init,
    .startWrite = [](uint32_t, SynthRegisterWrite*) { return false; },
    .computeDividers = computeDividers,
    .setOffset = setOffset,
    .releaseOffset = releaseOffset,
    .set = set,
    .get = get,
    .ratio = ratio,
    .scaledRatio = scaledRatio,
};
