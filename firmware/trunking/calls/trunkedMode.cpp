#include "trunking/calls/trunkedMode.h"

#include <utility>

#include "cp/channel/presentChannel.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/powerDown.h"
#include "gps/reports/geoZone.h"
#include "gps/reports/reportTriggers.h"
#include "pers/core/everyMode.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/lines/alertOut.h"
#include "pers/lines/selectionLines.h"
#include "pers/messages/dataPortReg.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "storage/config/persStore.h"
#include "trunking/calls/callDisplay.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/callRequests.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/dialServices.h"
#include "trunking/calls/keptMessage.h"
#include "trunking/calls/lastCall.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/serviceReport.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupReport.h"
#include "trunking/groups/homeAssign.h"
#include "trunking/groups/selList.h"
#include "trunking/mpt1327/mptMessages.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/autoStatus.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/dispatcherReport.h"
#include "trunking/reports/map27CallData.h"
#include "trunking/reports/map27Requests.h"
#include "trunking/reports/map27Sessions.h"
#include "trunking/reports/map27Terminal.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr int ERROR_EMERGENCY_CODE = 788;

constinit struct {
    bool isNewSystem;  // another one than when the radio last ran trunked
    void (*shutdownDone)();
} self{};

// --- What the signallings say, from their own tasks

template <auto Handler, class... Arguments>
void post(Arguments... arguments) {
    osMsg_Call<Handler>(TASK_ID_PERS, arguments...);
}

void onKeyTiming(const KeyTiming& timing) {
    txKey_SetTiming(timing.pressSteps, timing.releaseSteps, timing.longPress);
}
void callMgr_OnGroupRecord(const SiteNotice& notice) {
    callMgr_RequestBlock(notice.block, notice.reply);
}

constexpr CallMgrPosts posts = {
    .event = callMgr_PostEvent,
    .incomingCall = post<callMgr_OnIncomingCall>,
    .block = post<callMgr_OnBlock>,
    .text = post<callMgr_OnTextRecord>,
    .terminalBusy = [] { post<callMgr_TermSendError>(TERM_ERROR_REFUSED); },
    .addressRecord = post<callMgr_OnAddressRecord>,
    .callListRecord = post<callMgr_OnCallListRecord>,
    .receivedData = post<callMgr_OnReceivedData>,
    .networkReply = gas_PostNetworkReply,
    .redirect = post<svcReq_OnRedirect>,
    .stunKill = post<callMgr_OnStunKill>,
    .serviceNotice = post<callMgr_OnServiceNotice>,
    .keyTiming = post<onKeyTiming>,
    .timeLimits = post<callMgr_SetTimeLimits>,
    .siteNotice = post<callMgr_OnGroupRecord>,
    .gasResult = selList_PostGasResult,
    .gasTable = selList_PostGasTable,
    .gasChannel = gas_PostChannelRecord,
    .gasRegistration = gas_PostRegistration,
    .gasReset = gas_PostReset,
    .transmitState = post<callMgr_OnIndication>,
    .receiveState = post<callMgr_OnCallSlotWord>,
    .channelIsFree = post<emerg_SetKeepListening>,
    .othersCall = [] { post<emerg_OnOthersCall>(false); },
    .channelStatus = post<sigRec_OnChannelStatus>,
    .statusIndication = post<callInd_OnStatusIndication>,
    .position = posRpt_PostReceived,
    .ownDataCall = callMgr_SetIncomingRecord,
    .signalHold = post<callMgr_OnSignalHold>,
    .signalledAddress = selList_PostSignalledAddress,
    .keyNotice = txKey_PostNoticeBest,
};

// --- Start and stop

// A signalling that is still starting can't be stopped yet. Amid a call the radio couldn't tell its
// place.
void callMgr_OnShutdown(void (*done)()) {
    self.shutdownDone = done;
    selList_SaveNow();
    if (homeAssign_Waits()) geoZone_ChooseAnew();
    if (!callMgr_IsRunning()) return;
    callMgr_NoteWhoRings();
    callMgr_KeepWaitingMessage();
    // Whoever calls for help has told his place, and may go on in a moment.
    if (emerg_IsActive()) return callMgr_RequestStop();
    callMgr_LeaveCalls();
    locRep_AwaitLastReport(callMgr_RequestStop);
}

