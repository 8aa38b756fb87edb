#include "sim/dsp/hearing.h"

#include <algorithm>
#include <utility>

#include "platform/osClock.h"
#include "sim/dsp/dspChip.h"

namespace {

constexpr int16_t SPEECH_LEVEL = -1190;
constexpr uint32_t FIRST_LEVEL_MS = 15;
constexpr uint32_t SQUELCH_MS = 20;
constexpr uint32_t LEVEL_PERIOD_MS = 100;
constexpr uint32_t SIGNAL_APPEARS_MS = 150;
constexpr uint32_t SIGNAL_DISAPPEARS_MS = 50;

// Where the receiver must be routed for a decoder to hear it.
constexpr uint8_t SINK_CODE = 8, SINK_TONE = 9, SINK_SELCALL = 16, SINK_SEQUENCE = 17,
                  SINK_BURST = 18;

struct Decoder : SimEvent {  // of a sub-audible signal
    uint8_t event;
    uint8_t sink;  // hears only while something is routed there
    bool (*matches)(const Heard& heard);
    bool present;
    bool mustReport;
};

void reportFirstLevel(SimEvent*);
void reportLevel(SimEvent*);
void reportSquelch(SimEvent*);
void reportDecoder(SimEvent*);
bool matchesTone(const Heard& heard);
bool matchesCode(const Heard& heard);

constinit struct {
    uint16_t detectors;  // a bit for each that is open
    bool speech;
    bool mustReportSpeech;
    SimEvent firstLevel = {.run = reportFirstLevel};
    SimEvent level = {.run = reportLevel};
    SimEvent squelch = {.run = reportSquelch};
    Decoder tone = {
        {.run = reportDecoder}, DSP_EVENT_TONE_HEARD, SINK_TONE, matchesTone, false, false};
    Decoder code = {
        {.run = reportDecoder}, DSP_EVENT_CODE_HEARD, SINK_CODE, matchesCode, false, false};
    struct {  // the tone in the place of speech
        ToneKind kind;
        uint32_t code = TONE_SILENCE;
        bool reported;
        RawTime changed;
    } signal;
} self{};

Heard listen() { return ear_Connected().listen(); }
void after(SimEvent* event, uint32_t ms) {
    simClock_At(event, simClock_Now() + osClock_MsToRaw(ms));
}

// --- Levels

// Each has a level at which it opens and a lower one at which it closes.
void updateDetectors(int16_t level) {
    const DspCommand& thresholds = dspChip_Last(DSP_COMMAND_LEVEL_DETECTORS);
    const uint16_t count = dspChip_Word(thresholds, 3);
    for (uint16_t i = 0; i < count; i++) {
        const auto close = static_cast<int16_t>(dspChip_Word(thresholds, 1, 2 * i));
        const auto open = static_cast<int16_t>(dspChip_Word(thresholds, 1, 2 * i + 1));
        const auto bit = static_cast<uint16_t>(1 << i);
        if (level >= open) self.detectors |= bit;
        if (level < close) self.detectors &= static_cast<uint16_t>(~bit);
    }
}

void reportLevelAs(uint8_t event) {
    const int16_t level = listen().level;
    updateDetectors(level);
    dspChip_ReportWords(event, self.detectors, level);
}

void reportFirstLevel(SimEvent*) { reportLevelAs(DSP_EVENT_FIRST_LEVEL); }
void reportLevel(SimEvent*) {
    reportLevelAs(DSP_EVENT_LEVEL);
    after(&self.level, LEVEL_PERIOD_MS);
}

// --- Speech or noise

bool hearsSpeech() {
    const Heard heard = listen();
    return heard.receiverOn && heard.speech && heard.level > SPEECH_LEVEL;
}

void reportSquelch(SimEvent*) {
    const bool speech = hearsSpeech();
    if (speech == self.speech && !self.mustReportSpeech) return;
    self.speech = speech;
    self.mustReportSpeech = false;
    dspChip_ReportWords(DSP_EVENT_SQUELCH, speech);
}

void restartSquelch() {
    self.mustReportSpeech = true;
    after(&self.squelch, SQUELCH_MS);
}

// --- Sub-audible signals

bool matchesTone(const Heard& heard) {
    return heard.subAudible == SUB_AUDIBLE_TONE &&
           heard.subAudibleValue == dspChip_Word(dspChip_Last(DSP_COMMAND_TONE_DECODER), 0);
}

bool matchesCode(const Heard& heard) {
    const DspCommand& wanted = dspChip_Last(DSP_COMMAND_CODE_DECODER);
    uint32_t code = uint32_t{dspChip_Word(wanted, 0, 0)} << 16 | dspChip_Word(wanted, 0, 1);
    if (dspChip_Word(wanted, 0, 2) != 0) code ^= 0x7FFFFF;
    return heard.subAudible == SUB_AUDIBLE_CODE && heard.subAudibleValue == code;
}

bool isPresent(const Decoder& decoder) {
    const Heard heard = listen();
    return heard.receiverOn && decoder.matches(heard);
}

void reportDecoder(SimEvent* event) {
    auto* decoder = static_cast<Decoder*>(event);
    const bool present = isPresent(*decoder);
    if (!dspChip_IsRouted(decoder->sink)) return;
    if (present == decoder->present && !decoder->mustReport) return;
    decoder->present = present;
    decoder->mustReport = false;
    dspChip_ReportWords(decoder->event, present);
}

void start(Decoder& decoder) {
    decoder.mustReport = true;
    after(&decoder, SIGNAL_APPEARS_MS);
}

void update(Decoder& decoder) {
    const bool present = isPresent(decoder);
    if (present == decoder.present || decoder.mustReport) return;
    after(&decoder, present ? SIGNAL_APPEARS_MS : SIGNAL_DISAPPEARS_MS);
}

// --- Tones of signalling

// The decoder's bounds are steps away from its mixing frequency.
bool isInBurstBand(uint32_t hz) {
    constexpr size_t MIXING = 2, HIGHEST = 4, LOWEST = 6;
    const DspCommand& setUp = dspChip_Last(DSP_COMMAND_BURST_DECODER);
    const auto boundOf = [&](size_t word) {
        const auto step = static_cast<int16_t>(dspChip_Word(setUp, 0, word));
        return dspChip_Word(setUp, 0, MIXING) * 10 + 19 + step * 32'768 / 26'843;
    };
    return std::cmp_greater_equal(hz, boundOf(LOWEST)) && std::cmp_less_equal(hz, boundOf(HIGHEST));
}

bool isDecoded() {
    if (self.signal.code == TONE_SILENCE) return false;
    switch (self.signal.kind) {
        case TONE_SELCALL:
            return dspChip_IsRouted(SINK_SELCALL);
        case TONE_SEQUENCE:
            return dspChip_IsRouted(SINK_SEQUENCE);
        case TONE_BURST:
            return dspChip_IsRouted(SINK_BURST) && isInBurstBand(self.signal.code);
        case TONE_GENERATOR:
            break;
    }
    return false;
}

uint16_t takeSegmentMs() {
    const RawTime length = simClock_Now() - std::exchange(self.signal.changed, simClock_Now());
    return static_cast<uint16_t>(std::min<uint64_t>(osClock_RawToMs(length), UINT16_MAX));
}

void reportSilence() {
    if (!std::exchange(self.signal.reported, false)) return;
    if (self.signal.kind == TONE_SELCALL) dspChip_ReportWords(DSP_EVENT_SELCALL_SILENCE, 0);
    if (self.signal.kind == TONE_SEQUENCE)
        dspChip_ReportWords(DSP_EVENT_SEQUENCE_GAP, takeSegmentMs());
    if (self.signal.kind == TONE_BURST) dspChip_ReportWords(DSP_EVENT_BURST_SILENCE, 0);
}

void reportTone() {
    if (!isDecoded()) return reportSilence();
    self.signal.reported = true;
    const uint32_t code = self.signal.code;
    if (self.signal.kind == TONE_SELCALL) dspChip_ReportWords(DSP_EVENT_SELCALL_TONE, code);
    if (self.signal.kind == TONE_SEQUENCE)
        dspChip_ReportWords(DSP_EVENT_SEQUENCE_TONE, code, takeSegmentMs());
    if (self.signal.kind == TONE_BURST) dspChip_ReportWords(DSP_EVENT_BURST_TONE, code);
}

}  // namespace

