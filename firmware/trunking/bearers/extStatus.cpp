#include "trunking/bearers/extStatus.h"

#include <algorithm>
#include <utility>

#include "api/bearer/bearerStatus.h"
#include "cp/task/stunKill.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCall.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/statusAction.h"

namespace {

constexpr uint32_t RESULT_MS = 32'000;
constexpr uint32_t ALARM_RESULT_MS = 5000;  // a call for help waits for it
constexpr uint32_t FETCH_AGAIN_MS = 1000;

struct Sending {
    BearerStatusSend message;
    void (*tell)(TrunkEvent event);
};

struct Received {
    BearerMessageIds listed;
    BearerMessageIds answered;   // of those
    BearerMessageIds postponed;  // those, too, since the bearer has failed to tell them
    uint32_t registration;       // of the bearer, when it listed them
    bool isFetching;
};

void onNoResult(TimeoutHolder*);
void fetchPostponed(TimeoutHolder*);

constinit struct {
    uint32_t followed = BEARER_NONE;
    BoundedList<Sending, 4> sending;  // the bearer has the first
    TimeoutHolder timer = {.callback = onNoResult};
    Received received;
    TimeoutHolder fetchTimer = {.callback = fetchPostponed};
} self{};

bool isReserved(uint32_t status) {
    return status == extCfg_ReservedStatusA() || status == extCfg_ReservedStatusB();
}

// --- Sending

void sendFirst() {
    if (self.sending.empty()) return;
    const BearerStatusSend& first = self.sending[0].message;
    const bool isUrgent = first.category >= BEARER_STATUS_ALARM;
    baseLib_TimeoutArm(&self.timer, isUrgent ? ALARM_RESULT_MS : RESULT_MS);
    bearerStatus_PostSend(first);
}

void finish(BearerResult result) {
    const auto tell = self.sending[0].tell;
    baseLib_TimeoutCancel(&self.timer);
    self.sending.dropFirst();
    sendFirst();
    const TrunkEvent event = extCfg_MapResult(result);
    tell(event == TRUNK_EVENT_DATA_SENT ? TRUNK_EVENT_STATUS_SENT : event);
}

void onNoResult(TimeoutHolder*) {
    bearerStatus_PostCancel(self.followed);
    finish(BEARER_RESULT_UNOBTAINABLE);
}

void onSent(BearerResult result, uint32_t bearer) {
    if (!self.sending.empty() && bearer == self.followed) finish(result);
}

bool maySend(uint8_t status) {
    constexpr uint8_t HIGHEST_DMR = 99, HIGHEST_MPT = 30;
    if (extCfg_IsMpt())
        return (status >= 1 && status <= HIGHEST_MPT) || extCfg_ReservedStatusAllowed();
    return status <= HIGHEST_DMR && (!isReserved(status) || extCfg_ReservedStatusAllowed());
}

void tell(void (*whom)(TrunkEvent event), TrunkEvent event) { whom(event); }

// Its sender learns first that it was taken.
void refuse(const Sending& sending, TrunkEvent why) {
    osMsg_Call<tell>(TASK_ID_PERS, sending.tell, why);
}

void extStatus_Send(Sending sending) {
    BearerStatusSend& message = sending.message;
    message.bearer = self.followed;
    message.individual = extAddr_IsTrunkUnit(message.to.scheme);
    if (message.category >= BEARER_STATUS_ALARM) extStatus_Cancel();  // it waits for no other
    sending.tell(TRUNK_EVENT_SETUP);
    if (message.category == BEARER_STATUS_PLAIN && !maySend(message.status)) {
        return refuse(sending, TRUNK_EVENT_NOT_SUPPORTED);
    }
    if (self.followed == BEARER_NONE || self.sending.full()) {
        return refuse(sending, TRUNK_EVENT_FAILED);
    }
    self.sending.add(sending);
    if (self.sending.size() == 1) sendFirst();
}

// --- What a received status does

BearerResult statusPolicy(uint8_t status, bool toUnit) {
    const StatusAction action = hunt_LookupStatusAction(status);
    const bool terminalTakesIt = hunt_IsTraceEnabled();
    if (!action.runAction && !action.passToCallManager) return BEARER_RESULT_NOT_SUPPORTED;
    if (hunt_GetStatusBit0()) return BEARER_RESULT_REFUSED;
    if (terminalTakesIt) return BEARER_RESULT_DONE;
    if (hunt_GetServiceBit2()) return BEARER_RESULT_REFUSED;
    if (hunt_IsServiceLevel2()) return BEARER_RESULT_NOT_SUPPORTED;
    return toUnit && hunt_GetServiceBit0() ? BEARER_RESULT_REFUSED : BEARER_RESULT_DONE;
}

// A reserved status and its category are the same thing.
BearerStatusMessage normalised(BearerStatusMessage message) {
    if (message.category == BEARER_STATUS_PLAIN && isReserved(message.status)) {
        const bool isA = message.status == extCfg_ReservedStatusA();
        message.category = isA ? BEARER_STATUS_CALL_BACK : BEARER_STATUS_NO_CALL_BACK;
    }
    if (message.category == BEARER_STATUS_CALL_BACK) message.status = extCfg_ReservedStatusA();
    if (message.category == BEARER_STATUS_NO_CALL_BACK) message.status = extCfg_ReservedStatusB();
    return message;
}

BearerResult judge(const BearerStatusMessage& message) {
    if (radioSvc_IsStunnedOrKilled()) return BEARER_RESULT_REFUSED;
    if (message.category == BEARER_STATUS_ALARM)
        return hunt_GetStatusBit1() ? BEARER_RESULT_REFUSED : BEARER_RESULT_DONE;
    if (message.category == BEARER_STATUS_ALARM_OVER) return BEARER_RESULT_DONE;
    if (message.status > UINT8_MAX) return BEARER_RESULT_NOT_SUPPORTED;
    if (message.category == BEARER_STATUS_PLAIN || extCfg_ReservedStatusAllowed()) {
        return statusPolicy(static_cast<uint8_t>(message.status),
                            extAddr_IsTrunkUnit(message.to.scheme));
    }
    const bool findsNoRoom = hunt_GetServiceBit0() && message.category == BEARER_STATUS_CALL_BACK;
    return hunt_GetStatusBit1() || findsNoRoom ? BEARER_RESULT_REFUSED : BEARER_RESULT_DONE;
}

void reportStatus(uint8_t status, uint16_t flags, TrunkAddress sender, TrunkAddress group) {
    const StatusAction action = hunt_LookupStatusAction(status);
    if (action.runAction && action.actionClass == STATUS_ACTION_INDICATOR) {
        hunt_RunIndicatorAction(status, action.actionIndex, sender);
    }
    if (action.runAction && action.actionClass == STATUS_ACTION_NOTICE)
        hunt_SendStatusNotice(action);
    if (!action.passToCallManager) return;
    if (action.actionClass == STATUS_ACTION_ALERT)
        flags |= hunt_StatusAlertCode(action.actionIndex);
    hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_STATUS, {{status}, 1}, flags, sender, group);
}

