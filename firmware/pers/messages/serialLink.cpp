#include "pers/messages/serialLink.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "cp/transmit/txRequest.h"
#include "gps/reports/posReport.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/core/persNotices.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/dataRequest.h"
#include "pers/messages/messageArrival.h"
#include "pers/messages/sendOptions.h"
#include "pers/messages/shortData.h"
#include "pers/talk/keySteps.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/links.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t ACK_DELAY_MS = 100, POSITION_ACK_DELAY_MS = 200;
constexpr uint32_t TONE_TAIL_MS = 300;  // behind a report on a channel with CTCSS or DCS
constexpr uint32_t USUAL_ACK_WAIT_MS = 2000;
constexpr Requester REQUESTER_LINK = {3, 2};

// Others' speech would cover a text, so it waits for a pause, after which those who wait begin one
// by one. But its sender watches it, and a carrier may never end. Whoever needs help is never
// covered: behind his alarm a text waits for longer, and then fails.
constexpr uint32_t LONGEST_WAIT_MS = 6000, LONGEST_WAIT_FOR_HELP_MS = 28'000;
constexpr uint32_t LOOK_MS = 60, PAUSE_MS = 500, SPREAD_MS = 2000;

enum SdlAckState : uint8_t {
    SDL_DOWN,
    SDL_IDLE,
    SDL_ACK_DELAY,
    SDL_ACK_WAIT_CHANNEL,
    SDL_ACK_SENDING,
};

struct Transmission {
    DataSendBlock block;
    TransmitKind txKind;
    uint32_t answerMs;  // 0: none is awaited
};

constinit struct {
    bool enabled;
    bool answers;
    bool tellsDelivery = true;
    SdlAckRequest asks;
    uint32_t ackWaitSeconds;
    DataAddress own;
    SdmCode received;

    bool busy;
    bool wantsAck;
    ShortMessage outgoing;

    bool awaitsPause;
    Transmission waiting;
    uint64_t pauseMs, lastMs;  // it may go from here on, and until then
    SoftTimer* look;

    SdlAckState state;
    bool isForPosition = false;
    bool mayHearTail;  // of the report's tone
    bool viaActivity = true;
    bool announced;
    bool sendsAck;
    ChannelEntry channel;
    uint8_t activity = ACT_NO_SLOT;
    Be16 answer;  // the size of the message
    SoftTimer* delay;
} self{};

bool isOnDmr() {
    uint16_t profile;
    if (pers_CurrentServiceKind() == SERVICE_NONE && pers_GetSelectedItem(&profile)) {
        return dbGet_IsDmrProfile(profile);  // a sentence that somebody has asked for
    }
    return pers_CurrentServiceProfileType() == PROFILE_KIND_DMR_PROFILE;
}

// Meanwhile the user hears nobody on his own channel, or on the others that he scans.
bool isElsewhere() {
    const ChannelEntry channel = pers_CurrentServiceTarget();
    return channel != ENTRY_NONE && (persScan_IsActive() || channel != pers_GetLastUserTarget());
}

// --- Sending

void onFailed(uint8_t, uintptr_t, uint32_t reasons) {
    self.busy = false;
    stepRunner_OnDataSent();
    sysman_SerialReports().updateDataPath();
    dataReq_OnTransmitFailed(reasons, self.wantsAck && isOnDmr());
}

// DMR has its own acknowledgement, and a transmission that ends well has had it.
void onSent(uint8_t, uintptr_t) {
    self.busy = false;
    stepRunner_OnDataSent();
    const bool isAcknowledged = self.wantsAck && isOnDmr();
    if (!dataReq_IsAwaitingAck()) sysman_SerialReports().updateDataPath();
    dataReq_OnTransmitted(self.wantsAck);
    if (isAcknowledged) return dataReq_OnAckReceived();
    if (isElsewhere()) dataReq_HurryAnswer();
}

