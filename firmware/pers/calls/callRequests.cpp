#include "pers/calls/callRequests.h"

#include <cstring>

#include "cp/channel/presentChannel.h"
#include "cp/signalling/toneBurst.h"
#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/callers.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/replyTx.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelUsers.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/shortTx.h"
#include "pers/talk/talkKeys.h"
#include "platform/osHeap.h"
#include "settings/profiles.h"
#include "settings/signalling.h"

namespace {

struct SingleTone : AuxOwner {
    CallClient client;
};

constinit struct {
    SingleTone tone;
    bool sendsTone;
} self{};

void refuse(const CallClient& client, CallFailure reason) {
    callReq_Complete(client, CALL_FAILED, reason);
}

// False: the client has been told.
bool checkChannel(const CallClient& client, ChannelEntry channel) {
    uint16_t profile;
    if (dbGet_FindProfile(channel, &profile)) return true;
    refuse(client, CALL_NO_CHANNEL);
    return false;
}
bool checkText(const CallClient& client, const char* text) {
    if (strlen(text) <= CALL_LONGEST_TEXT) return true;
    refuse(client, CALL_NONE_TO_MAKE);
    return false;
}

CallClass classOf(bool isConversation) {
    return isConversation ? CALL_CLASS_CONVERSATION : CALL_CLASS_MESSAGE;
}

CallClass callReq_ClassForKind(ChannelEntry channel, uint32_t manner, uint8_t level) {
    uint16_t calls;
    if (persona_GetDigitalProfile(channel, &calls)) {
        if (persona_IsWordKindAllowed(channel, level)) return CALL_CLASS_SERVICE;
        if (manner == CALL_AS_MESSAGE || manner == CALL_AS_CONVERSATION) {
            return classOf(manner == CALL_AS_CONVERSATION);
        }
        return classOf(paramDb_ReadField(selectiveCall_opensCall, calls));
    }
    const uint16_t kind = dbGet_KindOfChannel(channel);
    const bool isSignalled =
        kind == PROFILE_KIND_TONE_SIGNALLING || kind == PROFILE_KIND_MDC_PROFILE;
    return isSignalled || kind == PROFILE_KIND_DMR_PROFILE ? CALL_CLASS_CONVERSATION
                                                           : CALL_CLASS_NONE;
}

CallClass callReq_ClassForKind21(ChannelEntry channel, uint16_t storedCall) {
    switch (dbGet_KindOfChannel(channel)) {
        case PROFILE_KIND_SELECTIVE_CALL:
            if (storedCall >= paramDb_RecordCount(table_storedCall)) break;
            return classOf(paramDb_ReadField(storedCall_groupCall, storedCall));
        case PROFILE_KIND_TONE_SIGNALLING:
        case PROFILE_KIND_MDC_PROFILE:
            return CALL_CLASS_CONVERSATION;
    }
    return CALL_CLASS_NONE;
}

// Its level and its class follow from the item's record.
void submitCall(const CallClient& client, ChannelEntry channel, ServiceKind serviceKind,
                SignallingItem item, uint8_t level, uint32_t manner = 0) {
    const LevelCheck levelCheck = persona_ResolveLevel(channel, level, &item);
    const CallClass callClass = item.itemKind == SIGNALLING_ITEM_STORED_CALL
                                    ? callReq_ClassForKind21(channel, item.record)
                                    : callReq_ClassForKind(channel, manner, item.number);
    if (callClass == CALL_CLASS_NONE) return refuse(client, CALL_NONE_TO_MAKE);
    callSess_SubmitRequest({client, channel, serviceKind, callClass, item, levelCheck});
}

// --- The single tone

const SingleTone& toneOf(void* data) { return *static_cast<SingleTone*>(data); }

void callReq_AuxComplete(const AuxOwner*, uint8_t user, CallOutcome outcome, CallFailure reason) {
    self.sendsTone = false;
    callReq_Complete(self.tone.client, outcome, reason);
    if (pers_CurrentServiceKind() == SERVICE_SHORT_TRANSMISSION) {
        pers_RaiseIndication(INDICATION_CALL_ENDED);
    }
    if (user != CHANNEL_USER_NONE) callPres_NotifyOver(true);
}

void callReq_AuxStart(void* data) {
    self.tone = toneOf(data);
    self.sendsTone = true;
    const auto started = [](const AuxOwner* owner, uint8_t) {
        callReq_PostProgress(self.tone.client.requester, owner->channel);
    };
    uint8_t user;
    if (!auxTx_Request(TALK_KEY_NONE, &self.tone, started, callReq_AuxComplete, &user)) {
        callReq_AuxComplete(&self.tone, user, CALL_FAILED, CALL_REFUSED);
    }
}

constexpr ServiceHandlers toneService = {
    .start = callReq_AuxStart,
    .end =
        [](Requester, void* data, uint32_t) {
            if (!self.sendsTone) refuse(toneOf(data).client, CALL_NO_CHANNEL);
        },
    .filter =
        [](Indication indication, void*) {
            const bool isOver = indication == INDICATION_CALL_ENDED && !self.sendsTone;
            return isOver ? INDICATION_ACCEPTED : INDICATION_IGNORED;
        },
    .rejected =
        [](Requester, void* data) {
            callReq_Complete(toneOf(data).client, CALL_CANCELLED, CALL_REFUSED);
        },
};

}  // namespace

