// Statuses over the active bearer: the call manager's, one at a time, and those that the bearer has
// for the radio, which are fetched and answered in turn. In PERS.
#pragma once
#include "trunking/system/signallingOps.h"

void extStatus_Follow();
void extStatus_Unfollow();

// As jobs; they await their result.
void extStatus_SendStatus(const StatusRequest& request);
void extStatus_SendCallBack(const StoredAddressRequest& request);
void extStatus_Cancel();
