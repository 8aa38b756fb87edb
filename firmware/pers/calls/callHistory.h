// Missed calls and statuses on their way into the call log (callSess_). In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"
#include "storage/config/channelNumbers.h"

bool callSess_IsHistoryEnabled();
bool callSess_ShouldLog(const CallSession& session);
void callSess_LogHistory(const CallSession& session, bool announced);

// Of one that rings on no radio.
void callSess_LogAlarm(const ReceivedCallRecord& call, const NameRecord& caller);

// False: there is no call log.
bool callSess_LogStatusItem(ChannelEntry channel, uint32_t source, bool toGroup, uint16_t status,
                            const char* text);

// A call that has ended unanswered is missed, unless somebody talks before its service is over.
void callSess_KeepMissedCandidate(const CallSession& session);
void callSess_FlushMissedCandidate();
void callSess_DropMissedCandidate();
