// Listens for a sequence of two tones, or for one long tone, on channels that call with them. In
// the CP task.
#pragma once
#include <cstdint>

struct ToneSeqProfile {
    struct Limits {  // ms
        uint16_t least;
        uint16_t most;
    };
    uint16_t record;  // of table toneSequence
    uint32_t mode;    // 0 or 1
    bool variant;
    Limits firstTone;
    Limits gap;
    Limits secondTone;
    Limits longTone;
    bool results[3];  // those that count
};
void toneSeq_ReadProfile(uint16_t profile, ToneSeqProfile* out);
void toneSeq_ReadResultEnables(uint16_t channel, ToneSeqProfile* out);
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
