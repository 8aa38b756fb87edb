// Answers a dispatcher who asks for the radio's position on a trunked system. In the CP task.
#pragma once
#include "trunking/system/trunkAddress.h"

struct DmrGrant;

bool dmrLoc_IsPendingTarget(TrunkAddress address);  // a report is on its way to it
bool dmrLoc_IsRequester(TrunkAddress address);
void dmrLoc_KeepGrant(const DmrGrant& grant);  // for the report
