#include "trunking/reports/autoStatus.h"

#include <utility>

#include "pers/core/callArbiter.h"
#include "platform/osTimer.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dialPlan.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/reportRetry.h"

namespace {

constexpr int ERROR_SECOND_CALL = 65;

enum PresenceState : uint32_t {
    PRESENCE_REQUESTED,
    PRESENCE_GRANTED,
    PRESENCE_TAKEN,
    PRESENCE_IDLE
};

constinit struct {
    SlotClient slot;
    PresenceState presence = PRESENCE_IDLE;
    bool isDataCall;

    bool configured;
    bool active;
    uint8_t retries;
    TrunkCallRecord status;
    SoftTimer* retry;
    ActivityClient* client;
} self{};

// --- A call that comes in pushes everything aside; once it is there, more may push it aside.

void onGranted(const uintptr_t*) {
    if (self.presence != PRESENCE_REQUESTED) return;
    self.presence = PRESENCE_GRANTED;
    pers_PostSlotRequest(&self.slot, self.isDataCall ? TRUNK_PRIORITY_INCOMING_DATA_CALL
                                                     : TRUNK_PRIORITY_INCOMING_CALL);
}

void onTakenAway(const uintptr_t*) {
    if (self.presence != PRESENCE_GRANTED) return;
    self.presence = PRESENCE_TAKEN;
    if (!callMgr_OpClear()) presence_OnEvent(TRUNK_EVENT_CANCELLED);
}

// --- The status

void autoStatus_StartRetry(bool wasRefused = false) {
    if (!self.retry || osTimer_IsRunning(self.retry)) return;
    osTimer_Start(self.retry, reportRetry_PauseMs(self.retries, wasRefused));
}

void autoStatus_Request() {
    const auto send = [] { return self.configured && callMgr_SendStatus(self.status); };
    if (!callMgr_RequestActivity(TRUNK_PRIORITY_AUTO_STATUS, self.client, send, 0, 0, true)) {
        autoStatus_StartRetry();
    }
}

void autoStatus_OnRetry() {
    if (!self.active || self.retries >= REPORT_MOST_TRIES) return;
    self.retries++;
    autoStatus_Request();
}

void onResult(TrunkActivityResult result) {
    if (result == TRUNK_ACTIVITY_DONE) self.active = false;
    if (!self.active) return;
    autoStatus_StartRetry(result == TRUNK_ACTIVITY_REFUSED);
}

}  // namespace

void presence_Init() {
    pers_RegisterSlotClient(
        &self.slot, onGranted, onTakenAway, [](const uintptr_t*) {}, 0);
}

void presence_Request(bool isDataCall) {
    if (self.presence != PRESENCE_IDLE) {
        sysErr_Record(ERROR_SECOND_CALL, self.presence, tcfg_GetCallPhase());
        return;
    }
    self.presence = PRESENCE_REQUESTED;
    self.isDataCall = isDataCall;
    pers_PostSlotRequest(&self.slot, TRUNK_PRIORITY_ARRIVING_CALL);
}

void presence_OnEvent(TrunkEvent event) {
    const bool isFailure = event >= TRUNK_EVENT_FAILED && event <= TRUNK_EVENT_NO_SERVICE;
    const bool ends =
        (isFailure && event != TRUNK_EVENT_DIVERTED) || event == TRUNK_EVENT_NOT_SUPPORTED;
    if (ends && std::exchange(self.presence, PRESENCE_IDLE) != PRESENCE_IDLE) {
        pers_PostSlotRelease(&self.slot);
    }
}

void presence_Stop() {
    self.presence = PRESENCE_IDLE;
    pers_PostSlotUnregister(&self.slot, nullptr);
}

void autoStatus_Setup() {
    if (!self.retry) {
        self.retry = osTimer_CreateFunction([] { osMsg_Call<autoStatus_OnRetry>(TASK_ID_PERS); });
        self.client = callMgr_RegisterClient(onResult);
    }
    osTimer_Stop(self.retry);
    self.active = false;
    char text[35];
    tcfg_GetStartStatusNumber(text);
    self.configured = dialPlan_ParseIntoRecord(text, true, &self.status).status == DIAL_CALL &&
                      self.status.kind == TRUNK_REQUEST_STATUS;
    baseLib_StrlcpyUtf8(self.status.text, text, sizeof self.status.text);
    autoStatus_Trigger();
}

void autoStatus_Trigger() {
    if (!self.configured || std::exchange(self.active, true)) return;
    self.retries = 0;
    autoStatus_Request();
}

void autoStatus_Stop() {
    self.configured = self.active = false;
    if (self.retry) osTimer_Delete(&self.retry);
    callMgr_UnregisterClient(&self.client);
}
