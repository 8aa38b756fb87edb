#include "sim/dsp/hearing.h"

#include "platform/osClock.h"
#include "sim/dsp/dspChip.h"

namespace {

constexpr int16_t SPEECH_LEVEL = -1190;
constexpr uint32_t FIRST_LEVEL_MS = 15;
constexpr uint32_t SQUELCH_MS = 20;
constexpr uint32_t LEVEL_PERIOD_MS = 100;
constexpr uint32_t SIGNAL_APPEARS_MS = 150;
constexpr uint32_t SIGNAL_DISAPPEARS_MS = 50;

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
    Decoder tone = {{.run = reportDecoder}, 6, 9, matchesTone, false, false};
    Decoder code = {{.run = reportDecoder}, 7, 8, matchesCode, false, false};
} self{};

Heard listen() { return ear_Connected().listen(); }
void after(SimEvent* event, uint32_t ms) {
    simClock_At(event, simClock_Now() + osClock_MsToRaw(ms));
}

// --- Levels

// Each has a level at which it opens and a lower one at which it closes.
void updateDetectors(int16_t level) {
    const DspCommand& thresholds = dspChip_Last(46);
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

void reportFirstLevel(SimEvent*) { reportLevelAs(1); }
void reportLevel(SimEvent*) {
    reportLevelAs(4);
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
    dspChip_ReportWords(5, speech);
}

void restartSquelch() {
    self.mustReportSpeech = true;
    after(&self.squelch, SQUELCH_MS);
}

// --- Sub-audible signals

bool matchesTone(const Heard& heard) {
    return heard.subAudible == SUB_AUDIBLE_TONE &&
           heard.subAudibleValue == dspChip_Word(dspChip_Last(47), 0);
}

bool matchesCode(const Heard& heard) {
    const DspCommand& wanted = dspChip_Last(49);
    uint32_t code = uint32_t{dspChip_Word(wanted, 0, 0)} << 16 | dspChip_Word(wanted, 0, 1);
    if (dspChip_Word(wanted, 0, 2) == 0) code ^= 0x7FFFFF;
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
            dspChip_ReportWords(self.detectors & ~before ? 2 : 3, self.detectors, heard.level);
        }
        if (hearsSpeech() != self.speech) after(&self.squelch, SQUELCH_MS);
    }
    update(self.tone);
    update(self.code);
}

void hearing_ToneBegins(ToneKind kind, uint16_t code, uint16_t lastMs) {
    if (kind == TONE_SELCALL && dspChip_IsRouted(16)) dspChip_ReportWords(10, code);
    if (kind == TONE_SEQUENCE && dspChip_IsRouted(17)) dspChip_ReportWords(21, code, lastMs);
    if (kind == TONE_BURST && dspChip_IsRouted(18)) dspChip_ReportWords(52, code);
}

void hearing_ToneEnds(ToneKind kind, uint16_t ms) {
    if (kind == TONE_SELCALL && dspChip_IsRouted(16)) dspChip_ReportWords(11, 0);
    if (kind == TONE_SEQUENCE && dspChip_IsRouted(17)) dspChip_ReportWords(51, ms);
    if (kind == TONE_BURST && dspChip_IsRouted(18)) dspChip_ReportWords(53, 0);
}

void hearing_ReadLevel(DspCommand& command) {
    dspChip_SetWord(command, 0, static_cast<uint16_t>(listen().level));
}
void hearing_ReadTwoLevels(DspCommand& command) {
    hearing_ReadLevel(command);
    dspChip_SetWord(command, 1, static_cast<uint16_t>(listen().level));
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
