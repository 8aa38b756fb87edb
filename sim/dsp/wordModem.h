// The DSP's modem for words of 16 bits at 1,200 bits a second.
#pragma once
#include <cstdint>

struct DspCommand;

void wordModem_Hear(uint16_t word);  // from who simulates the receiver, at the word's end

void wordModem_Search(DspCommand& command);
void wordModem_StartOrEnd(DspCommand& command);
void wordModem_TakeWords(DspCommand& command);
