#include "sim/dsp/sounds.h"

#include <utility>

#include "platform/osClock.h"
#include "sim/board/trace.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/voiceStore.h"

namespace {

constexpr uint32_t TURN_OFF_MS = 150;
constexpr size_t MOST_TONES = 66;
constexpr uint8_t CODES = 16;  // higher ones are pauses
constexpr uint8_t ROUTE_OF_BURST = 33, ROUTE_OF_CODE = 44, ROUTE_OF_TONE = 45;

struct Tone {
    uint8_t code;
    uint16_t ms;
    uint16_t gapMs;
};

struct Sequence : SimEvent {
    ToneKind kind;
    uint8_t endEvent;
    Tone tones[MOST_TONES];
    size_t count;
    size_t next;
    bool inGap;  // behind the last tone
};

void say(ToneKind kind, uint16_t ms, uint32_t code) {
    if (kind == TONE_SELCALL) trace_Line("selective-call tone %X goes out", code);
    if (kind == TONE_GENERATOR) trace_Line("dial tone %c goes out", "0123456789ABCD#*"[code % 16]);
    if (kind == TONE_BURST) trace_Line("tone burst of %u.%u Hz goes out", code / 10, code % 10);
    mouth_Connected().tone(kind, ms, code);
}
void hush(ToneKind kind) { mouth_Connected().tone(kind, 0, TONE_SILENCE); }

void playNext(SimEvent* event) {
    auto* sequence = static_cast<Sequence*>(event);
    if (sequence->next == sequence->count) {
        hush(sequence->kind);
        dspChip_ReportWords(sequence->endEvent, 0);
        return;
    }
    const Tone& tone = sequence->tones[sequence->next];
    if (sequence->inGap || tone.code >= CODES) {
        hush(sequence->kind);
    } else {
        say(sequence->kind, tone.ms, tone.code);
    }
    simClock_At(sequence, simClock_Now() + osClock_MsToRaw(sequence->inGap ? tone.gapMs : tone.ms));
    sequence->inGap = !sequence->inGap && tone.gapMs != 0;
    if (!sequence->inGap) sequence->next++;
}

void start(Sequence& sequence, size_t count) {
    sequence.count = count;
    sequence.next = 0;
    sequence.inGap = false;
    playNext(&sequence);
}

enum Playing : uint8_t { PLAYING_TONE, PLAYING_SLOT };

constinit struct {
    Playing playing;
    DspLater played;
    Sequence generator = {{.run = playNext}, TONE_GENERATOR, DSP_EVENT_SEQUENCE_SENT, {}, 0, 0};
    Sequence selcall = {{.run = playNext}, TONE_SELCALL, DSP_EVENT_SELCALL_SENT, {}, 0, 0};
    bool sendsBurst;
    bool hasEncoderRoute;
    DspLater toneOff;
    DspLater codeOff;
} self{};

}  // namespace

void sounds_Play(DspCommand&) {
    const DspCommand& what = dspChip_Last(DSP_COMMAND_WHAT_TO_PLAY);
    self.playing = dspChip_Word(what, 0, 0) == 0 ? PLAYING_TONE : PLAYING_SLOT;
    if (self.playing == PLAYING_TONE) {
        dspChip_ReportLater(&self.played, dspChip_Word(what, 0, 5), DSP_EVENT_TONE_PLAYED, {0});
    } else {
        dspChip_ReportLater(&self.played, voiceStore_PlayingMs(dspChip_Word(what, 0, 6)),
                            DSP_EVENT_SLOT_PLAYED, {0});
    }
}

void sounds_StopPlaying(DspCommand&) {
    if (!self.played.waits) return;
    simClock_Cancel(&self.played);
    if (self.playing == PLAYING_TONE) dspChip_ReportWords(DSP_EVENT_TONE_PLAYED, 0);
}

bool sounds_ArePlaying() { return self.played.waits; }

