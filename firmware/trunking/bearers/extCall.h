// The one call that an outside bearer carries. To the call manager this engine is a signalling like
// those of the air; to the bearer it is a client of its sessions. Every wait has a time-out that
// stands in for the missing answer. In PERS, as jobs of extQueue.
#pragma once
#include "api/bearer/voiceBearer.h"
#include "trunking/system/signallingOps.h"

enum ExtCallState : uint32_t {
    EXT_CALL_STOPPED,
    EXT_CALL_IDLE,
    EXT_CALL_DIALLING,
    EXT_CALL_WAITING,  // for the called party
    EXT_CALL_OFFERED,
    EXT_CALL_ACCEPTING,
    EXT_CALL_DECLINING,
    EXT_CALL_CONNECTED,
    EXT_CALL_RECEIVING,
    EXT_CALL_TALK_GRANTED,  // the go-ahead tone sounds
    EXT_CALL_TALK_REQUESTED,
    EXT_CALL_TALK_RELEASING,
    EXT_CALL_TRANSMITTING,
    EXT_CALL_RELEASING,
};

enum ExtEndReason : uint32_t {
    EXT_END_TOLD,  // the call manager knows already
    EXT_END_NORMAL,
    EXT_END_BY_RADIO,
    EXT_END_DECLINED,
    EXT_END_PREEMPTED,
    EXT_END_TALKED_TOO_LONG,
    EXT_END_NO_SERVICE,
    EXT_END_NOT_JOINED,
};

// The steps of a stop are jobs of their own: each may wait for the bearer.
void extCall_Start();
void extCall_StopTalking();
void extCall_StopCall();
void extCall_Stop();

// While suspended the engine takes neither calls nor the PTT key.
void extCall_SetSuspended(bool suspended);
bool extCall_IsSuspended();

void extCall_SetUp(const CallSetupRequest& request);
void extCall_OnPtt(TrunkKey key);
void extCall_End(ExtEndReason reason);
void extCall_PostEnd(ExtEndReason reason);
// It has registered, maybe again, or found its network.
void extCall_OnBearerBack(uint32_t bearer, bool wasAway);
// That the radio takes part in its call, and maybe talks: a bearer that was killed has forgotten
// it.
void extCall_TellMembership(uint32_t bearer);

void extCall_AdoptOffered(const CallControlRecord& record, uint32_t bearer);
void extCall_Respond(Membership membership);

const CallControlRecord* extCall_GetCurrent();  // null: no session
uint32_t extCall_Bearer();                      // BEARER_NONE: no call
bool extCall_IsStopped();
bool extCall_IsActive();
bool extCall_IsOffered();
bool extCall_IsTalking();  // the radio's user; any task

// Tells the call manager when the bearer begins or ends to send this radio's speech.
void extCall_OnBearerTransmits(bool transmits);
