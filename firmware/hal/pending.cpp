#include "hal/dsp/toneGen.h"
#include "hal/dsp/toneSeq.h"

void toneGen_CheckFreed() {}

void toneSeq_ReadProfile(uint16_t, ToneSeqProfile*) {}
void toneSeq_ReadResultEnables(uint16_t, ToneSeqProfile*) {}
void toneSeq_LoadProfile(const ToneSeqProfile&) {}
void toneSeq_EnableDsp() {}
void toneSeq_RoutesOn() {}
void toneSeq_RoutesOff() {}
void toneSeq_SetCallbacks(void (*)(uint32_t), bool (*)(), void (*)(bool)) {}
void toneSeq_SetReportEnabled(bool) {}
bool toneSeq_ReportEnabled() { return true; }
