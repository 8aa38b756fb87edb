#include "pers/channel/channelJobs.h"

#include <algorithm>
#include <span>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/receivedCall.h"
#include "pers/channel/activityList.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/callMessages.h"
#include "pers/messages/dataRequest.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/toneSend.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint8_t MOST_QUEUED = 50;
constexpr uint8_t LEVELS = 8;

enum ServiceResult : uint32_t {  // besides the reasons of a failed activity
    SERVICE_DONE = 0,            // its owner knows
    SERVICE_REFUSED = 1,
    SERVICE_WITHOUT_CHANNEL = 5,
};

enum ServiceFlags : uint8_t {
    SVC_NEEDS_SELECTION = 0x01,
    SVC_NEEDS_CHANNEL = 0x02,
    SVC_UNIQUE = 0x04,
    SVC_HANDS_OVER = 0x08,  // its channel, to the next one of its kind
    SVC_ALWAYS_NESTS = 0x10,
    SVC_TAKES_IND22 = 0x20,
    SVC_TAKES_IND23_27 = 0x40,  // about the user's channel
};

struct ServiceKindRow {
    uint8_t serviceKind;
    uint8_t rank;  // the higher one goes first
    uint8_t flags;
    uint8_t priority;  // of its channel activity
};
// Most have to be on their channel, where no scan takes the radio away; some also hold it.
constexpr uint8_t ON_CHANNEL = SVC_NEEDS_SELECTION;
constexpr uint8_t HOLDS_CHANNEL = SVC_NEEDS_SELECTION | SVC_NEEDS_CHANNEL;
constexpr ServiceKindRow kinds[] = {
    // Nobody starts 3, 12 and 20. A message gives its channel back while a call is still shown: the
    // next call may wait for that.
    {SERVICE_NONE, 0, 0, 0},
    {SERVICE_PLAIN, 3, 0, 0},
    {SERVICE_STATUS, 1, HOLDS_CHANNEL, 4},
    {3, 1, HOLDS_CHANNEL, 4},
    {SERVICE_TEXT, 1, HOLDS_CHANNEL, 4},
    {SERVICE_POSITION_ASKED_FOR, 1, ON_CHANNEL, 4},
    {SERVICE_POSITION_PERIODIC, 1, HOLDS_CHANNEL, 4},
    {SERVICE_POSITION_WITH_SPEECH, 2, SVC_ALWAYS_NESTS, 5},
    {SERVICE_POSITION_EMERGENCY, 9, 0, 8},
    {SERVICE_POSITION_EMERGENCY_REPEATED, 9, HOLDS_CHANNEL, 8},
    {SERVICE_SERIAL_MESSAGE, 1, HOLDS_CHANNEL, 4},
    {SERVICE_DMR_ALERT, 1, HOLDS_CHANNEL, 4},
    {12, 9, HOLDS_CHANNEL, 8},
    {SERVICE_DMR_CHECK, 1, HOLDS_CHANNEL, 4},
    {SERVICE_DMR_MONITOR, 1, HOLDS_CHANNEL, 4},
    {SERVICE_DMR_INHIBIT, 1, HOLDS_CHANNEL, 4},
    {SERVICE_DMR_UNINHIBIT, 1, HOLDS_CHANNEL, 4},
    {SERVICE_DMR_CALL, 3, HOLDS_CHANNEL, 5},
    {SERVICE_DMR_LINK_CALL, 3, HOLDS_CHANNEL, 5},
    {SERVICE_DMR_OTHER_CALL, 3, HOLDS_CHANNEL, 5},
    {20, 1, HOLDS_CHANNEL, 5},
    {SERVICE_CALL_STORED, 3, ON_CHANNEL, 5},
    {SERVICE_CALL_OF_CHANNEL, 3, ON_CHANNEL, 5},
    {SERVICE_CALL_CLOSING, 5, ON_CHANNEL, 5},
    {SERVICE_CALL_BURST, 3, ON_CHANNEL, 5},
    {SERVICE_CALL_DIALLED, 3, ON_CHANNEL, 5},
    {SERVICE_CALL_TEXT, 3, ON_CHANNEL, 5},
    {SERVICE_CALL_DISABLED, 5, ON_CHANNEL, 5},
    {SERVICE_CALL_LIVE, 3, ON_CHANNEL | SVC_HANDS_OVER, 5},
    {SERVICE_CALL_DEFINED, 3, ON_CHANNEL, 5},
    {SERVICE_CALL_EMERGENCY, 9, ON_CHANNEL, 8},
    {SERVICE_EMERGENCY_CHANNEL, 8, HOLDS_CHANNEL | SVC_HANDS_OVER, 8},
    {SERVICE_SHORT_TRANSMISSION, 3, ON_CHANNEL | SVC_UNIQUE, 5},
    {SERVICE_TONES, 3, HOLDS_CHANNEL | SVC_HANDS_OVER, 5},
    {SERVICE_OTHER_TONES, 3, 0, 5},
    {SERVICE_TALK_KEY, 3, ON_CHANNEL, 5},
    {SERVICE_RECEIVED_FIRST, 3, 0, 5},
    {SERVICE_RECEIVED_TO_GROUP, 3, 0, 5},
    {SERVICE_RECEIVED_TO_ALL, 3, 0, 5},
    {SERVICE_RECEIVED_PRIORITY, 3, 0, 5},
    {SERVICE_RECEIVED_EMERGENCY, 3, 0, 5},
    {SERVICE_RECEIVED_ALARM, 3, 0, 5},
    {SERVICE_RECEIVED_LAST, 3, 0, 4},
    {SERVICE_CALLER_SHOWN, 2, SVC_ALWAYS_NESTS, 5},
    {SERVICE_USER_CHANNEL, 10, SVC_TAKES_IND23_27, 0},
    {SERVICE_SCAN, 10, SVC_TAKES_IND23_27, 0},
    {SERVICE_SCAN_END, 10, SVC_TAKES_IND23_27, 0},
    {SERVICE_RECEIVED_OTHER, 3, 0, 5},
};
static_assert(table_IsIndexedBy(&ServiceKindRow::serviceKind, kinds));
static_assert(std::size(kinds) == SERVICE_KINDS);