bool callMgr_CheckStatusSelection() {
    const uint8_t system = dbGet_CurrentSelection();
    uint8_t former;
    persStore_ReadItem(PERS_ITEM_STATUS_SYSTEM, &former, sizeof former);
    if (former != system) persStore_SaveItem(PERS_ITEM_STATUS_SYSTEM, &system, sizeof system);
    return former != system;
}

// In the order in which they start.
constexpr void (*modules[])() = {
    callDisplay_Register,
    svcMode_Init,
    tcfg_ResetCallState,
    callMgr_InitTerminalData,
    sigRec_Reset,
    callMgr_InitActivity,
    callInd_Open,
    presence_Init,
    callMgr_OpenRequests,
    svcReq_Open,
    [] { callMgr_InitStatus(self.isNewSystem); },
    homeAssign_Open,
    callMgr_TermInit,
    txKey_Init,
    cpTrigger_Start,
    callMgr_StartCallTimer,
    callMgr_InitIndications,
    alertOut_SetUnavailable,
    callInd_Off22,
    callInd_Off42,
    callInd_On21,
    emerg_Init,
    alertOut_Init,
    tcfg_LoadIndicatorTexts,
    tcfg_ScanStatusCodes,
    callInd_On43,
    sysman_SendModeIndexNotice,
    emerg_LoadRequestFromConfig,
};

// A data-link port borrows the modem of MPT1327.
constexpr DataPortListener modemLender = {
    .wantsChannel = [] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_MODEM_BORROW); },
    .leavesChannel = [] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_MODEM_RETURN); },
};

SignallingStartParams startParams() {
    const ParamSystemType type = tcfg_GetOperatingKindCode();
    TrunkSignalling signalling = TRUNK_SIGNALLING_DMR;
    if (type == SYSTEM_TYPE_MPT1327) signalling = TRUNK_SIGNALLING_MPT;
    if (type == SYSTEM_TYPE_BOTH) signalling = tcfg_GetSignalling();
    return {.startKind = self.isNewSystem ? SIGNALLING_FIRST_START : SIGNALLING_STARTS_AGAIN,
            .systemIndex = dbGet_CurrentSelection(),
            .signalling = signalling,
            .startOption = type};
}

void onStart() {
    if (!powerDown_RegisterClient(post<callMgr_OnShutdown>)) return;
    self.isNewSystem = callMgr_CheckStatusSelection();
    char name[33];
    tcfg_GetSystemName(name);
    callMgr_BearerLayer().open(name);
    selLine_Suspend();  // its codes choose conventional channels
    alarmMon_SetTrunkedQuery(emerg_HasRequest);
    dataPortReg_SetListener(modemLender);
    hunt_SetCallMgrPosts(&posts);
    osMsg_Send(TASK_ID_PERS,
               TrunkSystemChosen{.system = dbGet_CurrentSelection(), .changed = self.isNewSystem});
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_TRUNK_PLAN, tcfg_GetSystemKind());
    for (const auto start : modules) start();

    const SignallingStartParams params = startParams();
    hunt_RequestSystemChange(params.systemIndex);
    callMgr_StartSignalling(params, true);
}

// --- Messages

void onTimer(const TrunkTimerEvent& event) {
    switch (event.timer) {
        case TRUNK_TIMER_EMERGENCY_CYCLE:
            return emerg_OnCycleTimer();
        case TRUNK_TIMER_ALERT_0_DURATION:
        case TRUNK_TIMER_ALERT_1_DURATION:
            return alertOut_OnDuration(event.timer == TRUNK_TIMER_ALERT_1_DURATION);
        case TRUNK_TIMER_ALERT_0_CADENCE:
        case TRUNK_TIMER_ALERT_1_CADENCE:
            return alertOut_OnCadence(event.timer == TRUNK_TIMER_ALERT_1_CADENCE);
    }
    sysErr_FatalStop(event.timer);
}