void passOn(const BearerStatusMessage& message) {
    const auto status = static_cast<uint8_t>(message.status);
    const uint16_t flags = extAddr_IsTrunkUnit(message.to.scheme) ? 0 : TRUNK_FLAG_GROUP;
    const TrunkAddress sender = extAddr_Number(message.from), group = extAddr_Group(message.to);
    switch (message.category) {
        case BEARER_STATUS_PLAIN:
            return reportStatus(status, flags, sender, group);
        case BEARER_STATUS_CALL_BACK:
        case BEARER_STATUS_NO_CALL_BACK:
            if (extCfg_ReservedStatusAllowed()) return reportStatus(status, flags, sender, group);
            return hunt_SendCallMgrBlock(
                message.category == BEARER_STATUS_NO_CALL_BACK ? INBOX_WITHDRAWS : INBOX_ADDS,
                RECEIVED_CALL_BACK, {{status}, 1}, flags, sender, group);
        case BEARER_STATUS_ALARM:
            return hunt_SendCallMgrIndicationF(true, sender, flags | TRUNK_FLAG_EMERGENCY);
        case BEARER_STATUS_ALARM_OVER:
            return hunt_SendCallMgrIndicationF(false, sender, flags);
    }
}

// --- Fetching, the newest first

bool isAmong(uint32_t id, const BearerMessageIds& ids) { return std::ranges::count(ids, id) != 0; }

