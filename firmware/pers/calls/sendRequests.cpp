#include "pers/calls/sendRequests.h"

#include <cstring>

#include "cp/channel/presentChannel.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/persDmr.h"
#include "pers/core/serialReports.h"
#include "pers/interface/dialMessages.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/monitorLevel.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint8_t LAST_PLACE = 100;

void refuse(Requester requester, uint32_t route) {
    pers_PostRequest1c17(
        requester, SendOutcome{.outcome = CALL_FAILED, .value = CALL_NONE_TO_MAKE, .route = route});
}

Requester receiverOf(const PersMessage& message) {
    return {message.receiverUnit, message.receiverHost};
}

// The text of a message may fill its field.
template <size_t Size>
struct EndedText {
    char text[Size + 1] = {};
    explicit EndedText(const char (&field)[Size]) { memcpy(text, field, Size); }
};

// On a channel without a list of calls by DTMF.
bool signalsByTonesOnly() {
    uint16_t profile, dtmf;
    return pers_GetSelectedItem(&profile) && !dbGet_FindDtmf(profile, &dtmf) &&
           dbGet_Kind(profile) == PROFILE_KIND_TONE_SIGNALLING;
}

}  // namespace

void pers_OnSendRequest283e(const SendRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    const EndedText dialled(request.text);
    if (dmrCall_OnDigitsRequest(requester, request.channel, request.sendKind, dialled.text)) return;
    switch (request.sendKind) {
        case DIAL_ADDRESS:
            return callReq_Kind25({requester, nullptr, SEND_ROUTE_CALL}, request.channel,
                                  dialled.text, request.parameter);
        case DIAL_TONES:
            return sendJob_SubmitText({requester, nullptr, SEND_ROUTE_TONES}, request.channel,
                                      JOB_CONNECTS, dialled.text);
    }
    refuse(requester, request.sendKind);
}

void pers_OnSendRequest1c16(const StoredSendRequest& request) {
    const bool isCall = request.source == CALL_OF_CHANNEL || request.source == CALL_OF_SIGNALLING;
    if (request.source >= CALL_OF_NOTHING) return refuse(receiverOf(request), SEND_ROUTE_NONE);
    const SendRoute route = isCall ? SEND_ROUTE_CALL : SEND_ROUTE_TONES;
    if (request.place > LAST_PLACE) return refuse(receiverOf(request), route);
    if (!isCall) {
        return sendJob_SubmitStored(
            {pers_RequesterOf(request), nullptr, route}, request.channel, request.place,
            request.source == CALL_OF_PROFILE ? JOB_CONNECTS : JOB_DISCONNECTS);
    }
    const auto call = request.source == CALL_OF_CHANNEL ? callReq_Kind22 : callReq_Kind21;
    call({receiverOf(request), nullptr, route}, request.channel, request.place, request.level);
}

void sdl_OnCommand(const SerialDialRequest& request) {
    enum { SELECTIVE_CALL, TONES, DMR_CALL = 5 };
    const Requester requester = receiverOf(request);
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    const EndedText dialled(request.text);
    const SerialReports& port = sysman_SerialReports();
    switch (request.commandKind) {
        case SELECTIVE_CALL:
            return callReq_Kind26({requester, port.callDone}, channel, dialled.text);
        case TONES: {
            const CallClient client{requester, port.tonesDone};
            if (signalsByTonesOnly())
                return callReq_Kind25(client, channel, dialled.text, CALL_LEVEL_NONE);
            return sendJob_SubmitText(client, channel, JOB_DIALS, dialled.text);
        }
        case DMR_CALL:
            dmrCall_StartFromDigits(requester, dialled.text);
    }
}

bool pers_SendStoredRequest(const CallClient& client, ChannelEntry channel, uint16_t record,
                            uint8_t level, uint32_t manner) {
    if (client.notice == SEND_ROUTE_CALL) callReq_Kind29(client, channel, record, level, manner);
    if (client.notice == SEND_ROUTE_TONES)
        sendJob_SubmitStored(client, channel, record, JOB_CONNECTS);
    return client.notice != SEND_ROUTE_NONE;
}
