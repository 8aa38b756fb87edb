// Busy channel lock-out (BCL, busyChk_): whether a channel is worth staying on (qualMon_), when the
// decoders of its signals run (gate_), and whether the radio may transmit while somebody else does.
// In the CP task.
#pragma once
#include "cp/scan/scanRouting.h"
#include "cp/transmit/txRequest.h"

// The monitor gives one verdict for each visit to a channel: ChannelQualified or
// ChannelNotQualified.
void qualMon_Init();
void qualMon_Reset(const ChannelUsageRecord& usage);
void qualMon_Start();
void qualMon_Stop();
void qualMon_Evaluate(bool last = false);  // last: nothing more will come to decide by
bool qualMon_IsDigital();

// The decoders run while there is a signal, and for a moment longer.
void gate_Clear();  // they have been stopped by somebody else
void gate_StopNow();

// The check that conventional channels have of their own.
VetoAnswer busyChk_Check(const VetoQuestion& question);
void busyChk_Cancel();
uint32_t busyChk_WaitedMs();  // so long the latest request has waited for its answer

bool txCheck_HandleMessage(const TaskMessageBody& body);
