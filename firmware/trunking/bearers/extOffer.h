// A session of an outside bearer on its way to becoming an incoming call (extOffer_), and the two
// countdowns of a call (extCount_): the time to talk, and the grace for a bearer that has lost its
// network. In PERS.
#pragma once
#include "trunking/bearers/extCall.h"

void extOffer_RequestSlot();  // at the engine's start
void extOffer_ReleaseSlot();  // and stop

void extOffer_Consider(bool hasCurrentCall, uint32_t bearer, const CallControlRecord& record);
bool extOffer_IsHeld();
// Makes it the current call, and tells the call manager. True: it rings.
bool extOffer_Report(uint32_t bearer, const CallControlRecord& record, bool fromConnect);

// These three do nothing unless a call is offered.
void extOffer_Respond(Membership membership);
void extOffer_RemindIfPending();  // of a call that has rung in vain
void extOffer_Cancel();

void extOffer_OnIdle();

void extCount_On();
void extCount_Off();
void extCount_OnCallState(ExtCallState state, uint32_t bearer);
void extCount_OnBearerAvailability(uint32_t bearer, bool available);
bool extCount_IsAvailable(uint32_t bearer);
