// Calls of conventional channels, one of each kind at a time: which one wins, who handles it, and
// what waits behind it. In the task PERS.
#pragma once
#include "pers/calls/callRecords.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelJobs.h"
#include "pers/core/persEvents.h"
#include "storage/config/channelNumbers.h"

enum SessionKind : uint8_t {
    SESSION_OF_NOBODY,
    SESSION_LOCAL,     // localCall
    SESSION_RECEIVED,  // receivedCall
    SESSION_SERVICE,   // these three: otherCalls
    SESSION_RESET,
    SESSION_MISSED,
    SESSION_KINDS,
};

constexpr size_t CALL_LONGEST_TEXT = 64;

struct CallRequestRecord {
    CallClient client;
    ChannelEntry channel;
    ServiceKind serviceKind;
    CallClass callClass;
    SignallingItem item;  // the session keeps a copy of its text
    LevelCheck levelCheck;
    const SigTxOps* ops;  // may be null
};

struct CallSession {  // a block of osHeap_
    SessionKind sessionKind;
    uint8_t precedence;  // the lower one is more important
    uint8_t group;
    CallOutcome outcome;
    CallFailure result;

    CallRequestRecord request;  // of a local one
    char text[CALL_LONGEST_TEXT + 1];
    bool callsGroup;
    CallAddress calledByOthers;  // meanwhile; he hasn't answered them yet

    ReceivedCallRecord received;  // of the others
    bool isKept;                  // in the inbox, if the user misses it
};

void callSess_Init();
void callSess_SubmitRequest(const CallRequestRecord& request);
void callSess_OnCallEvent(const ReceivedCallRecord& call);

// False: there was none.
bool callSess_EndAll(bool keepsMissed);  // of those received
bool callSess_StopAll();
bool callSess_StopAllQuiet();  // but for a call that is shown
void callSess_PostEndAll();
void callSess_OnKind2Release(bool keepsMissed);  // ends an alert or an emergency that is shown

void callSess_ResetAlerts();
void callSess_OnChannelChanged(uint16_t profile);
void callSess_SendPortModeNotice();
bool callSess_IsCpReady();  // received audio is heard

// --- For the handlers

// A session has its kind's place from its start until PERS has heard of its end, which frees it.
CallSession* callSess_Current(SessionKind sessionKind);  // null: none
void callSess_Begin(SessionKind sessionKind, CallSession* session);
void callSess_End(SessionKind sessionKind);

bool callSess_WantsReply(const ReceivedCallRecord& call);  // by the channel's settings
void callSess_OnRequestProgress();                         // the local call is on air

bool callSess_HandleMessage(const TaskMessageBody& body);