struct Service {
    ServiceKind serviceKind;
    ChannelEntry channel;
    Requester requester;
    void* data;
    ServiceHandlers handlers;
    uint8_t flags;  // ServiceFlags
    uint8_t channelSlot = ACT_NO_SLOT;
    bool starting;
    bool awaitsSelection;
    bool awaitsTransmitter;
    bool ending;
    bool indicationTaken;
    uint64_t startMs;
    Indication pendingIndication;  // of the service above, for when it has ended
    uint32_t result;               // also one that waits until the service above has ended
};

constinit struct {
    Service* queue[MOST_QUEUED];  // by rank
    uint8_t queued;
    Service* levels[LEVELS];
    uint8_t level;
    uint32_t aborted;  // so far
    bool answersQueries;
    SoftTimer* untilAnswered;
} self{};

Service*& current() { return self.levels[self.level]; }
Service* next() { return self.queued == 0 ? nullptr : self.queue[0]; }
const ServiceKindRow& rowOf(const Service& service) { return kinds[service.serviceKind]; }

bool svc_Arbitrate();

// --- The queue

bool isDmrCall(const Service& service) {
    return service.serviceKind >= SERVICE_DMR_CALL && service.serviceKind <= SERVICE_DMR_OTHER_CALL;
}

bool isCall(const Service& service) {  // of the user's own
    return isDmrCall(service) || pers_IsOwnCall(service.serviceKind);
}

// An alert waits until nothing else is to be shown, and holds up nobody.
bool goesBefore(const Service& service, const Service& other) {
    const auto isAlert = [](const Service& any) {
        return any.serviceKind == SERVICE_RECEIVED_LAST;
    };
    if (isAlert(service) || isAlert(other)) return !isAlert(service);
    return rowOf(service).rank > rowOf(other).rank;
}

bool svc_Enqueue(Service* service) {
    if (self.queued == MOST_QUEUED) return false;
    Service** end = self.queue + self.queued++;
    Service** place = std::find_if(
        self.queue, end, [&](const Service* other) { return goesBefore(*service, *other); });
    std::copy_backward(place, end, end + 1);
    *place = service;
    return true;
}

Service* dequeue(uint8_t index = 0) {
    Service* service = self.queue[index];
    std::copy(self.queue + index + 1, self.queue + self.queued--, self.queue + index);
    return service;
}

bool isText(const Service& service) {
    return service.serviceKind == SERVICE_TEXT || service.serviceKind == SERVICE_SERIAL_MESSAGE;
}
bool isPosition(ServiceKind serviceKind) {
    return serviceKind == SERVICE_POSITION_ASKED_FOR || serviceKind == SERVICE_POSITION_PERIODIC;
}

// --- The end of a service

void svc_Free(Service* service) {
    for (Service*& level : self.levels) {
        if (level == service) level = nullptr;
    }
    const bool comesBack = isPosition(service->serviceKind);
    if (comesBack || isCall(*service) || pers_IsChannelChoice(service->serviceKind)) {
        osMsg_Call<linkSlot_Replay>(TASK_ID_PERS);
    }
    const auto releaseData = service->handlers.releaseData;
    if (!releaseData || releaseData(service->data)) osHeap_Free(service->data);
    osHeap_Free(service);
}

void svc_Finish(Service* service, uint32_t result) {
    if (service->handlers.end) service->handlers.end(service->requester, service->data, result);
    svc_Free(service);
}

void svc_Reject(Service* service) {
    if (service->handlers.rejected) service->handlers.rejected(service->requester, service->data);
    svc_Free(service);
}

bool svc_StartNext();
void startWaiting() { svc_StartNext(); }
void svc_EndAtBase();

