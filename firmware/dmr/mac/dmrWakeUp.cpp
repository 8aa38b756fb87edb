#include "dmr/mac/dmrWakeUp.h"

#include <algorithm>

#include "dmr/mac/dmrMacCh.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

void onIntervalOver(TimeoutHolder*);

constinit struct {
    DmrBurst burst;
    uint16_t count;
    uint16_t intervalMs;
    uint16_t sent;
    TimeoutHolder interval{.callback = onIntervalOver};
} self{};

void stopListening() {
    baseLib_TimeoutCancel(&self.interval);
    dmrMacCh_ClearSyncHook();
}

void onIntervalOver(TimeoutHolder*) {
    stopListening();
    dmrMacTx_PostEvent(DMR_TX_REPEATER_ASLEEP);
}
void onSync() {
    stopListening();
    dmrMacTx_PostEvent(DMR_TX_REPEATER_AWAKE);
}

DmrJobResult tryAgain(const DmrTxJob& job) {
    if (self.sent >= self.count) return DMR_JOB_FAILED;
    self.sent++;
    return dmrMacTx_SendBurst(job, self.burst);
}

DmrJobResult listen() {
    if (dmrMacCh_HasSync()) return DMR_JOB_DONE;
    baseLib_TimeoutArm(&self.interval, std::max<uint32_t>(self.intervalMs, 1));
    dmrMacCh_SetSyncHook(onSync);
    return DMR_JOB_GOES_ON;
}

}  // namespace

void dmrWakeUp_Set(const DmrBlock* block, uint16_t count, uint16_t intervalMs) {
    self.count = block ? count : 0;
    self.intervalMs = intervalMs;
    if (!block) return;
    self.burst = {.type = DMR_BURST_CSBK, .content = {}};
    std::ranges::copy(*block, self.burst.content);
    dmrBurst_SetCrc(&self.burst);
}
bool dmrWakeUp_IsSet() { return self.count != 0; }

DmrJobResult dmrWakeUp_Run(DmrTxJob& job, DmrTxEvent event) {
    if (event == DMR_TX_CANCEL) {
        stopListening();
        return DMR_JOB_CANCELLED;
    }
    if (event == DMR_TX_SENT) return listen();
    return event == DMR_TX_REPEATER_AWAKE ? DMR_JOB_DONE : tryAgain(job);
}

void dmrWakeUp_Reset() {
    stopListening();
    self.sent = 0;
}
