#include "cp/transmit/txTimeout.h"

#include "cp/task/cpEvents.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr uint32_t WARNING_MS = 10'000;  // before the end

constinit struct {
    TxTimeLimit limit;
    TimeoutHolder end;
    TimeoutHolder warning;
    TimeoutHolder lockout;
    bool running;
} self{};

void sendLockout(TxLockoutPhase phase) { osMsg_Send(TASK_ID_PERS, TxLockout{.phase = phase}); }

void onEnd(TimeoutHolder*) {
    self.running = false;
    osMsg_SendEvent(TASK_ID_PERS, CP_TX_TIMEOUT);
    if (self.limit.lockoutSeconds == 0) return;
    sendLockout(TX_LOCKOUT_BEGINS);
    baseLib_TimeoutArm(&self.lockout, self.limit.lockoutSeconds * 1000);
}
void onWarning(TimeoutHolder*) { osMsg_SendEvent(TASK_ID_PERS, CP_TX_TIMEOUT_NEAR); }
void onLockoutOver(TimeoutHolder*) { sendLockout(TX_LOCKOUT_ENDS); }

}  // namespace

void txTimeout_Init() {
    self = {.limit = {.armed = true}};
    baseLib_TimeoutInit(&self.end, onEnd);
    baseLib_TimeoutInit(&self.warning, onWarning);
    baseLib_TimeoutInit(&self.lockout, onLockoutOver);
}

void txTimeout_Configure(const TxTimeLimit& limit) { self.limit = limit; }
void txTimeout_Clear() { self.limit = {}; }

void txTimeout_Start() {
    const uint32_t ms = self.limit.seconds * 1000;
    if (ms == 0) return;
    baseLib_TimeoutArm(&self.end, ms);
    self.running = true;
    if (ms > WARNING_MS) baseLib_TimeoutArm(&self.warning, ms - WARNING_MS);
}
void txTimeout_Stop() {
    baseLib_TimeoutCancel(&self.end);
    baseLib_TimeoutCancel(&self.warning);
    self.running = false;
}

bool txTimeout_IsRunning() { return self.running; }
bool txTimeout_IsArmed() { return self.limit.armed; }
