// What goes to the active bearer without the call engine: diversions (extDivert_), DTMF (extDtmf_)
// and position reports (extData_). In PERS.
#pragma once
#include "trunking/system/signallingOps.h"

void extDivert_Start();
void extDivert_Stop();
void extDivert_Request(const ServiceRequest& request);
void extDivert_CancelIncoming();
void extDivert_Abandon();  // its result would be taken for that of the next request

void extDtmf_Digit(uint8_t digit);
void extDtmf_End();

void extData_SetResultCallback(void (*result)(TrunkEvent event, uint32_t kind, uint32_t bearer));
void extData_Send(const GasCallRequest& request);
void extData_Abandon();  // whoever wants to talk doesn't wait for a slow bearer to take a position
