// The DSP's slots for recorded announcements. They are a file of the radio's state.
#pragma once
#include <cstdint>

struct DspCommand;

uint32_t voiceStore_PlayingMs(uint16_t slot);

void voiceStore_Control(DspCommand& command);
void voiceStore_TakeData(DspCommand& command);
void voiceStore_ReadCount(DspCommand& command);
void voiceStore_ReadState(DspCommand& command);
void voiceStore_ReadCanRecord(DspCommand& command);

void voiceStore_SetCanRecord(bool can);    // the last over; it can't, unless a test says so
void voiceStore_SetCount(uint16_t slots);  // before the radio asks; 8 at first
void voiceStore_Stall();                   // from now on no command is followed by its event
