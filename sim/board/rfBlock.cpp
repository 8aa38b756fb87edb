#include "sim/board/rfBlock.h"

#include <algorithm>
#include <cstdlib>

#include "platform/kernel.h"
#include "platform/osClock.h"
#include "sim/board/adcChip.h"
#include "sim/board/registers.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/interruptLines.h"
#include "sim/dsp/dspChip.h"

namespace {

constexpr uint32_t BANKS = 0x80000800;  // 16 of 16 registers
constexpr uint32_t BLOCK = 0x80000C00;

enum Register : uint32_t {
    CONTROL,
    TX_CONTROL,
    TX_STATUS,
    TX_EVENT,
    RX_CONTROL,
    RX_STATUS,
    RX_EVENT,
    DAC_PORT,
    SYNTHESIZER_PORT = 10,
    REGISTERS = 16,
};

// Control.
constexpr uint32_t ENABLED = 3;  // the block and its interrupt
constexpr uint32_t DSP_SWITCHES = 1u << 4;
constexpr uint32_t HIGHER_IF = 1u << 8;
// Transmitter and receiver control.
constexpr uint32_t RELEASED = 1u << 0;
constexpr uint32_t TO_FULL_POWER = 1u << 2;
constexpr uint32_t RUN = 1u << 3;
constexpr uint32_t START = 1u << 8;
constexpr uint32_t STROBES = 7u << 8;                    // they do their work and are gone
constexpr unsigned ENABLE_LINE = 28, INHIBIT_LINE = 30;  // two bits each; 0: the sequencer's
constexpr uint32_t FORCED_ON = 1, FORCED_OFF = 2;
constexpr uint32_t DAC_READY = 1u << 31;
constexpr uint32_t READY = 1u << 12;
constexpr uint32_t LOCKED = 3u << 4;

enum State : uint32_t { OFF = 1, ON, PREPARED, REFUSED };

struct Delay {  // that the radio sets in bank 0, in counts of 12.288 MHz
    uint32_t reg;
    uint32_t shift;
};
constexpr Delay SETTLE{4, 0}, ENABLE{4, 16}, HIGH_VOLTAGE{5, 16};
constexpr Delay SWITCHING_OFF{10, 16}, RECEIVER_SETTLES{5, 0};
constexpr uint32_t RECEIVER_OFF_US = 1000;

constexpr uint64_t CRYSTAL_HZ = 26'000'000;
constexpr uint32_t LOWEST_HZ = 100'000'000;
constexpr uint32_t HIGHEST_HZ = 1'000'000'000;

// How the transmitter's oscillator answers to its tuning voltage.
struct Oscillator {
    uint32_t belowHz;
    uint32_t firstHz;  // at 2 V
    uint32_t lastHz;   // of the band
    uint32_t gain;     // Hz for each mV
};
constexpr Oscillator oscillators[] = {
    {250'000'000, 136'000'000, 174'000'000, 4750},
    {UINT32_MAX, 400'000'000, 470'000'000, 8750},
};
constexpr uint32_t RESTING_MV = 540;

// Power of the transmitter at a target in the bank.
struct PowerPoint {
    uint32_t target;
    uint32_t milliwatts;
};
constexpr PowerPoint powers[] = {{0, 0},      {200, 1000}, {300, 2000}, {400, 3000},
                                 {550, 4000}, {700, 5000}, {1023, 7000}};

struct Side {  // transmitter or receiver
    SimEvent change;
    State next;
    State state = OFF;
    uint32_t control;
    uint32_t status;
    uint32_t event;
};

void finishTx(SimEvent*);
void finishRx(SimEvent*);

constinit struct {
    uint32_t banks[16][16];
    uint32_t registers[REGISTERS];
    Side tx{
        .change = {.run = finishTx}, .control = TX_CONTROL, .status = TX_STATUS, .event = TX_EVENT};
    Side rx{
        .change = {.run = finishRx}, .control = RX_CONTROL, .status = RX_STATUS, .event = RX_EVENT};
    State target = OFF;  // of the transmitter
    bool lockBroken;
    void (*changed)();
} self{};

uint32_t bits(uint32_t word, unsigned shift, unsigned width) {
    return word >> shift & ((1u << width) - 1);
}

uint32_t usOf(Delay delay) {
    return bits(self.banks[0][delay.reg], delay.shift, 16) * 1000 / 12'288;
}

const uint32_t* activeImage(const Side& side) {
    const uint32_t slot = bits(self.registers[side.control], 4, 3);
    const uint32_t bank = bits(self.banks[0][&side == &self.tx], 4 * slot, 4);
    const uint32_t* image = self.banks[bank];
    return bank != 0 && image[15] >> 24 == 0x2A ? image : nullptr;
}

// What the synthesizer's words make of the crystal; 0: it doesn't lock.
uint32_t oscillatorHz(const Side& side) {
    const uint32_t* words = activeImage(side);
    if (words == nullptr || self.lockBroken) return 0;
    const uint64_t integer = bits(words[6], 17, 7) * 8 + bits(words[6], 13, 4);
    const uint64_t fraction = bits(words[6], 1, 12) + (bits(words[2], 4, 10) << 12);
    const uint64_t modulus = bits(words[5], 4, 12) + (bits(words[2], 14, 10) << 12);
    const uint64_t divider = bits(words[5], 16, 6);
    if (modulus == 0 || divider == 0) return 0;
    constexpr unsigned FINE = 6;  // bits below 1 Hz
    const uint64_t reference = words[10] * CRYSTAL_HZ >> (28 - FINE);
    const uint64_t fine = (integer * modulus + fraction) * reference / modulus / divider;
    const uint64_t hz = (fine + (1 << (FINE - 1))) >> FINE;
    return hz >= LOWEST_HZ && hz <= HIGHEST_HZ ? static_cast<uint32_t>(hz) : 0;
}

uint32_t receiveHz() {
    const uint32_t hz = oscillatorHz(self.rx);
    if (hz == 0) return 0;
    const uint32_t between = self.registers[CONTROL] & HIGHER_IF ? 45'100'000 : 21'400'000;
    const bool oscillatorAbove = bits(activeImage(self.rx)[14], 17, 1);
    return oscillatorAbove ? hz - between : hz + between;
}

const Oscillator& oscillatorFor(uint32_t hz) { return oscillators[hz >= oscillators[0].belowHz]; }

// The best tuning rises evenly over the band.
uint8_t mistuningAt(uint32_t hz) {
    constexpr int64_t AT_THE_TOP = 252;
    const Oscillator& band = oscillatorFor(hz);
    constexpr int64_t SLACK_HZ = 100;  // the synthesizer may be a little below
    const int64_t best = (hz + SLACK_HZ - band.firstHz) * AT_THE_TOP / (band.lastHz - band.firstHz);
    const int64_t tuning = bits(activeImage(self.rx)[14], 0, 8);
    return static_cast<uint8_t>(std::abs(tuning - std::clamp<int64_t>(best, 0, UINT8_MAX)));
}

uint32_t deviationHz(uint32_t hz) {
    constexpr uint64_t CONSTANT = 145'640'000;  // gain x modulation word of an exact deviation
    const uint64_t word = bits(activeImage(self.tx)[9], 0, 16);
    const uint64_t wanted =
        dspChip_Word(dspChip_Last(DSP_COMMAND_TX_DEVIATION), 0) * 10'000 / 42'000;
    return static_cast<uint32_t>((wanted * word * oscillatorFor(hz).gain + CONSTANT / 2) /
                                 CONSTANT);
}

uint32_t powerMw() {
    const uint32_t* image = activeImage(self.tx);
    const uint32_t target = bits(image[12], 16, 10);
    const uint32_t ramp = image[12] >> 28;
    const PowerPoint* point = powers + 1;
    while (target > point->target) point++;
    const PowerPoint& below = point[-1];
    const uint32_t top = below.milliwatts + (target - below.target) *
                                                (point->milliwatts - below.milliwatts) /
                                                (point->target - below.target);
    return ramp == 0 ? 0 : top * (self.banks[ramp][15] >> 24) / 255;  // where the ramp ends
}

void showTuningVoltage() {
    const uint32_t hz = self.registers[TX_CONTROL] & RUN ? oscillatorHz(self.tx) : 0;
    uint32_t millivolts = RESTING_MV;
    if (hz != 0) {
        const Oscillator& oscillator = oscillatorFor(hz);
        const int64_t above = static_cast<int64_t>(hz) - oscillator.firstHz;
        const int64_t tuning = 2000 + above / static_cast<int32_t>(oscillator.gain);
        millivolts = tuning < 0 ? 0 : static_cast<uint32_t>(tuning * 22 / 122);
    }
    adcChip_Set(ADC_INPUT_VCO_TUNE, millivolts);
}

void tellTheAir() {
    showTuningVoltage();
    if (self.changed != nullptr) self.changed();
}

void schedule(Side& side, State next, uint32_t us) {
    side.next = next;
    simClock_At(&side.change, simClock_Now() + osClock_UsToRaw(us));
}

void report(Side& side, State state) {
    side.state = state;
    self.registers[side.event] = 1;
    if ((self.registers[CONTROL] & ENABLED) == ENABLED) simInterrupt_Raise(VECTOR_BASEBAND);
    tellTheAir();
}

void startReceiver() { schedule(self.rx, ON, usOf(RECEIVER_SETTLES)); }

void finishTx(SimEvent*) {
    State state = self.tx.next;
    if (state != OFF && oscillatorHz(self.tx) == 0) state = REFUSED;
    report(self.tx, state);
    if (state == OFF && self.registers[RX_CONTROL] & RUN && self.rx.state == OFF) startReceiver();
}

void finishRx(SimEvent*) { report(self.rx, self.rx.next); }

State wantedOfTx() {
    const uint32_t control = self.registers[TX_CONTROL];
    if (!(control & RUN)) return OFF;
    return (control & RELEASED) && (control & TO_FULL_POWER) ? ON : PREPARED;
}

void controlTx(bool start) {
    const State wanted = wantedOfTx();
    if (wanted == self.target && (wanted == OFF || !start)) return;
    self.target = wanted;
    if (wanted == OFF) {
        schedule(self.tx, OFF, usOf(SWITCHING_OFF));
        return;
    }
    schedule(self.tx, wanted, usOf(SETTLE) + usOf(ENABLE) + usOf(HIGH_VOLTAGE));
    if (wanted == ON) {  // the two share the antenna
        simClock_Cancel(&self.rx.change);
        self.rx.state = OFF;
    }
}

void controlRx(bool wasRunning, bool start) {
    const bool running = self.registers[RX_CONTROL] & RUN;
    if (!running && wasRunning) {
        schedule(self.rx, OFF, RECEIVER_OFF_US);
    } else if (running && (!wasRunning || start) && self.target != ON && self.tx.state != ON) {
        startReceiver();
    }
}

uint32_t statusOf(const Side& side) {
    const bool locked = side.state == OFF || oscillatorHz(side) != 0;
    return side.state | READY | (locked ? LOCKED : 0);
}

uint32_t read(uint32_t address) {
    const uint32_t which = (address - BLOCK) / 4;
    uint32_t& value = self.registers[which];
    switch (which) {
        case TX_STATUS:
            return statusOf(self.tx);
        case RX_STATUS:
            return statusOf(self.rx);
        case TX_EVENT:
        case RX_EVENT: {
            const uint32_t event = value;
            value = 0;
            return event;
        }
        case DAC_PORT:
            return DAC_READY;
        case SYNTHESIZER_PORT:
            return 0;  // never busy
    }
    return value;
}

void write(uint32_t address, uint32_t value) {
    const uint32_t which = (address - BLOCK) / 4;
    const uint32_t before = self.registers[which];
    switch (which) {
        case TX_STATUS:
        case TX_EVENT:
        case RX_STATUS:
        case RX_EVENT:
            return;
        case TX_CONTROL:
            self.registers[which] = value & ~STROBES;
            controlTx(value & START);
            break;
        case RX_CONTROL:
            self.registers[which] = value & ~STROBES;
            controlRx(before & RUN, value & START);
            break;
        default:
            self.registers[which] = value;
    }
    if (value != before) tellTheAir();
}

uint32_t& wordAt(uint32_t address) {
    const uint32_t word = (address - BANKS) / 4;
    return self.banks[word / 16][word % 16];
}
uint32_t readBank(uint32_t address) { return wordAt(address); }
void writeBank(uint32_t address, uint32_t value) { wordAt(address) = value; }

constinit RegisterRange block{BLOCK, BLOCK + 4 * REGISTERS - 1, read, write};
constinit RegisterRange banks{BANKS, BLOCK - 1, readBank, writeBank};

}  // namespace

