#include "hal/dsp/toneSeq.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspFunctions.h"
#include "hal/power/boardStart.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t TONES = 16;
constexpr size_t SLOTS = 4;  // sequences that are followed side by side
constexpr unsigned SYMBOLS = 4, SYMBOL_BITS = 3;
constexpr uint16_t GAP = 0xFFFF;  // in place of the detector's bits
constexpr int ERROR_SLOTS = 625;

constexpr uint16_t GLITCH_MS = 100;
constexpr uint32_t LONGEST_TONE_MS = 15'000;
constexpr uint32_t GATE_MS = 300;
// The detector is quick to find a tone and slow to let go, so tones seem longer and gaps shorter.
constexpr uint16_t DETECTOR_MS = 50;
constexpr uint16_t OVERHANG_MS = DETECTOR_MS - DETECTOR_MS / 5;

struct ToneSeqDspSetup {
    Be16 findMs;
    Be16 releaseMs;
    Be16 reference;
    Be16 variant;
    Be16 masks[TONES];
    Be16 stepsA[TONES];
    Be16 stepsB[TONES];
};
static_assert(sizeof(ToneSeqDspSetup) == 104);

struct Segment {
    uint16_t bits;  // a symbol for each slot
    uint16_t ms;
};

enum SequenceState : uint8_t { SEQ_WAITS, SEQ_HAS_FIRST_TONE, SEQ_HAS_GAP };

void flush();
void restart();
void askGateAgain();

constinit struct {
    ToneSeqProfile profile;
    ToneSeqDspSetup setup;
    size_t slots;

    void (*onResult)(uint32_t result);
    bool (*gate)();
    void (*onActivity)(bool on);
    bool reports = true;

    // Segments wait here until it is clear that they are no glitch.
    uint16_t runningBits;
    bool hearsTones;
    bool awaitsGate;
    Segment history[4];
    size_t count;
    uint16_t carryMs;  // belongs to the running segment
    TimeoutHolder overall{nullptr, [](TimeoutHolder*) { restart(); }};
    TimeoutHolder gap{nullptr, [](TimeoutHolder*) { restart(); }};
    TimeoutHolder settle{nullptr, [](TimeoutHolder*) { flush(); }};
    TimeoutHolder gateWait{nullptr, [](TimeoutHolder*) { askGateAgain(); }};

    SequenceState state;
    uint8_t firstSymbols[SLOTS];  // 0: none
} self{};

// --- The tones

struct Tone {
    uint16_t valueA;
    uint16_t valueB;
    uint16_t mask;
};

// The codes 1 to 16 name the four symbols of one slot after the other; others are masks already.
uint16_t maskOf(uint16_t code) {
    if (code == 0 || code > SLOTS * SYMBOLS) return code;
    return ((code - 1) % SYMBOLS + 1) << ((code - 1) / SYMBOLS * SYMBOL_BITS);
}

// Neighbours of one frequency become one tone, with the symbols of both.
void readTones(uint16_t record, Tone (&tones)[TONES]) {
    constexpr uint16_t EMPTY = 31'000;
    const auto read = [record](ParamField field, uint8_t i, uint16_t otherwise) -> uint16_t {
        const bool exists = i < paramDb_ElementCount(nullptr, field, record);
        return exists ? paramDb_ReadField(field, record, i) : otherwise;
    };
    std::ranges::fill(tones, Tone{EMPTY, EMPTY, 0});
    size_t count = 0;
    for (uint8_t i = 0; i < TONES; i++) {
        const Tone tone{read(toneSequence_toneA, i, EMPTY), read(toneSequence_toneB, i, EMPTY),
                        maskOf(read(toneSequence_symbols, i, 0))};
        if (count > 0 && tone.valueA != EMPTY && tone.valueA == tones[count - 1].valueA) {
            tones[count - 1].mask |= tone.mask;
        } else {
            tones[count++] = tone;
        }
    }
}