void callReq_Kind21(const CallClient& client, ChannelEntry channel, uint16_t place, uint8_t level) {
    if (!checkChannel(client, channel)) return;
    uint16_t call;
    if (!dbGet_SignallingRingItemOfChannel(channel, place, &call))
        return refuse(client, CALL_NONE_TO_MAKE);
    submitCall(client, channel, SERVICE_CALL_STORED,
               callReq_Item(SIGNALLING_ITEM_STORED_CALL, channel, call), level);
}

void callReq_Kind22(const CallClient& client, ChannelEntry channel, uint16_t place, uint8_t level) {
    if (!checkChannel(client, channel)) return;
    uint16_t call;
    if (!dbGet_CallRingItem(channel, place, &call)) return refuse(client, CALL_NONE_TO_MAKE);
    submitCall(client, channel, SERVICE_CALL_OF_CHANNEL,
               callReq_Item(SIGNALLING_ITEM_DEFINED_CALL, channel, call), level);
}
void callReq_Kind22Default(CallCompletion done, Requester requester, ChannelEntry channel,
                           uint16_t place) {
    callReq_Kind22({requester, done}, channel, place);
}

void callReq_Kind23(const CallClient& client, ChannelEntry channel) {
    if (dbGet_IsDmrChannel(channel)) {
        if (!linkCall_RequestRelease()) return refuse(client, CALL_NONE_TO_MAKE);
        return callReq_Complete(client, CALL_DONE, CALL_NO_REASON);
    }
    if (!checkChannel(client, channel)) return;
    uint16_t call;
    dbGet_CallRingItem(channel, 0, &call);
    callSess_SubmitRequest({client, channel, SERVICE_CALL_CLOSING, CALL_CLASS_CLOSING,
                            callReq_Item(SIGNALLING_ITEM_OWN_ADDRESS, channel, call)});
}

void callReq_Kind24(const CallClient& client, ChannelEntry channel) {
    if (!cpSvcLink_ReadFlagOfIndex(channel)) return refuse(client, CALL_NONE_TO_MAKE);
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_SPEECH, channel);
    item.options |= sibt_OptionOf(SIBT_BEFORE_SPEECH);
    callSess_SubmitRequest({client, channel, SERVICE_CALL_BURST, CALL_CLASS_NONE, item});
}

void callReq_Kind25(const CallClient& client, ChannelEntry channel, const char* text,
                    uint8_t level) {
    if (!checkChannel(client, channel) || !checkText(client, text)) return;
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_DIALLED_CALL, channel);
    item.text = text;
    if (uint16_t calls; persona_GetDigitalProfile(channel, &calls)) {
        item.record = paramDb_ReadField(selectiveCall_textFormat, calls);
        if (item.record == 0) return callReq_Kind26(client, channel, text);  // no format to fit
    }
    submitCall(client, channel, SERVICE_CALL_DIALLED, item, level);
}

void callReq_Kind26(const CallClient& client, ChannelEntry channel, const char* text) {
    if (!checkChannel(client, channel) || !checkText(client, text)) return;
    uint16_t calls;
    if (!persona_GetDigitalProfile(channel, &calls)) return refuse(client, CALL_NONE_TO_MAKE);
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_TEXT, channel);
    item.text = text;
    callSess_SubmitRequest({client, channel, SERVICE_CALL_TEXT, CALL_CLASS_CONVERSATION, item});
}

void callReq_Kind27() {
    ChannelEntry channel;
    if (!radioSvc_IsStunnedOrKilled()) return;
    if (!dbGet_IsChannel(radioSvc_QueryProviderValue16(), &channel)) return;
    callSess_SubmitRequest({CallClient{pers_OwnRequester()}, channel, SERVICE_CALL_DISABLED,
                            CALL_CLASS_MESSAGE, replyTx_ItemOf(channel)});
}

