// The radio's own requests on a control channel: calls (RQS, RQE), statuses (RQQ), short data (RQC)
// and diversions (RQT), from the first slot to the site's last word or the grant. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptMessages.h"

void mpt_InitOutgoing();
void mpt_StartOutgoingRequest(const TaskMessageBody& body);  // other messages are dropped

void mpt_OnOutgoingSlot();
void mpt_OnOutgoingTimer(MptTimer timer);
void mpt_OnOutgoingHook();

void mpt_CloseOutgoing();  // its request and timers; the phase stays
// The radio has left the control channel: no answer from there counts any longer, and the request
// goes out wherever there is service next.
void mpt_AskAnew();
void mpt_GiveWay();                       // to another's call
void mpt_ResumeOutgoing();                // as the radio has looked for its group elsewhere
void mpt_StopOutgoing(bool isMadeAgain);  // by the call manager, at a site of the other protocol

// The site doesn't know of it yet, so it can wait for the end of a call.
bool mpt_IsReportWaiting();
bool mpt_IsReporting();

// A message right behind another one waits until the radio has looked whether the group's call that
// it has missed meanwhile goes on.
bool mpt_LooksFirst();
bool mpt_GiveUpMessage();  // somebody speaks there; false: none waits

// Whether a grant that matches like this is the radio's business while it makes a request.
bool mpt_IsOutgoingRequest(uint8_t addrMatch, MptParty called);
bool mpt_AwaitsGrant(uint8_t addrMatch);  // false: such a grant is another call, not the answer
bool mpt_IsOutgoingEmergencyPending();
bool mpt_IsOutgoingCancelled();
bool mpt_IsSendingGroupList();
// True once: the called group was engaged, and the radio waits to join its call.
bool mpt_TakeAwaitedGroup(MptParty party);
MptParty mpt_CalledParty();  // of the latest request
