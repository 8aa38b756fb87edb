// Conventional DMR (tier II, ETSI TS 102 361-2): a digital channel without a site, radio to radio
// or through a repeater. It is a kind of context, which starts the MAC and the modules beside this
// one, and hands each of them what is heard. PERS speaks to it by dmrMessages.h. In the CP task.
#pragma once
#include "dmr/conventional/dmrMessages.h"

void dmrConv_Init();
void dmrConv_SetLcTextForwarding(bool on);  // positions in the speech of others go to PERS

void dmrConv_SetEmergency(bool on);
bool dmrConv_IsEmergency();
uint8_t dmrConv_EmergencySequence();  // another one for each emergency

bool dmrConv_IsRunning();
const DmrClientOps& dmrConv_Client();