void callReq_Kind28(const CallClient& client, ChannelEntry channel, const SigTxOps& ops) {
    if (!checkChannel(client, channel)) return;
    callSess_SubmitRequest({client, channel, SERVICE_CALL_LIVE, CALL_CLASS_CONVERSATION,
                            callReq_Item(SIGNALLING_ITEM_LIVE_TONES, channel), LEVEL_ACCEPTED,
                            &ops});
}

void callReq_Kind29(const CallClient& client, ChannelEntry channel, uint16_t definition,
                    uint8_t level, uint32_t manner) {
    if (!checkChannel(client, channel)) return;
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_DEFINED_CALL, channel, definition);
    if (manner == CALL_UNHEARD) item.options |= SIGNALLING_WITHOUT_AUDIO_PATH;
    submitCall(client, channel, SERVICE_CALL_DEFINED, item, level, manner);
}

void callReq_Kind30(const CallClient& client, ChannelEntry channel, const SignallingItem& emergency,
                    LevelCheck levelCheck) {
    if (!checkChannel(client, channel)) return;
    callSess_SubmitRequest(
        {client, channel, SERVICE_CALL_EMERGENCY, CALL_CLASS_EMERGENCY, emergency, levelCheck});
}

void callReq_AuxRequest(const CallClient& client, ChannelEntry channel) {
    uint16_t calls;
    if (!persona_GetDigitalProfile(channel, &calls)) return refuse(client, CALL_NO_CHANNEL);
    if (self.sendsTone) return refuse(client, CALL_REFUSED);
    auto* tone = osHeap_New<SingleTone>();
    *tone = {{channel}, client};
    pers_StartService(channel, SERVICE_SHORT_TRANSMISSION, client.requester, tone, toneService);
}

void callReq_OnCallControl(const CallControl& request) {
    switch (request.operation) {
        case CALL_CONTROL_ANSWER:
            return rxCall_OnCallControl();
        case CALL_CONTROL_END:
            if (linkCall_RequestRelease()) {
                callSess_StopAll();
                return dmrConv_PostLeaveCall();
            }
            // What the user has sent while an alert rang waits for its end, and is wanted still.
            if (rxCall_IsNotice() && !callFlag_IsActive()) {
                rxCall_RequestEnd(RX_END_SEEN);
                return;
            }
            sendJob_HangUp();
            callSess_StopAll();
            dmrConv_PostLeaveCall();
            return;
        case CALL_CONTROL_CANCEL:
            if (auxTx_IsBusy()) pers_RunRequestCallback(0, 1);
            pers_EndDisplaceableServices();
            sendJob_StopAll();
            return linkCall_ResetFlags();
        case CALL_CONTROL_ALERT_SEEN:
        case CALL_CONTROL_ALERT_PUT_ASIDE:
            return callSess_OnKind2Release(request.operation == CALL_CONTROL_ALERT_PUT_ASIDE);
    }
}

SignallingItem callReq_Item(SignallingItemKind itemKind, ChannelEntry channel, uint16_t record) {
    SignallingItem item{.itemKind = itemKind, .record = record, .number = CALL_LEVEL_NONE};
    if (persRxOverride_IsOnFor(channel)) item.options = SIGNALLING_WITHOUT_PREAMBLE;
    return item;
}

void callReq_PostProgress(Requester requester, ChannelEntry channel, uint8_t level,
                          LevelCheck levelCheck) {
    pers_PostFor(requester,
                 CallRequestProgress{.option = level, .progress = levelCheck, .channel = channel});
}

void callReq_OnFinished(const CallRequestRecord& request, CallOutcome outcome, CallFailure result) {
    if (request.serviceKind == SERVICE_CALL_CLOSING && outcome == CALL_DONE) {
        callFlag_EndIfSet();
        if (chanLevel_IsOpenFor(MONITOR_FOR_CALL)) chanLevel_Close(MONITOR_FOR_CALL);
    }
    callReq_Complete(request.client, outcome, result);
    if (request.callClass == CALL_CLASS_CONVERSATION)
        linkSlot_OnCallOver(request.client, outcome, result);
}

void callReq_Complete(const CallClient& client, CallOutcome outcome, CallFailure result) {
    if (client.notice != SEND_ROUTE_NONE) {
        pers_PostRequest1c17(
            client.requester,
            SendOutcome{.outcome = outcome, .value = result, .route = client.notice});
    }
    if (client.done) client.done(outcome, result);
}