// The service below goes on, with what it has missed.
void svc_Pop();
void resumeCurrent() {
    Service* service = current();
    if (!service) return svc_Pop();
    if (service->result != SERVICE_DONE) return svc_EndCurrent(service->result);
    const Indication indication = std::exchange(service->pendingIndication, INDICATION_NONE);
    if (indication != INDICATION_NONE && pers_RaiseIndication(indication)) return;
    if (service->indicationTaken) {
        return self.level == 0 ? svc_EndAtBase() : svc_EndCurrent(SERVICE_DONE);
    }
    svc_Arbitrate();
}

void svc_Pop() {
    if (self.level == 0) return osMsg_Call<startWaiting>(TASK_ID_PERS);
    self.level--;
    resumeCurrent();
}

void svc_AbortCurrent(uint32_t result) {
    self.aborted++;
    svc_Finish(std::exchange(current(), nullptr), result);
    if (!current()) svc_Pop();  // else its owner has started another one
}

void svc_OnSelectionResult(ChannelSelection result);

void svc_OnChannelReleased(uint8_t, Requester, uintptr_t argument) {
    auto* service = reinterpret_cast<Service*>(argument);
    service->channelSlot = ACT_NO_SLOT;
    if (service->flags & SVC_NEEDS_SELECTION) pers_CancelPendingSelection(svc_OnSelectionResult);
    if (service->result == SERVICE_DONE) {
        svc_Free(service);
    } else {
        svc_Finish(service, service->result);
    }
    svc_Pop();
}

// --- Its channel

Service* ownerOf(uint8_t slot) {
    for (Service* service : self.levels) {
        if (service && service->channelSlot == slot) return service;
    }
    return nullptr;
}

// What follows a transmission closely waits for its end. An emergency asks again by itself. On DMR
// the radio's own report may wait for others or for its answer, and PTT would wait with the
// newcomer: the report comes later then.
bool awaitTransmitter(Service* service) {
    const bool awaitsSpeech = isDmrCall(*service) || (pers_IsMessage(service->serviceKind) &&
                                                      dbGet_IsDmrChannel(service->channel));
    service->awaitsTransmitter = service->starting && pers_IsChannelBusy() &&
                                 (awaitsSpeech || !linkSlot_AnyBusy()) &&
                                 service->serviceKind != SERVICE_EMERGENCY_CHANNEL;
    const bool isReport = !pers_ChanUserAnyBut(TX_KIND_OWN_DATA);
    if (service->awaitsTransmitter && isReport && dbGet_IsDmrChannel(service->channel)) {
        dmrConv_PostAbortData();
    }
    return service->awaitsTransmitter;
}

void onChannelLost(uint8_t slot, uint32_t reason) {
    Service* service = ownerOf(slot);
    if (!service) return;
    service->channelSlot = ACT_NO_SLOT;
    if (reason == ACT_FAILED_BUSY && awaitTransmitter(service)) return;
    if (service == current()) return svc_EndCurrent(reason);
    service->result = reason;
}

// The user's choice or call comes right behind the radio's own position report. One that only waits
// for its turn on the channel ends now.
bool awaitOwnReport(Service* service) {
    const bool isReport = pers_IsChannelHeld() && !pers_ChanUserAnyBut(TX_KIND_OWN_DATA);
    const ServiceKind kind = service->serviceKind;
    const bool isUsers = pers_IsChannelChoice(kind) || pers_IsOwnCall(kind);
    if (!isUsers || !isReport) return false;
    if (!pers_IsChannelActivityOn()) pers_ChanGateReset();
    return service->awaitsTransmitter = true;
}

void start(Service* service) {
    if (service->indicationTaken) return;  // it was over before its channel came
    if (awaitOwnReport(service)) return;
    service->starting = false;
    service->startMs = osClock_Milliseconds();
    if (isCall(*service)) osMsg_Call<linkSlot_Replay>(TASK_ID_PERS);  // when it has started
    if (service->handlers.start) service->handlers.start(service->data);
    svc_Arbitrate();
}

constexpr ActivityOps activityOps = {
    .active =
        [](uint8_t slot, Requester) {
            Service* service = ownerOf(slot);
            if (service && service->starting) start(service);
        },
    .aborted = [](uint8_t slot, uint32_t reason, Requester) { onChannelLost(slot, reason); },
    .finished = [](uint8_t slot, Requester, Requester) { onChannelLost(slot, SERVICE_REFUSED); },
};

void requestChannel(Service* service) {
    ChannelEntry valid;
    if (!dbGet_IsChannel(service->channel, &valid)) {
        return svc_AbortCurrent(SERVICE_WITHOUT_CHANNEL);
    }
    CurrentActivityInfo info{};
    pers_FillCurrentEntry(&info);
    const SubmitResult result = pers_SubmitChannelActivity(
        {
            .priority = std::max(rowOf(*service).priority, info.priority),
            .requester = service->requester,
            .mandatory = service->serviceKind != SERVICE_EMERGENCY_CHANNEL,
            .ops = &activityOps,
        },
        service->channel, &service->channelSlot);
    if (result == SUBMIT_REFUSED && !awaitTransmitter(service)) svc_AbortCurrent(SERVICE_REFUSED);
}

