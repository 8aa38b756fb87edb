#include "trunking/hunting/syscheck.h"

#include <algorithm>

#include "cp/task/radioEvents.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/system/huntRecord.h"

namespace {

enum Phase : uint8_t { PHASE_IDLE, PHASE_ARMED, PHASE_RUNNING };

void onSupervisionOver(TimeoutHolder*);

constinit struct {
    Phase phase;
    SysCheck check;
    uint16_t accepted;  // identities so far
    bool mismatch;      // the last one was another system's
    TimeoutHolder supervision{.callback = onSupervisionOver};
} self{};

uint32_t supervisionMs() {
    constexpr uint32_t MARGIN_MS = 10;
    const SysCheck& check = self.check;
    if (check.kind == SYSCHECK_SINGLE) {
        const uint32_t frameMs = hunt_OpsBaseFrameTime(check.mode);
        return (frameMs + frameMs / 2) * 2 + MARGIN_MS;
    }
    const uint32_t ms = hunt_OpsFrameTime(check.searching, check.mode) + MARGIN_MS;
    if (check.kind == SYSCHECK_NEW_CHANNEL) return ms;
    return std::max<uint32_t>(ms, hunt_SupervisionSeconds() * 1000);
}

// The callback may arm the next check: nothing follows it.
void syscheck_Deliver(const ChannelInfo& result) { self.check.callback(result); }

void finish(const ChannelInfo& result) {
    syscheck_Stop();
    syscheck_Deliver(result);
}

void onSupervisionOver(TimeoutHolder*) {
    const bool inService = self.check.kind == SYSCHECK_IN_SERVICE;
    finish({.code = self.mismatch ? CHANNEL_INFO_MISMATCH : CHANNEL_INFO_REFUSED});
    if (inService) radioSvc_BroadcastEvent(RADIO_EVENT_SITE_IDENTITY_LOST);
}

IdentityMatch compare(uint16_t identity) {
    return hunt_OpsCompareIdentity(identity, self.check.expected, self.check.mode);
}
bool isUnexpected(uint16_t identity) {
    return (self.check.expected != 0 || self.accepted != 0) &&
           compare(identity) == IDENTITY_DIFFERENT;
}
bool isValid(uint16_t identity) { return hunt_OpsIsValidIdentity(identity, self.check.mode); }

bool accept(uint16_t identity, ChannelInfo* info) {
    *info = hunt_OpsGetChannelInfo(self.check.mode, identity);
    if (info->code != CHANNEL_INFO_VALID) return false;
    info->accepted = true;
    self.check.expected = identity;
    self.accepted++;
    return true;
}

void confirm(uint16_t identity) {
    if (isUnexpected(identity)) return finish({.code = CHANNEL_INFO_MISMATCH});
    ChannelInfo info;
    if (!isValid(identity) || !accept(identity, &info)) return;
    if (self.check.kind == SYSCHECK_SINGLE ||
        self.accepted >= hunt_IdentitiesNeeded(self.check.searching)) {
        finish(info);
    }
}

void beginSupervising(uint16_t identity) {
    if (!isValid(identity)) return;
    self.mismatch = isUnexpected(identity);
    ChannelInfo info;
    if (!self.mismatch && accept(identity, &info)) syscheck_Deliver(info);
}

void supervise(uint16_t identity) {
    const IdentityMatch match = compare(identity);
    if (match == IDENTITY_UNDECIDED) return;
    self.mismatch = match == IDENTITY_DIFFERENT;
    if (!self.mismatch) baseLib_TimeoutArm(&self.supervision, supervisionMs());
}

void armAndStart(const SysCheck& check) {
    syscheck_Arm(check);
    syscheck_Start();
}

}  // namespace

void syscheck_Arm(const SysCheck& check) {
    syscheck_Reset();
    if (check.kind < SYSCHECK_NEW_CHANNEL || check.kind > SYSCHECK_SINGLE || !check.callback) {
        sysErr_Record(145, check.kind);
        return;
    }
    self.check = check;
    self.phase = PHASE_ARMED;
}

void syscheck_Start() {
    if (self.phase == PHASE_IDLE) return;
    self.phase = PHASE_RUNNING;
    baseLib_TimeoutArm(&self.supervision, supervisionMs());
}

void syscheck_Stop() {
    baseLib_TimeoutCancel(&self.supervision);
    self.accepted = 0;
    self.mismatch = false;
    if (self.phase == PHASE_RUNNING) self.phase = PHASE_ARMED;
}

void syscheck_StopUnlessSingle() {
    if (self.check.kind != SYSCHECK_SINGLE) syscheck_Stop();
}

void syscheck_Reset() {
    syscheck_Stop();
    self.check = {};
    self.phase = PHASE_IDLE;
}

void syscheck_OnIdentity(uint16_t identity) {
    if (self.phase != PHASE_RUNNING) return;
    if (hunt_GetCurrentChannel() != self.check.channel) {
        return finish({.code = CHANNEL_INFO_CHANNEL_CHANGED});
    }
    if (self.check.kind != SYSCHECK_IN_SERVICE) return confirm(identity);
    if (self.accepted == 0) return beginSupervising(identity);
    supervise(identity);
}

bool syscheck_HearsAnother() {
    return self.phase == PHASE_RUNNING && self.check.kind == SYSCHECK_IN_SERVICE && self.mismatch;
}

void syscheck_PostArm(const SysCheck& check) { osMsg_Call<armAndStart>(TASK_ID_CP, check); }
void syscheck_PostIdentity(uint16_t identity) {
    osMsg_Call<syscheck_OnIdentity>(TASK_ID_CP, identity);
}
void syscheck_PostReset() { osMsg_Call<syscheck_Reset>(TASK_ID_CP); }