constexpr ChannelUserOps frameOps = {.refused = onFailed, .ended = onSent, .aborted = onFailed};

TransmitKind sdl_TxKindOf(SdlMode mode) {
    if (mode == SDL_BY_PORT) return TX_KIND_DATA;
    return mode == SDL_BY_USER ? TX_KIND_AUTOMATIC : TX_KIND_OWN_DATA;
}

void transmit(const Transmission& message) {
    if (message.answerMs) dataReq_StartAckTimer(message.answerMs, self.outgoing.head.size);
    self.busy = true;
    sysman_SerialReports().pauseData();
    cpReq_SendBlock40(0, frameOps, false, message.block, message.txKind, pers_AreBothFlagsSet());
}

bool isAnswerDue() { return self.state > SDL_IDLE; }

// Behind others, too: several may want to answer them at the same moment.
bool mayHaveToWait(SdlMode mode) {
    const bool isWritten = mode == SDL_BY_USER || mode == SDL_BY_PORT;
    return isWritten && !isOnDmr() && !pers_AreBothFlagsSet() &&
           (isAnswerDue() || pers_ChanUserAnyActive() || dataMode_WasJustOn());
}

void lookForPause() {
    if (!self.awaitsPause || osTimer_IsRunning(self.look)) return;
    const uint64_t nowMs = osClock_Milliseconds();
    const bool isOwnSpeech = pers_ChanUserAnyActive();
    if (isOwnSpeech) self.lastMs = nowMs + LONGEST_WAIT_MS;
    const bool wouldCoverHelp = dataMode_IsOn() && emergencyTurn_AreOthersInNeed();
    if (nowMs >= self.lastMs && (isAnswerDue() || wouldCoverHelp)) return sdl_StopWaiting();
    if (dataMode_IsOn() || isOwnSpeech) {
        self.pauseMs = nowMs + PAUSE_MS + baseLib_Random(SPREAD_MS);
    }
    if (isAnswerDue() || nowMs < std::min(self.pauseMs, self.lastMs)) {
        return osTimer_Start(self.look, LOOK_MS);
    }
    self.awaitsPause = false;
    transmit(self.waiting);
}

void awaitPause(const Transmission& message) {
    if (!self.look) {
        self.look = osTimer_CreateFunction([] { osMsg_Call<lookForPause>(TASK_ID_PERS); });
    }
    self.awaitsPause = true;
    self.waiting = message;
    self.pauseMs = 0;
    self.lastMs = osClock_Milliseconds() +
                  (emergencyTurn_AreOthersInNeed() ? LONGEST_WAIT_FOR_HELP_MS : LONGEST_WAIT_MS);
    osTimer_Start(self.look, LOOK_MS);
}

bool isPosition(SdlMode mode) {
    return mode >= SDL_BY_POSITION && mode <= SDL_BY_POSITION_WITH_SPEECH;
}
// Its radio is back on its own channel while it waits. One that goes at once may find the carrier
// of whoever has asked, or one that never ends.
bool waitsElsewhere(SdlMode mode) {
    const bool goesAtOnce = mode == SDL_BY_POSITION_AT_ONCE && !isOnDmr();
    return isPosition(mode) && !goesAtOnce && isElsewhere() && !pers_AreBothFlagsSet();
}

bool addressOnDmr(const SdlSendRecord& record, DataSendBlock* block) {
    const DataAddress& address = record.address;
    if (address == SDM_ALL && !record.toGroup) {
        block->destination = SDM_DMR_ALL;
    } else if (!baseLib_ParseDecimal(&block->destination, address.size(), address.data())) {
        if (!record.toGroup) return false;
        block->destination = 0;
    }
    block->group = block->destination == 0 || record.toGroup;
    block->confirmed = record.asks.onDmr && !block->group && block->destination != SDM_DMR_ALL;
    block->altPreamble = block->isSentOnce = isPosition(record.mode);
    return true;
}

