#include "trunking/bearers/extMessages.h"

#include <utility>

#include "api/bearer/bearerMsg.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extBearer.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/bearers/extQueue.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/system/huntCallEvents.h"

namespace {

enum : int {
    ERROR_EVENT = 210,
    ERROR_SECOND_START = 312,
    ERROR_STOP_WITHOUT_START = 332,
    ERROR_RECEIVED_ENCODING = 360,
    ERROR_RECEIVED_TEXT = 376,
    ERROR_RECEIVED_KIND = 440,
    ERROR_OTHER_SERVICE = 474,
    ERROR_TEXT_TOO_LONG = 534,
    ERROR_DATA_TOO_LONG = 606,
    ERROR_TEXT = 768,
    ERROR_PARTY_KIND = 884,
};

constexpr uint32_t TICK_MS = 1000;
constexpr uint32_t RESULT_SECONDS = 32, RESULT_SECONDS_FOR_TALKER = 3;

// A text is UTF-8 at the bearer, and coded as for the air at the call manager.
struct TextCoding {
    TextEncoding encoding;
    TrunkDataType dataType;
    TextCodec codec;
};
constexpr TextCoding codings[] = {
    {ENCODING_BCD, TRUNK_DATA_DIGITS, TEXT_CODEC_BCD},
    {ENCODING_ASCII, TRUNK_DATA_TEXT_7, TEXT_CODEC_ASCII},
    {ENCODING_WIN1252, TRUNK_DATA_TEXT_8, TEXT_CODEC_CODEPAGE},  // in the order of CodePage
    {ENCODING_WIN1251, TRUNK_DATA_TEXT_8, TEXT_CODEC_CODEPAGE},
    {ENCODING_WIN1250, TRUNK_DATA_TEXT_8, TEXT_CODEC_CODEPAGE},
    {ENCODING_UTF16BE, TRUNK_DATA_TEXT_16, TEXT_CODEC_UTF16BE},
    {ENCODING_UTF8, TRUNK_DATA_TEXT_16, TEXT_CODEC_UTF16BE},
};

template <class Key>
const TextCoding* codingWith(Key TextCoding::*column, Key key) {
    for (const TextCoding& coding : codings) {
        if (coding.*column == key) return &coding;
    }
    return nullptr;
}

enum SendState : uint8_t {
    TX_IDLE,
    TX_SENDING,
    TX_WAITING,
    TX_CANCELLING,
    TX_REPORTING,
    TX_STATES
};
enum SendEvent : uint8_t {
    ON_REQUEST,
    ON_DONE,
    ON_FAILURE,
    ON_ANSWER,
    ON_TIMEOUT,
    ON_CANCEL,
    TX_EVENTS
};

void onTick(TimeoutHolder*);

constinit struct {
    Machine machine;
    TimeoutHolder tick = {.callback = onTick};
    uint32_t seconds;                 // since it was sent
    const ShortDataRequest* request;  // while it is being sent
    bool isAtBearer;
    BearerMessageService service;
    bool reportWanted;
    BearerResult result;

    uint32_t followed = BEARER_NONE;
} self{};

// --- Sending

void step(SendEvent event) { machine_Step(self.machine, event); }

// Whoever wants to talk doesn't wait for somebody else to receive a text.
void onTick(TimeoutHolder*) {
    const uint32_t most = txKey_AnyPressedWithOption() ? RESULT_SECONDS_FOR_TALKER : RESULT_SECONDS;
    if (++self.seconds >= most || !extBearer_IsReady(bearerSel_GetActive()))
        return step(ON_TIMEOUT);
    baseLib_TimeoutArm(&self.tick, TICK_MS);
}

void reset() {
    baseLib_TimeoutCancel(&self.tick);
    self.isAtBearer = false;
    self.result = BEARER_RESULT_UNKNOWN;
}

bool fillText(const TrunkDataBlock& block, const TextCoding& coding, BearerContent* content) {
    size_t length = 0;
    const TextStatus status =
        baseLib_TextConvert({content->data, BEARER_LONGEST_TEXT}, &length, coding.codec,
                            TEXT_CODEC_UTF8, {block.data, block.dataLength});
    content->length = static_cast<uint32_t>(length);
    const uint32_t page = coding.codec == TEXT_CODEC_CODEPAGE ? baseLib_CurrentCodePage() : 0;
    content->encoding = static_cast<TextEncoding>(coding.encoding + page);
    if (status != TEXT_OK) sysErr_Record(ERROR_TEXT, status);
    return status == TEXT_OK;
}

bool fillContent(const TrunkDataBlock& block, BearerContent* content) {
    const TextCoding* coding = codingWith(&TextCoding::dataType, block.dataType);
    self.service = coding ? BEARER_TEXTS : BEARER_SHORT_DATA;
    if (block.dataLength > sizeof block.data) {
        sysErr_Record(coding ? ERROR_TEXT_TOO_LONG : ERROR_DATA_TOO_LONG, block.dataLength);
        return false;
    }
    if (coding) return fillText(block, *coding, content);
    *content = {.length = block.dataLength,
                .dataKind = BEARER_DATA_BINARY,
                .lastByteBits = block.dataLastBits};
    memcpy(content->data, block.data, block.dataLength);
    return block.dataType == TRUNK_DATA_BITS || block.dataType == TRUNK_DATA_BINARY;
}

void send() {
    const ShortDataRequest& request = *self.request;
    hunt_SendCallMgrEvent(TRUNK_EVENT_SETUP);
    self.seconds = 0;
    baseLib_TimeoutArm(&self.tick, TICK_MS);
    BearerMessage message = {.to = extAddr_FromTrunk(request.calledAddress, request.callFlags)};
    if (!fillContent(request.dataBlock, &message.content)) {
        self.result = BEARER_RESULT_NOT_SUPPORTED;
        return step(ON_FAILURE);
    }
    const AddressScheme scheme = message.to.scheme;
    if (scheme == SCHEME_NONE || scheme > SCHEME_MPT_ALL) sysErr_Record(ERROR_PARTY_KIND, scheme);
    self.reportWanted = extAddr_IsTrunkUnit(scheme);  // a group has nobody who could answer for it
    self.isAtBearer = true;
    message.content.reportWanted = self.reportWanted;
    bearerMsg_PostSend(self.service, bearerSel_GetActive(), message);
    step(ON_DONE);
}

void cancel() {
    self.result = BEARER_RESULT_CANCELLED;
    bearerMsg_PostCancel(self.service);
    step(ON_DONE);
}

void tellResult() {
    hunt_SendCallMgrEvent(extCfg_MapResult(self.result));
    step(ON_DONE);
}

void report() {
    if (std::exchange(self.isAtBearer, false)) bearerMsg_PostEndSend(self.service);
    extQueue_Post<tellResult>(EXT_JOB_MESSAGE_RESULT);
}

constexpr uint8_t IGNORE = MACHINE_IGNORE, ERROR = MACHINE_ERROR, FATAL = MACHINE_FATAL;
// clang-format off
constexpr uint8_t extMsgTx_Table[TX_STATES][TX_EVENTS] = {
    // request   done          failure       answer        time-out      cancel
    {TX_SENDING, IGNORE,       ERROR,        ERROR,        IGNORE,       ERROR},          // idle
    {FATAL,      TX_WAITING,   TX_REPORTING, ERROR,        IGNORE,       TX_CANCELLING},  // sending
    {FATAL,      ERROR,        TX_REPORTING, TX_REPORTING, TX_REPORTING, TX_CANCELLING},  // waiting
    {FATAL,      TX_REPORTING, IGNORE,       IGNORE,       IGNORE,       IGNORE},         // cancelling
    {FATAL,      TX_IDLE,      ERROR,        ERROR,        IGNORE,       IGNORE},         // reporting
};
// clang-format on
constexpr MachineAction entered[] = {reset, send, [] {}, cancel, report};
constexpr MachineTable sending = machine_Table(extMsgTx_Table, entered, ERROR_EVENT);

void onSendStatus(BearerMessageService service, BearerSendStatus status, BearerResult result) {
    if (!self.isAtBearer) return;
    if (service != self.service) {
        sysErr_Record(ERROR_OTHER_SERVICE, service, status);
        return;
    }
    if (status == BEARER_SEND_DELIVERED && self.reportWanted) return;
    self.result = status == BEARER_SEND_DELIVERED ? BEARER_RESULT_DONE : result;
    step(status == BEARER_SEND_FAILED ? ON_FAILURE : ON_ANSWER);
}

// --- Receiving

BearerResult passOn(const BearerMessage& message, const TrunkDataBlock& block, bool isShown) {
    if (hunt_GetStatusBit0() || (!isShown && !hunt_IsTraceEnabled())) return BEARER_RESULT_REFUSED;
    hunt_SendCallMgrBlocks(extAddr_ToTrunk(message.from), extAddr_CallFlags(message.to), block, 0);
    return BEARER_RESULT_DONE;
}

BearerResult takeText(const BearerMessage& message) {
    const BearerContent& text = message.content;
    const TextCoding* coding = codingWith(&TextCoding::encoding, text.encoding);
    if (!coding) {
        if (text.encoding != ENCODING_TELEX) sysErr_Record(ERROR_RECEIVED_ENCODING, text.encoding);
        return BEARER_RESULT_NOT_SUPPORTED;
    }
    TrunkDataBlock block = {.dataType = coding->dataType, .dataLastBits = 8};
    size_t length = 0;
    const TextStatus status =
        baseLib_TextConvert({block.data, sizeof block.data}, &length, TEXT_CODEC_UTF8,
                            coding->codec, {text.data, text.length});
    if (status != TEXT_OK) {
        sysErr_Record(ERROR_RECEIVED_TEXT, status);
        return BEARER_RESULT_NOT_SUPPORTED;
    }
    block.dataLength = static_cast<uint16_t>(length);

    const uint16_t flags = extAddr_CallFlags(message.to);
    const bool isShown = !hunt_GetStatusBit0() && !hunt_IsServiceLevel2() &&
                         !hunt_GetServiceBit2() && (flags != 0 || !hunt_GetServiceBit1());
    if (isShown) {
        ReceivedContent shown = {.dataLength = static_cast<uint16_t>(text.length)};
        memcpy(shown.data, text.data, text.length);
        hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_TEXT, shown, flags, extAddr_Number(message.from),
                              extAddr_Group(message.to));
    }
    return passOn(message, block, isShown);
}