void fetchNext() {
    for (size_t i = self.received.listed.size(); i > 0 && !self.received.isFetching; i--) {
        const uint32_t id = self.received.listed[i - 1];
        if (isAmong(id, self.received.answered) || isAmong(id, self.received.postponed)) continue;
        self.received.isFetching = true;
        bearerStatus_PostFetch(self.followed, id);
    }
}

void fetchPostponed(TimeoutHolder*) {
    self.received.postponed = {};
    fetchNext();
}

// The bearer may have dropped it from its list meanwhile.
void setAside(uint32_t id, BearerMessageIds& among) {
    if (isAmong(id, self.received.listed) && !isAmong(id, among)) among.add(id);
    self.received.isFetching = false;
    fetchNext();
}

void postpone(uint32_t id) {
    baseLib_TimeoutArm(&self.fetchTimer, FETCH_AGAIN_MS);
    setAside(id, self.received.postponed);
}

void onListed(const BearerMessageIds& ids, uint32_t bearer) {
    if (bearer != self.followed) return;
    const uint32_t registration = apiBearer_RegistrationNumber(bearer);
    if (std::exchange(self.received.registration, registration) != registration)
        self.received.answered = {};
    self.received.listed = ids;
    self.received.postponed = {};
    const auto isGone = [&ids](uint32_t id) { return !isAmong(id, ids); };
    self.received.answered.count -= std::ranges::remove_if(self.received.answered, isGone).size();
    fetchNext();
}

void onFetched(const BearerStatusMessage& fetched, uint32_t bearer) {
    if (bearer != self.followed) return;
    if (fetched.mayAskAgain) return postpone(fetched.id);
    if (fetched.result == BEARER_RESULT_DONE) {
        const BearerStatusMessage message = normalised(fetched);
        const BearerResult result = judge(message);
        if (result == BEARER_RESULT_DONE && !message.valueWanted) passOn(message);
        bearerStatus_PostRespond(bearer, message.id,
                                 {result, message.valueWanted, hunt_GetStatusSubState()});
    }
    setAside(fetched.id, self.received.answered);
}

}  // namespace

void extStatus_Follow() {
    const uint32_t bearer = bearerSel_GetActive();
    if (bearer == self.followed) return;
    extStatus_Unfollow();
    if (!bearer_IsOutside(bearer)) return;
    self.followed = bearer;
    bearerStatus_PostHooks({onSent, onListed, onFetched, bearer});
}

void extStatus_Unfollow() {
    extStatus_Cancel();
    if (self.followed != BEARER_NONE) bearerStatus_PostHooks({.bearer = self.followed});
    self.followed = BEARER_NONE;
    self.received = {};
}

void extStatus_SendStatus(const StatusRequest& request) {
    constexpr BearerStatusCategory categories[] = {BEARER_STATUS_PLAIN, BEARER_STATUS_ALARM,
                                                   BEARER_STATUS_ALARM_OVER};
    BearerStatusSend message = {.status = request.statusNumber,
                                .to = extAddr_FromTrunk(request.calledAddress, request.callFlags)};
    if (request.statusClass < std::size(categories))
        message.category = categories[request.statusClass];
    baseLib_StrlcpyUtf8(message.text, request.statusText, sizeof message.text);
    // The terminal's statuses, and the one at the start, are requests like any other.
    const bool isBeside = request.statusWord != BEARER_OWN;
    extStatus_Send({message, isBeside ? callMgr_StatusHook : hunt_SendCallMgrEvent});
}

void extStatus_SendCallBack(const StoredAddressRequest& request) {
    const bool cancels = request.useDialledAddress != 0;
    const BearerStatusSend message = {
        .status = cancels ? extCfg_ReservedStatusB() : extCfg_ReservedStatusA(),
        .to = extAddr_FromTrunk(trunkAddr_Block(request.address), 0),
        .category = cancels ? BEARER_STATUS_NO_CALL_BACK : BEARER_STATUS_CALL_BACK};
    extStatus_Send({message, callInd_OnBearerEvent});
}

void extStatus_Cancel() {
    if (self.sending.empty()) return;
    bearerStatus_PostCancel(self.followed);
    baseLib_TimeoutCancel(&self.timer);
    const auto cancelled = std::exchange(self.sending, {});
    for (const Sending& each : cancelled) each.tell(TRUNK_EVENT_CANCELLED);
}
