#include "pers/channel/cpSend.h"

#include <utility>

#include "cp/channel/channelParams.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/activityRequests.h"
#include "pers/core/persNotices.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "rf/receiver/rxLevel.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t JUST_FREED_MS = 200;

constinit struct {
    bool channelBusy;
    uint64_t busyMs, freedMs;  // the latest change to each
    bool bringsData, bringsCall;
    uint64_t spokenMs;  // the latest end of speech, or of a carrier that was more than a message
    uint64_t talkedMs;  // the same, but for calls by tones
} self{};

template <class Request>
uint8_t send(uintptr_t owner, const ChannelUserOps& ops, uint8_t flags, TransmitKind txKind,
             const Request& content) {
    const uint8_t user = pers_ChanUserAlloc(owner, ops);
    auto* request = osHeap_New<Request>();
    *request = content;
    static_cast<TaskMessageBody&>(*request) = {sizeof(Request), Request::ID, MSG_KIND_HEAP_BODY};
    request->txKind = txKind;
    request->key = user;
    request->flags = flags;
    pers_ChanUserSetRequest(user, *request);
    pers_ChanSendOrQueue(user, request);
    return user;
}

uint8_t flagsOf(TransmitPath path, bool report, bool emergency) {
    return txRequest_PathFlags(path) | (report ? TX_REQUEST_REPORT : 0) |
           (emergency ? TX_REQUEST_EMERGENCY : 0);
}

// --- The channel, when a scan may have it

void chanUserHooks_OnSelection(ChannelSelection result) {
    if (result == SELECTION_SAME) return pers_ChanGateFlush();
    pers_ChanGateRelease();
}

ChannelAnswer chanUserHooks_RequestChannel() {
    switch (pers_RequestAnyChannelSelection(chanUserHooks_OnSelection)) {
        case SELECTION_SAME:
            return CHANNEL_IS_THERE;
        case SELECTION_PENDING:
            return CHANNEL_COMES;
        case SELECTION_OTHER:
        case SELECTION_REFUSED:
            break;
    }
    return CHANNEL_DENIED;
}

void chanUserHooks_Cancel() {
    pers_ChanGateRelease();
    pers_CancelPendingSelection(chanUserHooks_OnSelection);
}

void confirmFree() { osMsg_SendEvent(TASK_ID_PERS, NOTICE_CHANNEL_FREE); }
void chanUserHooks_CancelAndConfirm() {
    chanUserHooks_Cancel();
    sysman_SerialReports().deferCallEnd(confirmFree);
}

}  // namespace

uint8_t cpReq_SendPlain(uintptr_t owner, const ChannelUserOps& ops, bool report, bool emergency,
                        TransmitKind txKind) {
    return send(owner, ops, flagsOf(PATH_SPEECH, report, emergency), txKind, TxRequest{});
}
uint8_t cpReq_SendBlock24(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const SignallingItem& item, TransmitKind txKind, bool emergency) {
    TxSignallingRequest request{};
    request.item = item;
    return send(owner, ops, flagsOf(PATH_SIGNALLING, report, emergency), txKind, request);
}
uint8_t cpReq_SendBlock40(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const DataSendBlock& block, TransmitKind txKind, bool emergency) {
    TxDataRequest request{};
    request.block = block;
    const TransmitPath path = block.dataKind == DATA_TIMED ? PATH_TIMED : PATH_SIGNALLING;
    return send(owner, ops, flagsOf(path, report, emergency), txKind, request);
}
uint8_t cpReq_SendBlock20(uintptr_t owner, const ChannelUserOps& ops, bool report,
                          const ToneSendBlock& block, TransmitKind txKind, bool emergency) {
    TxToneRequest request{};
    request.block = block;
    return send(owner, ops, flagsOf(PATH_SIGNALLING, report, emergency), txKind, request);
}

void chanUserHooks_Install() {
    pers_ChanUserInit({
        .request = chanUserHooks_RequestChannel,
        .cancel = chanUserHooks_Cancel,
        .cancelAndConfirm = chanUserHooks_CancelAndConfirm,
        .isInUse = pers_IsChannelActivityOn,
    });
}

void normalMode_InitLinkModules() {
    self.channelBusy = false;
    chanUserHooks_Install();
    linkSlot_LoadConfiguration();
}

bool dataMode_IsOn() { return self.channelBusy; }
bool dataMode_IsCarrierOn(ChannelEntry channel) {
    return dbGet_IsSimplex(channel) && rx_IsAtOpenLevel(ctxParam_RxFrequency());
}
bool dataMode_WasJustOn() {
    return self.channelBusy || osClock_Milliseconds() - self.freedMs < JUST_FREED_MS;
}
uint64_t dataMode_SinceMs() {
    return osClock_Milliseconds() - (self.channelBusy ? self.busyMs : self.freedMs);
}
uint64_t dataMode_SpokenMs() { return self.spokenMs; }
uint64_t dataMode_TalkedMs() { return self.talkedMs; }
void dataMode_OnSpeechSent() { self.spokenMs = self.talkedMs = osClock_Milliseconds(); }
void dataMode_OnStart() {
    if (!std::exchange(self.channelBusy, true)) {
        self.busyMs = osClock_Milliseconds();
        self.bringsData = self.bringsCall = false;
    }
    emergRepeat_OnChannelBusy();
    emergencyCycle_OnChannelBusy();
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_CHANNEL_BUSY);
}
void dataMode_OnData() { self.bringsData = true; }
void dataMode_OnCall() { self.bringsCall = true; }
void dataMode_OnEnd() {
    constexpr uint32_t LONGEST_REPORT_MS = 3000;  // with a repeater's hang time
    if (std::exchange(self.channelBusy, false)) {
        self.freedMs = osClock_Milliseconds();
        const bool isShort = self.freedMs - self.busyMs < LONGEST_REPORT_MS;
        const bool isReport = self.bringsData && isShort;
        if (!isReport) self.spokenMs = self.freedMs;
        if (!isReport && !(self.bringsCall && isShort)) self.talkedMs = self.freedMs;
    }
    sigTx_Retry(false);
    emergRepeat_OnChannelFree();
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_CHANNEL_FREE);
}

void emergencyHost_OnCpEvent() {
    if (pers_AreBothFlagsSet()) emergencyChannel_OnHostReady();
}