void onChannelAction(const ChannelActionRequest& request) {
    if (!homeAssign_OnNotice(request)) sysman_OnCommonMessage(request);
}

void onChannelStatusQuery(const ChannelStatusQuery& query) {
    if (query.subject != 0 && query.subject != 2) return;
    pers_PostRequest1c11(pers_RequesterOf(query),
                         ChannelStatusAnswer{.tag = 1, .channel = PARAM_NO_RECORD});
}

void onCallControl(const CallControl& request) {
    // An emergency has a key of its own that ends it.
    if (request.operation == CALL_CONTROL_END && !emerg_IsActive()) callMgr_WithdrawAwaited();
    pers_RunRequestCallback(request.option, request.operation);
}

void onToneKey(const ToneKey& key) {
    if (key.released) {
        callMgr_OpDtmfKeyUp();
    } else {
        callMgr_OpDtmfKeyDown(key.character);
    }
}

void onTransmitKey(const TransmitKey& key) {
    txKey_OnMessage(key);
    linkSlot_LogPress(key);
    sysman_OnCommonMessage(key);
}

void onEmergencyRequest(const EmergencyRequest& request) {
    switch (request.code) {
        case EMERGENCY_TOGGLE:
            return emerg_Go(!emerg_IsActive() || alarmMon_HasCalledSilently());
        case EMERGENCY_START:
            return emerg_Go(true);
        case EMERGENCY_SILENT:
        case EMERGENCY_START_SILENT:
            return emerg_Go(true, true);
        case EMERGENCY_CANCEL:
            return emerg_Go(false);
    }
    sysErr_Record(ERROR_EMERGENCY_CODE, request.code);
}

void onChoice(const TrunkChoiceRequest& request) {
    const auto system = static_cast<uint8_t>(request.value);
    char text[TRUNK_TEXT_SIZE];
    switch (request.subject) {
        case TRUNK_CHOICE_OF_STORED_NUMBER:
            if (tcfg_GetEntryText(request.value, text) == 0) return;
            callMgr_DialFromUser(
                text, true,
                {.mode = TRUNK_DIAL_PARSE_ONLY, .requester = pers_RequesterOf(request)});
            return;
        case TRUNK_CHOICE_OF_SYSTEM:
            if (!dbGet_IsSystem(system) || system == dbGet_CurrentSelection()) return;
            return pers_PostRequest1d38(START_MODE_TRUNKED, system, true);
    }
}

void onAliasRequest(const TrunkAliasRequest& request) {
    tcfg_SetTrunkText(request.clear, request.alias.text);
}

void onCallControlBlock(const CallControlBlock& block) {
    callMgr_SetCallControlBlocked(block.blocked != 0);
    sysman_OnCommonMessage(block);
}

void onInputFunction(const InputFunctionRequest& request) {
    if (!callInd_OnRequest280F(request)) sysman_OnCommonMessage(request);
}

template <auto Handler>
void withValue(const TaskEvent& event) {
    Handler(event.value);
}

