#include "trunking/calls/signallingBinding.h"

#include <utility>

#include "cp/transmit/txEngine.h"
#include "dmr/control/dmrTrunk.h"
#include "pers/talk/scrambler.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/lastCall.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/calls/trunkedMode.h"
#include "trunking/dialling/keptCalls.h"
#include "trunking/dialling/trunkDirectory.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupReport.h"
#include "trunking/groups/homeAssign.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/autoStatus.h"
#include "trunking/reports/map27Terminal.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntReports.h"

namespace {

enum : int {
    ERROR_START_WHILE_BUSY = 243,
    ERROR_TRUNK_MODE = 316,
    ERROR_STOP_WHILE_NOT_RUNNING = 323,
    ERROR_UNASKED_START = 431,
    ERROR_UNASKED_STOP = 474,
    ERROR_HANDOVER_WHILE_NOT_RUNNING = 534,
};

// --- What stands in while no signalling is bound

template <int Error, class Result, class... Arguments>
Result unbound(Arguments...) {
    sysErr_Record(Error);
    return Result();
}
template <int Error, class... Arguments>
TrunkDataClass unclassified(Arguments...) {
    sysErr_Record(Error);
    return TRUNK_CLASS_OTHER;
}

constexpr SignallingOps noOps{};
constexpr SignallingQueryOps unboundQueryOps = {
    .classifyPayload = unclassified<71>,
    .classifyBlock = unclassified<77>,
    .blockSender = unbound<84>,
    .payloadSender = unbound<90>,
    .buildReport = unbound<98>,
    .buildMessage = unbound<108>,
    .publishStatus = unbound<114>,
};
constexpr SignallingGasOps unboundGasOps = {
    .decode = unbound<57>,
    .encode = unbound<64>,
    .capacity = []() -> uint8_t { return TRUNK_GROUP_SET_SIZE; },
};

constexpr BearerLayer noBearers = {
    .open = [](const char*) {},
    .start = [](const SignallingStartParams&) {},
    .activeBearer = []() -> uint32_t { return 0; },
    .setUsable = [](uint32_t, bool) {},
    .next = [](Requester) {},
    .leaveForHelp = [] { return false; },
};

constinit struct {
    CallMgrRunState state;
    CallMgrStartRecord record = {.opsA = &noOps, .opsB = &unboundQueryOps, .opsC = &unboundGasOps};
    SignallingStartParams params;
    SignallingStart replacement;
    const BearerLayer* bearers = &noBearers;

    bool isRestart;
    bool leavesBearer;  // of a hand-over: back to the air
    void (*completion)();
} self{};

template <class Table, class Result, class... Parameters, class... Arguments>
Result ask(const Table* table, Result (*Table::*slot)(Parameters...), Result without,
           Arguments&&... arguments) {
    return table && table->*slot ? (table->*slot)(arguments...) : without;
}

template <class Table, class Operation, class... Arguments>
bool tell(const Table* table, Operation Table::*slot, const Arguments&... arguments) {
    if (!table || !(table->*slot)) return false;
    (table->*slot)(arguments...);
    return true;
}

template <class Operation, class... Arguments>
bool forward(Operation SignallingOps::*slot, const Arguments&... arguments) {
    return tell(self.record.opsA, slot, arguments...);
}

template <class Operation>
bool offers(Operation SignallingOps::*slot) {
    return self.record.opsA && self.record.opsA->*slot;
}

// --- Start and stop

void expectState(CallMgrRunState state, int error) {
    if (self.state != state) sysErr_Record(error, self.state);
}

void unbind() {
    self.record.opsA = &noOps;
    self.record.opsB = &unboundQueryOps;
    self.record.opsC = &unboundGasOps;
}

void stopSignalling(SignallingStop reason) {
    if (self.record.notifier) self.record.notifier(reason);
}

void callMgr_SetRunState(CallMgrRunState state, SignallingStop reason) {
    self.state = state;
    stopSignalling(reason);
    alarmRpt_Stop();
    if (reason == SIGNALLING_STOP_FOR_OTHER) {
        callMgr_MoveActivities();
    } else {
        callMgr_ReleaseAllActivities();
    }
    unbind();
}

// The side that isn't meant hears first: it lets go of the receiver.
void sendStart(const SignallingStartParams& params) {
    if (self.replacement) return self.replacement(params);
    switch (params.signalling) {
        case TRUNK_SIGNALLING_DMR:
            cp_SetTransmitSettingAsync(txKey_PostReleaseToSignalling);
            mpt_SendStartRequest(params);
            return dmrTrunk_PostStart(params);
        case TRUNK_SIGNALLING_MPT:
            dmrTrunk_PostStart(params);
            pers_ApplySwitchAtStart();
            return mpt_SendStartRequest(params);
    }
}

void callMgr_OnStartRecord(const CallMgrStartRecord& record) {
    expectState(CALL_MGR_STARTING, ERROR_UNASKED_START);
    self.state = CALL_MGR_RUNNING;
    self.record = record;
    svcMode_Repeat();
    alarmRpt_Start();
    gas_OnBindingStart();
    autoStatus_Setup();
    emerg_SetStartFlag(record.callControlCapable);
    osMsg_Call<hunt_SetNoticeAddressInfo>(TASK_ID_CP, record.rangeFlag, record.rangeLow,
                                          record.rangeHigh);
    callMgr_StartCallControl(std::exchange(self.isRestart, false));
    callMgr_ResumeActivity();
    if (const auto completion = std::exchange(self.completion, nullptr)) completion();
}

void callMgr_OnStopConfirm() {
    const CallMgrRunState was = std::exchange(self.state, CALL_MGR_IDLE);
    self.params.startKind = SIGNALLING_STARTS_AGAIN;
    switch (was) {
        case CALL_MGR_IDLE:
        case CALL_MGR_STARTING:
        case CALL_MGR_RUNNING:
            sysErr_Record(ERROR_UNASKED_STOP, was);
            return;
        case CALL_MGR_STOPPED:
            return callMgr_RunShutdownDone();
        case CALL_MGR_STOP_PENDING:
        case CALL_MGR_HANDOVER:
            return callMgr_StartSignalling(self.params, true);
        case CALL_MGR_LEAVING:
            self.isRestart = true;
            callMgr_StartSignalling(self.params, self.leavesBearer);
            if (!self.leavesBearer) self.bearers->start(self.params);
            return;
    }
}

void callMgr_OnHandover(TrunkMode mode) {
    if (mode != TRUNK_MODE_MPT && mode != TRUNK_MODE_DMR) {
        sysErr_Record(ERROR_TRUNK_MODE, mode);
        sysErr_FatalStop(mode);
    }
    // An outside bearer keeps its calls. Hunting rests, and begins there when they come back.
    if (self.state == CALL_MGR_RUNNING && self.record.callControlCapable) return;
    // A stop that it has crossed mustn't turn into a start.
    if (self.state != CALL_MGR_RUNNING) {
        sysErr_Record(ERROR_HANDOVER_WHILE_NOT_RUNNING, self.state);
        if (self.state != CALL_MGR_STARTING) return;
    }
    self.params.signalling = mode == TRUNK_MODE_MPT ? TRUNK_SIGNALLING_MPT : TRUNK_SIGNALLING_DMR;
    self.isRestart = true;
    callMgr_SetRunState(CALL_MGR_HANDOVER, SIGNALLING_STOP_FOR_OTHER);
}

constexpr SignallingClient client = {.started = callMgr_OnStartRecord,
                                     .stopped = callMgr_OnStopConfirm,
                                     .switchSignalling = callMgr_OnHandover};

}  // namespace

