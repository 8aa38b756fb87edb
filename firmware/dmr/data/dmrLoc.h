// Answers a dispatcher who asks for the radio's position on a trunked system. In the CP task.
#pragma once
#include "trunking/system/trunkAddress.h"

struct DmrGrant;
struct DmrUdt;

void dmrLoc_Start();
void dmrLoc_Stop();
bool dmrLoc_IsEnabled();
void dmrLoc_OnRequest(const DmrUdt& request);  // of DMR_OWN_LOCATION_REQUEST; is handled later

bool dmrLoc_IsPendingTarget(TrunkAddress address);  // a report is on its way to it
bool dmrLoc_IsRequester(TrunkAddress address);
void dmrLoc_KeepGrant(const DmrGrant& grant);  // for the report