BearerResult takeData(const BearerMessage& message) {
    const BearerContent& data = message.content;
    if (data.dataKind == 0) sysErr_Record(ERROR_RECEIVED_KIND, message.id);
    if (data.dataKind != BEARER_DATA_BINARY) return BEARER_RESULT_NOT_SUPPORTED;
    TrunkDataBlock block = {.dataType = TRUNK_DATA_BINARY,
                            .dataLength = static_cast<uint16_t>(data.length),
                            .dataLastBits = data.lastByteBits};
    memcpy(block.data, data.data, data.length);
    return passOn(message, block, false);
}

void extMsgRx_OnText(uint32_t bearer, const BearerMessage& message) {
    bearerMsg_PostRespond(BEARER_TEXTS, bearer, message.id, true, takeText(message));
}

void extMsgRx_OnStatus(uint32_t bearer, const BearerMessage& message) {
    bearerMsg_PostRespond(BEARER_SHORT_DATA, bearer, message.id, true, takeData(message));
}

void setFollowed(uint32_t bearer, bool follows) {
    bearerMsg_PostStartStop(BEARER_TEXTS, bearer, follows);
    bearerMsg_PostStartStop(BEARER_SHORT_DATA, bearer, follows);
}

}  // namespace

void extMsgTx_Start() {
    if (self.machine.table) sysErr_Record(ERROR_SECOND_START);
    machine_Start(self.machine, sending);
    bearerMsg_SetStatusHook(onSendStatus);
}