void callMgr_StartSignalling(const SignallingStartParams& params, bool send) {
    expectState(CALL_MGR_IDLE, ERROR_START_WHILE_BUSY);
    signalling_SetClient(&client);
    self.state = CALL_MGR_STARTING;
    self.params = params;
    svcMode_PutInto(&self.params);
    tcfg_SetSignalling(params.signalling);
    if (send) sendStart(self.params);
}

void callMgr_NoteWhoRings() {
    const CallDisplayState& call = callMgr_DisplayState();
    const bool rings = tcfg_GetCallPhase() == CALL_PHASE_INCOMING && call.progressSeen;
    const bool canBeCalledBack =
        call.addressKind == TRUNK_FORM_ADDRESS && !callMgr_HasDisplayFlags(TRUNK_CALL_OPTION);
    if (!rings || callMgr_IsBusy() || !canBeCalledBack) return;
    const bool needsHelp = callMgr_HasDisplayFlags(TRUNK_CALL_EMERGENCY);
    hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_MISSED_CALL, {},
                          needsHelp ? TRUNK_FLAG_EMERGENCY : 0, trunkAddr_Join(call.address));
    if (!needsHelp) callMgr_ResetItem116();  // the call log calls him back, not PTT
}

void callMgr_LeaveCalls() {
    callMgr_ReleaseAllActivities();
    // Own calls have ended with their activity. Whoever has called here would be left alone.
    if (!tcfg_IsOutgoingPhase()) callMgr_EndAndReset();
}

