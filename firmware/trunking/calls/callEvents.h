// The one trunked call that the radio is in (callMgr_): its phase, what the display shows of it,
// its time limit, and the notices of its course. In PERS.
#pragma once
#include "trunking/calls/callRecord.h"

struct CallTimeLimits;
struct IncomingCallRecord;

enum CallPhase : uint32_t {
    CALL_PHASE_IDLE,
    CALL_PHASE_INCOMING,
    CALL_PHASE_OUTGOING,
    CALL_PHASE_CONNECTED_IN,
    CALL_PHASE_CONNECTED_OUT,
};
constexpr bool callPhase_IsConnected(CallPhase phase) {
    return phase == CALL_PHASE_CONNECTED_IN || phase == CALL_PHASE_CONNECTED_OUT;
}

struct CallDisplayState {
    bool progressSeen;
    TrunkAddressParts address;
    TrunkForm addressKind;  // an address without a number to show counts as unnamed
    char text[TRUNK_TEXT_SIZE];
    char nameText[36];
    uint16_t displayFlags;  // TrunkCallFlags, TrunkDisplayFlags
    char secondNameText[33];
    TrunkAddress group;  // whose call somebody else has begun; 0: none
    bool isAnswered;     // others have ended what they said in it
};
const CallDisplayState& callMgr_DisplayState();
bool callMgr_HasDisplayFlags(uint16_t flags);  // all of them
bool callMgr_HasCall();                        // in any phase
bool callMgr_IsEmergencyCall();
void callMgr_MakeEmergencyCall();  // somebody calls for help in it
void callMgr_OnOthersSpeech();
bool callMgr_IsAnswered();      // somebody else talks in it, or has done so
bool callMgr_HasFoundNobody();  // he has called his group, and nobody has answered
bool callMgr_IsBroadcastCall();

void callMgr_PostEvent(TrunkEvent event);  // from any task
void callMgr_OnEvent(TrunkEvent event);
void callMgr_OnIncomingCall(const IncomingCallRecord& call);
void callMgr_ClearDisplayState();
void callMgr_SetDisplayFromRecord(const TrunkCallRecord& record);
void callMgr_SendRequestEnded(TrunkEvent event);  // to whoever waits for an emergency call

// The user takes part: he answers a call that rings, or ends the one that there is.
void callMgr_SetBusy(bool busy);
bool callMgr_IsBusy();
// Behind the choice of another group PTT would go on in the former one's call. So whoever chooses
// for the user asks this until it is false: an ordinary call ends, behind the user's own words.
bool callMgr_LeavesGroupCall();
void callMgr_EndAndReset();  // these two: only in a call; and the outside alerts stop
void callMgr_BusyAndReset();
bool callMgr_IsUnseen();  // it has only just begun to ring

void callMgr_StartCallTimer();  // with the limits of the personality
void callMgr_SetTimeLimits(const CallTimeLimits& limits);
uint16_t callMgr_AddressCallLimit();  // seconds
bool callMgr_IsLastSecond();          // of the call's time
