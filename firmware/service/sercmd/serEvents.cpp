#include "service/sercmd/serEvents.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "cp/task/stunKill.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/cpSend.h"
#include "pers/core/persNotices.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/interface/serviceMessages.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/osTimer.h"
#include "service/sercmd/serCallReports.h"
#include "service/sercmd/serCalls.h"
#include "service/sercmd/serMessages.h"
#include "service/sercmd/serReports.h"
#include "service/sercmd/serScreen.h"
#include "service/sercmd/serTestBridge.h"
#include "settings/channels.h"
#include "settings/links.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramText.h"
#include "trunking/groups/groupLists.h"

namespace {

constexpr size_t MOST_NAME_LETTERS = 19;
constexpr uint32_t CALL_END_MS = 20;
constexpr uint32_t NO_NUMBER = 0xFFFF;

enum ToldState : uint8_t { TOLD_NOTHING, TOLD_FREE, TOLD_BUSY };

constinit struct {
    bool callIsUnderWay;

    ToldState told;
    bool mayBeFree;  // without anybody having said so
    SoftTimer* callEndTimer;
    void (*callEnded)();

    bool channelIsLost;
    uint32_t toldNumber;  // of the channel or list
    char toldRoute;
    uint32_t toldNetworkMode;
} self{};

bool isFromController(const PersMessage& message) {
    return message.senderHost == REQUESTER_SERIAL.host;
}

template <SerProgress Code>
void tell() {
    serCmd_SendProgressEvent(Code);
}
void refuse() { serCmd_SendError(SER_ERROR_OF_COMMAND, SER_NOT_NOW); }

// --- The channel

enum ChannelStateDigit : uint8_t {
    STATE_ON_CHANNEL = 0,
    STATE_SCANS = 1,
    STATE_SCAN_STANDS = 2,
    STATE_CHANNEL_LOST = 3,
    STATE_ON_CONNECTION = 4,
    STATE_TRUNKED = 5,
    STATE_UNKNOWN = 9,
};
struct ChannelReport {
    ChannelStateDigit state;
    uint32_t zone;
    uint32_t number;
};

ChannelReport readChannel(bool isLost) {
    CurrentActivityInfo now;
    if (!pers_FillCurrentEntry(&now)) return {STATE_UNKNOWN};
    if (now.channelState == CHANNEL_STATE_KNOWN) {
        const uint32_t zone = dbGet_ZoneOfEntry(now.channel);
        if (isLost && !now.isScan) return {STATE_CHANNEL_LOST, zone};
        return {now.isScan ? STATE_SCAN_STANDS : STATE_ON_CHANNEL, zone,
                paramDb_ReadField(channelEntry_number, now.channel)};
    }
    if (now.isScan) {
        return {STATE_SCANS, dbGet_ZoneOfScanList(now.scanList),
                paramDb_ReadField(scanList_number, now.scanList)};
    }
    const uint16_t connection = serCmd_ConnectionOnChannel();
    if (now.channelState == CHANNEL_STATE_NONE && connection != CONNECTION_NONE) {
        return {STATE_ON_CONNECTION, 0, connection};
    }
    return {STATE_UNKNOWN};
}

// The same number in another zone, or of a scan in place of a channel, is news too.
bool noteChange(const ChannelReport& channel) {
    const uint32_t number = channel.state << 24 | channel.zone << 16 | channel.number;
    switch (channel.state) {
        case STATE_ON_CHANNEL:
        case STATE_SCANS:
        case STATE_SCAN_STANDS:
            if (!serCmd_GetLink()->reports.channel) return false;
            return std::exchange(self.toldNumber, number) != number ||
                   channel.state == STATE_SCAN_STANDS;
        case STATE_ON_CONNECTION:
            self.toldNumber = NO_NUMBER;
            return true;
        case STATE_CHANNEL_LOST:
        case STATE_TRUNKED:
        case STATE_UNKNOWN:
            break;
    }
    return false;
}

void serCmd_SendChannelName(bool asked) {
    CurrentActivityInfo now;
    if ((!asked && !serCmd_GetLink()->reports.channelName) || !pers_FillCurrentEntry(&now)) return;
    const bool isKnown = now.channelState == CHANNEL_STATE_KNOWN;
    const uint32_t item = isKnown ? paramDb_ReadField(channelEntry_name, now.channel) : 0;
    const ParamText name(listItem_name, static_cast<uint16_t>(item));
    size_t size;
    baseLib_TextCharsToBytes(&size, TEXT_CODEC_UTF8, {name.text, strlen(name)}, MOST_NAME_LETTERS);
    serCmd_SendEvent(PROGRESS_CHANNEL_NAME,
                     SerPayload().text(size != 0 ? "1" : "00").text({name.text, size}));
}

void sendTrunkedState() {
    SerPayload fields;
    fields.hex(STATE_TRUNKED, 1).decimal(dbGet_CurrentSelection() + 1u, 1);
    uint16_t zone, group;
    if (trkScan_CurrentPair(false, &zone, &group)) fields.decimal(zone, 4).decimal(group, 4);
    serCmd_SendEvent(PROGRESS_CHANNEL, fields);
}

void serCmd_SendChannelState(bool asked, bool isLost) {
    if (!serCmd_EventsWanted() || radioSvc_IsKilled()) return;
    if (!serCmd_GetLink()->normalOperation) return sendTrunkedState();
    const ChannelReport channel = readChannel(isLost);
    if (!noteChange(channel) && !asked) return;
    SerPayload fields;
    fields.hex(channel.state, 1).decimal(channel.zone, 2).decimal(channel.number, 4);
    serCmd_SendEvent(PROGRESS_CHANNEL, fields);
    if (!asked) serCmd_SendChannelName(false);
}

template <bool IsLost>
void onChannelNews(const TaskMessageBody& notice) {
    self.channelIsLost = IsLost;
    serCmd_SendChannelState(isFromController(static_cast<const PersMessage&>(notice)), IsLost);
}

void onChannelProgress(const CallProgress& progress) {
    if (isFromController(progress) && progress.progress == 1) refuse();
}
void onScanResult(const ScanResult& result) {
    if (isFromController(result) && result.started == 1 && result.outcome == 1) refuse();
}
void onSendOutcome(const SendOutcome& result) {
    const bool isRefused = result.outcome == CALL_FAILED && result.value == CALL_REFUSED;
    if (isFromController(result) && isRefused) refuse();
}
void onChannelDialResult(const ChannelDialResult& result) {
    if (!result.found) return serCmd_SendError(SER_ERROR_OF_COMMAND, SER_BAD_VALUE);
    serCmd_SendPrompt();
}

// --- Busy and free

void stopCallEndTimer() {
    self.mayBeFree = false;
    if (self.callEndTimer) osTimer_Stop(self.callEndTimer);
}

void onCallEndTimer() {
    self.mayBeFree = false;
    if (self.told == TOLD_BUSY && !dataMode_IsOn()) self.callEnded();
}
void postCallEndTimer() { osMsg_Call<onCallEndTimer>(TASK_ID_PERS); }

void onBusy() {
    stopCallEndTimer();
    if (std::exchange(self.told, TOLD_BUSY) == TOLD_BUSY) return;
    serCmd_SendProgressEvent(PROGRESS_CHANNEL_BUSY);
    serCmd_SendSerialLineNotice(true);
}

void onFree() {
    if (self.told == TOLD_FREE) return;
    if (!serCmd_HasRadioStarted()) {
        self.mayBeFree = true;
        return;
    }
    self.told = TOLD_FREE;
    serCmd_SendProgressEvent(PROGRESS_CHANNEL_FREE);
    serCmd_SendSerialLineNotice(false);
}

void onStarted() {
    if (self.told == TOLD_NOTHING && std::exchange(self.mayBeFree, false)) onFree();
}

void onTalkBegins() {
    stopCallEndTimer();
    serCmd_SendProgressEvent(PROGRESS_TALK_BEGINS);
}
void onTalkEnds() {
    serCmd_SendProgressEvent(PROGRESS_TALK_ENDS);
    if (self.told != TOLD_FREE) self.mayBeFree = true;
}

// --- Calls

void onJob(const JobNotice& notice) {
    const uint32_t jobClass = notice.result.jobClass, code = notice.result.code;
    const bool isCleared = jobClass == JOB_CLEARED;
    if (jobClass == 0 || jobClass == JOB_FAILED ||
        (isCleared &&
         (code == JOB_CALL_ABORTED || code == JOB_CALL_OVER || code == JOB_CANCELLED))) {
        self.callIsUnderWay = false;
        serCmd_SendProgressEvent(PROGRESS_CALL_OVER);
    } else if (isCleared && code == JOB_CALL_TAKEN) {
        serCmd_SendProgressEvent(PROGRESS_CALL_ANSWERED);
    } else if (!isCleared && jobClass <= JOB_PRESENTED) {
        self.callIsUnderWay = true;
    }
}

void onCallFlag(const CallFlag& flag) {
    serCmd_SendProgressEvent(PROGRESS_CALL_FLAG, flag.on != 0);
}

void onEmergency(const EmergencyNotice& notice) {
    constexpr uint32_t LAST_START = 1, CYCLES = 3, LAST_CODE = 5;
    const uint32_t code = notice.code;
    if (code > LAST_CODE) return;
    serCmd_NoteEmergencyCycles(code == CYCLES);
    if (code == CYCLES) return;
    serCmd_SendProgressEvent(code <= LAST_START ? PROGRESS_EMERGENCY : PROGRESS_EMERGENCY_OVER);
}

void onStatusObeyed(const StatusObeyed& status) { serCmd_ReportStatus(status); }

// --- The radio

void onUnitNotice(const UnitNotice& notice) {
    if (notice.subject != UNIT_KILLED && notice.subject != UNIT_STUNNED) return;
    serCmd_SendProgressEvent(notice.secondValue == UNIT_BEGINS ? PROGRESS_DISABLED
                                                               : PROGRESS_ENABLED);
}

void onUserInterfaceStarted(const UserInterfaceStarted& notice) {
    if (notice.result != 1 || serCmd_GetLink()->startMode != SER_START_COMMANDS) return;
    if (paramDb_ReadField(ports_commandPort) == 0) serCmd_SendProgressEvent(PROGRESS_STARTED, 0);
}

void onNetwork(const NetworkDetails& details) {
    if (!details.bearerActive) return;
    uint32_t mode = details.status == 3 ? details.mode : 3;
    if (details.modeWord != 0) mode = 2;
    if (std::exchange(self.toldNetworkMode, mode) == mode) return;
    serCmd_SendProgressEvent(PROGRESS_NETWORK_MODE, mode);
}

void onTalkRoute(const TalkRouteNotice& notice) {
    constexpr uint32_t NO_KEY = 3;
    constexpr std::string_view routes = "312X564";
    if (!serCmd_ReportsAudio() || !serCmd_EventsWanted()) return;
    char route = notice.route < routes.size() ? routes[notice.route] : 'X';
    if (notice.source == NO_KEY) route = '0';
    if (std::exchange(self.toldRoute, route) != route) {
        serCmd_SendEvent(PROGRESS_TALK_ROUTE, {&route, 1});
    }
}

// Key 2 is told only when it is held.
void onKey(const KeyPressRecord& press) {
    constexpr uint32_t HELD = 3, OTHER_KEY = 34;
    const uint32_t key = press.key, pressKind = press.pressKind;
    if (!serCmd_GetLink()->reports.keys || (key == 2 ? pressKind != HELD : pressKind > 1)) return;
    const bool hasNumber = key <= 22 || (key >= 30 && key <= 33);
    serCmd_SendProgressEvent(PROGRESS_KEY, hasNumber ? key : OTHER_KEY, pressKind);
}

void onIpLink(const DataLinkNotice& notice) {
    if (notice.up > 1 || notice.kind > 1) return;
    SerPayload fields;
    fields.character(notice.kind == 1 ? 'P' : 'C').character(notice.up ? 'A' : 'I');
    for (int shift = 24; notice.up && shift >= 0; shift -= 8) {
        fields.number(notice.peerAddress >> shift & 0xFF).text(shift != 0 ? "." : "");
    }
    serCmd_SendEvent(PROGRESS_IP_LINK, fields);
}

// --- Measurements

void onStatusValues(const StatusValues& status) {
    if (status.measurement != MEASURE_RECEIVER_REPORT) return;
    serCmd_SendMasked(REPORT_RECEIVER,
                      SerPayload().hex(status.values[0], 2).hex(status.values[1], 2));
}
void onAudioState(const AudioStateNotice& notice) {
    serCmd_SendMasked(REPORT_HEARING, SerPayload().text("00").hex(notice.silent, 2));
}
void onMonitorLevel(const MonitorLevelNotice& notice) {
    serCmd_SendMasked(REPORT_HEARING, SerPayload().text("01").hex(notice.level, 2));
}

void onChannelCounters(const ChannelCounters& counters) {
    SerPayload payload;
    payload.hex(PROGRESS_COUNTERS, 2).decimal(counters.first, 3).decimal(counters.second, 3);
    payload.decimal(counters.third, 5).decimal(counters.fourth, 2).decimal(counters.fifth, 4);
    serCmd_SendReport('p', payload.decimal(counters.digits[0], 1).decimal(counters.digits[1], 1));
}
void onSerialCounters(const TaskEvent& event) {
    serCmd_SendReport('q',
                      SerPayload().text("0C").decimal(event.value, 3).decimal(event.unused[0], 3));
}

// --- Data and positions

void onBlock(const BlockReceived& block) { serCmd_SendBlock(block.bytes, block.size); }

void onPositionFrame(const PositionFrame& frame) {
    serCmd_SendReport('s', std::string_view(frame.bytes, sizeof frame.bytes).substr(0, frame.size));
}
void onSentences(const PositionSentences& notice) {
    serCmd_StartPositionOutput({.answerKind = 2, .sentences = serPayload_Text(notice.sentences)});
}
void onPositionAnswer(const UnitSentences& answer) {
    serCmd_StartPositionOutput(
        {answer.number, answer.answerKind, answer.failed != 0, serPayload_Text(answer.sentences)});
}
void onPositionTriggers(const PositionTriggers& triggers) {
    serCmd_SendProgressEvent(PROGRESS_POSITION_TRIGGERS, triggers.mask);
}
void onPositionReceived() {
    serCmd_SendProgressEvent(PROGRESS_POSITION_RECEIVED, 1);
    serCmd_ReportStoredStatus();
}
void onPortText(const PortText& notice) {
    const std::string_view text(notice.text, strnlen(notice.text, sizeof notice.text));
    if (serCmd_ReportsAllowed() && serCmd_SendLine(text)) serCmd_SendPrompt();
}

constexpr MsgRow messages[] = {
    on<UnitNotice::ID, onUnitNotice>,
    on<JobNotice::ID, onJob>,
    on<SendOutcome::ID, onSendOutcome>,
    on<CallFlag::ID, onCallFlag>,
    on<CallPresentation::ID, serCmd_ReportCaller>,
    on<StatusReceived::ID, serCmd_ReportStatus>,
    on<UserInterfaceStarted::ID, onUserInterfaceStarted>,
    on<CallProgress::ID, onChannelProgress>,
    on<NetworkDetails::ID, onNetwork>,
    on<EmergencyNotice::ID, onEmergency>,
    on<ScanResult::ID, onScanResult>,
    on<TalkRouteNotice::ID, onTalkRoute>,
    on<KeyPressRecord::ID, onKey>,
    on<StatusValues::ID, onStatusValues>,
    on<DataLinkNotice::ID, onIpLink>,
    on<ChannelDialResult::ID, onChannelDialResult>,

    on<ChannelChosen::ID, onChannelNews<false>>,
    on<ChannelCounters::ID, onChannelCounters>,
    on<NOTICE_SERIAL_COUNTERS, onSerialCounters>,
    on<ChannelLost::ID, onChannelNews<true>>,
    on<TalkKeyNotice::ID, tell<PROGRESS_TX_REFUSED>>,
    on<BlockReceived::ID, onBlock>,
    on<ConnectionNotice::ID, serCmd_BlockAnswer>,
    on<AudioStateNotice::ID, onAudioState>,
    on<TestValueNotice::ID, serCmd_OnTestValue>,
    on<TestEndNotice::ID, serCmd_OnTestEnded>,
    on<NOTICE_TELL_CHANNEL, [] { serCmd_SendChannelState(true, self.channelIsLost); }>,
    on<NOTICE_TELL_CHANNEL_NAME, [] { serCmd_SendChannelName(true); }>,
    on<ScanBegins::ID, onChannelNews<false>>,
    on<ScanOnChannel::ID, onChannelNews<false>>,
    on<ScanGoesOn::ID, onChannelNews<false>>,
    on<NOTICE_CONNECTION_ON_CHANNEL, [] { serCmd_SendChannelState(false, false); }>,
    on<NOTICE_STARTED, onStarted>,
    on<NOTICE_CHANNEL_BUSY, onBusy>,
    on<NOTICE_CHANNEL_FREE, onFree>,
    on<PositionFrame::ID, onPositionFrame>,
    on<PositionSentences::ID, onSentences>,
    on<NOTICE_POSITION_BUSY, refuse>,
    on<MonitorLevelNotice::ID, onMonitorLevel>,
    on<UnitSentences::ID, onPositionAnswer>,
    on<PortText::ID, onPortText>,
    on<CallReport::ID, serCmd_ReportCall>,
    on<PositionTriggers::ID, onPositionTriggers>,
    on<StatusObeyed::ID, onStatusObeyed>,
    on<NOTICE_DATA_ARRIVES, tell<PROGRESS_DATA_ARRIVES>>,
    on<NOTICE_TONE_BURST, tell<PROGRESS_TONE_BURST>>,
    on<NOTICE_POSITION_RECEIVED, onPositionReceived>,
    on<NOTICE_TALK_PERMITTED, onTalkBegins>,
    on<NOTICE_TALK_ENDED, onTalkEnds>,
};

}  // namespace

void serCmd_TranslateRadioEvent(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<messages>(body)) serScreen_HandleMessage(body);
}

bool serCmd_IsAlertActive() { return self.callIsUnderWay; }

void serCmd_DeferCallEnd(void (*ended)()) {
    if (!self.mayBeFree) return;
    self.callEnded = ended;
    if (!self.callEndTimer) self.callEndTimer = osTimer_CreateFunction(postCallEndTimer);
    osTimer_Start(self.callEndTimer, CALL_END_MS);
}