void callMgr_RequestStop() {
    expectState(CALL_MGR_RUNNING, ERROR_STOP_WHILE_NOT_RUNNING);
    cp_SetTransmitSettingAsync(nullptr);
    alarmRpt_Stop();
    callMgr_LeaveCalls();
    const bool hasGroups = tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT && trkDir_IsUsable();
    if (!hasGroups || !gas_DeregisterAndStop()) return callMgr_StopService();
    self.state = CALL_MGR_STOP_PENDING;
}

void callMgr_StopService() {
    if (self.state == CALL_MGR_STOPPED || self.state == CALL_MGR_IDLE) return;
    cpTrigger_Stop();
    callInd_Close();
    presence_Stop();
    autoStatus_Stop();
    svcReq_Close();
    callMgr_StopStatus();
    callMgr_CloseRequests();
    homeAssign_Close();
    gas_Release();
    callMgr_TermStop();
    callMgr_StopActivity();
    emerg_Go(false);
    self.state = CALL_MGR_STOPPED;
    stopSignalling(SIGNALLING_STOP);
    // A system with both signallings is looked for as DMR first.
    if (tcfg_GetOperatingKindCode() == SYSTEM_TYPE_BOTH) tcfg_SetSignalling(TRUNK_SIGNALLING_DMR);
    unbind();
}

bool callMgr_HandoverToCallControl(void (*completion)()) {
    if (!callMgr_IsRunning()) return false;
    self.completion = completion;
    self.leavesBearer = self.record.callControlCapable;
    if (!self.leavesBearer && callMgr_SettingActive()) {
        callMgr_RequestSetting({.kind = TRUNK_REQUEST_SETTING});
        pers_PostAnswer(pers_OwnRequester(), TRUNK_SETTING_DROPPED);
    }
    callMgr_SetRunState(CALL_MGR_LEAVING,
                        self.leavesBearer ? SIGNALLING_STOP_FOR_AIR : SIGNALLING_STOP_FOR_BEARER);
    return true;
}

void callMgr_SetSignallingStart(SignallingStart start) { self.replacement = start; }
void callMgr_SetBearerLayer(const BearerLayer* layer) { self.bearers = layer; }
const BearerLayer& callMgr_BearerLayer() { return *self.bearers; }
uint32_t callCtl_GetActiveBearer() { return self.bearers->activeBearer(); }

// --- What the start record says

bool callMgr_IsRunning() { return self.state == CALL_MGR_RUNNING; }
bool callMgr_IsStopPending() { return self.state == CALL_MGR_STOP_PENDING; }
const CallMgrStartRecord& callMgr_GetStartRecord() { return self.record; }
bool callMgr_IsOverBearer() { return self.record.callControlCapable; }

bool callMgr_AnyOption() {
    const CallMgrStartRecord& record = self.record;
    return record.traceDump || record.traceDirection || record.positionSource || record.optionBit0;
}

