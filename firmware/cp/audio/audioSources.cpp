#include "cp/audio/audioSources.h"

#include <algorithm>
#include <utility>

#include "cp/audio/audioCfg.h"
#include "cp/audio/audioOut.h"
#include "cp/audio/voiceSlots.h"
#include "hal/dsp/dspCommands.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t LOUDEST_TONE = 9000;
constexpr uint16_t LOUDEST_SLOT = 32767;
constexpr uint8_t SLOT_LEVEL_STEP = 3;        // of announcements
constexpr uint16_t SILENT_FREQUENCY = 15000;  // 0.1 Hz, as all of them
constexpr uint16_t FIRST_SLOT = 0x8000;

constexpr uint16_t PLAYS_TONE = 0, PLAYS_SLOT = 1;
struct ToneCommandBlock {  // a silent tone, unless told otherwise
    Be16 plays = PLAYS_TONE;
    Be16 frequency1 = SILENT_FREQUENCY;
    Be16 frequency2 = SILENT_FREQUENCY;
    Be16 ramp = 50;
    Be16 level = 0;
    Be16 ms = 0;
    Be16 slot = 0;
    Be16 slotLevel = 0;
};
static_assert(sizeof(ToneCommandBlock) == 16);

constexpr uint32_t DSP_LATE_MS = 500;  // then it has forgotten to say that a segment is over
constexpr int ERROR_SEGMENT_NEVER_ENDED = 1;

void toneSeq_GiveUp(TimeoutHolder*);

constinit struct {
    bool enabled;
    uint16_t toneLevel = LOUDEST_TONE;

    TimeoutHolder pause;
    bool pauses;

    const ToneSequenceRecord* sequence;  // null: none plays
    uint8_t record;
    uint8_t slot;
    bool stopRequested;
    bool sounds;  // else the present segment is silent
    TimeoutHolder late{nullptr, toneSeq_GiveUp};
} self{};

uint16_t levelOf(uint16_t loudest, uint8_t step) {
    return static_cast<uint16_t>(loudest >> (AUDIO_LEVEL_HIGHEST - step));
}

// --- Pause

void audioSrc_PauseStop() {
    if (!std::exchange(self.pauses, false)) return;
    baseLib_TimeoutCancel(&self.pause);
    audioPath_SourceDone();
}
bool audioSrc_PauseStart(const AudioItemParams& params) {
    audioSrc_LoadSilence();
    baseLib_TimeoutInit(&self.pause, [](TimeoutHolder*) { audioSrc_PauseStop(); });
    self.pauses = true;
    baseLib_TimeoutArm(&self.pause, std::max<uint32_t>(static_cast<uint16_t>(params.argument), 1));
    return true;
}

// --- Tone sequence

bool soundsIn(const ToneSequenceRecord& record, uint8_t slot) {
    return record.pattern & FIRST_SLOT >> slot;
}

// Equal slots in a row are one segment.
ToneCommandBlock toneSeq_BuildSegment(const ToneSequenceRecord& record) {
    const uint8_t first = self.slot;
    self.sounds = soundsIn(record, first);
    while (self.slot < record.slots && soundsIn(record, self.slot) == self.sounds) self.slot++;
    ToneCommandBlock segment;
    const uint32_t ms = uint32_t{record.slotMs} * (self.slot - first);
    segment.ms = static_cast<uint16_t>(std::min<uint32_t>(ms, UINT16_MAX));
    if (self.sounds) {
        segment.frequency1 = record.frequency1;
        segment.frequency2 = record.frequency2;
        segment.level = self.toneLevel;
    }
    return segment;
}

void toneSeq_End() {
    self.sequence = nullptr;
    baseLib_TimeoutCancel(&self.late);
    dsp_Cmd13();
    audioPath_SourceDone();
}