bool asksForPosition(std::string_view payload) {
    if (!sdm_ConcernsPositions(payload) || (payload[0] & SDM_POSITION_IS_REPORT)) return false;
    return payload.size() == 1 ||
           (payload.size() == 1 + sizeof(DataAddress) && (payload[0] & SDM_POSITION_WITH_HEADER));
}

bool answersQuestion(std::string_view payload) {
    constexpr size_t SHORT_REPORT = 3, LONG_REPORT = 17;
    return (payload.size() == SHORT_REPORT || payload.size() == LONG_REPORT) &&
           (payload[0] & SDM_POSITION_IS_REPORT) && posReport_NoPendingType();
}

SdlAckRequest sdl_AckRequestOf(SdlMode mode) {
    if (mode == SDL_BY_PORT || mode == SDL_BY_RADIO) return self.asks;
    const bool asks = paramDb_ReadField(gps_acknowledged) != 0;
    // One that goes out within speech can't be answered, and would hold the carrier until it is.
    return {.ordinary = asks && !pers_ChanUserAnyActive(), .onDmr = asks};
}

// Empty: not in this data mode.
std::optional<SdmCode> codeOfBlock(std::string_view payload, SdlMode mode) {
    const SdmDataMode dataMode = persMsgOpt_DataMode();
    const SdmCode position = persMsgOpt_UntypedMayBePosition() || dataMode == SDM_ONLY_MESSAGES
                                 ? SdmCode{}
                                 : sdm_Code(SDM_BINARY, SDM_POSITION);
    if (asksForPosition(payload)) {
        if (dataMode == SDM_ONLY_MESSAGES) return {};
        return position;
    }
    if (mode != SDL_BY_PORT) return answersQuestion(payload) ? self.received : position;
    if (dataMode == SDM_ONLY_POSITIONS) return {};
    return persMsgOpt_UntypedIsMessage() ? SdmCode{} : sdm_Code(SDM_TEXT, SDM_MESSAGE);
}

// --- The acknowledgement

void beIdle() {
    self.state = SDL_IDLE;
    if (std::exchange(self.announced, false)) osMsg_SendEvent(TASK_ID_PERS, NOTICE_ANSWER_OVER);
}

void onAckOver() {
    self.sendsAck = false;
    stepRunner_OnDataSent();
    const uint8_t activity = std::exchange(self.activity, ACT_NO_SLOT);
    if (activity != ACT_NO_SLOT) pers_EndChannelActivity(activity, REQUESTER_LINK);
    if (!self.busy) sysman_SerialReports().updateDataPath();
    if (self.state == SDL_ACK_SENDING) beIdle();
}

constexpr ChannelUserOps ackOps = {
    .refused = [](uint8_t, uintptr_t, uint32_t) { onAckOver(); },
    .ended = [](uint8_t, uintptr_t) { onAckOver(); },
    .aborted = [](uint8_t, uintptr_t, uint32_t) { onAckOver(); },
};

void sdl_SendAck() {
    self.state = SDL_ACK_SENDING;
    self.sendsAck = true;
    sysman_SerialReports().pauseData();
    cpReq_SendBlock40(0, ackOps, false,
                      {.bytes = reinterpret_cast<const uint8_t*>(&self.answer),
                       .size = sizeof self.answer,
                       .leadMs = dataLinkFe_LeadMs(),
                       .tailMs = dataLinkFe_TailMs(),
                       .withChecksum = true},
                      TX_KIND_REPLY, false);
}

// Somebody else has the channel, or it can't be had.
void onChannelLost() {
    self.activity = ACT_NO_SLOT;
    if (self.state == SDL_ACK_WAIT_CHANNEL) beIdle();
}

constexpr ActivityOps activityOps = {
    .active =
        [](uint8_t slot, Requester) {
            self.activity = slot;
            if (self.state == SDL_ACK_WAIT_CHANNEL) return sdl_SendAck();
            onAckOver();
        },
    .aborted = [](uint8_t, uint32_t, Requester) { onChannelLost(); },
    .finished = [](uint8_t, Requester, Requester) { onChannelLost(); },
};

