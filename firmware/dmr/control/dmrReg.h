// Registration with a tier III site, and the first look at every message of the control channel.
// In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"

void dmrReg_Open();
void dmrReg_Close();

void dmrReg_Abort();          // a registration ends without a result
void dmrReg_CancelForMove();  // it fails; a deregistration is done

bool dmrReg_IsRequired();
void dmrReg_SetRequired(bool required);  // as the site announces it
bool dmrReg_IsRegistered();
bool dmrReg_MayProceed();         // registered, or there is no need
void dmrReg_StartRefreshTimer();  // the hours until the next registration count from now

bool dmrReg_WasRefusedBy(uint16_t systemCode);  // a short while ago
void dmrReg_ForgetRefusals();

void dmrCtl_OnControlMessage(uint16_t channelWord, DmrPduKind kind, const DmrMsg& message);
