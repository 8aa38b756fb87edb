// Two-tone paging: listens for a sequence of two tones, or for one long tone, on channels that call
// with them. In the CP task.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

enum ToneSeqMode : uint32_t {  // the symbols of the results 0, 1 and 2
    TONE_SEQ_TWO_PAIRS,        // 1 2; 3 2; a long 2
    TONE_SEQ_THREE_PAIRS,      // 1 2; 1 4; 3 4
};

struct ToneSeqProfile {
    struct Limits {  // ms
        uint16_t least;
        uint16_t most;
        bool hold(uint16_t ms) const { return ms >= least && ms <= most; }
    };
    uint16_t record;  // of table toneSequence
    ToneSeqMode mode;
    bool variant;
    Limits firstTone;
    Limits gap;
    Limits secondTone;
    Limits longTone;
    bool results[3];  // those that count
};
void toneSeq_ReadProfile(uint16_t profile, ToneSeqProfile* out);
void toneSeq_ReadResultEnables(RadioChannel channel, ToneSeqProfile* out);
void toneSeq_LoadProfile(const ToneSeqProfile& profile);

void toneSeq_EnableDsp();
void toneSeq_RoutesOn();
void toneSeq_RoutesOff();

// The gate tells whether the channel's sub-audible signal is there; activity, whether tones are
// being heard. Each may be null.
void toneSeq_SetCallbacks(void (*result)(uint32_t result), bool (*gate)(),
                          void (*activity)(bool on));

// The user may have calls reported or not.
void toneSeq_SetReportEnabled(bool on);
bool toneSeq_ReportEnabled();

// From the DSP: its detector gives other bits, or none, after so long.
void toneSeq_ToneEvent(uint16_t bits, uint16_t ms);
void toneSeq_GapEvent(uint16_t ms);
bool toneSeq_IsIdle();  // no tones are being heard
