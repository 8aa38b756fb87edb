// A call on its traffic channel: MAINT when the user keys, talks and releases, the site's CLEAR,
// the limits for talking and for silence, and the way back. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptMessages.h"
#include "trunking/system/signallingOps.h"
#include "trunking/system/terminalEvents.h"

constexpr uint32_t MPT_SPECIAL_EMERGENCY_TALK_SECONDS = 60;  // whatever the settings allow

void mpt_InitTraffic();

struct MptCallParams {      // a site may announce its own
    uint8_t maintInterval;  // seconds; 0: no periodic MAINT
    bool keyMaintOn;
    bool maintOwnAddr;  // else it names the call's group
};
void mpt_InitCallParams();
void mpt_SetCallParams(const MptCallParams& params);

// Also for a grant that moves the call, or turns speech into data. The user isn't told of one that
// may be over until somebody is heard.
void mpt_EnterPayload(uint16_t channel, bool isData, uint8_t addrMatch, bool mayBeOver = false);
bool mpt_MayBeOver();
void mpt_ExpectSpeech();            // soon, in a call that may be over
void mpt_ReturnToTrafficChannel();  // after somebody else has had the modem

void mpt_OnPayloadCodeword();
void mpt_OnPayloadTimer(MptTimer timer);
void mpt_OnPayloadHook();

bool mpt_UpdateTransmitState();  // follows the PTT key; false: it is pressed in vain
bool mpt_DtmfCheck();
void mpt_DtmfDone();

void mpt_ClearDown();  // nothing outside a call
void mpt_EndAtTimeLimit();
void mpt_Disconnect(TrunkEvent event = TRUNK_EVENT_CLEARED);
void mpt_LeaveCall(TermClearReason reason, uint16_t controlChannel = 0);  // without a word
void mpt_ResetTrafficChannel();

bool mpt_IsDataMode();
bool mpt_IsKeyed();
bool mpt_IsTransmitBarred();