void svc_OnSelectionResult(ChannelSelection result) {
    Service* service = current();
    if (!service || !std::exchange(service->awaitsSelection, false)) return;
    switch (result) {
        case SELECTION_PENDING:
            service->awaitsSelection = true;
            return;
        case SELECTION_REFUSED:
            return svc_AbortCurrent(SERVICE_REFUSED);
        case SELECTION_OTHER:
            service->flags |= SVC_NEEDS_CHANNEL;
            break;
        case SELECTION_SAME:
            break;
    }
    // Whoever types digits while he talks holds the channel already. An analog channel's message
    // waits there for the end of his speech.
    const bool joinsSpeech = result == SELECTION_SAME && linkSlot_AnyBusy() &&
                             (service->serviceKind == SERVICE_TONES ||
                              (isText(*service) && !dbGet_IsDmrChannel(service->channel)));
    if (service->flags & SVC_NEEDS_CHANNEL && !joinsSpeech) return requestChannel(service);
    start(service);
}

// False: it could not start.
bool svc_StartNext() {
    if (current() || self.queued == 0) return false;
    const uint32_t aborted = self.aborted;
    Service* service = current() = dequeue();
    service->starting = service->awaitsSelection = true;
    ChannelEntry valid;
    if (!(service->flags & SVC_NEEDS_SELECTION)) {
        svc_OnSelectionResult(SELECTION_SAME);
    } else if (dbGet_IsChannel(service->channel, &valid)) {
        svc_OnSelectionResult(
            pers_RequestChannelSelection(service->channel, svc_OnSelectionResult));
    } else {
        svc_AbortCurrent(SERVICE_WITHOUT_CHANNEL);
    }
    return aborted == self.aborted;
}

// --- A newcomer against the current service

ArbitrateAnswer svc_AskCurrent(const Service& newcomer) {
    const Service& service = *current();
    // Its call may stay on the display for a while yet, and with others' speech for long. Neither a
    // call for help nor the user's choice of another unit or channel waits for that.
    const bool endsCall = newcomer.serviceKind == SERVICE_RECEIVED_ALARM ||
                          newcomer.serviceKind == SERVICE_EMERGENCY_CHANNEL ||
                          newcomer.serviceKind == SERVICE_DMR_CALL ||
                          pers_IsChannelChoice(newcomer.serviceKind);
    if (service.ending && endsCall) pers_QueryType6RequestLock();
    if (service.ending || service.starting) return ARBITRATE_WAIT;
    if (newcomer.flags & SVC_ALWAYS_NESTS) return ARBITRATE_NEST;
    const auto arbitrate = service.handlers.arbitrate;
    return arbitrate ? arbitrate(true, newcomer.serviceKind, service.data) : ARBITRATE_WAIT;
}

bool nest(Service* newcomer) {
    if (self.level == LEVELS - 1) {
        sysErr_Record(305, newcomer->serviceKind);
        return true;
    }
    if (newcomer->flags & SVC_HANDS_OVER && newcomer->channel == current()->channel) {
        newcomer->flags &= ~(SVC_NEEDS_SELECTION | SVC_NEEDS_CHANNEL);
    }
    // As with PTT: the service below holds the channel until this one is over, and until the call
    // has left the display.
    if (isDmrCall(*newcomer)) {
        newcomer->flags &= ~SVC_NEEDS_CHANNEL;
        actList_RaisePriority(current()->channelSlot, rowOf(*newcomer).priority);
    }
    self.level++;
    return svc_StartNext();
}

// --- Messages beneath a call in which nobody talks: it may be shown for a minute yet

// Nothing about these is to be shown. The outcome of others waits until the display is free.
bool isUnseen(const Service& service) { return isText(service) || isPosition(service.serviceKind); }
bool mayBeBeneath(const Service& service) {
    const ServiceKind kind = service.serviceKind;
    if (isPosition(kind)) return !dbGet_IsDmrChannel(current()->channel);
    return isText(service) || kind == SERVICE_STATUS ||
           (kind >= SERVICE_DMR_ALERT && kind <= SERVICE_DMR_UNINHIBIT);
}

bool isOnScan() { return actList_Head().activityKind == ACT_KIND_SCAN; }

// The radio is there already, or has a call on all repeaters of a voting list, of which nobody is
// heard. While it transmits, a scan can't be held there.
bool isOnChannel(ChannelEntry channel) {
    CurrentActivityInfo info;
    ChannelEntry wanted;
    if (persScan_IsActive() && pers_IsChannelBusy()) return false;
    if (!dbGet_IsChannel(channel, &wanted) || !pers_IsHeadActiveOnTarget()) return false;
    if (!pers_FillCurrentEntry(&info)) return false;
    const bool standsNowhere = info.channelState == CHANNEL_STATE_SCANNING;
    return wanted == (standsNowhere ? radioSvc_QueryProviderValue16() : info.channel);
}

