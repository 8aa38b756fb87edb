// The notices of a trunked call as user interface and API know calls: one record of its parties,
// then how it goes. In PERS.
#pragma once
#include "pers/interface/trunkNotices.h"

void callDisplay_Register();  // how the user answers a call, and ends it

void callDisplay_Notify(const TrunkOutgoingNotice& notice);
void callDisplay_NotifyEnd(const TrunkIncomingNotice& notice);
void callDisplay_NotifyOther(const TrunkConnectedNotice& notice);

// Tells the signalling the two options that a call with this party has in the directory.
void callMgr_ShowShortIncoming(TrunkAddressParts address, TrunkChoice choice,
                               uint16_t displayFlags);
