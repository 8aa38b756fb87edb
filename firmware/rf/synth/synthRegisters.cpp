// The synthesizer that takes 126 registers of 16 bits. It runs above the wanted frequency, which an
// output divider makes.
#include <iterator>

#include "platform/BaseLibrary/numbers.h"
#include "rf/synth/bands.h"
#include "rf/synth/synthKinds.h"
#include "settings/board.h"

namespace {

constexpr uint32_t DEFAULT_DENOMINATOR = 3'803'313;
constexpr uint64_t FULL_DEVIATION_HZ = 7000;
constexpr uint32_t LOWEST_VCO_HZ = 3'200'000'000;
constexpr uint64_t FAST_VCO_HZ = 4'900'000'000;
constexpr uint32_t CHARGE_LIMIT = 15;
constexpr uint32_t DIVIDER_LIMIT = 255;

struct SpurWindow {
    uint32_t inputHz;
    uint32_t widthHz[2];  // of the receiver, of the transmitter
    uint32_t otherOffset;
};
constexpr SpurWindow spurWindows[] = {
    {26'000'000, {50'000, 750'000}, 130'000'000},
    {52'000'000, {50'000, 100'000}, 17'333'333},
};

struct OutputDivider {
    uint32_t upTo;
    uint16_t divider;
    uint8_t code;
};
constexpr OutputDivider outputDividers[] = {
    {2, 2, 0},   {4, 4, 1},   {8, 8, 3},      {16, 16, 5},
    {32, 32, 7}, {64, 64, 9}, {128, 128, 12}, {UINT32_MAX, 256, 14},
};

struct BaseRegisters {
    uint16_t values[LAST_SYNTH_REGISTER + 1];
};
constexpr BaseRegisters startValues = [] {
    constexpr SynthRegisterWrite known[] = {
        {0, 0x211C},  {9, 0x1004},  {10, 0x10F8}, {11, 0xB018}, {12, 0x5001},
        {14, 0x1868}, {36, 0x0070}, {37, 0x0205}, {38, 0x6400}, {39, 0x0001},
        {43, 0x0004}, {44, 0x0FE3}, {45, 0xC60F}, {75, 0x0A40}, {114, 0x7803},
    };
    BaseRegisters base{};
    for (const SynthRegisterWrite& entry : known) base.values[entry.address] = entry.value;
    return base;
}();

struct Choice {  // of what a plan gives for each direction
    uint32_t dividers[2];
    uint32_t charges[2];
};
struct Forced {
    bool on;
    uint32_t value;
};

constinit struct {
    BaseRegisters base = startValues;
    const SpurWindow* window = spurWindows;
    Choice usual;
    Choice other;  // away from spurs
    int32_t otherOffset;
    Choice current;
    Forced forcedDividers[2];
    Forced forcedCharges[2];
    int32_t offset;
    bool offsetForced;
    uint32_t denominator = DEFAULT_DENOMINATOR;
    uint32_t pfdDelay;
} self{};

Choice choiceOf(const ReferencePlan& plan) {
    return {{plan.divider, plan.divider}, {plan.rxCharge, plan.txCharge}};
}

const ReferencePlan* planWithOffset(int32_t offset) {
    return rf_FindReferencePlan(rf_InputOscillatorFrequency(),
                                rf_TargetReference() + static_cast<uint32_t>(offset));
}

void init() {
    self.otherOffset = 0;
    const uint32_t input = rf_InputOscillatorFrequency();
    for (const SpurWindow& window : spurWindows) {
        if (window.inputHz != input) continue;
        self.window = &window;
        self.otherOffset = static_cast<int32_t>(window.otherOffset);
    }
    const ReferencePlan* usual = planWithOffset(0);
    if (usual == nullptr) usual = rf_FindReferencePlan(26'000'000, 52'000'000);
    const ReferencePlan* other = planWithOffset(self.otherOffset);
    if (other == nullptr) {
        self.otherOffset = 0;
        other = usual;
    }
    self.other = choiceOf(*other);
    self.usual = choiceOf(*usual);
    uint32_t divider = rf_ReadBandFieldNotZero(reference_divider, 0, usual->divider);
    if (divider > DIVIDER_LIMIT) divider = usual->divider;
    self.usual.dividers[false] = self.usual.dividers[true] = divider;
    self.usual.charges[true] = rf_ReadBandField(reference_transmitChargePump, 0, usual->txCharge);
    self.usual.charges[false] = rf_ReadBandField(reference_receiveChargePump, 0, usual->rxCharge);
    self.current = self.usual;
    self.denominator = rf_ReadBandFieldNotZero(reference_modulus, 0, DEFAULT_DENOMINATOR);
}

// The register block's own reset, then all registers from the last one down.
bool startWrite(uint32_t index, SynthRegisterWrite* write) {
    if (index > LAST_SYNTH_REGISTER + 1) return false;
    const uint8_t address = static_cast<uint8_t>(LAST_SYNTH_REGISTER + 1 - index);
    *write = index == 0 ? SynthRegisterWrite{0, 2}
                        : SynthRegisterWrite{address, self.base.values[address]};
    return true;
}

bool hasSpur(uint32_t frequency, uint32_t comparison, bool tx) {
    const uint32_t above = frequency % comparison;
    const uint32_t width = self.window->widthHz[tx];
    return frequency != 0 && (above <= width || above + width >= comparison);
}

void choosePlan(uint32_t frequency, bool tx, uint16_t segment) {
    if (!self.offsetForced) {
        const uint32_t comparison = rf_RefFrequency(tx, segment, 0) / self.usual.dividers[tx];
        const bool spur =
            hasSpur(frequency, comparison, tx) || hasSpur(frequency, comparison / 2, tx);
        self.offset = spur ? self.otherOffset : 0;
        self.current = spur ? self.other : self.usual;
    }
    for (bool direction : {false, true}) {
        const Forced& divider = self.forcedDividers[direction];
        const Forced& charge = self.forcedCharges[direction];
        if (divider.on) self.current.dividers[direction] = divider.value;
        if (charge.on) self.current.charges[direction] = charge.value;
    }
}

const OutputDivider& outputDividerFor(uint32_t frequency) {
    const uint32_t least = frequency == 0 ? UINT32_MAX : LOWEST_VCO_HZ / frequency + 1;
    const OutputDivider* row = outputDividers;
    while (row->upTo < least) row++;
    return *row;
}

void fillRegisters(SynthRegisters& values, bool tx, uint8_t outputCode) {
    const uint16_t(&base)[LAST_SYNTH_REGISTER + 1] = self.base.values;
    const auto put = [&base](uint8_t address, uint32_t clear, uint32_t set) {
        return static_cast<uint16_t>((base[address] & ~clear) | set);
    };
    values.register0 = base[0];
    values.register11 = put(11, 0xFF0, values.divider << 4 & 0xFF0);
    values.register14 = put(14, 0x78, values.charge << 3 & 0x78);
    values.register37 = put(37, 0x3F00, self.pfdDelay << 8 & 0x3F00);
    values.register44 = tx ? put(44, 0x40, 0x80) : put(44, 0x80, 0x40);
    values.register45 = base[45];
    values.register75 = put(75, 0x7C0, static_cast<uint32_t>(outputCode) << 6);
    values.register114 = put(114, 0x400, tx ? 0x400 : 0);
}

int32_t computeDividers(uint32_t frequency, SynthRecord* record, bool tx, uint16_t segment) {
    choosePlan(frequency, tx, segment);
    const uint32_t divider = self.current.dividers[tx];
    const uint64_t comparison = rf_RefFrequency(tx, segment, self.offset) / divider;
    const OutputDivider& output = outputDividerFor(frequency);
    const uint64_t vco = uint64_t{frequency} * output.divider;
    self.pfdDelay = vco >= FAST_VCO_HZ ? 3 : 2;

    SynthRegisters& values = record->registers;
    values = {};
    values.charge = static_cast<uint16_t>(self.current.charges[tx]);
    values.divider = static_cast<uint16_t>(divider);
    values.integer = static_cast<uint32_t>(vco / comparison);
    values.numerator =
        static_cast<uint32_t>((vco % comparison * self.denominator + comparison / 2) / comparison);
    values.denominator = self.denominator;
    values.outputDivider = output.divider;
    values.outputCode = output.code;
    if (tx) {
        values.deviationScale = static_cast<uint16_t>(
            baseLib_UDivRound64(FULL_DEVIATION_HZ * self.denominator * output.divider, comparison));
    }
    fillRegisters(values, tx, output.code);
    return self.offset;
}

bool setOffset(int32_t offset) {
    const ReferencePlan* plan = planWithOffset(offset);
    if (plan == nullptr) return false;
    self.current = choiceOf(*plan);
    self.offset = offset;
    self.offsetForced = true;
    return true;
}

void releaseOffset() {
    self.offset = 0;
    self.offsetForced = false;
    self.current.dividers[false] = self.usual.dividers[false];
    self.current.dividers[true] = self.usual.dividers[true];
}

bool force(Forced& setting, uint32_t value, uint32_t highest) {
    if (value > highest) return false;
    setting = {true, value};
    return true;
}

bool set(SynthSetting setting, bool tx, uint32_t value) {
    switch (setting) {
        case SYNTH_DIVIDER:
            return value != 0 && force(self.forcedDividers[tx], value, DIVIDER_LIMIT);
        case SYNTH_CHARGE:
            return force(self.forcedCharges[tx], value, CHARGE_LIMIT);
        case SYNTH_WORD_6_SELECT:  // it has no such word
            return value <= 15;
        case SYNTH_WORD_6_VALUE:
            return value <= 16'383;
        case SYNTH_INPUT_OSCILLATOR:
        case SYNTH_TARGET_REFERENCE:
            break;
    }
    return false;
}

uint32_t get(SynthSetting setting, bool tx) {
    if (setting == SYNTH_DIVIDER) return self.current.dividers[tx];
    return setting == SYNTH_CHARGE ? self.current.charges[tx] : 0;
}

RfRatio ratio(const SynthRecord& record) {
    const SynthRegisters& values = record.registers;
    return {int64_t{values.integer} * values.denominator + values.numerator,
            int64_t{values.divider} * values.outputDivider * values.denominator};
}

int32_t scaledRatio(int32_t factor, bool tx, const SynthRecord& record) {
    const int64_t whole =
        int64_t{record.registers.integer} * self.denominator + record.registers.numerator;
    return static_cast<int32_t>(factor * whole /
                                (int64_t{self.current.dividers[tx]} * self.denominator));
}

}  // namespace

constexpr SynthOps synthRegisterOps = {
    .init = init,
    .startWrite = startWrite,
    .computeDividers = computeDividers,
    .setOffset = setOffset,
    .releaseOffset = releaseOffset,
    .set = set,
    .get = get,
    .ratio = ratio,
    .scaledRatio = scaledRatio,
};

uint16_t rf_GetSynthBaseRegister(uint32_t address) {
    return address <= LAST_SYNTH_REGISTER ? self.base.values[address] : 0;
}

void rf_SetSynthBaseRegister(uint32_t address, uint16_t value) {
    if (address <= LAST_SYNTH_REGISTER) self.base.values[address] = value;
}