bool callMgr_GuardedCallsAvailable() {
    return !(self.record.missingServices & MISSING_GUARDED_CALLS);
}
bool callMgr_ServiceAvailable1() { return !(self.record.missingServices & MISSING_SERVICE_1); }
bool callMgr_ServiceAvailable2() { return !(self.record.missingServices & MISSING_SERVICE_2); }
bool callMgr_ServiceAvailable3() { return !(self.record.missingServices & MISSING_SERVICE_3); }

bool callMgr_IsReservedStatus(uint8_t number) {
    const CallMgrStartRecord& record = self.record;
    return !record.statusCallBack &&
           (number == record.reservedStatusA || number == record.reservedStatusB);
}

bool callMgr_InOwnRange(uint8_t status) {
    const CallMgrStartRecord& record = self.record;
    return record.rangeFlag && (status == record.rangeLow || status == record.rangeHigh);
}

// --- Table A

bool callMgr_OpCall(const CallSetupRequest& request) {
    return forward(&SignallingOps::call, request);
}
bool callMgr_OpCallWithOption(const CallSetupRequest& request) {
    return forward(&SignallingOps::callWithOption, request);
}
bool callMgr_OpIncomingBusy(bool isFree) { return forward(&SignallingOps::incomingBusy, isFree); }
bool callMgr_OpClear() { return callMgr_EndMovingActivity() || forward(&SignallingOps::clear); }
bool callMgr_OpTerminalData(const TerminalDataRequest& request) {
    return forward(&SignallingOps::terminalData, request);
}
bool callMgr_OpShortData(const ShortDataRequest& request) {
    return forward(&SignallingOps::shortData, request);
}
bool callMgr_OpTwoPartyCall(const TwoPartyRequest& request) {
    return forward(&SignallingOps::twoPartyCall, request);
}
bool callMgr_OpAddressedData(const AddressedDataRequest& request) {
    return forward(&SignallingOps::addressedData, request);
}
bool callMgr_OpStatus(const StatusRequest& request) {
    return forward(&SignallingOps::status, request);
}
bool callMgr_OpStoredAddress(const StoredAddressRequest& request) {
    return forward(&SignallingOps::storedAddress, request);
}
bool callMgr_OpDataWithValue(const ValueDataRequest& request) {
    return forward(&SignallingOps::dataWithValue, request);
}
bool callMgr_OpServiceRequest(const ServiceRequest& request) {
    return forward(&SignallingOps::serviceRequest, request);
}
bool callMgr_OpServiceOptions(uint8_t options) {
    return forward(&SignallingOps::serviceOptions, options);
}
bool callMgr_OpSetting(const SettingRequest& request) {
    return forward(&SignallingOps::setting, request);
}
bool callMgr_OpServiceFlag(bool on, uint8_t bits) {
    return forward(&SignallingOps::serviceFlag, on, bits);
}
bool callMgr_OpServiceMode(uint8_t mode) { return forward(&SignallingOps::serviceMode, mode); }
bool callMgr_OpIndicationFlags(uint8_t bits) {
    return forward(&SignallingOps::indicationFlags, bits);
}
bool callMgr_OpModeFlag(uint32_t flag) { return forward(&SignallingOps::modeFlag, flag); }
bool callMgr_OpKey(TrunkKey key) { return forward(&SignallingOps::key, key); }
bool callMgr_OpClearOther() { return forward(&SignallingOps::clearOther); }
bool callMgr_OpDtmfKeyDown(uint8_t character) {
    return forward(&SignallingOps::dtmfKeyDown, character);
}
bool callMgr_OpDtmfKeyUp() { return forward(&SignallingOps::dtmfKeyUp); }
bool callMgr_OpReportValue(const char* alias) {
    return forward(&SignallingOps::reportValue, alias);
}
bool callMgr_OpGasRequest(const GasCallRequest& request) {
    return forward(&SignallingOps::gasRequest, request);
}
bool callMgr_OpBlockRequest(const BlockRequest& request) {
    return forward(&SignallingOps::blockRequest, request);
}
bool callMgr_OpQuery() { return forward(&SignallingOps::query); }
bool callMgr_OpPair(bool first, bool second) {
    return forward(&SignallingOps::pair, first, second);
}
bool callMgr_OpCheckAddress(uint8_t status) {
    return ask(self.record.opsA, &SignallingOps::checkAddress, false, status);
}
bool callMgr_OpNotice(const GroupSetAddresses& groups) {
    return forward(&SignallingOps::notice, groups);
}
bool callMgr_OpGroupChosen(TrunkAddress group) {
    return forward(&SignallingOps::groupChosen, group);
}