void toneSeq_Next() {
    if (!self.sequence) return;
    const bool recordOver = self.slot >= self.sequence[self.record].slots;
    if (self.stopRequested || (recordOver && self.record >= self.sequence->following)) {
        return toneSeq_End();
    }
    if (recordOver) {
        self.record++;
        self.slot = 0;
    }
    const ToneCommandBlock segment = toneSeq_BuildSegment(self.sequence[self.record]);
    dsp_Cmd11(segment);
    audioOut_SetToneActive(true);
    dsp_Cmd12();
    baseLib_TimeoutArm(&self.late, segment.ms + DSP_LATE_MS);
}

// The DSP's event was lost. Without it the alert would hold the speaker for ever.
void toneSeq_GiveUp(TimeoutHolder*) {
    sysErr_Record(ERROR_SEGMENT_NEVER_ENDED, self.record, self.slot);
    toneSeq_Next();
}

bool toneSeq_Start(const AudioItemParams& params) {
    if (!self.enabled) return false;
    self.sequence = reinterpret_cast<const ToneSequenceRecord*>(params.argument);
    self.record = self.slot = 0;
    self.stopRequested = false;
    toneSeq_Next();
    return true;
}
void toneSeq_Stop() {
    self.stopRequested = true;
    if (!self.sounds) dsp_Cmd13();  // a tone ends with its segment, which is no click
}

void toneSeq_Init() {
    self.enabled = true;
    self.sequence = nullptr;
    self.toneLevel = LOUDEST_TONE;
}
void toneSeq_Deinit() {
    if (self.sequence) toneSeq_Stop();
    self.enabled = false;
}

// --- The DSP's own tone

constexpr uint32_t TONE_TAP = 14;
constexpr uint16_t TONE_MODE = 5;

bool dspTone_Start(const AudioItemParams& params) {
    if (!self.enabled) return false;
    audioCfg_SetToneSelector(TONE_TAP, TONE_MODE, static_cast<uint16_t>(params.argument), 32767);
    return true;
}
void dspTone_Stop() {
    audioCfg_ResetToneSelector();
    audioPath_SourceDone();
}

// --- Voice slots

void vaPlay_OnSlotReply(uint16_t, uint16_t) {
    va_Release(vaPlay_OnSlotReply);
    audioPath_SourceAborted();
}

bool vaPlay_Start(const AudioItemParams& params) {
    const auto slot = static_cast<uint16_t>(params.argument);
    if (slot >= va_GetSlotCount() || !va_Claim(vaPlay_OnSlotReply)) return false;
    dsp_Cmd11(ToneCommandBlock{.plays = PLAYS_SLOT,
                               .frequency1 = 0,
                               .frequency2 = 0,
                               .ramp = 0,
                               .slot = slot,
                               .slotLevel = levelOf(LOUDEST_SLOT, SLOT_LEVEL_STEP)});
    dsp_Cmd12();
    return true;
}
void vaPlay_End() {
    if (!va_IsOwner(vaPlay_OnSlotReply)) return;  // it has been stopped already
    va_Release(vaPlay_OnSlotReply);
    audioPath_SourceDone();
}
void vaPlay_Stop() {
    dsp_Cmd13();
    vaPlay_End();
}

}  // namespace

constexpr AudioSourceOps audioSources[] = {
    {.start = audioSrc_PauseStart, .stop = audioSrc_PauseStop},
    {.init = toneSeq_Init, .deinit = toneSeq_Deinit, .start = toneSeq_Start, .stop = toneSeq_Stop},
    {.deinit = audioCfg_ResetToneSelector, .start = dspTone_Start, .stop = dspTone_Stop},
    {.start = vaPlay_Start, .stop = vaPlay_Stop},
    {.start = [](const AudioItemParams&) { return false; }, .stop = [] {}},
};

void audioSrc_SetToneLevel(uint8_t step) {
    self.toneLevel = levelOf(LOUDEST_TONE, std::min(step, AUDIO_LEVEL_HIGHEST));
}

void audioSrc_LoadSilence() { dsp_Cmd11(ToneCommandBlock{}); }

void toneSeq_OnSegmentDone() { toneSeq_Next(); }
void vaPlay_OnPlaybackEvent() { vaPlay_End(); }
