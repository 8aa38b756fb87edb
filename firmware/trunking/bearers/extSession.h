// The sessions that the bearers announce, and the radio's answer to each. The one that ranks
// highest is offered to the user. In PERS.
#pragma once
#include "api/bearer/voiceBearer.h"
#include "trunking/system/trunkAddress.h"

void extSession_Start();
void extSession_Stop();

bool extSession_WaitsForHelp();  // until the user's own call for help is over
void extSession_SelectPending();
// Unless the same answer is under way, or has been taken.
void extSession_Answer(uint32_t bearer, const CallControlRecord& record, Membership membership);
void extSession_SetTakenUp(uint32_t bearer, const CallControlRecord& record);  // not offered again
// Or else it is: at once, or when the bearer has listed it again.
void extSession_Reopen(uint32_t bearer, uint32_t sessionId, bool later);
void extSession_OnGroupChosen(TrunkAddress group);
// A call that the radio has begun. If it comes back, the call counts as somebody else's as soon as
// the bearer has listed it again.
void extSession_LeaveOwn(uint32_t bearer, const CallControlRecord& call, bool comesBack);
// The bearer's number for a call that the radio dials, though its answer is lost; 0: it has none.
uint32_t extSession_NumberOfDialled(uint32_t bearer, const CallControlRecord& call);
void extSession_SetLeft(uint32_t bearer, uint32_t sessionId);  // the bearer has heard of that