bool callMgr_HasOpCallWithOption() { return offers(&SignallingOps::callWithOption); }
bool callMgr_HasOpShortData() { return offers(&SignallingOps::shortData); }
bool callMgr_HasOpTwoPartyCall() { return offers(&SignallingOps::twoPartyCall); }
bool callMgr_HasOpAddressedData() { return offers(&SignallingOps::addressedData); }
bool callMgr_HasOpStatus() { return offers(&SignallingOps::status); }
bool callMgr_HasOpStoredAddress() { return offers(&SignallingOps::storedAddress); }
bool callMgr_HasOpDataWithValue() { return offers(&SignallingOps::dataWithValue); }
bool callMgr_HasOpServiceRequest() { return offers(&SignallingOps::serviceRequest); }
bool callMgr_HasOpServiceOptions() { return offers(&SignallingOps::serviceOptions); }
bool callMgr_HasOpSetting() { return offers(&SignallingOps::setting); }
bool callMgr_HasOpReportValue() { return offers(&SignallingOps::reportValue); }
bool callMgr_HasOpGasRequest() { return offers(&SignallingOps::gasRequest); }
bool callMgr_HasOpCheckAddress() { return offers(&SignallingOps::checkAddress); }

// --- Table B

TrunkDataClass callMgr_OpClassifyPayload(std::span<const uint8_t> payload, uint32_t size,
                                         bool withAddress) {
    return ask(self.record.opsB, &SignallingQueryOps::classifyPayload, TRUNK_CLASS_OTHER, payload,
               size, withAddress);
}
TrunkDataClass callMgr_OpClassifyBlock(const TrunkDataBlock& block) {
    return ask(self.record.opsB, &SignallingQueryOps::classifyBlock, TRUNK_CLASS_OTHER, block);
}
ReportTarget callMgr_OpBlockSender(const TrunkDataBlock& block) {
    return ask(self.record.opsB, &SignallingQueryOps::blockSender, ReportTarget{}, block);
}
ReportTarget callMgr_OpPayloadSender(std::span<const uint8_t> payload) {
    return ask(self.record.opsB, &SignallingQueryOps::payloadSender, ReportTarget{}, payload);
}
TrunkDataBlock callMgr_OpBuildReport(const ReportBlock* report, uint32_t type) {
    return ask(self.record.opsB, &SignallingQueryOps::buildReport, TrunkDataBlock{}, report, type);
}
size_t callMgr_OpBuildMessage(const ReportBlock* report, bool alarm, bool withAddress,
                              uint8_t (&message)[TRUNK_POSITION_MESSAGE_SIZE]) {
    return ask(self.record.opsB, &SignallingQueryOps::buildMessage, size_t{0}, report, alarm,
               withAddress, message);
}
void callMgr_OpPublishStatus(const RadioSnapshot& snapshot) {
    tell(self.record.opsB, &SignallingQueryOps::publishStatus, snapshot);
}

// --- Table C

bool callMgr_OpGasDecode(const TrunkDataBlock& block, GasRequest* out) {
    *out = {};
    return ask(self.record.opsC, &SignallingGasOps::decode, false, block, out);
}
bool callMgr_OpGasEncode(const GasRequest& request, TrunkDataBlock* out) {
    *out = {};
    return ask(self.record.opsC, &SignallingGasOps::encode, false, request, out);
}
void callMgr_OpGasList(const TrunkDataBlock& encoded) {
    tell(self.record.opsC, &SignallingGasOps::list, encoded);
}
uint8_t callMgr_OpGasCapacity() {
    return ask(self.record.opsC, &SignallingGasOps::capacity, uint8_t{0});
}
bool callMgr_GasAllowed() { return self.record.opsC && self.record.opsC->gasAllowed; }
