// Registration with a tier III site: requests, challenges, refusals, and the hours until the next
// one. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"
#include "trunking/hunting/huntOps.h"

void dmrReg_Open();
void dmrReg_Close();

// Any task. The result's value is 1 where the request has named the radio's group.
void dmrReg_Request(RegistrationKind kind, uint16_t systemCode, RegistrationFn result);
void dmrReg_Abort();          // a registration ends without a result
void dmrReg_CancelForMove();  // it fails; a deregistration is done

void dmrReg_SetRequired(bool required);  // as the site announces it
bool dmrReg_IsRegistered();
bool dmrReg_IsRegisteredAt(uint16_t systemCode);  // or at another site of its area
bool dmrReg_MayProceed();         // a request: it waits for a registration that is under way
void dmrReg_StartRefreshTimer();  // the hours until the next registration count from now

bool dmrReg_WasRefusedBy(uint16_t systemCode);  // a short while ago
void dmrReg_ForgetRefusals();

void dmrReg_OnOffsetTiming();  // the control channel has one that the radio can't answer in
void dmrReg_OnMessage(const DmrMsg& message);  // to this unit, while hunting waits for a result