// On analog channels a message waits for a pause by itself. A call of the user's own lasts until
// nobody has talked for long.
bool mayHaveMessageBeneath(const Service& shown) {
    const bool isReceived = pers_IsReceivedCall(shown.serviceKind);
    const bool isOwnSent =
        pers_IsOwnCall(shown.serviceKind) && !callSess_Current(SESSION_LOCAL) && !toneSend_IsBusy();
    if (!dbGet_IsDmrChannel(shown.channel)) return isReceived || isOwnSent;
    return isReceived && !rxCall_DoOthersTalk() && (rxCall_RingsOn() || !callFlag_IsActive());
}

bool hasPlaceBeneath() {
    const Service& shown = *current();
    if (!mayHaveMessageBeneath(shown)) return false;
    if (shown.starting || shown.indicationTaken || shown.ending) return false;
    const std::span below(self.levels, self.level);
    // On DMR, too, a report may have been there before the call.
    return std::ranges::all_of(below, [](const Service* service) {
        return service && service->indicationTaken &&
               (isUnseen(*service) || mayBeBeneath(*service));
    });
}

// From then on it is as if the call had come while the message was under way. The next one takes
// the place of what is unseen, and holds the channel as that did. To report on another channel, the
// radio leaves a call by tones for a moment, as it does without one.
bool startBeneath() {
    constexpr uint8_t MOST_SHOWN_LATER = 3;
    if (!current() || !hasPlaceBeneath()) return false;
    Service** below = self.level == 0 ? nullptr : self.levels + self.level - 1;
    const bool takesPlace = below && isUnseen(**below);
    Service** end = self.queue + self.queued;
    Service** first = std::find_if(self.queue, end, [&](const Service* service) {
        const bool waits = !isUnseen(*service) && self.level - takesPlace >= MOST_SHOWN_LATER;
        return !mayBeBeneath(*service) || !waits;
    });
    if (first == end || !mayBeBeneath(**first)) return false;
    if (!isOnChannel((*first)->channel)) {
        if (persScan_IsActive() || first != self.queue || !isPosition((*first)->serviceKind)) {
            return false;
        }
        nest(*first);
        return true;
    }
    Service* message = dequeue(static_cast<uint8_t>(first - self.queue));
    if (takesPlace) {
        message->channelSlot = (*below)->channelSlot;
        svc_Free(*below);
        *below = message;
    } else {
        self.levels[self.level + 1] = std::exchange(current(), message);
        self.level++;
    }
    if (isOnScan()) {
        message->flags &= ~SVC_NEEDS_SELECTION;
        message->starting = true;
        requestChannel(message);
    } else {
        start(message);
    }
    return true;
}
void svc_StartBeneath() { startBeneath(); }

bool svc_Arbitrate() {
    Service* newcomer = next();
    if (!newcomer) return false;
    if (!current()) return true;
    if (startBeneath()) return true;
    const uint8_t rank = rowOf(*newcomer).rank;
    if (rank < rowOf(*current()).rank && rank != 2) return true;
    const ArbitrateAnswer answer = svc_AskCurrent(*newcomer);
    if (!current() || current()->ending || newcomer != next()) return true;  // that was enough
    switch (answer) {
        case ARBITRATE_YIELD:
            pers_RaiseIndication(INDICATION_MAKE_WAY);
            return true;
        case ARBITRATE_WAIT:
            return true;
        case ARBITRATE_NEST:
            return nest(newcomer);
        case ARBITRATE_REJECT:
            svc_Reject(dequeue());
            return false;
    }
    return true;
}

void arbitrateAgain() { svc_Arbitrate(); }

// On an analog channel it may have gone out, and only wait for its answer.
void endMessage() {
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
    osMsg_Call<dataReq_StopWaiting>(TASK_ID_PERS);
}

// Whoever talks means his own channel, not the one to which the radio has gone to report. Where a
// tone burst opens the receivers, none can go out amid a report, and nobody would hear him.
bool isInWayOfSpeech() {
    return isPosition(pers_CurrentServiceKind()) &&
           (persScan_IsActive() || current()->channel != pers_GetLastUserTarget() ||
            cpSvcLink_ReadFlagOfIndex(current()->channel));
}

// Nobody talks in an alarm or an alert, so neither is over before the user has seen it.
bool isReceivedSpeech(const Service& service) {
    return pers_IsReceivedCall(service.serviceKind) &&
           service.serviceKind != SERVICE_RECEIVED_ALARM &&
           service.serviceKind != SERVICE_RECEIVED_LAST;
}

// PTT right behind a call is for whom that calls, not for the whole channel. In an emergency calls
// wait for its end, and its user talks at once. False: there is no such call.
bool hurryNextCall() {
    if (emergency_GetKind() != EMERGENCY_KIND_NONE) return false;
    const Service* service = current();
    if (service && isCall(*service) && service->starting) return true;
    // One on a DMR channel also waits until the call before it is no longer shown.
    if (std::any_of(self.queue, self.queue + self.queued,
                    [](const Service* other) { return isDmrCall(*other); })) {
        svc_Arbitrate();  // speech may have brought the former call back meanwhile
        return true;
    }
    if (!next() || !isCall(*next())) return false;
    // A call that rings makes way.
    return !service || pers_IsChannelChoice(service->serviceKind) || isReceivedSpeech(*service);
}

