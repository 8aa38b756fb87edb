#include "pers/messages/keptRequest.h"

#include <utility>

#include "cp/task/powerDown.h"
#include "pers/channel/channelJobs.h"
#include "pers/core/modes.h"
#include "pers/interface/dialMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "storage/flash/clientRegion.h"

namespace {

constexpr const char* KEPT_REQUEST = "waitingRequest";
constexpr uint32_t LISTENS_MS = 2000;  // else it would cover whoever talks

struct KeptCall {
    Requester requester;
    SendRoute notice;
    ChannelEntry channel;
    CallClass callClass;
    LevelCheck levelCheck;
    SignallingItemKind itemKind;
    uint16_t record, options;
    uint8_t number, digits;
    char text[CALL_LONGEST_TEXT + 1];
};

struct KeptText {
    Requester requester;
    ChannelEntry channel;
    uint32_t number;
    bool toGroup;
    uint8_t addressLength, length;
    char address[8], text[160];
};

struct KeptRequest {
    ServiceKind serviceKind;  // none: nothing waits
    KeptCall call;
    OutgoingStatus status;
    KeptText text;
};
// With other fields it needs another format there.
static_assert(sizeof(KeptRequest) == 328);

KeptRequest& kept() {
    uint32_t size;
    bool isNew;
    return *static_cast<KeptRequest*>(clientRegion_Get(KEPT_REQUEST, &size, &isNew));
}

bool isOfUser(ServiceKind serviceKind) {
    return serviceKind == SERVICE_CALL_STORED || serviceKind == SERVICE_CALL_OF_CHANNEL ||
           serviceKind == SERVICE_CALL_DIALLED || serviceKind == SERVICE_CALL_TEXT ||
           serviceKind == SERVICE_CALL_DEFINED;
}

// It reads that its message has failed, and may send it anew.
bool isOfApplication(Requester requester) { return requester.host == DialAnswer::HOST_OF_MESSAGES; }

void sendCall(const KeptRequest& request) {
    const KeptCall& call = request.call;
    callSess_SubmitRequest({.client = {call.requester, nullptr, call.notice},
                            .channel = call.channel,
                            .serviceKind = request.serviceKind,
                            .callClass = call.callClass,
                            .item = {.itemKind = call.itemKind,
                                     .record = call.record,
                                     .text = call.text[0] ? call.text : nullptr,
                                     .number = call.number,
                                     .digits = call.digits,
                                     .options = call.options},
                            .levelCheck = call.levelCheck});
}

void sendText(const KeptText& text) {
    textMsg_Submit({.channel = text.channel,
                    .requester = text.requester,
                    .text = {text.text, text.length},
                    .number = text.number,
                    .address = {text.address, text.addressLength},
                    .toGroup = text.toGroup});
}

void send(TimeoutHolder*) {
    const KeptRequest request = std::exchange(kept(), {});
    if (request.serviceKind == SERVICE_STATUS) return sigCall_StartStatus(request.status);
    if (request.serviceKind == SERVICE_TEXT) return sendText(request.text);
    sendCall(request);
}

constinit struct { TimeoutHolder listen{nullptr, send}; } self{};

}  // namespace

void keptReq_Begin() {
    if (powerDown_IsByIgnition()) return pers_KeepServices();
    kept() = {};
}

void keptReq_KeepCall(const CallRequestRecord& request) {
    if (!isOfUser(request.serviceKind)) return;
    const SignallingItem& item = request.item;
    kept().serviceKind = request.serviceKind;
    kept().call = {.requester = request.client.requester,
                   .notice = request.client.notice,
                   .channel = request.channel,
                   .callClass = request.callClass,
                   .levelCheck = request.levelCheck,
                   .itemKind = item.itemKind,
                   .record = item.record,
                   .options = item.options,
                   .number = item.number,
                   .digits = item.digits};
    if (item.text) baseLib_Strlcpy(kept().call.text, item.text, sizeof kept().call.text);
}

void keptReq_KeepText(const OutgoingText& text) {
    if (isOfApplication(text.requester)) return;
    kept().serviceKind = SERVICE_TEXT;
    kept().text = {.requester = text.requester,
                   .channel = text.channel,
                   .number = text.number,
                   .toGroup = text.toGroup};
    KeptText& copy = kept().text;
    copy.addressLength = text.address.copy(copy.address, sizeof copy.address);
    copy.length = text.text.copy(copy.text, sizeof copy.text);
}

void keptReq_KeepStatus(const OutgoingStatus& status) {
    if (isOfApplication(status.requester)) return;
    kept().serviceKind = SERVICE_STATUS;
    kept().status = status;
}

void keptReq_AfterStart() {
    if (sysman_GoesOn() && kept().serviceKind != SERVICE_NONE)
        return baseLib_TimeoutArm(&self.listen, LISTENS_MS);
    kept() = {};
}
