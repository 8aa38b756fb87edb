#include "trunking/bearers/extStatus.h"

#include <algorithm>
#include <utility>

#include "api/bearer/bearerStatus.h"
#include "cp/task/stunKill.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCall.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/bearers/extQueue.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/statusAction.h"

namespace {

constexpr int ERROR_SECOND_REQUEST = 326;
constexpr uint32_t RESULT_MS = 32'000;

using StatusCallback = void (*)(TrunkEvent event, uint32_t bearer);

constinit struct {
    uint32_t followed = BEARER_NONE;

    StatusCallback callback;  // of the one that is being sent; null: none is
    uint32_t sendBearer;

    BearerMessageIds listed;
    BearerMessageIds answered;  // of those
    uint32_t registration;      // of the bearer, when it listed them
    bool isFetching;            // until the answer has been taken
} self{};

bool isReserved(uint32_t status) {
    return status == extCfg_ReservedStatusA() || status == extCfg_ReservedStatusB();
}

// --- Sending

void finish(BearerResult result) {
    const StatusCallback callback = std::exchange(self.callback, nullptr);
    extQueue_Post<[] {}>(EXT_JOB_STATUS_RESULT);
    const TrunkEvent event = extCfg_MapResult(result);
    callback(event == TRUNK_EVENT_DATA_SENT ? TRUNK_EVENT_STATUS_SENT : event, self.sendBearer);
}

void abandon(BearerResult result) {
    if (!self.callback) return;
    bearerStatus_PostCancel(self.sendBearer);
    finish(result);
}

void onSent(BearerResult result, uint32_t bearer) {
    if (self.callback && bearer == self.sendBearer) finish(result);
}

bool maySend(uint8_t status) {
    constexpr uint8_t HIGHEST_DMR = 99, HIGHEST_MPT = 30;
    if (extCfg_IsMpt())
        return (status >= 1 && status <= HIGHEST_MPT) || extCfg_ReservedStatusAllowed();
    return status <= HIGHEST_DMR && (!isReserved(status) || extCfg_ReservedStatusAllowed());
}

void extStatus_Send(BearerStatusSend message, StatusCallback callback) {
    if (self.callback) {
        sysErr_Record(ERROR_SECOND_REQUEST, message.status);
        return;
    }
    callback(TRUNK_EVENT_SETUP, message.bearer);
    if (message.category == BEARER_STATUS_PLAIN && !maySend(message.status)) {
        return callback(TRUNK_EVENT_NOT_SUPPORTED, message.bearer);
    }
    if (message.bearer != self.followed) return callback(TRUNK_EVENT_FAILED, message.bearer);
    message.individual = extAddr_IsTrunkUnit(message.to.scheme);
    self.callback = callback;
    self.sendBearer = message.bearer;
    extQueue_Await(EXT_JOB_STATUS_RESULT, RESULT_MS,
                   [](ExtJobId) { abandon(BEARER_RESULT_UNOBTAINABLE); });
    bearerStatus_PostSend(message);
}

// --- What a received status does

BearerResult statusPolicy(uint8_t status) {
    const StatusAction action = hunt_LookupStatusAction(status);
    const bool terminalTakesIt = hunt_IsTraceEnabled();
    if (!action.runAction && !action.passToCallManager) return BEARER_RESULT_NOT_SUPPORTED;
    if (hunt_GetStatusBit0()) return BEARER_RESULT_REFUSED;
    if (terminalTakesIt) return BEARER_RESULT_DONE;
    if (hunt_GetServiceBit2()) return BEARER_RESULT_REFUSED;
    if (hunt_IsServiceLevel2()) return BEARER_RESULT_NOT_SUPPORTED;
    return hunt_GetServiceBit0() ? BEARER_RESULT_REFUSED : BEARER_RESULT_DONE;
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
    if (message.category >= BEARER_STATUS_ALARM) {
        return extCall_IsActive() ? BEARER_RESULT_REFUSED : BEARER_RESULT_DONE;
    }
    if (message.status > UINT8_MAX) return BEARER_RESULT_NOT_SUPPORTED;
    if (message.category == BEARER_STATUS_PLAIN || extCfg_ReservedStatusAllowed()) {
        return statusPolicy(static_cast<uint8_t>(message.status));
    }
    if (hunt_GetTrunkWordA() == 0) return BEARER_RESULT_NOT_SUPPORTED;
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
            if (hunt_GetStatusBit1()) return;
            return hunt_SendCallMgrIndicationF(true, sender, flags | TRUNK_FLAG_EMERGENCY);
        case BEARER_STATUS_ALARM_OVER:
            return hunt_SendCallMgrIndicationF(false, sender, flags);
    }
}