void toneSeq_SendDspSetup() {
    if (dspCap_IsActive(DSP_CAP_TONE_SEQUENCE_DECODER)) dsp_Cmd71(self.setup);
}

// --- Sequences. A segment is judged once the next one runs, which may begin another sequence.

// The tones are over.
void restart() {
    self.state = SEQ_WAITS;
    for (TimeoutHolder* timer : {&self.settle, &self.gateWait, &self.gap, &self.overall}) {
        baseLib_TimeoutCancel(timer);
    }
    self.hearsTones = false;
    self.runningBits = self.carryMs = 0;
    self.count = 0;
    if (self.onActivity) self.onActivity(false);
}

uint8_t symbolOf(uint16_t bits, size_t slot) {
    return bits >> (slot * SYMBOL_BITS) & ((1 << SYMBOL_BITS) - 1);
}

// The second symbol is 0 for one long tone.
std::optional<uint32_t> enabledResultOf(uint8_t first, uint8_t second) {
    constexpr struct {
        ToneSeqMode mode;
        uint8_t first;
        uint8_t second;
        uint32_t result;
    } sequences[] = {
        {TONE_SEQ_TWO_PAIRS, 1, 2, 0},   {TONE_SEQ_TWO_PAIRS, 3, 2, 1},
        {TONE_SEQ_TWO_PAIRS, 2, 0, 2},   {TONE_SEQ_THREE_PAIRS, 1, 2, 0},
        {TONE_SEQ_THREE_PAIRS, 1, 4, 1}, {TONE_SEQ_THREE_PAIRS, 3, 4, 2},
    };
    for (const auto& row : sequences) {
        const bool fits = row.mode == self.profile.mode && row.first == first;
        if (fits && row.second == second && self.profile.results[row.result]) return row.result;
    }
    return {};
}

void tellResult(uint32_t result) {
    if (self.reports && self.onResult) self.onResult(result);
}

void report(uint32_t result) {
    const bool needsGap = self.profile.mode == TONE_SEQ_THREE_PAIRS && self.profile.gap.least != 0;
    if (!needsGap || self.state == SEQ_HAS_GAP) osMsg_Call<tellResult>(TASK_ID_CP, result);
    self.state = SEQ_WAITS;
}

void onFirstTone(Segment tone) {
    const ToneSeqProfile& profile = self.profile;
    bool waits = false;
    for (size_t slot = 0; slot < self.slots; slot++) {
        const uint8_t symbol = symbolOf(tone.bits, slot);
        const auto alone = enabledResultOf(symbol, 0);
        if (alone && profile.longTone.hold(tone.ms)) return report(*alone);
        const bool begins = (symbol == 1 || symbol == 3) && profile.firstTone.hold(tone.ms);
        self.firstSymbols[slot] = begins ? symbol : 0;
        waits |= begins;
    }
    self.state = waits ? SEQ_HAS_FIRST_TONE : SEQ_WAITS;
}

// One that completes nothing may begin another sequence.
void onSecondTone(Segment tone) {
    for (size_t slot = 0; slot < self.slots && self.profile.secondTone.hold(tone.ms); slot++) {
        const uint8_t symbol = symbolOf(tone.bits, slot);
        const auto result = enabledResultOf(self.firstSymbols[slot], symbol);
        if (result) return report(*result);
    }
    onFirstTone(tone);
}

void onGap(uint16_t ms) {
    const bool fits = self.state == SEQ_HAS_FIRST_TONE && self.profile.gap.hold(ms);
    self.state = fits ? SEQ_HAS_GAP : SEQ_WAITS;
}

void toneSeq_Deliver(Segment segment) {
    if (segment.bits == 0) return;  // the silence before the first tone
    if (segment.bits == GAP) return onGap(segment.ms);
    if (self.state == SEQ_WAITS) return onFirstTone(segment);
    onSecondTone(segment);
}

