// What the DSP hears in the receiver: levels, speech or noise, tones and codes.
#pragma once
#include "sim/dsp/earAndMouth.h"

struct DspCommand;

// From who simulates the receiver.
void hearing_ReceiverOn();                        // it has reached its frequency
void hearing_Changed();                           // the ear would tell something else than before
void hearing_Tone(ToneKind kind, uint32_t code);  // from now on

// Commands.
void hearing_ReadLevel(DspCommand& command);
void hearing_ReadTwoLevels(DspCommand& command);
void hearing_ReadOffset(DspCommand& command);
void hearing_RestartLevels(DspCommand& command);
void hearing_RestartSquelch(DspCommand& command);
void hearing_StartToneDecoder(DspCommand& command);
void hearing_StartCodeDecoder(DspCommand& command);
void hearing_StartBurstDecoder(DspCommand& command);
void hearing_RoutesChanged();
