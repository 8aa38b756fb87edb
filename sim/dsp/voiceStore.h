// The DSP's slots for recorded announcements.
#pragma once
#include <cstdint>

struct DspCommand;

uint32_t voiceStore_PlayingMs(uint16_t slot);

void voiceStore_Control(DspCommand& command);
void voiceStore_TakeData(DspCommand& command);
void voiceStore_ReadState(DspCommand& command);