// --- Glitches

Segment joined(Segment first, uint16_t moreMs) {
    return {first.bits, static_cast<uint16_t>(first.ms + moreMs)};
}

void settle(std::initializer_list<Segment> delivered, std::initializer_list<Segment> kept) {
    std::ranges::copy(kept, self.history);
    self.count = kept.size();
    for (const Segment& segment : delivered) toneSeq_Deliver(segment);
}

// Of three segments, with the running one behind them.
void mergeThree() {
    const auto [first, second, third, unused] = self.history;
    const bool returns = third.bits == first.bits;
    if (self.runningBits != second.bits) {
        if (returns) return settle({joined(first, second.ms + third.ms)}, {});
        return settle({first, second}, {third});
    }
    const bool chatters = returns && second.ms < GLITCH_MS;
    self.carryMs = chatters ? third.ms : second.ms + third.ms;
    settle({chatters ? joined(first, second.ms) : first}, {});
}

void mergeFour() {
    const auto [first, second, third, fourth] = self.history;
    const bool returns = third.bits == first.bits;
    if (fourth.bits != second.bits) {
        if (returns) return settle({joined(first, second.ms + third.ms)}, {fourth});
        return settle({first, second}, {third, fourth});
    }
    if (!returns || second.ms >= GLITCH_MS) return settle({first}, {second, third, fourth});
    if (self.runningBits == first.bits) {
        return settle({}, {joined(first, second.ms + third.ms), fourth});
    }
    settle({joined(first, second.ms)}, {joined(fourth, third.ms)});
}

void flush() {
    const Segment first = self.history[0], second = self.history[1];
    if (self.count == 0) return;
    if (self.count == 1) return settle({first}, {});
    if (self.count == 3) return mergeThree();
    if (second.ms > GLITCH_MS) return settle({first, second}, {});
    if (first.bits != self.runningBits) return settle({first}, {second});
    self.carryMs = first.ms + second.ms;
    self.count = 0;
}

// --- Segments

void askGateAgain() {
    if (self.gate) self.gate();
    self.awaitsGate = false;
}

void onToneBegins() {
    baseLib_TimeoutCancel(&self.gap);
    baseLib_TimeoutArm(&self.overall, LONGEST_TONE_MS);
    if (!std::exchange(self.hearsTones, true)) {
        self.awaitsGate = !self.gate || !self.gate();
        if (self.awaitsGate) baseLib_TimeoutArm(&self.gateWait, GATE_MS);
    } else if (!self.awaitsGate && self.gate) {
        self.gate();
    }
    if (self.onActivity) self.onActivity(true);
}

void onGapBegins() {
    baseLib_TimeoutCancel(&self.overall);
    baseLib_TimeoutArm(&self.gap, self.profile.gap.most + GLITCH_MS);
}

void toneSeq_Segment(uint16_t bits, uint16_t ms) {
    if (bits == 0) return restart();
    if (bits == GAP && (!self.hearsTones || self.runningBits == GAP)) return;
    Segment ended{self.runningBits, ms};
    if (ended.bits == GAP) ended.ms = std::min(ms + OVERHANG_MS, UINT16_MAX);
    if (bits == GAP) ended.ms = std::max(ms - OVERHANG_MS, 0);

    self.runningBits = bits;
    if (ended.ms > GLITCH_MS) flush();
    if (bits == GAP) {
        onGapBegins();
    } else {
        onToneBegins();
    }
    baseLib_TimeoutArm(&self.settle, GLITCH_MS);
    self.history[self.count++] = joined(ended, std::exchange(self.carryMs, 0));
    if (self.count == std::size(self.history)) mergeFour();
}

ToneSeqProfile::Limits readLimits(uint16_t record, ParamField least, ParamField most) {
    constexpr uint16_t UNIT_MS = 50;
    return {static_cast<uint16_t>(paramDb_ReadField(least, record) * UNIT_MS),
            static_cast<uint16_t>(paramDb_ReadField(most, record) * UNIT_MS)};
}

}  // namespace

