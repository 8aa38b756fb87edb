#include "trunking/calls/currentRequest.h"

#include "pers/talk/accessoryRoute.h"
#include "settings/controls.h"
#include "settings/dmrSystems.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/lastCall.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupReport.h"
#include "trunking/hunting/huntList.h"

namespace {

constinit struct {
    TrunkCallRecord current;
    bool settingActive;
} self{};

bool callMgr_PriorityIndicator(bool option) {
    const TrunkCallRecord& record = self.current;
    return option || record.selectionD != 0 ||
           ((record.callFlags & TRUNK_FLAG_EMERGENCY) && tcfg_Read(dmrData_emergencyPriority));
}

bool hasOtherRequest() {
    return callMgr_HasCall() || callMgr_HeldPriority() != TRUNK_PRIORITY_NONE;
}

// `statusWord` is the outside bearer that carries it.
bool goesBeside(const TrunkCallRecord& record) { return record.statusWord != 0; }

void makeCurrent(const TrunkCallRecord& record) {
    if (!goesBeside(record) || !hasOtherRequest()) self.current = record;
}

// One that was asked for beside another request stays unseen, also if that one has just ended.
void onEventBeside(TrunkEvent event, TrunkRequestKind kind) {
    const bool isOurs = event == TRUNK_EVENT_SETUP ? !hasOtherRequest()
                                                   : tcfg_GetCallPhase() == CALL_PHASE_OUTGOING;
    if (isOurs && goesBeside(self.current) && self.current.kind == kind) callMgr_OnEvent(event);
}

// Such a call asks for its first over together with the call. An emergency talks by itself.
bool isKeyedOnBearer(const TrunkCallRecord& record) {
    if (!callMgr_IsOverBearer()) return false;
    return (record.displayFlagsA & TRUNK_EXTENSION_ON) || txKey_AnyPressedWithOption();
}

}  // namespace

TrunkCallRecord callMgr_RecordOf(const ShortDataRequest& block) {
    return {.kind = TRUNK_REQUEST_SHORT_DATA,
            .calledAddress = block.calledAddress,
            .callFlags = block.callFlags,
            .dataBlock = block.dataBlock};
}

bool callMgr_SendCallRequest(const TrunkCallRecord& record) {
    self.current = record;
    CallSetupRequest request{record.calledAddress, record.callFlags};
    if (record.optionFlags & TRUNK_OPTION_CALL) return callMgr_OpCallWithOption(request);
    if (isKeyedOnBearer(record)) request.callFlags |= TRUNK_FLAG_KEYED;
    request.displayFlagsA = record.displayFlagsA;
    const bool isGroup = record.callFlags & TRUNK_FLAG_GROUP;
    request.priorityIndicator = callMgr_PriorityIndicator(
        isGroup ? tcfg_Read(dmrData_groupPriority) : tcfg_Read(dmrData_individualPriority));
    if (record.displayFlagsA & TRUNK_EXTENSION_ON) audioAcc_Select();
    return callMgr_OpCall(request);
}

bool callMgr_SendTwoParty(const TrunkCallRecord& record) {
    self.current = record;
    return callMgr_OpTwoPartyCall({record.calledAddress, record.callFlags, record.secondAddress,
                                   record.secondAddressValid, record.secondAddressTag});
}

bool callMgr_SendShortDataRecord(const TrunkCallRecord& record) {
    self.current = record;
    const bool isLocation = record.dataBlock.dataType == TRUNK_DATA_LOCATION;
    return callMgr_OpShortData(
        {.calledAddress = record.calledAddress,
         .callFlags = record.callFlags,
         .dataBlock = record.dataBlock,
         .priorityIndicator =
             !isLocation && callMgr_PriorityIndicator(tcfg_Read(dmrData_dataPriority))});
}

bool callMgr_SendAddressedData(const TrunkCallRecord& record) {
    self.current = record;
    return callMgr_OpAddressedData({record.calledAddress.address, record.dataBlock.dataType,
                                    callMgr_PriorityIndicator(false)});
}

