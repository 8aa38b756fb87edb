#include "trunking/hunting/errcheck.h"

#include "cp/task/radioEvents.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/system/huntRecord.h"

namespace {

enum Phase : uint8_t { PHASE_IDLE, PHASE_ARMED, PHASE_RUNNING };

void onSilence(TimeoutHolder*);

constinit struct {
    Phase phase;
    ErrCheckConfig config;
    HuntErrorWindows limits;
    ErrCheckFn callback;

    struct {
        uint16_t channel;
        uint8_t frames;  // of this window
        uint8_t badFrames;
        uint8_t windows;
        bool hadBadWindow;
    } counted;
    TimeoutHolder supervision{.callback = onSilence};
} self{};

void clearCounters() {
    self.counted = {.channel = hunt_GetCurrentChannel()};
    baseLib_TimeoutCancel(&self.supervision);
}

void stop() {
    clearCounters();
    if (self.phase == PHASE_RUNNING) self.phase = PHASE_ARMED;
}

bool isContinuous() { return self.config.mode == ERRCHECK_CONTINUOUS; }

// The callback comes last: it may stop the check, or arm another one.
void conclude(ErrCheckVerdict verdict, bool isTold) {
    if (isContinuous()) {
        errcheck_Start();
    } else {
        stop();
    }
    if (isTold) self.callback(verdict);
}

void onSilence(TimeoutHolder*) {
    conclude(ERRCHECK_SILENT, true);
    radioSvc_BroadcastEvent(RADIO_EVENT_SITE_SILENT);
}

void onWindowEnd() {
    const bool isLast = self.counted.windows >= self.limits.windows;
    if (self.config.set == ERRCHECK_PROBE) {
        if (self.counted.hadBadWindow) return conclude(ERRCHECK_BAD, !isContinuous());
        if (isLast) return conclude(ERRCHECK_GOOD, true);
        baseLib_TimeoutArm(&self.supervision, self.config.supervisionMs);
    } else {
        if (!self.counted.hadBadWindow) return conclude(ERRCHECK_GOOD, !isContinuous());
        if (isLast) conclude(ERRCHECK_BAD, true);
    }
}

}  // namespace

void errcheck_Arm(const ErrCheckConfig& config, bool searching, ErrCheckFn callback) {
    if (!callback || (config.set != ERRCHECK_PROBE && config.set != ERRCHECK_SERVICE)) {
        sysErr_Record(callback ? 398 : 373, config.set);
        return errcheck_Reset();
    }
    self.config = config;
    self.limits = config.set == ERRCHECK_PROBE ? hunt_ProbeWindows(searching)
                                               : hunt_ServiceWindows(searching);
    self.callback = callback;
    clearCounters();
    if (self.phase == PHASE_IDLE) self.phase = PHASE_ARMED;
}

void errcheck_Start() {
    clearCounters();
    if (self.phase == PHASE_IDLE) {
        sysErr_Record(505);
        return;
    }
    self.phase = PHASE_RUNNING;
    baseLib_TimeoutArm(&self.supervision, self.config.supervisionMs);
}

void errcheck_OnFrame(bool bad) {
    if (self.phase != PHASE_RUNNING) return;
    auto& counted = self.counted;
    if (counted.channel != hunt_GetCurrentChannel()) errcheck_Start();
    counted.frames++;
    counted.badFrames += bad;
    if (counted.frames < self.limits.frames) return;

    counted.windows++;
    counted.hadBadWindow |= counted.badFrames > self.limits.badLimit;
    counted.frames = 0;
    counted.badFrames = 0;
    onWindowEnd();
}

void errcheck_StopUnlessMode2() {
    if (self.config.mode != ERRCHECK_UNSTOPPABLE) stop();
}

void errcheck_Reset() {
    clearCounters();
    self.phase = PHASE_IDLE;
    self.config = {};
    self.callback = nullptr;
}

void errcheck_PostArm(const ErrCheckConfig& config, bool searching, ErrCheckFn callback) {
    osMsg_Call<errcheck_Arm>(TASK_ID_CP, config, searching, callback);
}
void errcheck_PostStart() { osMsg_Call<errcheck_Start>(TASK_ID_CP); }
void errcheck_PostFrame(bool bad) { osMsg_Call<errcheck_OnFrame>(TASK_ID_CP, bad); }
void errcheck_PostReset() { osMsg_Call<errcheck_Reset>(TASK_ID_CP); }