// --- Fetching, the newest first

bool isAmong(uint32_t id, const BearerMessageIds& ids) { return std::ranges::count(ids, id) != 0; }

void fetchNext() {
    for (size_t i = self.listed.size(); i > 0 && !self.isFetching; i--) {
        if (isAmong(self.listed[i - 1], self.answered)) continue;
        self.isFetching = true;
        bearerStatus_PostFetch(self.followed, self.listed[i - 1]);
    }
}

void onListed(const BearerMessageIds& ids, uint32_t bearer) {
    if (bearer != self.followed) return;
    const uint32_t registration = apiBearer_RegistrationNumber(bearer);
    if (std::exchange(self.registration, registration) != registration) self.answered = {};
    self.listed = ids;
    const auto isGone = [&ids](uint32_t id) { return !isAmong(id, ids); };
    self.answered.count -= std::ranges::remove_if(self.answered, isGone).size();
    fetchNext();
}

void onAnswered(BearerResult, uint32_t id, uint32_t bearer) {
    if (bearer != self.followed) return;
    if (isAmong(id, self.listed) && !isAmong(id, self.answered)) self.answered.add(id);
    self.isFetching = false;
    fetchNext();
}

void onFetched(const BearerStatusMessage& fetched, uint32_t bearer) {
    if (bearer != self.followed) return;
    if (fetched.result != BEARER_RESULT_DONE) return onAnswered(fetched.result, fetched.id, bearer);
    const BearerStatusMessage message = normalised(fetched);
    const BearerResult result = judge(message);
    if (result == BEARER_RESULT_DONE && !message.valueWanted) passOn(message);
    bearerStatus_PostRespond(bearer, message.id,
                             {result, message.valueWanted, hunt_GetStatusSubState()});
}

}  // namespace

void extStatus_Follow() {
    const uint32_t bearer = bearerSel_GetActive();
    if (bearer == self.followed) return;
    extStatus_Unfollow();
    if (!bearer_IsOutside(bearer)) return;
    self.followed = bearer;
    bearerStatus_PostHooks({onSent, onListed, onFetched, onAnswered, bearer});
}

void extStatus_Unfollow() {
    extStatus_Cancel();
    if (self.followed != BEARER_NONE) bearerStatus_PostHooks({.bearer = self.followed});
    self = {};
}

void extStatus_SendStatus(const StatusRequest& request) {
    constexpr BearerStatusCategory categories[] = {BEARER_STATUS_PLAIN, BEARER_STATUS_ALARM,
                                                   BEARER_STATUS_ALARM_OVER};
    BearerStatusSend message = {.status = request.statusNumber,
                                .to = extAddr_FromTrunk(request.calledAddress, request.callFlags),
                                .bearer = request.statusWord};
    if (request.statusClass < std::size(categories))
        message.category = categories[request.statusClass];
    baseLib_StrlcpyUtf8(message.text, request.statusText, sizeof message.text);
    if (message.bearer != BEARER_OWN) return extStatus_Send(message, callMgr_StatusHook);
    // The terminal's statuses, and the one at the start, are requests like any other.
    message.bearer = bearerSel_GetActive();
    extStatus_Send(message, [](TrunkEvent event, uint32_t) { hunt_SendCallMgrEvent(event); });
}

void extStatus_SendCallBack(const StoredAddressRequest& request) {
    const bool cancels = request.useDialledAddress != 0;
    extStatus_Send({.status = cancels ? extCfg_ReservedStatusB() : extCfg_ReservedStatusA(),
                    .to = extAddr_FromTrunk(trunkAddr_Block(request.address), 0),
                    .bearer = request.statusWord,
                    .category = cancels ? BEARER_STATUS_NO_CALL_BACK : BEARER_STATUS_CALL_BACK},
                   callInd_OnBearerEvent);
}

void extStatus_Cancel() { abandon(BEARER_RESULT_CANCELLED); }