// What the user has sent arrives, and whoever is there answers, before the channel changes, unless
// he wants to talk there.
void endMessageForChoice() {
    constexpr uint32_t ANSWERED_WITHIN_MS = 2000;
    const uint64_t ageMs = osClock_Milliseconds() - current()->startMs;
    if (ageMs >= ANSWERED_WITHIN_MS) return endMessage();
    dmrConv_PostAbortCoveredData();
    osMsg_Call<sdl_StopWaiting>(TASK_ID_PERS);
    if (!self.untilAnswered) {
        self.untilAnswered =
            osTimer_CreateFunction([] { osMsg_Call<arbitrateAgain>(TASK_ID_PERS); });
    }
    osTimer_Start(self.untilAnswered, static_cast<uint32_t>(ANSWERED_WITHIN_MS - ageMs));
}

// --- Indications

bool takesIndication(const Service& service, Indication indication) {
    // The call that has just made way says these, before its successor has begun.
    if (indication == INDICATION_LOCK_FREE || indication == INDICATION_CALL_ENDED)
        return !service.starting;
    if (indication == INDICATION_DMR_CALL_OVER && service.starting) return isDmrCall(service);
    // One that takes whatever ends would vanish before it has begun, and nobody would hear of it.
    if (service.starting && (!service.handlers.filter || isDmrCall(service))) return false;
    if (indication == INDICATION_TX_OFF) return service.flags & SVC_TAKES_IND22;
    if (indication >= INDICATION_ON_CHANNEL && indication <= INDICATION_SCAN_DONE) {
        return service.flags & SVC_TAKES_IND23_27;
    }
    return true;
}

// The next service of the same kind on the same channel goes on with it.
bool handOver(Service* service) {
    const bool may = service->flags & SVC_HANDS_OVER && !service->starting;
    if (!may || !pers_IsNextServiceSame()) return false;
    Service* successor = dequeue();
    successor->channelSlot = service->channelSlot;
    svc_Free(service);
    current() = successor;
    start(successor);
    return true;
}

void svc_EndAtBase() {
    Service* service = current();
    if (self.level != 0 || !service || !service->indicationTaken || service->ending) return;
    if (!handOver(service)) svc_EndCurrent(SERVICE_DONE);
}

// --- Groups

bool isDisplaceable(const Service& service) {
    const auto isBetween = [&](ServiceKind first, ServiceKind last) {
        return service.serviceKind >= first && service.serviceKind <= last;
    };
    return isBetween(SERVICE_STATUS, SERVICE_DMR_LINK_CALL) ||
           isBetween(SERVICE_CALL_STORED, SERVICE_CALL_EMERGENCY) ||
           isBetween(SERVICE_SHORT_TRANSMISSION, SERVICE_TALK_KEY);
}
// A message that waits for the end of others' call is wanted still, also if the user ends that.
bool isEndedWithCalls(const Service& service) {
    const bool awaitsOthers =
        pers_IsMessage(service.serviceKind) && pers_IsReceivedCall(pers_CurrentServiceKind());
    return isDisplaceable(service) && !awaitsOthers;
}

template <class Condition>
bool rejectQueued(Condition belongs) {
    Service* rejected[MOST_QUEUED];  // their owners may queue others at once
    uint8_t count = 0;
    for (uint8_t i = 0; i < self.queued;) {
        if (belongs(*self.queue[i])) {
            rejected[count++] = dequeue(i);
        } else {
            i++;
        }
    }
    std::for_each_n(rejected, count, svc_Reject);
    return count != 0;
}

uint32_t profileTypeOf(ChannelEntry channel) {
    constexpr uint32_t NO_TYPE = 7;
    ChannelEntry valid;
    return dbGet_IsChannel(channel, &valid) ? dbGet_KindOfEntry(valid) : NO_TYPE;
}

bool svc_QueryValue16(ChannelEntry* channel) {
    *channel = ENTRY_NONE;
    const auto answers = [&](const Service* service) {
        return service && service->handlers.query &&
               service->handlers.query(service->data, channel);
    };
    const auto queue = std::make_reverse_iterator(self.queue + self.queued);
    if (std::none_of(queue, std::make_reverse_iterator(self.queue), answers)) answers(current());
    return *channel != ENTRY_NONE;
}

}  // namespace

