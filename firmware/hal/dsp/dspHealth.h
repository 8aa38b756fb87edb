// Watches the DSP: its load and the room on its stacks, which are remembered over restarts; how
// fast it answers; and the signals at its taps. All in the CP task but for the two posts.
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

struct DspLoadPeaks {
    Be16 baseband;        // of 500
    Be16 receiveVocoder;  // of 20,000
    Be16 unknown;
    Be16 transmitVocoder;  // of 20,000
};
constexpr uint16_t DSP_PRIMARY_STACK = 2560;  // words
constexpr uint16_t DSP_SECONDARY_STACK = 1536;
struct DspStackMargins {  // words that were never used
    Be16 primary;
    Be16 secondary;
};

void dsp_StartLoadPeaks();
void dsp_StartStackMargins();
void dsp_PostLoadCheck();
void dsp_PostStackCheck();
void dsp_CheckLoadPeaks();
void dsp_CheckStackMargins();  // stops the radio when hardly any room is left
DspLoadPeaks dsp_ReadLoadPeaks();
DspStackMargins dsp_ReadStackMargins();
void dsp_ClearLoadPeaks();  // the next start begins anew
void dsp_ClearStackMargins();

struct DspEchoStats {
    uint32_t answers;
    uint32_t wrong;
    uint32_t lost;  // no answer within 10 ms
    uint32_t averageUs;
    uint32_t maximumUs;
    uint32_t minimumUs;
};
void dsp_EchoStart();
void dsp_EchoStop();
DspEchoStats dsp_EchoStats();

// The lowest and highest sample of eight streams, each at a tap, as the DSP reports them.
constexpr uint32_t DSP_STREAMS = 8;
constexpr uint32_t DSP_INSTR_RECORDS = 100;
constexpr uint16_t DSP_TAP_NONE = 43;
struct DspInstrRecord {
    struct {
        Be16 minimum;  // signed; above the maximum: no data
        Be16 maximum;
    } streams[DSP_STREAMS];
};
static_assert(sizeof(DspInstrRecord) == 32);

void dsp_InstrPause();
void dsp_InstrResume();
void dsp_InstrClear();
void dsp_InstrAssign(uint32_t stream, uint16_t tap);
void dsp_InstrCapture(const DspInstrRecord& record);
const DspInstrRecord* dsp_InstrRecord(uint32_t n);  // 0: the oldest; null: none there
