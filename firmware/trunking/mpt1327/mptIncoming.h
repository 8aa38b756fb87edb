// A call that comes in, from the site's AHY to the grant: the radio accepts, rings or refuses, and
// tells the site when the user answers or declines. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptRequest.h"

void mpt_InitIncoming();

bool mpt_IsIncomingAhy(const MptReceived& message);  // for the radio, and not answered yet
void mpt_OnIncomingAhy();

void mpt_OnIncomingSlot();
void mpt_OnIncomingTimer(MptTimer timer);
void mpt_OnIncomingHook();

// The radio has reached a control channel. A call that came in at another site is over.
void mpt_EndIncomingElsewhere();
void mpt_CloseIncoming();      // its requests and timers; the phase stays
void mpt_NotifyIncomingEnd();  // the call manager hears whether the user has missed it

bool mpt_IsIncomingEmergency();
bool mpt_IsIncomingDeclined();
// A call that doesn't ring is granted a moment after the radio's answer, whatever its user does.
bool mpt_HasTurnedAway(const MptRequestParties& grant);
bool mpt_IsCaller(MptParty party);
