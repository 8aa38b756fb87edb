// The messages with which a MAP27 terminal asks for something over the air (callMgr_Term...):
// calls, statuses, data, group lists, diversions. Each gets the whole message, of a length that its
// type allows, and answers only if it refuses. In PERS.
#pragma once
#include "trunking/reports/map27Fields.h"

void callMgr_TermOnCall(TermBytes message);
void callMgr_TermOnEmergencyCall(TermBytes message);
void callMgr_TermOnDial(TermBytes message);
void callMgr_TermOnStatus(TermBytes message);
void callMgr_TermOnShortData(TermBytes message);
void callMgr_TermOnShortDataWithOption(TermBytes message);
void callMgr_TermOnPoll(TermBytes message);
void callMgr_TermOnGroups(TermBytes message);
void callMgr_TermOnDivert(TermBytes message);
void callMgr_TermOnUndivert(TermBytes message);
void callMgr_TermOnCallData(TermBytes message);           // to the other party
void callMgr_TermOnAddressedCallData(TermBytes message);  // to anybody in the call
