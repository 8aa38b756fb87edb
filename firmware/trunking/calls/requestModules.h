// The call manager's (callMgr_) requests: each kind keeps its record, asks for the radio, and makes
// an operation of the signalling of it when its turn has come. In PERS.
#pragma once
#include "pers/interface/dialMessages.h"
#include "trunking/calls/callRecord.h"
#include "trunking/calls/callRetry.h"

void callMgr_OpenRequests();
void callMgr_CloseRequests();

// --- Of the user and the API

TrunkOutcome callMgr_RequestNormalCall(const TrunkCallRecord& record, bool fromTerminal);
TrunkOutcome callMgr_RequestEmergencyCall(const TrunkCallRecord& record, bool fromTerminal);
TrunkOutcome callMgr_RequestUrgentCall(const TrunkCallRecord& record);
TrunkOutcome callMgr_RequestTwoPartyCall(const TrunkCallRecord& record);
void callMgr_WithdrawWaitingCall();  // the user has hung up before its turn came
void callMgr_ClaimUrgent();          // the end of this emergency call doesn't silence the radio

// `data` is UTF-8; `text` is what the display shows meanwhile.
TrunkOutcome callMgr_SendShortData(std::span<const uint8_t> data, TrunkAddress address,
                                   uint16_t callFlags, TrunkChoice choice, const char* text,
                                   Requester requester);
[[nodiscard]] bool callMgr_FillDataBlock(TrunkDataBlock* block, std::span<const uint8_t> utf8);
uint16_t callMgr_MaxDataChars();
struct TrunkDataLimits {
    uint16_t limit;
    uint8_t limitClass;  // 1: in characters of any coding; 2: by the coding
    uint32_t codingClass;
};
TrunkDataLimits callMgr_DataLimits();

TrunkOutcome callMgr_RequestSetting(const TrunkCallRecord& record);
bool callMgr_SettingActive();

enum BlockResult : uint8_t { BLOCK_FAILED, BLOCK_DONE, BLOCK_INTERRUPTED };
void callMgr_RequestBlock(const BlockRequest& block, void (*done)(uint8_t result));  // BlockResult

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

// --- For whoever has the radio: the record becomes the current request, and goes to the
// signalling. False: that has no such operation.

bool callMgr_SendCallRequest(const TrunkCallRecord& record);
bool callMgr_SendTwoParty(const TrunkCallRecord& record);
bool callMgr_SendShortDataRecord(const TrunkCallRecord& record);
bool callMgr_SendAddressedData(const TrunkCallRecord& record);
bool callMgr_SendStatus(const TrunkCallRecord& record);
bool callMgr_SendStoredAddress(const TrunkCallRecord& record);
bool callMgr_SendValueData(const TrunkCallRecord& record);
bool callMgr_SendServiceRequest(const TrunkCallRecord& record);
bool callMgr_SendServiceOptions(const TrunkCallRecord& record);
bool callMgr_SendGasRequest(const TrunkCallRecord& record);  // a report
bool callMgr_RecordFromData(const ShortDataRequest& block);
bool callMgr_CallAddressWithOption(TrunkAddress address);  // a data call that reports the position

const TrunkCallRecord& callMgr_GetCurrentRequest();
void callMgr_SetIncomingRecord(uint16_t callFlags);  // a data call that DMR sets up by itself

void callMgr_OnReceivedData(const ShortDataRequest& received);

DialService callMgr_DialServiceA();  // numbers and codes
DialService callMgr_DialServiceB();  // DTMF in a call
