// Data on analog channels, as FFSK at 1,200 bits a second. A frame is a preamble, a sync word, a
// length, up to 46 bytes and the check word of MPT1327. Has the modem unless somebody borrows it,
// and listens with it for MDC1200 where the channel wants that. In the CP task.
#pragma once
#include <array>

#include "cp/channel/signallingMode.h"

constexpr size_t DATA_FRAME_BYTES = 46;
using DataAddress = std::array<char, 8>;  // of a radio; * stands for any character

// As the channel's profile has it, for MDC1200.
struct ChannelDataOptions {
    bool listens;
    bool mutes;  // its bursts are not heard
};
void convData_OnChannelKind(const ChannelDataOptions& options, SignallingMode mode);
void convData_ApplyChannelOption();
bool convData_MutesMdc();
bool convData_IsReceiving();  // a message, or a burst of MDC1200

void convData_OnReset();  // takes the modem back, and looks for the next sync word

// For who borrows the modem before any channel has set it up: its sync word and level.
void convData_PrepareModem();
uint32_t convData_Format();  // as modem_SetTxFormat takes it

// Any task.
void convData_PostHeaderWords(const DataAddress& own);  // they may go before each short message
uint16_t convData_Sync();
uint16_t convData_HeaderSync();

bool convData_HandleMessage(const TaskMessageBody& body);
