#include "pers/messages/textSend.h"

#include <cstring>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "cp/transmit/txRequest.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/cpSend.h"
#include "pers/interface/textMessages.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/dataRequest.h"
#include "pers/messages/keptRequest.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t TEXT_MSG_MAX_BYTES = 160;

struct TextSendContext {
    char text[TEXT_MSG_MAX_BYTES];
    size_t length;
    uint32_t number;
    DataAddress address;
    bool toGroup;
    void (*completed)();
    Requester requester;
    ChannelEntry channel;
};

constinit struct {
    Requester requester;
    const TextSendContext* current;  // only compared
    void (*completed)();
} self{};

// --- Outcomes

void textMsg_PostResult(Requester requester, TextOutcome outcome, TextRefusal reason = {}) {
    pers_PostFor(
        requester,
        TextResult{.noticeKind = TEXT_WAS_TO_BE_SENT, .outcome = outcome, .reason = reason});
}

void textMsg_Finish() {
    void (*completed)() = std::exchange(self.completed, nullptr);
    if (self.current) pers_TellService(SERVICE_TEXT, INDICATION_TEXT_OVER);
    self.current = nullptr;
    if (completed) completed();
}

// Nothing, if it has been given up: its sender has been told so.
void finishWith(TextOutcome outcome, TextRefusal reason = {}) {
    if (self.current) textMsg_PostResult(self.requester, outcome, reason);
    textMsg_Finish();
}

TextRefusal refusalOf(DataReqResult why) {
    switch (why) {
        case DATAREQ_NOT_SENDABLE:
            break;
        case DATAREQ_BUSY:
            return TEXT_BUSY;
        case DATAREQ_WITHOUT_CHANNEL:
            return TEXT_NO_CHANNEL;
        case DATAREQ_FAILED:
            return TEXT_FAILED;
        case DATAREQ_FORBIDDEN:
            return TEXT_FORBIDDEN;
        case DATAREQ_TIMED_OUT:
            return TEXT_TIMED_OUT;
    }
    return TEXT_NO_ADDRESS;
}
void textMsg_OnFailure(DataReqResult why) { finishWith(TEXT_REFUSED, refusalOf(why)); }

void textMsg_OnStatus(bool answerFollows) {
    if (!answerFollows) finishWith(TEXT_SENT);
}

void textMsg_OnDelivered(bool ok) {
    if (ok) return finishWith(TEXT_DELIVERED);
    finishWith(TEXT_REFUSED, TEXT_NO_ANSWER);
}

constexpr DataReqOps outcomeOps = {
    .refused = textMsg_OnFailure,
    .transmitted = textMsg_OnStatus,
    .result = textMsg_OnFailure,
    .acknowledged = textMsg_OnDelivered,
};

// --- As a short message

bool addressOfNumber(uint32_t number, DataAddress* address) {
    baseLib_U32ToDecimalFixed(number, address->size(), address->data());
    return baseLib_DecimalDigitCount(number) <= address->size();
}

void sendAsShortMessage(const TextSendContext& context) {
    char text[TEXT_MSG_MAX_BYTES];
    size_t length = 0;
    const TextStatus status =
        baseLib_TextConvert({text, sizeof text}, &length, TEXT_CODEC_UTF8, TEXT_CODEC_CODEPAGE,
                            {context.text, context.length});
    if (status != TEXT_OK) sysErr_Record(353, status);
    // What comes behind the damage would be missing, and the text count as delivered.
    if (status == TEXT_INVALID) return textMsg_OnFailure(DATAREQ_NOT_SENDABLE);
    DataAddress address = context.address;
    if (context.number == 0 && context.toGroup) address = SDM_ALL;
    if (context.number != 0 && !addressOfNumber(context.number, &address)) {
        return textMsg_OnFailure(DATAREQ_NOT_SENDABLE);
    }
    dataReq_SendDirect({.payload = {text, length},
                        .address = address,
                        .mode = SDL_BY_USER,
                        .code = sdm_Code(SDM_TEXT, SDM_LONG),
                        .toGroup = context.toGroup,
                        .asks = sdl_GetAckRequest()},
                       outcomeOps, dataLinkFe_LeadMs());
}

// --- As a datagram of DMR, in UTF-16

struct DmrTextContext {
    uint8_t text[2 * TEXT_MSG_MAX_BYTES];
    bool toGroup;
};

// Says whether it was to a group.
bool dmrText_FreeContext(uintptr_t owner) {
    auto* context = reinterpret_cast<DmrTextContext*>(owner);
    const bool toGroup = context->toGroup;
    osHeap_Free(context);
    return toGroup;
}

void dmrText_OnRejected(uint8_t, uintptr_t owner, uint32_t) {
    dmrText_FreeContext(owner);
    textMsg_OnFailure(DATAREQ_FAILED);
}
void dmrText_OnCompleted(uint8_t, uintptr_t owner) {
    finishWith(dmrText_FreeContext(owner) ? TEXT_SENT : TEXT_DELIVERED);
}
void dmrText_OnFailed(uint8_t, uintptr_t owner, uint32_t reasons) {
    dmrText_FreeContext(owner);
    textMsg_OnFailure(reasons & TX_NOT_CHECKED ? DATAREQ_TIMED_OUT : DATAREQ_FAILED);
}
constexpr ChannelUserOps datagramOps = {
    .refused = dmrText_OnRejected, .ended = dmrText_OnCompleted, .aborted = dmrText_OnFailed};