void sounds_StartGenerator(DspCommand&) {
    constexpr size_t DURATIONS = 32, LENGTH = 40;  // places in the table, in words
    const DspCommand& table = dspChip_Last(DSP_COMMAND_TONE_SEQUENCE);
    const size_t count = dspChip_Word(table, 0, LENGTH) / sizeof(Be16);
    for (size_t i = 0; i < count && i < DURATIONS; i++) {
        const uint16_t element = dspChip_Word(table, 0, i);
        self.generator.tones[i] = {static_cast<uint8_t>(element & 0x1F),
                                   dspChip_Word(table, 0, DURATIONS + (element >> 5 & 7)),
                                   dspChip_Word(table, 0, DURATIONS + (element >> 13))};
    }
    start(self.generator, count < DURATIONS ? count : DURATIONS);
}

void sounds_PlayCode(DspCommand& command) { say(TONE_GENERATOR, 0, dspChip_Word(command, 0)); }
void sounds_StopGenerator(DspCommand&) {
    simClock_Cancel(&self.generator);
    hush(TONE_GENERATOR);
}

void sounds_StartSelcall(DspCommand&) {
    constexpr size_t DURATIONS = 33, COUNT = 41;
    const DspCommand& table = dspChip_Last(DSP_COMMAND_SELCALL_SEQUENCE);
    const size_t count = dspChip_Word(table, 0, COUNT);
    for (size_t i = 0; i < count && i < MOST_TONES; i++) {
        const uint16_t pair = dspChip_Word(table, 0, i / 2);  // the first one in the low half
        const auto element = static_cast<uint8_t>(i % 2 == 0 ? pair : pair >> 8);
        self.selcall.tones[i] = {static_cast<uint8_t>(element & 0x1F),
                                 dspChip_Word(table, 0, DURATIONS + (element >> 5)), 0};
    }
    start(self.selcall, count < MOST_TONES ? count : MOST_TONES);
}
void sounds_StopSelcall(DspCommand&) {
    if (self.selcall.waits) hush(TONE_SELCALL);
    simClock_Cancel(&self.selcall);
}

// The burst is on air for as long as its generator is routed, a sub-audible signal no longer.
void sounds_RoutesChanged() {
    const bool hasRoute = dspChip_IsRouted(ROUTE_OF_TONE) || dspChip_IsRouted(ROUTE_OF_CODE);
    if (std::exchange(self.hasEncoderRoute, hasRoute) && !hasRoute) {
        mouth_Connected().subAudible(SUB_AUDIBLE_NONE, 0);
    }
    const bool routed = dspChip_IsRouted(ROUTE_OF_BURST);
    if (std::exchange(self.sendsBurst, routed) == routed) return;
    if (routed) {
        say(TONE_BURST, 0, dspChip_Word(dspChip_Last(DSP_COMMAND_BURST_ENCODER), 0, 1));
    } else {
        hush(TONE_BURST);
    }
}

void sounds_StartTone(DspCommand&) {
    simClock_Cancel(&self.toneOff);
    mouth_Connected().subAudible(SUB_AUDIBLE_TONE,
                                 dspChip_Word(dspChip_Last(DSP_COMMAND_TONE_ENCODER), 0));
}
void sounds_StopTone(DspCommand&) {
    mouth_Connected().subAudible(SUB_AUDIBLE_NONE, 0);
    dspChip_ReportLater(&self.toneOff, TURN_OFF_MS, DSP_EVENT_TONE_ENCODER_ENDED, {1});
}

void sounds_StartCode(DspCommand&) {
    simClock_Cancel(&self.codeOff);
    const DspCommand& setUp = dspChip_Last(DSP_COMMAND_CODE_ENCODER);
    uint32_t code = uint32_t{dspChip_Word(setUp, 0, 0)} << 16 | dspChip_Word(setUp, 0, 1);
    if (dspChip_Word(setUp, 0, 2) != 0) code ^= 0x7FFFFF;
    mouth_Connected().subAudible(SUB_AUDIBLE_CODE, code);
}
void sounds_StopCode(DspCommand&) {
    mouth_Connected().subAudible(SUB_AUDIBLE_NONE, 0);
    dspChip_ReportLater(&self.codeOff, TURN_OFF_MS, DSP_EVENT_CODE_ENCODER_ENDED, {1});
}
