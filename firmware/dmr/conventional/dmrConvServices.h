// Call alert, radio check, remote monitor and inhibit on a conventional DMR channel (dmrConv_):
// asked of another radio, and answered. In the CP task.
#pragma once
#include "dmr/conventional/dmrMessages.h"
#include "dmr/formats/dmrCsbk.h"

void dmrConv_RequestInit();
void dmrConv_RequestStop();

// The client hears of the outcome. False: it hasn't started.
[[nodiscard]] bool dmrConv_StartRequest(uint32_t target, DmrServiceType type, uint8_t value);
bool dmrConv_RequestRuns();

bool dmrConv_IsAlarmShown();  // and not answered yet
void dmrConv_OnCallAlert(const DmrAddressed& alert);
void dmrConv_OnExtFunction(const DmrExtFunction& message);
void dmrConv_OnMessage1D(const DmrRemoteMonitor& monitor);  // remote monitor
void dmrConv_OnAck(const DmrAckRsp& ack);
void dmrConv_OnNack(const DmrNack& nack);

void dmrConv_SendAck(uint32_t target, uint8_t opcode);
bool dmrConv_TellEvent(DmrEvent event);  // with the channel; false: nobody listens