void rfBlock_PowerOn() {
    registers_Attach(&block);
    registers_Attach(&banks);
}

void rfBlock_SetListener(void (*changed)()) { self.changed = changed; }

void rfBlock_BreakLock(bool broken) {
    self.lockBroken = broken;
    tellTheAir();
}

RfOnAir rfBlock_OnAir() {
    RfOnAir now{};
    if (!(self.registers[CONTROL] & ENABLED)) return now;
    now.dspSwitches = self.registers[CONTROL] & DSP_SWITCHES;
    now.isHeld = !(self.registers[TX_CONTROL] & RELEASED);
    now.transmitHz = oscillatorHz(self.tx);
    now.keyed = self.tx.state == ON && now.transmitHz != 0 &&
                bits(self.registers[TX_CONTROL], INHIBIT_LINE, 2) != FORCED_ON &&
                bits(self.registers[TX_CONTROL], ENABLE_LINE, 2) != FORCED_OFF;
    if (now.transmitHz != 0) {
        now.deviationHz = deviationHz(now.transmitHz);
        now.powerMw = powerMw();
    }
    now.receives =
        self.rx.state == ON && bits(self.registers[RX_CONTROL], ENABLE_LINE, 2) != FORCED_OFF;
    now.receiveHz = receiveHz();
    now.oscillatorAbove = now.receiveHz != 0 && bits(activeImage(self.rx)[14], 17, 1);
    if (now.receiveHz != 0) now.mistuning = mistuningAt(now.receiveHz);
    return now;
}

RfStates rfBlock_States() {
    if (!(self.registers[CONTROL] & ENABLED)) return {.transmitter = OFF, .receiver = OFF};
    const uint32_t* image = activeImage(self.tx);
    const uint32_t power = image == nullptr ? 0 : image[12];
    return {self.tx.state, self.rx.state, power >> 28, bits(power, 16, 10)};
}