// Behind a position speech may go on; its talker awaits nothing. The carrier of a repeater stays up
// in any case: there positions begin speech where the fleet is set so.
bool speechGoesOn() {
    constexpr ParamField places[] = {gps_placeWithMicrophone, gps_placeWithAccessory,
                                     gps_placeWithHeadset};
    const auto isBefore = [](ParamField place) {
        return paramDb_ReadField(place) == GPS_PLACE_WITH_MICROPHONE_BEFORE;
    };
    return dataMode_IsOn() &&
           (dbGet_IsSimplex(self.channel) || std::ranges::any_of(places, isBefore));
}

void sdl_StartAckDelay(uint8_t size, bool isForPosition) {
    if (self.state != SDL_IDLE || self.sendsAck) return;
    self.state = SDL_ACK_DELAY;
    self.answer = size;
    self.isForPosition = self.mayHearTail = isForPosition;
    self.channel = persSdm_Channel();
    if (!self.delay) self.delay = osTimer_CreateEvent(PERS_SERIAL_LINK_ANSWER);
    // The sender's carrier stays for the tail-out, which a fleet sets alike.
    osTimer_Start(self.delay,
                  (isForPosition ? POSITION_ACK_DELAY_MS : ACK_DELAY_MS) + dataLinkFe_TailMs());
    if (!self.viaActivity && !std::exchange(self.announced, true)) {
        osMsg_SendEvent(TASK_ID_PERS, NOTICE_ANSWER_DUE);
    }
}

// --- Receiving

bool beginsMessage(std::span<const uint8_t> frame, bool isWhole) {
    SdmHead head;
    if (frame.size() < sizeof head) return false;
    memcpy(&head, frame.data(), sizeof head);
    if (head.zero != 0 || head.size < sizeof head) return false;
    if (head.code.value == 0 && head.size != frame.size()) return false;
    const bool mayBeLong = isWhole || head.code.type() == SDM_LONG;
    return head.size - sizeof head <= (mayBeLong ? SDM_MOST_BYTES : SDM_USUAL_BYTES);
}

}  // namespace

void sdl_LoadSettings() {
    const auto isOn = [](ParamField field) { return paramDb_ReadField(field) != 0; };
    self.enabled = isOn(ports_linkOn);
    self.asks = {.ordinary = isOn(ports_asksAnswer), .onDmr = isOn(ports_asksAnswerDmr)};
    self.answers = isOn(ports_answers);
    self.ackWaitSeconds = paramDb_ReadField(ports_answerSeconds);
    self.tellsDelivery = isOn(ports_deliveryNotice);
    char own[sizeof self.own + 1];
    paramDb_ReadText(ports_ownIdentity, 0, own);
    self.own = sdm_AddressOf(own);

    sdl_SetLink(self.enabled);
    dataLinkFe_SetHeaderOptions(isOn(ports_sendsIdentity), isOn(ports_takesIdentity));
    dataLinkFe_SendIdentity();
    dataLinkFe_SetRxCheck(!isOn(ports_takesAnyTone));
    dataLinkFe_SetRxHold(isOn(ports_mutesData));
}

void sdl_SetLink(bool up) {
    self.received = {};
    if (up) {
        dataReq_LinkUp();
        if (self.state == SDL_DOWN) beIdle();
    } else {
        self.state = SDL_DOWN;
        self.awaitsPause = false;
        dataReq_LinkDown();
    }
}
void sdl_OnLinkClosed() {
    if (self.enabled) sdl_SetLink(false);
}
void sdl_OnLinkOpened() {
    if (self.enabled) sdl_SetLink(true);
}