bool pers_StartService(ChannelEntry channel, ServiceKind serviceKind, Requester requester,
                       void* data, const ServiceHandlers& handlers) {
    if (!std::exchange(self.answersQueries, true)) radioSvc_SetQueryHook(svc_QueryValue16);
    auto* service = osHeap_New<Service>();
    *service = {.serviceKind = serviceKind,
                .channel = channel,
                .requester = requester,
                .data = data,
                .handlers = handlers};
    if (serviceKind == SERVICE_NONE || serviceKind >= SERVICE_KINDS) {
        svc_Finish(service, SERVICE_REFUSED);
        return false;
    }
    service->flags = rowOf(*service).flags;
    const auto isSame = [&](const Service* other) { return other->serviceKind == serviceKind; };
    const bool exists = pers_CurrentServiceKind() == serviceKind ||
                        std::any_of(self.queue, self.queue + self.queued, isSame);
    if (service->flags & SVC_UNIQUE && exists) {
        svc_Reject(service);
        return false;
    }
    if (!svc_Enqueue(service)) {
        svc_Finish(service, SERVICE_REFUSED);
        return false;
    }
    if (!current()) return svc_StartNext();
    if (service == next()) return svc_Arbitrate();
    startBeneath();  // texts don't wait with the others
    return true;
}

bool pers_RaiseIndication(Indication indication) {
    Service* service = current();
    if (!service || service->indicationTaken || !takesIndication(*service, indication)) {
        return false;
    }
    const ServiceHandlers& handlers = service->handlers;
    const IndicationAnswer answer =
        handlers.filter ? handlers.filter(indication, service->data) : INDICATION_ACCEPTED_BY_ALL;
    if (answer == INDICATION_IGNORED) return false;
    if (service != current()) return true;  // it has ended itself
    if (answer == INDICATION_ACCEPTED_BY_ALL && self.level > 0) {
        self.levels[self.level - 1]->pendingIndication = indication;
    }
    service->indicationTaken = true;
    if (handlers.onIndication) handlers.onIndication(service->data);
    if (service != current()) return true;
    // Digits that are typed amid speech don't wait for the message beneath their call.
    if (self.level == 0) {
        osMsg_Call<svc_EndAtBase>(TASK_ID_PERS);
    } else if (!linkSlot_AnyBusy() || !handOver(service)) {
        svc_EndCurrent(SERVICE_DONE);
    }
    return true;
}

void svc_OnShownCallSilent() { osMsg_Call<svc_StartBeneath>(TASK_ID_PERS); }

void pers_TellService(ServiceKind serviceKind, Indication indication) {
    if (pers_CurrentServiceKind() == serviceKind) {
        pers_RaiseIndication(indication);
        return;
    }
    for (Service* service : std::span(self.levels, self.level)) {
        if (!service || service->serviceKind != serviceKind) continue;
        service->indicationTaken = true;
        // What holds a scan only for itself lets it look at its priority channels again.
        if (service->flags & SVC_NEEDS_SELECTION) continue;
        pers_EndChannelActivity(std::exchange(service->channelSlot, ACT_NO_SLOT),
                                service->requester);
    }
    osMsg_Call<svc_StartBeneath>(TASK_ID_PERS);
}

void svc_OnTransmitterFree() {
    Service* service = current();
    if (!service) return;
    if (!std::exchange(service->awaitsTransmitter, false)) return svc_OnShownCallSilent();
    const bool awaitsChannel =
        service->flags & SVC_NEEDS_CHANNEL && service->channelSlot == ACT_NO_SLOT;
    awaitsChannel ? requestChannel(service) : start(service);
}

void svc_EndCurrent(uint32_t result) {
    Service* service = current();
    if (!service) return svc_Pop();
    service->result = result;
    if (std::exchange(service->ending, true)) return;
    const auto argument = reinterpret_cast<uintptr_t>(service);
    const bool releases = pers_EndChannelActivity(service->channelSlot, service->requester,
                                                  {svc_OnChannelReleased, argument});
    if (!releases) svc_OnChannelReleased(ACT_NO_SLOT, service->requester, argument);
}

void pers_EndServiceBelow(ServiceKind serviceKind) {
    for (Service* service : std::span(self.levels, self.level)) {
        if (service && service->serviceKind == serviceKind) service->result = SERVICE_REFUSED;
    }
}

bool pers_WaitsForOthers(ServiceKind serviceKind) {
    if (!current()) return false;
    return current()->ending || current()->awaitsTransmitter ||
           (next() && !goesBefore({.serviceKind = serviceKind}, *next()));
}
bool pers_IsCurrentServiceEnding() { return current() && current()->ending; }
ServiceKind pers_CurrentServiceKind() { return current() ? current()->serviceKind : SERVICE_NONE; }
bool pers_IsMessageUnderWay() {
    const ServiceKind shown = pers_CurrentServiceKind();
    return pers_IsMessage(shown) ||
           ((pers_IsReceivedCall(shown) || pers_IsOwnCall(shown)) &&
            std::ranges::any_of(std::span(self.levels, self.level), [](const Service* below) {
                return below && pers_IsMessage(below->serviceKind) && !below->indicationTaken;
            }));
}
ChannelEntry pers_CurrentServiceTarget() { return current() ? current()->channel : ENTRY_NONE; }
uint32_t pers_CurrentServiceProfileType() { return profileTypeOf(pers_CurrentServiceTarget()); }
void* pers_CurrentServiceData() { return current() ? current()->data : nullptr; }
bool pers_CurrentServiceContext(Requester* requester) {
    if (current()) *requester = current()->requester;
    return current() != nullptr;
}
ServiceKind pers_NextServiceKind() { return next() ? next()->serviceKind : SERVICE_NONE; }
void* pers_NextServiceData() { return next() ? next()->data : nullptr; }
ChannelEntry pers_NextServiceTarget() { return next() ? next()->channel : ENTRY_NONE; }
bool pers_IsNextServiceSame() {
    return next() && current() && next()->serviceKind == current()->serviceKind &&
           next()->channel == current()->channel;
}

