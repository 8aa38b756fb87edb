// The call manager's (callMgr_) request that has the radio: these make a record the current
// request, and an operation of the signalling of it. In PERS.
#pragma once
#include "trunking/calls/callRecord.h"

// False: the signalling has no such operation.
bool callMgr_SendCallRequest(const TrunkCallRecord& record);
bool callMgr_SendTwoParty(const TrunkCallRecord& record);
bool callMgr_SendShortDataRecord(const TrunkCallRecord& record);
bool callMgr_SendAddressedData(const TrunkCallRecord& record);  // asks another radio for data
bool callMgr_SendStatus(const TrunkCallRecord& record);
bool callMgr_SendStoredAddress(const TrunkCallRecord& record);   // "call me back"
bool callMgr_SendValueData(const TrunkCallRecord& record);       // a supplementary service
bool callMgr_SendServiceRequest(const TrunkCallRecord& record);  // a diversion
bool callMgr_SendServiceOptions(const TrunkCallRecord& record);  // ends diversions to this radio
bool callMgr_SendGasRequest(const TrunkCallRecord& record);      // a report
bool callMgr_SendBlock(const BlockRequest& block);
bool callMgr_RecordFromData(const ShortDataRequest& block);
bool callMgr_CallAddressWithOption(TrunkAddress address);  // a data call that reports the position

const TrunkCallRecord& callMgr_GetCurrentRequest();
// Of a request that an outside bearer carries beside any other: during a call it isn't the current
// one, and its events are none of the call's.
void callMgr_PostEventBeside(TrunkEvent event, TrunkRequestKind kind);
void callMgr_SetIncomingRecord(uint16_t callFlags);  // a data call that DMR sets up by itself
TrunkCallRecord callMgr_RecordOf(const ShortDataRequest& block);

// Holds the radio on one channel, or lets it hunt again: at once, beside any request.
TrunkOutcome callMgr_RequestSetting(const TrunkCallRecord& record);
bool callMgr_SettingActive();
