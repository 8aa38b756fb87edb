#include "pers/core/normalMode.h"

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "pers/channel/autoZone.h"
#include "pers/core/everyMode.h"
#include "pers/core/persEvents.h"
#include "pers/core/persTask.h"

namespace {

constinit struct {
    bool ignoresSignalling;
    bool alarmInputOn;
} self{};

// Received calls and data, unless somebody doesn't want to hear of them.
void onSignalling(const TaskMessageBody& body) {
    if (!self.ignoresSignalling) sysman_OnUnserved(body);
}

void onChannelPair(const ChannelPair& pair) { self.alarmInputOn = pair.first != 0; }
void onAlarmInput(const TaskMessageBody& body) {
    if (self.alarmInputOn) sysman_OnUnserved(body);
}

void onAudioSetting(const AudioSetting& setting) {
    sysman_SendCpSetting(setting.source, setting.on);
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
}

// A choice of the user's own ends the automatic one.
void endAutomaticZone(const PersMessage& message) {
    if (message.senderHost != 1 && message.senderUnit != 6) fn20_RequestOff(0);
}
void onScanRequest(const ScanRequest& request) {
    sysman_OnUnserved(request);
    endAutomaticZone(request);
}
void onChannelRequest(const ChannelRequest& request) {
    sysman_OnUnserved(request);
    endAutomaticZone(request);
}

void onTransmitKey(const TransmitKey& key) {
    sysman_OnUnserved(key);
    sysman_OnCommonMessage(key);
}

constexpr MsgRow messages[] = {
    // The CP task.
    notServed(CP_TX_TIMEOUT_NEAR),
    notServed(CP_TX_TIMEOUT),
    notServed(TxLockout::ID),
    notServed(CP_OUT_OF_LOCK),
    notServed(CP_LOCKED),
    notServed(CP_TX_OFF),
    notServed(TxOn::ID),
    notServed(TxAborted::ID),
    notServed(TxEnded::ID),
    notServed(TxRefused::ID),
    notServed(TxAccepted::ID),
    notServed(CP_NOTHING_TO_ABORT),
    notServed(TxReleased::ID),
    notServed(CP_TX_POWER_LIMITED),
    notServed(CP_CHANNEL_ENTERED),
    notServed(ChannelRefused::ID),
    notServed(CP_MODEM_RELEASED),
    notServed(CP_MODEM_TAKEN),
    notServed(ScanStarted::ID),
    notServed(ScanRefused::ID),
    notServed(ScanEnded::ID),
    notServed(ScanSuspended::ID),
    notServed(ScanResumed::ID),
    notServed(ScanMemberTaken::ID),
    notServed(ScanCallProgress::ID),
    notServed(CP_SCAN_CHANNEL_DELETED),
    notServed(ScanDeleteRefused::ID),
    notServed(ScanStands::ID),
    notServed(CP_SCAN_GOES_ON),
    notServed(VoteChannel::ID),
    notServed(CP_VOTE_PASS),
    notServed(CP_DATA_SENT),
    on<DataReceived::ID, onSignalling>,
    notServed(CP_DATA_ARRIVES),
    notServed(CP_DATA_OVER),
    notServed(CP_SUB_AUDIBLE_CHANGED),
    notServed(SubAudibleState::ID),
    notServed(SubAudibleCodes::ID),
    notServed(CP_CHANNEL_BUSY),
    notServed(CP_CHANNEL_FREE),
    on<SignallingReceived::ID, onSignalling>,
    notServed(CP_SELCALL_SENT),
    notServed(CP_CALL_FLAG_SET),
    notServed(CP_CALL_FLAG_CLEARED),
    notServed(CP_CALL_FLAG_REFUSED),
    notServed(ToneBurstReport::ID),
    notServed(CP_VOICE_BEGINS),
    notServed(CP_VOICE_ENDS),
    notServed(CP_TONE_SENDER_STOPPED),

    // Timers, and steps that modules leave for later.
    notServed(PERS_MONITOR_OFF),
    notServed(PERS_MONITOR_TIMER),
    notServed(SessionEnded::ID),
    notServed(SessionRequestFinished::ID),
    notServed(SessionTxDone::ID),
    notServed(SessionTxCancelled::ID),
    notServed(SessionTxFailed::ID),
    notServed(PERS_REPLY_ACTIVE),
    notServed(PERS_REPLY_REFUSED),
    notServed(PERS_REPLY_FINISHED),
    notServed(PERS_REPLY_RELEASED),
    notServed(PERS_REQUEST_ACTIVE),
    notServed(PERS_REQUEST_REFUSED),
    notServed(PERS_REQUEST_FINISHED),
    notServed(PERS_REQUEST_RELEASED),
    notServed(OutputActionDue::ID),
    notServed(PERS_DATA_ANSWER_LATE),
    notServed(PERS_SERIAL_LINK_ANSWER),
    notServed(PERS_EMERGENCY_START),
    notServed(PERS_EMERGENCY_ON_CHANNEL),
    notServed(PERS_EMERGENCY_CLEARED),
    notServed(PERS_EMERGENCY_REPEAT),
    notServed(PERS_EMERGENCY_PAUSE_OVER),
    notServed(PERS_EMERGENCY_TX_OVER),
    notServed(PERS_EMERGENCY_ABORTED),
    notServed(EmergencyGranted::ID),
    notServed(EmergencyCondition::ID),
    notServed(PERS_CHANNEL_RELEASE),
    notServed(ProfileChanged::ID),
    notServed(PERS_KEY_PERIOD_OVER),
    notServed(PositionResult::ID),
    notServed(PositionRefused::ID),
    notServed(PERS_POSITION_SEND),
    notServed(SentenceQuery::ID),
    notServed(PERS_SENTENCE_DELAY_OVER),
    notServed(PERS_SENTENCE_LATE),
    notServed(PERS_SENTENCE_READY),
    notServed(PERS_POSITION_CYCLE),
    notServed(SendJobLate::ID),
    notServed(PERS_PRESET_NEXT),
    notServed(PERS_PRESET_END),
    notServed(TalkKeyEnded::ID),
    notServed(CallTypeRequest::ID),
    notServed(ChannelActionRequest::ID),
    notServed(ChannelActionEntry::ID),

    // User interface, API, keys and ports.
    notServed(ChannelStatusQuery::ID),
    notServed(CallControl::ID),
    notServed(StoredSendRequest::ID),
    notServed(StatusAnswer::ID),
    notServed(CallLevelRequest::ID),
    notServed(PERS_REQUEST_ANSWER_CALL),
    notServed(DialRequest::ID),
    notServed(DialServiceQuery::ID),
    notServed(ToneKey::ID),
    notServed(PERS_REQUEST_TONES_OVER),
    notServed(CallTypeEvent::ID),
    notServed(ToneSendRequest::ID),
    on<TransmitKey::ID, onTransmitKey>,
    notServed(SelectionRequest::ID),
    notServed(EmergencyRequest::ID),
    on<ScanRequest::ID, onScanRequest>,
    notServed(ScanMembersRequest::ID),
    on<AudioSetting::ID, onAudioSetting>,
    notServed(PresetRequest::ID),
    on<ChannelPair::ID, onChannelPair>,
    notServed(ListLookup::ID),
    notServed(ScanListQuery::ID),
    notServed(CallControlBlock::ID),

    // Between modules.
    on<ChannelRequest::ID, onChannelRequest>,
    notServed(ChannelValue::ID),
    notServed(CallTypeStart::ID),
    notServed(LinkCallRequest::ID),
    notServed(StatusChoice::ID),
    notServed(CallLevelChange::ID),
    notServed(PERS_STARTUP_CHANNEL),
    notServed(PresetQuery::ID),
    on<EmergencyInput::ID, onAlarmInput>,
    notServed(TextSendRequest::ID),
    notServed(SerialDialRequest::ID),
    notServed(PERS_SCAN_STATE_QUERY),
    notServed(PERS_CALL_END),
    notServed(RemoteVolume::ID),
    notServed(PERS_REMOTE_VOLUME_OFF),
    notServed(SerialConnectionOpen::ID),
    notServed(SerialConnectionData::ID),
    notServed(SerialConnectionClose::ID),
    notServed(SerialDataReady::ID),
    notServed(SerialKey::ID),
    on<SerialAudio::ID, onSerialAudio>,
    notServed(PERS_ALERT_PATTERN_OVER),
    notServed(SendRequest::ID),
    notServed(ApiChannelHold::ID),
    notServed(ApiChannelRelease::ID),
    notServed(StunKillRestored::ID),
    on<PERS_MODE_SERVICES, tellCapabilities>,
    notServed(PERS_SERIAL_LINK_DIRECT),
    notServed(PERS_SERIAL_LINK_BY_CHANNEL),
    on<PERS_SIGNALLING_HEARD, [] { self.ignoresSignalling = false; }>,
    on<PERS_SIGNALLING_IGNORED, [] { self.ignoresSignalling = true; }>,
    notServed(PERS_KEYS_HELD),
    notServed(PERS_KEYS_FREE),
};

}  // namespace

void sysman_OnNormalModeMessage(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<messages>(body)) sysman_OnCommonMessage(body);
}

void sysman_ResetNormalMode() { self.ignoresSignalling = false; }