void toneSeq_ReadProfile(uint16_t profile, ToneSeqProfile* out) {
    const uint16_t record = paramDb_ReadField(profile_signalling, profile);
    *out = {
        .record = record,
        .mode = static_cast<ToneSeqMode>(paramDb_ReadField(toneSequence_mode, record)),
        .variant = paramDb_ReadField(toneSequence_variant, record) != 0,
        .firstTone = readLimits(record, toneSequence_firstToneLeast, toneSequence_firstToneMost),
        .gap = readLimits(record, toneSequence_gapLeast, toneSequence_gapMost),
        .secondTone = readLimits(record, toneSequence_secondToneLeast, toneSequence_secondToneMost),
        .longTone = readLimits(record, toneSequence_longToneLeast, toneSequence_longToneMost),
    };
}

void toneSeq_ReadResultEnables(RadioChannel channel, ToneSeqProfile* out) {
    out->results[0] = paramDb_ReadField(channel_pagesToUnit, channel);
    out->results[1] = paramDb_ReadField(channel_pagesToGroup, channel);
    out->results[2] = paramDb_ReadField(channel_pagesToAll, channel);
}

void toneSeq_LoadProfile(const ToneSeqProfile& profile) {
    constexpr uint16_t REFERENCE_OF_VARIANT = 1413;
    self.profile = profile;
    self.slots = paramDb_ElementCount(nullptr, toneSequence_followed, profile.record) / SYMBOLS;
    if (self.slots > SLOTS) {
        sysErr_Record(ERROR_SLOTS, self.slots, SLOTS);
        self.slots = SLOTS;
    }
    const uint16_t reference = paramDb_ReadField(toneSequence_centreHz, profile.record);
    const bool isVariant = profile.variant && reference == REFERENCE_OF_VARIANT;
    self.setup = {.findMs = DETECTOR_MS,
                  .releaseMs = DETECTOR_MS,
                  .reference = reference,
                  .variant = profile.mode != TONE_SEQ_THREE_PAIRS || isVariant};
    Tone tones[TONES];
    readTones(profile.record, tones);
    for (size_t i = 0; i < TONES; i++) {
        self.setup.masks[i] = tones[i].mask;
        self.setup.stepsA[i] = hal_ScaleSensorReading(tones[i].valueA, reference * 10);
        self.setup.stepsB[i] = hal_ScaleSensorReading(tones[i].valueB, reference * 10);
    }
    dspCap_Register(DSP_CAP_TONE_SEQUENCE_DECODER, toneSeq_SendDspSetup);
    toneSeq_SendDspSetup();
    restart();
}

void toneSeq_EnableDsp() { dspCap_Enable(DSP_CAP_TONE_SEQUENCE_DECODER); }
void toneSeq_RoutesOn() {
    audioRoute_Row64On();
    audioRoute_SelectRxAudio();
    audioRoute_RefreshReceive();
}
void toneSeq_RoutesOff() {
    audioRoute_Row64Off();
    audioRoute_RefreshReceive();
}

void toneSeq_SetCallbacks(void (*result)(uint32_t result), bool (*gate)(),
                          void (*activity)(bool on)) {
    if (self.hearsTones) restart();  // the former listener hears of the end
    self.onResult = result;
    self.gate = gate;
    self.onActivity = activity;
}

void toneSeq_SetReportEnabled(bool on) { self.reports = on; }
bool toneSeq_ReportEnabled() { return self.reports; }

void toneSeq_ToneEvent(uint16_t bits, uint16_t ms) { toneSeq_Segment(bits, ms); }
void toneSeq_GapEvent(uint16_t ms) { toneSeq_Segment(GAP, ms); }
bool toneSeq_IsIdle() { return !self.hearsTones; }