bool sdl_IsEnabled() { return self.enabled; }
bool sdl_IsUp() { return self.state != SDL_DOWN; }
const DataAddress& sdl_GetOwnIdentity() { return self.own; }
SdlAckRequest sdl_GetAckRequest() { return self.asks; }

bool sdl_SendRecord(const SdlSendRecord& record, bool mayBeLong) {
    const auto refuse = [] {
        onFailed(CHANNEL_USER_NONE, 0, TX_REFUSED_BAD_MESSAGE);
        return false;
    };
    if (self.busy || self.awaitsPause) return false;
    self.wantsAck = false;
    if (record.payload.size() > (mayBeLong ? SDM_MOST_BYTES : SDM_USUAL_BYTES)) return refuse();
    const auto size = static_cast<uint8_t>(sizeof(SdmHead) + record.payload.size());
    self.outgoing.head = {
        .code = record.code, .size = size, .leadIn = record.leadIn, .address = record.address};
    std::ranges::copy(record.payload, self.outgoing.payload);

    Transmission message{.txKind = sdl_TxKindOf(record.mode)};
    DataSendBlock& block = message.block;
    block = {.message = reinterpret_cast<const uint8_t*>(&self.outgoing),
             .messageSize = size,
             .leadMs = static_cast<uint16_t>(record.leadIn * SDM_LEAD_IN_UNIT_MS),
             .tailMs = dataLinkFe_TailMs(),
             .withChecksum = true,
             .waitsElsewhere = waitsElsewhere(record.mode)};
    if (isOnDmr()) {
        if (!addressOnDmr(record, &block)) return refuse();
    } else if (record.asks.ordinary && std::ranges::count(record.address, '*') == 0) {
        block.confirmed = true;
        const uint32_t waitMs =
            self.ackWaitSeconds ? self.ackWaitSeconds * 1000 : USUAL_ACK_WAIT_MS;
        message.answerMs = block.leadMs + waitMs;
    }
    self.wantsAck = block.confirmed;
    (mayHaveToWait(record.mode) ? awaitPause : transmit)(message);
    return true;
}

void sdl_StopWaiting() {
    if (!std::exchange(self.awaitsPause, false)) return;
    onFailed(CHANNEL_USER_NONE, 0, TX_REFUSED_BUSY);
}

bool sdl_SendBlock(uint8_t leadIn, std::string_view block, SdlMode mode) {
    if (block.size() < sizeof(DataAddress)) {
        onFailed(CHANNEL_USER_NONE, 0, TX_REFUSED_BAD_MESSAGE);
        return false;
    }
    const std::string_view payload = block.substr(sizeof(DataAddress));
    const std::optional<SdmCode> code = codeOfBlock(payload, mode);
    if (!code) return false;
    return sdl_SendRecord(
        {.leadIn = std::max<uint8_t>(leadIn, 1),
         .payload = payload,
         .address = sdm_AddressOf(block),
         .mode = mode,
         .code = *code,
         .asks = asksForPosition(payload) ? SdlAckRequest{} : sdl_AckRequestOf(mode)},
        false);
}

bool sdl_SendText(uint8_t leadIn, std::string_view text, SdlMode mode) {
    constexpr size_t DIGITS = 3;
    constexpr uint32_t TO_GROUP = 0x10;
    if (text.size() < DIGITS + sizeof(DataAddress)) return false;
    const std::string_view payload = text.substr(DIGITS + sizeof(DataAddress));
    const bool isQuestion = asksForPosition(payload);
    if (isQuestion && persMsgOpt_DataMode() == SDM_ONLY_MESSAGES) return false;

    const auto digits = [&](size_t at, size_t count, int errorCode) {
        uint32_t value;
        if (baseLib_ParseHex(count, text.data() + at, &value)) return value;
        sysErr_Record(errorCode);
        return uint32_t{0};
    };
    const uint32_t format = digits(0, 1, 124);
    const uint32_t typed = digits(1, 2, 140);
    const bool toGroup = (typed & TO_GROUP) != 0;
    const uint32_t type = typed & ~TO_GROUP;
    if (format > SDM_TEXT || type > SDM_SENTENCE) return false;
    if (toGroup && (type == SDM_POSITION || type == SDM_SENTENCE)) return false;
    SdlAckRequest asks = isQuestion ? SdlAckRequest{} : sdl_AckRequestOf(mode);
    if (type == SDM_SENTENCE) asks.ordinary = false;  // the sentence itself is the answer
    return sdl_SendRecord(
        {.leadIn = leadIn,
         .payload = payload,
         .address = sdm_AddressOf(text.substr(DIGITS)),
         .mode = mode,
         .code = sdm_Code(static_cast<SdmFormat>(format), static_cast<SdmType>(type)),
         .toGroup = toGroup,
         .asks = asks},
        true);
}

