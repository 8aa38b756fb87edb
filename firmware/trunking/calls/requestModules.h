// The call manager's (callMgr_) requests on their way to the radio: each kind keeps its record,
// asks for the radio, and becomes the currentRequest when its turn has come. In PERS.
#pragma once
#include "trunking/calls/callRecord.h"

void callMgr_OpenRequests();
void callMgr_CloseRequests();

// --- Of the user and the API

TrunkOutcome callMgr_RequestNormalCall(const TrunkCallRecord& record, bool fromTerminal);
TrunkOutcome callMgr_RequestEmergencyCall(const TrunkCallRecord& record, bool fromTerminal);
TrunkOutcome callMgr_RequestUrgentCall(const TrunkCallRecord& record);
TrunkOutcome callMgr_RequestTwoPartyCall(const TrunkCallRecord& record);
void callMgr_WithdrawWaitingCall();    // the user has hung up before its turn came
bool callMgr_WithdrawEmergencyCall();  // false: there is none
void callMgr_EndEmergencyCall();       // TRUNK_EVENT_EMERGENCY_OVER follows, also if there is none
void callMgr_ClaimUrgent();            // the end of this emergency call doesn't silence the radio

// `data` is UTF-8; `text` is what the display shows meanwhile.
TrunkOutcome callMgr_SendShortData(std::span<const uint8_t> data, TrunkAddress address,
                                   uint16_t callFlags, TrunkChoice choice, const char* text,
                                   Requester requester);
TrunkOutcome callMgr_RequestText(const TrunkCallRecord& record);
[[nodiscard]] bool callMgr_FillDataBlock(TrunkDataBlock* block, std::span<const uint8_t> utf8);
uint16_t callMgr_MaxDataChars();
struct TrunkDataLimits {
    uint16_t limit;
    uint8_t limitClass;  // 1: in characters of any coding; 2: by the coding
    uint32_t codingClass;
};
TrunkDataLimits callMgr_DataLimits();

// To bind an IP address to the radio.
void callMgr_RequestBlock(const BlockRequest& block, void (*done)(BlockResult result));

// --- Of the data terminal: one at a time

void callMgr_OpenTerminalRequests();
void callMgr_CloseTerminalRequests();
TrunkOutcome callMgr_TermServiceRequest(const TrunkCallRecord& record);
TrunkOutcome callMgr_TermServiceOptions(const TrunkCallRecord& record);
TrunkOutcome callMgr_TermCall(const TrunkCallRecord& record);
TrunkOutcome callMgr_TermShortData(const ShortDataRequest& block);
TrunkOutcome callMgr_TermAddressedData(const TrunkCallRecord& record);
TrunkOutcome callMgr_TermStatus(const TrunkCallRecord& record);
[[nodiscard]] bool callMgr_TermGasBlock(const TrunkAddressBlock& to, const GasRequest& request);
[[nodiscard]] bool callMgr_TermGasAddress(const TrunkAddressBlock& to);