void dmrText_Submit(const TextSendContext& context) {
    constexpr uint32_t LAST_DESTINATION = 0xFFFCDF;
    if (context.length == 0 || context.number > LAST_DESTINATION) {
        return textMsg_OnFailure(DATAREQ_NOT_SENDABLE);
    }
    DmrTextContext datagram{.toGroup = context.toGroup};
    size_t size = 0;
    const TextStatus status =
        baseLib_TextConvert({datagram.text, sizeof datagram.text}, &size, TEXT_CODEC_UTF8,
                            TEXT_CODEC_UTF16BE, {context.text, context.length});
    if (status != TEXT_OK) sysErr_Record(195, status);
    if (status != TEXT_OK || size / 2 > dbGet_TextMode(context.channel).longest) {
        return textMsg_OnFailure(DATAREQ_NOT_SENDABLE);
    }
    if (sigTx_IsBusy()) return textMsg_OnFailure(DATAREQ_BUSY);
    auto* kept = osHeap_New<DmrTextContext>();
    *kept = datagram;
    cpReq_SendBlock40(reinterpret_cast<uintptr_t>(kept), datagramOps, false,
                      {.dataKind = DATA_DATAGRAM_A,
                       .bytes = kept->text,
                       .size = static_cast<uint16_t>(size),
                       .destination = context.number,
                       .group = context.toGroup},
                      TX_KIND_AUTOMATIC, false);
}

// --- The service

void textMsg_OnActive(void* data) {
    const auto& context = *static_cast<const TextSendContext*>(data);
    self = {.requester = context.requester, .current = &context, .completed = context.completed};
    switch (dbGet_TextKind(context.channel)) {
        case PROFILE_TEXT_KIND_NONE:
            break;
        case PROFILE_TEXT_KIND_OWN_FRAMES:
            return sendAsShortMessage(context);
        case PROFILE_TEXT_KIND_IP:
            return dmrText_Submit(context);
    }
    finishWith(TEXT_REFUSED, TEXT_NOT_OFFERED);
}

void giveUp(const void* data, TextRefusal reason) {
    const auto& context = *static_cast<const TextSendContext*>(data);
    if (self.current == &context) {
        self.current = nullptr;
        self.completed = nullptr;
        dataReq_StopWaiting();
    }
    textMsg_PostResult(context.requester, TEXT_REFUSED, reason);
    if (context.completed) context.completed();
}

// While it waits for its answer, the user may talk: the end of that isn't its own.
IndicationAnswer filter(Indication indication, void* data) {
    const bool isOver = indication == INDICATION_TEXT_OVER && data == self.current;
    return isOver ? INDICATION_ACCEPTED : INDICATION_IGNORED;
}

void keep(const void* data) {
    const auto& text = *static_cast<const TextSendContext*>(data);
    keptReq_KeepText({.channel = text.channel,
                      .requester = text.requester,
                      .text = {text.text, text.length},
                      .number = text.number,
                      .address = {text.address.data(), text.address.size()},
                      .toGroup = text.toGroup});
}

constexpr ServiceHandlers textService = {
    .start = textMsg_OnActive,
    .end = [](Requester, void* data, uint32_t) { giveUp(data, TEXT_NO_CHANNEL); },
    .filter = filter,
    .arbitrate = [](bool, ServiceKind newcomer,
                    void*) { return pers_ArbitrateForMessage(newcomer); },
    .rejected = [](Requester, void* data) { giveUp(data, TEXT_BUSY); },
    .keep = keep,
};

ChannelEntry textMsg_MatchProfileAddress(const DataAddress& address, ChannelEntry channel) {
    uint16_t profile;
    if (!dbGet_FindProfile(channel, &profile)) return channel;
    char named[sizeof address + 1];
    if (paramDb_ReadText(profile_textAddress, profile, named) == 0) return channel;
    ChannelEntry other;
    return address == sdm_AddressOf(named) && cp_ReadSourceValue(channel, &other) ? other : channel;
}

}  // namespace

void textMsg_Submit(const OutgoingText& text) {
    if (text.text.size() > TEXT_MSG_MAX_BYTES) {
        sysErr_Record(288, text.text.size(), TEXT_MSG_MAX_BYTES);
    }
    const DataAddress address = sdm_AddressOf(text.address);
    auto* context = osHeap_New<TextSendContext>();
    *context = {.number = text.number,
                .address = address,
                .toGroup = text.toGroup,
                .completed = text.completed,
                .requester = text.requester,
                .channel = textMsg_ResolveChannel(text.number, address.data(), text.channel)};
    context->length = text.text.copy(context->text, sizeof context->text);
    pers_StartService(context->channel, SERVICE_TEXT, text.requester, context, textService);
}

void textMsg_OnSendRequest(const TextSendRequest& request) {
    const uint32_t kind = request.addressKind;
    const bool toGroup = kind == TEXT_TO_GROUP || kind == TEXT_TO_ALL;
    const size_t length = std::min<size_t>(request.text.length, sizeof request.text.text);
    if (length != request.text.length) sysErr_Record(288, request.text.length, length);
    const char* address = kind == TEXT_TO_TEXT ? request.address.text : "";
    textMsg_Submit({.channel = request.channel,
                    .requester = pers_RequesterOf(request),
                    .text = {request.text.text, length},
                    .number = toGroup || kind == TEXT_TO_NUMBER ? request.number : 0,
                    .address = {address, strnlen(address, sizeof(DataAddress))},
                    .toGroup = toGroup});
}

ChannelEntry textMsg_ResolveChannel(uint32_t number, const char* text, ChannelEntry channel) {
    DataAddress address;
    if (number == 0) {
        if (!text) return channel;
        address = sdm_AddressOf({text, strnlen(text, address.size())});
    } else if (!addressOfNumber(number, &address)) {
        sysErr_Record(73, number);
        return channel;
    }
    return textMsg_MatchProfileAddress(address, channel);
}