bool sdl_IsSending() { return self.busy || self.sendsAck; }
bool sdl_UsesModem() { return sdl_IsSending() && !isOnDmr(); }

bool sdl_AssembleFrame(std::span<const uint8_t> frame, bool isWhole, SdmAssembly* assembly) {
    constexpr size_t REPEATED = 2;  // letter and code
    if (frame.size() <= REPEATED || frame[0] != SDM_LETTER) return false;
    self.received = {frame[1]};
    size_t filled = std::exchange(assembly->filled, 0);
    if (self.received.type() == SDM_CONTINUED) {
        if (filled == 0) return false;
        frame = frame.subspan(REPEATED);
    } else {
        if (!beginsMessage(frame, isWhole)) return false;
        filled = 0;
        memcpy(&assembly->message.head, frame.data(), sizeof(SdmHead));
    }
    const size_t size = assembly->message.head.size;
    if (filled + frame.size() > size) return false;
    std::ranges::copy(frame, reinterpret_cast<uint8_t*>(&assembly->message) + filled);
    filled += frame.size();
    if (filled < size) assembly->filled = filled;
    return filled == size;
}

void sdl_OnFrameComplete(const ShortMessage& message, MessageOrigin origin) {
    if (self.tellsDelivery) persSdm_NoticeDelivery(origin.toGroup);
    const bool isTaken = persSdm_OnMessage(message, origin);
    if (isTaken && !origin.byDmr && self.answers && !origin.toGroup) {
        sdl_StartAckDelay(message.head.size, false);
    }
    persSdm_ForgetSource();
}

void sdl_OnPositionReport(uint8_t size) {
    if (paramDb_ReadField(gps_acknowledges)) sdl_StartAckDelay(size, true);
}

void sdl_OnAckTimer() {
    constexpr uint32_t PRIORITY = 8;
    if (self.state != SDL_ACK_DELAY) return;
    if (self.isForPosition && speechGoesOn()) {
        if (!std::exchange(self.mayHearTail, false)) return beIdle();
        return osTimer_Start(self.delay, TONE_TAIL_MS);
    }
    // A message of the radio's own would lose the channel, and fail.
    const bool isHeld = pers_IsMessage(pers_CurrentServiceKind()) &&
                        pers_CurrentServiceTarget() == self.channel && !pers_ChanUserAnyActive();
    if (!self.viaActivity || isHeld) return sdl_SendAck();
    self.state = SDL_ACK_WAIT_CHANNEL;
    uint8_t slot;
    pers_SubmitChannelActivity(
        {.priority = PRIORITY, .requester = REQUESTER_LINK, .mandatory = true, .ops = &activityOps},
        self.channel, &slot);
    if (slot == ACT_NO_SLOT && self.state == SDL_ACK_WAIT_CHANNEL) beIdle();
}

void sdl_OnModeActivity() {
    self.viaActivity = true;
    if (sdl_IsUp()) beIdle();
}
void sdl_OnModeDirect() {
    self.viaActivity = false;
    if (sdl_IsUp()) beIdle();
}