void hearing_ReceiverOn() {
    after(&self.firstLevel, FIRST_LEVEL_MS);
    after(&self.level, LEVEL_PERIOD_MS);
    restartSquelch();
    update(self.tone);
    update(self.code);
}

void hearing_Changed() {
    const Heard heard = listen();
    if (!heard.receiverOn) {
        simClock_Cancel(&self.firstLevel);
        simClock_Cancel(&self.level);
        simClock_Cancel(&self.squelch);
    } else {
        const uint16_t before = self.detectors;
        updateDetectors(heard.level);
        if (before != self.detectors) {
            dspChip_ReportWords(
                self.detectors & ~before ? DSP_EVENT_LEVEL_ABOVE : DSP_EVENT_LEVEL_BELOW,
                self.detectors, heard.level);
        }
        if (hearsSpeech() != self.speech) after(&self.squelch, SQUELCH_MS);
    }
    update(self.tone);
    update(self.code);
}

void hearing_Tone(ToneKind kind, uint32_t code) {
    if (self.signal.kind != kind) reportSilence();
    self.signal.kind = kind;
    self.signal.code = code;
    reportTone();
}

void hearing_RoutesChanged() {
    if (!isDecoded()) self.signal.reported = false;
    if (!self.signal.reported) reportTone();
}
void hearing_StartBurstDecoder(DspCommand&) {
    if (self.signal.kind == TONE_BURST) reportTone();
}

void hearing_ReadLevel(DspCommand& command) {
    dspChip_SetWord(command, 0, static_cast<uint16_t>(listen().level));
}
void hearing_ReadTwoLevels(DspCommand& command) {
    const Heard heard = listen();
    const int level = std::max<int>(heard.level - heard.frontEndLoss, LEVEL_NOISE);
    for (const size_t which : {0, 1}) dspChip_SetWord(command, which, static_cast<uint16_t>(level));
}
void hearing_ReadOffset(DspCommand& command) {
    command.reply = static_cast<uint16_t>(listen().offset);
}

void hearing_RestartLevels(DspCommand&) {
    self.detectors = 0;
    if (listen().receiverOn) after(&self.firstLevel, FIRST_LEVEL_MS);
}
void hearing_RestartSquelch(DspCommand&) {
    if (listen().receiverOn) restartSquelch();
}
void hearing_StartToneDecoder(DspCommand&) { start(self.tone); }
void hearing_StartCodeDecoder(DspCommand&) { start(self.code); }
