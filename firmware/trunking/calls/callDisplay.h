// The course of a trunked call as the user interface and the API are told of it. In PERS.
#pragma once
#include "pers/interface/trunkNotices.h"

void callDisplay_Notify(const TrunkOutgoingNotice& notice);
void callDisplay_NotifyEnd(const TrunkIncomingNotice& notice);
void callDisplay_NotifyOther(const TrunkConnectedNotice& notice);
