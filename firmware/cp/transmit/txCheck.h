// Whether a channel is worth staying on, when the decoders of its signals run, and whether the
// radio may transmit while somebody else does. In the CP task.
#pragma once
#include "cp/scan/scanRouting.h"
#include "cp/transmit/txRequest.h"

// The monitor gives one verdict for each visit to a channel: CP_MSG_QUALIFIED or its opposite.
void qualMon_Init();
void qualMon_Reset(const ChannelUsageRecord& usage);
void qualMon_Start();
void qualMon_Stop();
void qualMon_Evaluate(bool last = false);
bool qualMon_IsActive();
bool qualMon_IsDigital();

void gate_Clear();
void gate_StopNow();

VetoAnswer busyChk_Check(const VetoQuestion& question);
void busyChk_Cancel();

bool txCheck_HandleMessage(const TaskMessageBody& body);
