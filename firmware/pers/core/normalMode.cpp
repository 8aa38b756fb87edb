#include "pers/core/normalMode.h"

#include "cp/channel/presentChannel.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/voiceKey.h"
#include "gps/reports/nmeaQuery.h"
#include "gps/reports/posReport.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/persDmr.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/receivedEvent.h"
#include "pers/calls/sendRequests.h"
#include "pers/calls/serviceWords.h"
#include "pers/calls/toneKeys.h"
#include "pers/calls/txSequence.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/channelSettings.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/lowPower.h"
#include "pers/channel/posDial.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/scanListRequests.h"
#include "pers/channel/serialConnection.h"
#include "pers/channel/userChannel.h"
#include "pers/core/activityReport.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/lines/functionSwitch.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/dataRequest.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/presetSeq.h"
#include "pers/messages/sendJob.h"
#include "pers/messages/sendOptions.h"
#include "pers/messages/shortData.h"
#include "pers/messages/statusSend.h"
#include "pers/messages/textSend.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/publicAddress.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "storage/config/dbGet.h"

namespace {

constinit struct {
    bool ignoresSignalling;
    bool alarmInputOn;
} self{};

// Received calls and data, unless somebody doesn't want to hear of them.
void onData(const DataReceived& data) {
    if (!self.ignoresSignalling) persSdm_OnDataEvent(data);
}

void onTextSendRequest(const TextSendRequest& request) {
    if (request.addressKind == TEXT_TO_PRESET) return presetSeq_OnRequest(request);
    textMsg_OnSendRequest(request);
}

void onCallEvent(const SignallingReceived& message) {
    if (!self.ignoresSignalling) rxEvent_OnCallEvent(message);
}

// A DMR call has no squelch: it goes on, also where the user has listened to others meanwhile.
void onMonitorOff() {
    uint16_t profile;
    const bool isOnDmr = pers_GetSelectedItem(&profile) && dbGet_IsDmrProfile(profile);
    if (isOnDmr && !callFlag_OpensMonitor()) return;
    pers_AskDisplaceableService();
    callFlag_EndNow(false);
}

// An analog repeater's carrier may hide that nobody talks any more.
bool isSomebodyHeard() {
    if (!dataMode_IsOn() || !chanLevel_IsBlocked()) return false;
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    if (dbGet_IsDmrChannel(channel)) return dmrCall_DoOthersTalk();
    return dbGet_IsSimplex(channel) || persRxOverride_IsOnFor(channel);
}

// Each word to a neighbour would cover whoever is heard.
void onVoiceBegins() {
    if (isSomebodyHeard()) return dspDet_AskAgain();
    dspDet_PostIndication(true);
}

void onStoredSendRequest(const StoredSendRequest& request) {
    if (request.subject == SEND_STORED_CALL) return pers_OnSendRequest1c16(request);
    presetSeq_OnPlainRequest(request);
}

void onChannelPair(const ChannelPair& pair) { self.alarmInputOn = pair.first != 0; }
void onAlarmInput(const EmergencyInput& input) {
    if (self.alarmInputOn) emergency_OnInputMessage(input.inputType, pers_RequesterOf(input));
}

// Whoever talks by his computer is well, and uses the radio.
void onSerialKey(const SerialKey& key) {
    if (key.pressed == 1) {
        alarmMon_OnSignOfLife();
        actRep_ReportActivity();
    }
    if (key.pressed == 1 || pers_IsSerialTalkOn()) fn20_OnActivity();
    pers_OnTalkPermitNotice(key);
}

void onSerialAudio(const SerialAudio& audio) {
    switch (audio.choice) {
        case 0:
        case 1:
            return sysman_SendCpSetting(AUDIO_SERIAL_SILENCE, audio.choice);
        case 2:
        case 3:
            osMsg_Send(TASK_ID_CP,
                       AudioRequest{.source = AUDIO_SERIAL_REQUEST, .on = audio.choice == 3});
            return;
    }
    sysman_OnCommonMessage(audio);
}

void tellCapabilities() {
    constexpr uint32_t CAPABILITIES = 0x02 | 0x08 | 0x10 | 0x20;
    pers_Post(CapabilityNotice{.mask = CAPABILITIES});
    callSess_SendPortModeNotice();
}

// A choice of the user's own ends the automatic one.
void endAutomaticZone(const PersMessage& message) {
    if (message.senderHost != 1 && message.senderUnit != 6)
        fn20_RequestOff(AUTO_ZONE_OFF_BY_CHOICE);
}
void onScanListChosen(const ScanListChosen& chosen) {
    pers_PostMessage1ca9(chosen.list, pers_RequesterOf(chosen));
}

void onScanRequest(const ScanRequest& request) {
    pers_OnScanRequest(request);
    endAutomaticZone(request);
}
void onChannelRequest(const ChannelRequest& request) {
    pers_OnUserChannelMessage(request);
    endAutomaticZone(request);
}

void onSelectionRequest(const SelectionRequest& request) {
    if (request.subject != SELECT_OFF_CHANNEL) return;
    persMmiHold_OnRequest(request.value != 0, pers_RequesterOf(request));
}
void onPresetRequest(const PresetRequest& request) {
    constexpr uint32_t SUBJECT_APPLY = 0;
    if (request.subject == SUBJECT_APPLY) persRelay_OnRequest1ced(request);
}

void onTransmitKey(const TransmitKey& key) {
    linkSlot_OnRequest(key);
    linkSlot_LogPress(key);
    sysman_OnCommonMessage(key);
}

void onNoChannelUser() {
    pers_RunPendingRelease();
    svc_OnTransmitterFree();
}
void onTransmitterOff() {
    persAct_OnActivityStopped();
    pers_ChanUserOnScan();
}

// A controller takes a call that rings, and ends every other one.
void onCallEnd() {
    if (rxCall_IsInCall()) {
        rxCall_Close();
        pers_EndDisplaceableServices();
    } else {
        callReq_OnCallControl({.operation = CALL_CONTROL_END});
    }
    sendJob_StopAll();
}

void tellWhatIsHeard() {
    chanLevel_Report();
    sysman_TellAudioState();
}

constexpr MsgRow messages[] = {
    // The CP task.
    on<CP_TX_TIMEOUT_NEAR, persAct_OnEvent0c00>,
    on<CP_TX_TIMEOUT, persAct_OnEvent0c02>,
    on<TxLockout::ID, persAct_OnEvent0c03>,
    on<CP_OUT_OF_LOCK, [] { diag_OnConditionEvent(false); }>,
    on<CP_LOCKED, [] { diag_OnConditionEvent(true); }>,
    on<CP_TX_OFF, onTransmitterOff>,
    on<TxOn::ID, persAct_OnActivityStarted>,
    on<TxAborted::ID, pers_OnTxAborted>,
    on<TxEnded::ID, pers_OnTxEnded>,
    on<TxRefused::ID, pers_OnTxRefused>,
    on<TxAccepted::ID, pers_OnTxAccepted>,
    on<CP_NOTHING_TO_ABORT, emergencyHost_OnCpEvent>,
    on<TxReleased::ID, pers_OnTxReleased>,
    on<CP_TX_POWER_LIMITED, [](const TaskEvent& event) { limitMode_OnCpEvent(event.value != 0); }>,
    on<CP_CHANNEL_ENTERED, activity_OnEvent0c10>,
    on<ChannelRefused::ID, activity_OnEvent0c12>,
    on<CP_MODEM_RELEASED, sdl_OnLinkClosed>,
    on<CP_MODEM_TAKEN, sdl_OnLinkOpened>,
    on<ScanStarted::ID, activity_OnEvent0c17>,
    on<ScanRefused::ID, activity_OnEvent0c18>,
    on<ScanEnded::ID, activity_OnEvent0c19>,
    on<ScanSuspended::ID, activity_OnEvent0c1a>,
    on<ScanResumed::ID, activity_OnEvent0c1b>,
    on<ScanMemberTaken::ID, persScan_OnChannelChange>,
    on<ScanCallProgress::ID, persScan_OnCallProgress>,
    on<CP_SCAN_CHANNEL_DELETED, persScan_OnHold>,
    on<ScanDeleteRefused::ID, persScan_OnResult>,
    on<ScanStands::ID, persScan_OnActivity>,
    on<CP_SCAN_GOES_ON, persScan_OnResume>,
    on<VoteChannel::ID, persScan_OnPriorityChannel>,
    on<CP_VOTE_PASS, persScan_OnRefresh>,
    on<CP_DATA_SENT, [] { sysman_SerialReports().resumeAfterData(); }>,
    on<DataReceived::ID, onData>,
    on<CP_DATA_ARRIVES, dataLinkFe_OnDataArrives>,
    on<CP_DATA_OVER, dataLinkFe_OnDataOver>,
    on<ScanHeardBefore::ID, persScan_OnReportOver>,
    on<CP_SUB_AUDIBLE_CHANGED, persRelay_OnEvent0c30>,
    on<SubAudibleState::ID, pers_OnChannelQueryReply>,
    on<SubAudibleCodes::ID, persRelay_OnEvent0c32>,
    on<CP_CHANNEL_BUSY, dataMode_OnStart>,
    on<CP_CHANNEL_FREE, dataMode_OnEnd>,
    on<SignallingReceived::ID, onCallEvent>,
    on<CP_CALL_FLAG_SET, fnReq_OnFunction4Set>,
    on<CP_CALL_FLAG_CLEARED, fnReq_OnFunction4Cleared>,
    on<CP_CALL_FLAG_REFUSED, fnReq_OnFunction4Event>,
    on<ToneBurstReport::ID, cpSvcLink_OnEvent>,
    on<CP_VOICE_BEGINS, onVoiceBegins>,
    on<CP_VOICE_ENDS, [] { dspDet_PostIndication(false); }>,
    on<CP_TONE_SENDER_STOPPED, cpSig_OnCpStopped>,

    // Timers, and steps that modules leave for later.
    on<PERS_MONITOR_OFF, onMonitorOff>,
    on<PERS_MONITOR_TIMER, [] { chanLevel_Open(MONITOR_FOR_CALL); }>,
    on<PERS_DATA_ANSWER_LATE, dataReq_OnAckTimeout>,
    on<PERS_SERIAL_LINK_ANSWER, sdl_OnAckTimer>,
    on<PERS_CHANNEL_RELEASE, onNoChannelUser>,
    on<ProfileChanged::ID, chanSel_OnChanged>,
    on<PERS_KEY_PERIOD_OVER, linkSlot_OnExclusiveTimer>,
    on<PERS_POSITION_SEND, posReport_OnReplyDue>,
    on<SentenceQuery::ID, gps_OnSentenceQuery>,
    on<PERS_SENTENCE_DELAY_OVER, gps_OnSentenceDelayOver>,
    on<PERS_SENTENCE_LATE, gps_OnSentenceLate>,
    on<PERS_SENTENCE_READY, gps_OnSentenceReady>,
    on<PERS_POSITION_CYCLE, posReport_PeriodicOnTimer>,
    on<SendJobLate::ID, sendJob_OnTimeoutMessage>,
    on<PERS_PRESET_NEXT, presetSeq_Next>,
    on<PERS_PRESET_END, presetSeq_Abort>,
    on<TalkKeyEnded::ID, dspDet_OnRepeatTimer>,
    on<ChannelActionRequest::ID, chanAction_OnRequest>,
    on<ChannelActionEntry::ID, chanAction_OnEntryRequest>,

    // User interface, API, keys and ports.
    on<ChannelStatusQuery::ID, pers_OnStatusQuery>,
    on<CallControl::ID, callReq_OnCallControl>,
    on<StoredSendRequest::ID, onStoredSendRequest>,
    on<PERS_REQUEST_ANSWER_CALL, rxCall_OnUserRequest>,
    on<DialRequest::ID, persMsgOpt_OnSendRequest>,
    on<DialServiceQuery::ID, persMsgOpt_OnListRequest>,
    on<ToneKey::ID, cpSig_OnRequestMessage>,
    on<PERS_REQUEST_TONES_OVER, sendJob_OnKeyRequest>,
    on<ToneSendRequest::ID, sendJob_OnStoredRequest>,
    on<TransmitKey::ID, onTransmitKey>,
    on<SelectionRequest::ID, onSelectionRequest>,
    on<ScanRequest::ID, onScanRequest>,
    on<ScanMembersRequest::ID, recQuery_Start>,
    on<PresetRequest::ID, onPresetRequest>,
    on<ChannelPair::ID, onChannelPair>,
    on<ListLookup::ID, pers_OnListLookup>,
    on<ScanListQuery::ID, recQuery_AnswerRecordInfo>,

    // Between modules.
    on<ChannelRequest::ID, onChannelRequest>,
    on<ChannelValue::ID, profSet_OnValueMessage>,
    on<LinkCallRequest::ID, linkCall_OnRequestMessage>,
    on<PERS_STARTUP_CHANNEL, [] { pers_ChooseStartupChannel(sysman_IsReportPending()); }>,
    on<PresetQuery::ID, persRelay_OnRequest2815>,
    on<ScanListChosen::ID, onScanListChosen>,
    on<EmergencyInput::ID, onAlarmInput>,
    on<TextSendRequest::ID, onTextSendRequest>,
    on<SerialDialRequest::ID, sdl_OnCommand>,
    on<PERS_SCAN_STATE_QUERY, tellWhatIsHeard>,
    on<PERS_CALL_END, onCallEnd>,
    on<SerialConnectionOpen::ID, serData_OnOpenRequest>,
    on<SerialConnectionData::ID, serData_OnDataRequest>,
    on<SerialConnectionClose::ID, serData_OnCloseRequest>,
    on<SerialDataReady::ID, dataLinkFe_SendFrame>,
    on<SerialKey::ID, onSerialKey>,
    on<SerialAudio::ID, onSerialAudio>,
    on<PERS_ALERT_PATTERN_OVER, [] {}>,
    on<SendRequest::ID, pers_OnSendRequest283e>,
    on<ApiChannelHold::ID, persApiHold_OnStart>,
    on<ApiChannelRelease::ID, persApiHold_OnEnd>,
    on<PERS_MODE_SERVICES, tellCapabilities>,
    on<PERS_SERIAL_LINK_DIRECT, sdl_OnModeDirect>,
    on<PERS_SERIAL_LINK_BY_CHANNEL, sdl_OnModeActivity>,
    on<PERS_SIGNALLING_HEARD, [] { self.ignoresSignalling = false; }>,
    on<PERS_SIGNALLING_IGNORED, [] { self.ignoresSignalling = true; }>,
    on<PERS_KEYS_HELD, [] { linkSlot_SetHold(true); }>,
    on<PERS_KEYS_FREE, [] { linkSlot_SetHold(false); }>,
};

}  // namespace

void sysman_OnNormalModeMessage(const TaskMessageBody& body) {
    if (osMsg_Dispatch<messages>(body) || callSess_HandleMessage(body) ||
        txSequence_HandleMessage(body) || serviceWords_HandleMessage(body) ||
        sigCall_HandleMessage(body) || emergency_HandleMessage(body)) {
        return;
    }
    sysman_OnCommonMessage(body);
}

void sysman_ResetNormalMode() { self.ignoresSignalling = false; }
