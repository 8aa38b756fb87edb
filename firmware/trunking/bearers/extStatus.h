// Statuses over the active bearer, beside any call: the call manager's, one after the other, and
// those that the bearer has for the radio, which are fetched and answered in turn. In PERS.
#pragma once
#include "trunking/system/signallingOps.h"

void extStatus_Follow();
void extStatus_Unfollow();

void extStatus_SendStatus(const StatusRequest& request);
void extStatus_SendCallBack(const StoredAddressRequest& request);
void extStatus_Cancel();  // all that have no result yet
