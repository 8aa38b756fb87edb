#include "pers/calls/otherCalls.h"

#include "pers/calls/callFlag.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/serviceWords.h"
#include "pers/calls/txTurns.h"
#include "pers/emergency/emergency.h"
#include "pers/talk/monitorLevel.h"
#include "settings/profiles.h"

namespace {

enum OtherState : uint8_t { OTHER_IDLE, OTHER_STARTED, OTHER_REPLIES };

constinit struct { OtherState states[SESSION_KINDS]; } self{};

const ReceivedCallRecord& begin(SessionKind sessionKind, CallSession* session) {
    callSess_Begin(sessionKind, session);
    self.states[sessionKind] = OTHER_STARTED;
    return session->received;
}

void end(SessionKind sessionKind) {
    self.states[sessionKind] = OTHER_IDLE;
    callSess_End(sessionKind);
}

void replyOrEnd(SessionKind sessionKind, bool replies) {
    if (!replies) return end(sessionKind);
    self.states[sessionKind] = OTHER_REPLIES;
    txArb_StartReply(sessionKind);
}

// The report of a reply ends its session, also one that is on its way already.
bool requestEnd(SessionKind sessionKind) {
    switch (self.states[sessionKind]) {
        case OTHER_IDLE:
            return false;
        case OTHER_STARTED:
            end(sessionKind);
            break;
        case OTHER_REPLIES:
            txArb_Abort(sessionKind);
            break;
    }
    return true;
}

void onReply(SessionKind sessionKind, int errorCode) {
    if (self.states[sessionKind] == OTHER_REPLIES) return end(sessionKind);
    sysErr_Record(errorCode, self.states[sessionKind]);
}

// --- Resets

void confirmReset() {
    const uint16_t profile = callSess_Current(SESSION_RESET)->received.profile;
    replyOrEnd(SESSION_RESET, paramDb_ReadField(profile_repliesOn, profile) &&
                                  paramDb_ReadField(profile_repliesToReset, profile));
}

void endConversation(bool closesMonitor) {
    callFlag_EndWithValue(closesMonitor);
    rxCall_ForceOver();
}

void reset(const ReceivedCallRecord& call) {
    const bool closesMonitor = paramDb_ReadField(profile_resetClosesMonitor, call.profile);
    if (paramDb_ReadField(profile_resetEndsCall, call.profile)) {
        endConversation(closesMonitor);
    } else if (closesMonitor && !callFlag_IsActive()) {
        chanLevel_Step(MONITOR_END_TIMED, false, true);
    }
    confirmReset();
}

}  // namespace

void svcCall_Start(CallSession* session) {
    const ReceivedCallRecord& call = begin(SESSION_SERVICE, session);
    persona_OnServiceWord(call.channel, call.serviceWord);
    const bool replies = callSess_WantsReply(call);
    replyOrEnd(SESSION_SERVICE, replies);
    if (!replies) persona_ClearCurrentWord();
}
bool svcCall_RequestEnd() { return requestEnd(SESSION_SERVICE); }
void svcCall_OnEvent(CallOutcome) {
    persona_ClearCurrentWord();  // also where the reply has never gone out
    onReply(SESSION_SERVICE, 446);
}

void emergCall_Start(CallSession* session) {
    const ReceivedCallRecord& call = begin(SESSION_RESET, session);
    const bool ofEmergency = call.callKind == RECEIVED_EMERGENCY_RESET;
    if (call.subKind == RESET_BY_OTHER_CALL) {
        if (!ofEmergency && !chanLevel_IsOpenForHelp()) endConversation(false);
        return end(SESSION_RESET);
    }
    if (!ofEmergency) return reset(call);
    emergency_OnRemoteReset(call.subKind == RESET_BY_MARK);
}
bool emergCall_RequestEnd() { return requestEnd(SESSION_RESET); }
void emergCall_OnEvent(CallOutcome) { onReply(SESSION_RESET, 555); }
bool emergCall_OnEmergencyStep() {
    if (self.states[SESSION_RESET] != OTHER_STARTED) return false;
    confirmReset();
    return true;
}

void missedCall_Submit(CallSession* session) {
    const bool wouldRing = session->sessionKind == SESSION_RECEIVED;
    const ReceivedCallRecord& call = begin(SESSION_MISSED, session);
    replyOrEnd(SESSION_MISSED, wouldRing && callSess_WantsReply(call) && txArb_IsIdle());
}
bool missedCall_RequestEnd() { return requestEnd(SESSION_MISSED); }
void missedCall_OnResult(CallOutcome) { onReply(SESSION_MISSED, 186); }
