#include "cp/transmit/txTimeout.h"

#include <utility>

#include "cp/task/cpEvents.h"
#include "cp/transmit/txEngine.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr uint32_t WARNING_MS = 10'000;  // before the end
constexpr uint32_t GRACE_MS = 2000;      // for PERS to end it

constinit struct {
    TxTimeLimit limit;
    TimeoutHolder end;
    TimeoutHolder warning;
    TimeoutHolder lockout;
    TimeoutHolder grace;
    bool running;
    bool lifted;
    bool startsWhenRestored;
} self{};

void sendLockout(TxLockoutPhase phase) { osMsg_Send(TASK_ID_PERS, TxLockout{.phase = phase}); }

void onEnd(TimeoutHolder*) {
    self.running = false;
    osMsg_SendEvent(TASK_ID_PERS, CP_TX_TIMEOUT);
    baseLib_TimeoutArm(&self.grace, GRACE_MS);
    if (self.limit.lockoutSeconds == 0) return;
    sendLockout(TX_LOCKOUT_BEGINS);
    baseLib_TimeoutArm(&self.lockout, self.limit.lockoutSeconds * 1000);
}
void onWarning(TimeoutHolder*) { osMsg_SendEvent(TASK_ID_PERS, CP_TX_TIMEOUT_NEAR); }
// PERS lets go of the talk keys. Whatever else has the carrier is cut off.
void onGraceOver(TimeoutHolder*) {
    if (!cp_AnyPathSetup()) cp_StopAllIfKeyed();
}
void onLockoutOver(TimeoutHolder*) { sendLockout(TX_LOCKOUT_ENDS); }

}  // namespace

void txTimeout_Init() {
    self = {.limit = {.armed = true}};
    baseLib_TimeoutInit(&self.end, onEnd);
    baseLib_TimeoutInit(&self.warning, onWarning);
    baseLib_TimeoutInit(&self.lockout, onLockoutOver);
    baseLib_TimeoutInit(&self.grace, onGraceOver);
}

void txTimeout_Configure(const TxTimeLimit& limit) { self.limit = limit; }
void txTimeout_Clear() { self.lifted = true; }
void txTimeout_Restore() {
    self.lifted = false;
    if (std::exchange(self.startsWhenRestored, false)) txTimeout_Start();
}

void txTimeout_Start() {
    self.startsWhenRestored = self.lifted;
    if (self.lifted) return;
    const uint32_t ms = self.limit.seconds * 1000;
    if (ms == 0) return;
    baseLib_TimeoutArm(&self.end, ms);
    self.running = true;
    if (ms > WARNING_MS) baseLib_TimeoutArm(&self.warning, ms - WARNING_MS);
}
void txTimeout_Stop() {
    baseLib_TimeoutCancel(&self.end);
    baseLib_TimeoutCancel(&self.warning);
    baseLib_TimeoutCancel(&self.grace);
    self.running = self.startsWhenRestored = false;
}

bool txTimeout_IsRunning() { return self.running; }
bool txTimeout_IsArmed() { return self.limit.armed; }