bool callMgr_SendStatus(const TrunkCallRecord& record) {
    makeCurrent(record);
    StatusRequest request{
        .calledAddress = record.calledAddress,
        .callFlags = record.callFlags,
        .statusNumber = record.statusNumber,
        .priorityIndicator = callMgr_PriorityIndicator(tcfg_Read(dmrData_statusPriority)),
        .statusWord = record.statusWord,
        .statusClass = record.statusClass};
    baseLib_StrlcpyUtf8(request.statusText, record.statusText, sizeof request.statusText - 1);
    callMgr_SetStatusSubState(record.statusNumber);
    return callMgr_OpStatus(request);
}

bool callMgr_SendStoredAddress(const TrunkCallRecord& record) {
    makeCurrent(record);
    return callMgr_OpStoredAddress({record.calledAddress.address, record.useDialledAddress,
                                    callMgr_PriorityIndicator(tcfg_Read(dmrData_statusPriority)),
                                    record.statusWord});
}

bool callMgr_SendValueData(const TrunkCallRecord& record) {
    self.current = record;
    return callMgr_OpDataWithValue({record.calledAddress, record.dataWord, record.dataBlock,
                                    callMgr_PriorityIndicator(false)});
}

bool callMgr_SendServiceRequest(const TrunkCallRecord& record) {
    self.current = record;
    lastCall_Fill(record);
    return callMgr_OpServiceRequest({record.noAddress, record.serviceOptions, record.thirdAddress,
                                     record.calledAddress, record.callFlags});
}

bool callMgr_SendServiceOptions(const TrunkCallRecord& record) {
    self.current = record;
    return callMgr_OpServiceOptions(record.serviceOptions);
}

// Over an outside bearer a report goes beside the request that there is.
bool callMgr_SendGasRequest(const TrunkCallRecord& record) {
    if (record.statusWord == 0 || record.report.reportKind == CLASS_OWN_WISH) {
        self.current = record;
    }
    return callMgr_OpGasRequest(
        {record.calledAddress, record.callFlags, record.report, record.statusWord});
}

bool callMgr_RecordFromData(const ShortDataRequest& block) {
    return callMgr_SendShortDataRecord(callMgr_RecordOf(block));
}

bool callMgr_CallAddressWithOption(TrunkAddress address) {
    return callMgr_SendCallRequest({.optionFlags = TRUNK_OPTION_CALL,
                                    .calledAddress = trunkAddr_Block(address),
                                    .displayFlagsB = TRUNK_OPTION_REPORTS});
}

bool callMgr_SendBlock(const BlockRequest& block) {
    self.current = {.kind = TRUNK_REQUEST_BLOCK, .optionFlags = TRUNK_OPTION_CALL};
    return callMgr_OpBlockRequest(block);
}

const TrunkCallRecord& callMgr_GetCurrentRequest() { return self.current; }
void callMgr_PostEventBeside(TrunkEvent event, TrunkRequestKind kind) {
    osMsg_Call<onEventBeside>(TASK_ID_PERS, event, kind);
}
void callMgr_SetIncomingRecord(uint16_t callFlags) {
    self.current = {.optionFlags = TRUNK_OPTION_CALL, .callFlags = callFlags};
}

// --- Holding the radio on a channel

TrunkOutcome callMgr_RequestSetting(const TrunkCallRecord& record) {
    if (!callMgr_HasOpSetting()) return TRUNK_LACKS_SETTING;
    if (callMgr_HasCall()) {
        if (tcfg_GetCallPhase() != CALL_PHASE_OUTGOING || self.current.settingValue != 0) {
            return TRUNK_REFUSED;
        }
        callMgr_SetBusy(false);
    }
    self.current = record;
    const bool cleared = record.settingValue == 0;
    if (cleared) gas_PostReset();
    if (record.settingCancel) hunt_PostRebuildChannelList();
    if (!callMgr_OpSetting({cleared, record.settingValue})) return TRUNK_FAILED;
    self.settingActive = !cleared;
    return cleared ? TRUNK_SETTING_CLEARED : TRUNK_SETTING_MADE;
}

bool callMgr_SettingActive() { return self.settingActive; }