constexpr MsgRow messages[] = {
    // The CP task.
    on<CP_OUT_OF_LOCK, [] { diag_Report(false); }>,
    on<CP_LOCKED, [] { diag_Report(true); }>,
    on<CP_TX_OFF, [] { callMgr_OnTransmitter(false, 0); }>,
    on<TxOn::ID, [](const TxOn& event) { callMgr_OnTransmitter(true, event.atConfiguredPower); }>,
    on<CP_MODEM_LOAN, callMgr_TermOnModemEvent>,
    on<CP_VOICE_BEGINS, txKey_RequestSource2>,
    on<CP_VOICE_ENDS, txKey_EndSource2>,

    // Timers, and steps that modules leave for later.
    on<TrunkTimerEvent::ID, onTimer>,
    on<PERS_TRUNK_START, onStart>,
    on<ChannelActionRequest::ID, onChannelAction>,
    on<ChannelActionEntry::ID, homeAssign_OnNumber>,
    on<PERS_DATA_IDLE, autoStatus_Trigger>,

    // User interface, API, keys and ports.
    on<ChannelStatusQuery::ID, onChannelStatusQuery>,
    on<RequestLockFree::ID, callMgr_OnCallOver>,
    on<CallControl::ID, onCallControl>,
    on<DialRequest::ID, callMgr_OnDial>,
    on<DialServiceQuery::ID, callMgr_OnDialServiceQuery>,
    on<ToneKey::ID, onToneKey>,
    on<TrunkCallRequest::ID, callMgr_OnMap27CallRequest>,
    on<TransmitKey::ID, onTransmitKey>,
    on<EmergencyRequest::ID, onEmergencyRequest>,
    on<TrunkChoiceRequest::ID, onChoice>,
    on<TrunkAliasRequest::ID, onAliasRequest>,
    on<CallControlBlock::ID, onCallControlBlock>,

    // Between modules.
    on<SelectionChoose::ID, selList_OnChooseRequest>,
    on<SelectionChooseCategory::ID, selList_OnChooseCategory>,
    on<SelectionChooseAll::ID, selList_OnChooseAll>,
    on<SelectionCall::ID, selList_OnCallRequest>,
    on<InputFunctionRequest::ID, onInputFunction>,
    on<InboxState::ID, svcFlag_SetIndications>,
    on<InboxStarted::ID, svcMode_OnInboxStarted>,
    on<InboxRoom::ID, svcMode_Request>,
    on<PERS_INBOX_HAS_ENTRIES, withValue<alertOut_OnCallOver>>,
    on<PERS_CALL_QUEUING_ON, [] { svcMode_TryEnter1(false); }>,
    on<PERS_CALL_QUEUING_OFF, [] { svcMode_Leave1(false); }>,
    on<SelectionEdit::ID, selList_OnEditRequest>,
    on<TrunkDialText::ID, callMgr_OnDialRequest>,
    on<PERS_ALARM_CALL, withValue<callMgr_DialStoredNumber>>,
    on<TextSendRequest::ID, callMgr_OnDataRequest>,
    on<TrunkStatusSend::ID, callMgr_OnStatusRequest>,
    on<SELECTION_EVENT_NOTICE, withValue<selList_OnEventNotice>>,
    on<SELECTION_BEING_EDITED, withValue<gas_SetSuspended>>,
    on<PERS_DRIVER_PRESENT, withValue<alertOut_SetHold>>,
    on<StunKillRestored::ID, callMgr_OnStunKillRelease>,

    // The data terminal.
    on<Map27Received::ID, callMgr_TermOnMessage>,
    on<Map27LinkState::ID, callMgr_TermOnLinkState>,
    on<Map27LinkError::ID, callMgr_TermOnLinkError>,
};

}  // namespace

void callMgr_OnTrunkedModeMessage(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<messages>(body)) sysman_OnCommonMessage(body);
}

void callMgr_StartCallControl(bool restart) {
    callMgr_AnnounceDialServices();
    if (!callMgr_IsActivityMoving()) callMgr_SetBusy(false);
    if (restart) {
        post<selList_Refresh>();
    } else {
        post<selList_StartService>();
        callMgr_SendStartReport(self.isNewSystem);
        post<callMgr_SendKeptMessage>(self.isNewSystem);
    }
    callMgr_SendServiceReport(restart);
    lastCall_Show();
    radioSvc_SetDefaultValue16(CHANNEL_OF_SYSTEM);
    // Behind the start of the groups, which have to be taken back.
    if (self.shutdownDone) post<callMgr_OnShutdown>(self.shutdownDone);
}

void callMgr_RunShutdownDone() {
    if (const auto done = std::exchange(self.shutdownDone, nullptr)) done();
}