bool pers_QueryType6RequestLock() {
    return pers_CurrentServiceProfileType() == PROFILE_KIND_DMR_PROFILE &&
           pers_RunRequestCallback(0, 1);
}

void pers_AskCurrentService() {
    const Service* service = current();
    if (!service || !service->handlers.arbitrate) return;
    service->handlers.arbitrate(false, SERVICE_PLAIN, service->data);
}
void pers_KeepServices() {
    // A message that is over lies beneath the call that is shown until that ends.
    const auto keep = [](const Service* service) {
        if (!service || service->indicationTaken || !service->handlers.keep) return;
        service->handlers.keep(service->data);
    };
    std::for_each(self.queue, self.queue + self.queued, keep);
    std::for_each(self.levels, self.levels + self.level + 1, keep);
}
bool pers_AskDisplaceableService() {
    if (!current() || !isDisplaceable(*current())) return false;
    pers_AskCurrentService();
    return true;
}
bool pers_EndDisplaceableServices(ChannelEntry next) {
    const bool rejected = rejectQueued([next](const Service& service) {
        return isEndedWithCalls(service) && (next == ENTRY_NONE || service.channel != next);
    });
    return pers_AskDisplaceableService() || rejected;
}
void pers_DropWaitingDmrCall() {
    rejectQueued([](const Service& service) { return service.serviceKind == SERVICE_DMR_CALL; });
    if (current() && current()->starting) pers_RaiseIndication(INDICATION_DMR_CALL_OVER);
}
bool pers_IsDisplaceableServiceQueued() {
    return std::any_of(self.queue, self.queue + self.queued,
                       [](const Service* service) { return isDisplaceable(*service); });
}
bool pers_IsReportUnderWay() {
    const bool isPlanned = isPosition(pers_CurrentServiceKind()) || locBearer_AwaitsChannel();
    return (isPlanned || pers_ChanUserAnyActive()) && !pers_ChanUserAnyBut(TX_KIND_OWN_DATA);
}
bool pers_RefusesChannelChoice() {
    return pers_ChanUserAnyBut(TX_KIND_OWN_DATA) && !pers_IsMessageUnderWay();
}
bool pers_MakesTalkWait() {
    const Service* service = current();
    if (service && service->awaitsTransmitter && pers_IsChannelChoice(service->serviceKind)) {
        return true;
    }
    if (isInWayOfSpeech()) {
        endMessage();
        return true;
    }
    if (locBearer_IsInWayOfSpeech() || hurryNextCall()) return true;
    if (!next() || !pers_IsChannelChoice(next()->serviceKind)) return false;
    const ServiceKind kind = pers_CurrentServiceKind();
    if (pers_IsMessage(kind)) endMessage();
    if (kind == SERVICE_DMR_CALL) {
        svc_Arbitrate();  // his speech has brought back what had made way for the choice
        return true;
    }
    return pers_IsMessage(kind) || kind == SERVICE_NONE || isCall(*current()) ||
           pers_IsReceivedCall(kind) || pers_IsChannelChoice(kind);
}
ArbitrateAnswer pers_ArbitrateForMessage(ServiceKind newcomer) {
    const bool isChoice = pers_IsChannelChoice(newcomer);
    const bool isEmergency = newcomer == SERVICE_EMERGENCY_CHANNEL;
    // A call that has run on top of it may still be shown.
    if ((isChoice || isEmergency) && callFlag_IsActive()) pers_QueryType6RequestLock();
    // It had hardly begun when the emergency ended all that transmits.
    if (isEmergency) dmrConv_PostAbortData();
    if (isChoice) endMessageForChoice();
    const bool isSpeech = newcomer == SERVICE_TALK_KEY || newcomer == SERVICE_DMR_CALL;
    if (isSpeech || pers_IsReceivedCall(newcomer)) return ARBITRATE_NEST;
    // The user's own call goes before a message that only waits for a pause, or in vain.
    const bool isCall = newcomer >= SERVICE_CALL_STORED && newcomer <= SERVICE_OTHER_TONES;
    if (isCall && newcomer != SERVICE_CALL_CLOSING) osMsg_Call<dataReq_HurryAnswer>(TASK_ID_PERS);
    return ARBITRATE_WAIT;
}
void pers_EndQueuedGroupB() { rejectQueued(isReceivedSpeech); }
