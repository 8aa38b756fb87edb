// What the radio tells a MAP27 data terminal (callMgr_Term...): the progress of its requests, calls
// and data that come in, and the radio's own state. The signallings' share comes through
// terminalEvents.h. In PERS.
#pragma once
#include <cstdint>

#include "trunking/system/signallingOps.h"
#include "trunking/system/terminalEvents.h"

struct IncomingCallRecord;
struct RedirectRecord;
struct TalkerRecord;

void callMgr_TermInitNotices();

// --- Calls

void callMgr_TermCallSetup(const IncomingCallRecord& call);
void callMgr_TermIncomingCall(const RedirectRecord& redirect);  // the called party is diverted
void callMgr_TermTextMessage(const TalkerRecord& talker);       // who talks
void callMgr_TermTextData(const TalkerRecord& talker);          // and his name

// A data call of the terminal is being set up, or stands.
bool callMgr_TermHasDataCall();
void callMgr_TermSetDataCall(bool stands);

enum TermRejection : uint8_t { TERM_REJECT_TOO_LONG = 5, TERM_REJECT_CODING = 6 };
void callMgr_TermReject(TermRejection cause);

// --- What has been received

void callMgr_TermStatusIndication(TrunkAddress sender, uint8_t status);
void callMgr_TermDataIndication(const ShortDataRequest& received);
void callMgr_TermGasIndication(const TrunkAddressBlock& requester, const GasRequest& reply);
void callMgr_TermGasIndication2(const TrunkAddressBlock& requester, const GasRequest& reply);

// --- The radio's state. A change of the first three is reported.

void callMgr_TermSetBit0();  // it transmits
void callMgr_TermClearBit0();
void callMgr_TermCallActive();
void callMgr_TermCallIdle();
void callMgr_TermSetBit2();  // it is in service
void callMgr_TermClearBit2();

void callMgr_TermRadioState();
void callMgr_TermRadioDescription();
void callMgr_TermOwnIdentity();
void callMgr_TermListValues();  // channel and site

enum TermService : uint8_t {
    TERM_QUEUES_CALLS = 0x02,
    TERM_TAKES_DATA = 0x40,
    TERM_TAKES_SPEECH = 0x80
};
void callMgr_TermServiceFlags();