void extMsgTx_Stop() {
    if (!self.machine.table) sysErr_Record(ERROR_STOP_WITHOUT_START);
    bearerMsg_SetStatusHook(nullptr);
    self.machine = {};
    reset();
}

void extMsgTx_Send(const ShortDataRequest& request) {
    if (extQueue_IsOverdue()) return;  // its sender has been told of a failure
    // A stop came first, or the last one isn't over.
    if (!self.machine.table || self.machine.state != TX_IDLE)
        return hunt_SendCallMgrEvent(TRUNK_EVENT_FAILED);
    self.request = &request;
    step(ON_REQUEST);
    self.request = nullptr;
}

bool extMsgTx_Cancel() {
    if (self.machine.state != TX_WAITING) return false;
    step(ON_CANCEL);
    return true;
}

void extMsgRx_Start() {
    bearerMsg_SetDeliveryHook(BEARER_TEXTS, extMsgRx_OnText);
    bearerMsg_SetDeliveryHook(BEARER_SHORT_DATA, extMsgRx_OnStatus);
}

void extMsgRx_Stop() {
    extMsgRx_Unfollow();
    bearerMsg_SetDeliveryHook(BEARER_TEXTS, nullptr);
    bearerMsg_SetDeliveryHook(BEARER_SHORT_DATA, nullptr);
}

void extMsgRx_Follow() {
    const uint32_t bearer = bearerSel_GetActive();
    if (!bearer_IsOutside(bearer) || bearer == self.followed) return;
    extMsgRx_Unfollow();
    self.followed = bearer;
    setFollowed(bearer, true);
}

void extMsgRx_Unfollow() {
    if (self.followed != BEARER_NONE) setFollowed(std::exchange(self.followed, BEARER_NONE), false);
}
