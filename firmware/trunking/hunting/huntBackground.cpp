#include "trunking/hunting/huntBackground.h"

#include "cp/task/radioEvents.h"
#include "platform/osClock.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/huntResults.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

enum Step : uint8_t {
    STEP_IDLE,
    STEP_FRESH,    // the next window begins a pass
    STEP_BETWEEN,  // or goes on with one
    STEP_MEASURING,
    STEP_VERIFYING,
    STEP_SUSPENDING,  // when the report has come
};

struct Pass {
    HuntTarget start;
    HuntTarget sample;
    bool sampled;   // the cursor has to move on
    uint8_t turns;  // how often it has come back to the start
};

constinit struct {
    Step step;
    uint64_t windowEndMs;
    Pass pass;
    bool worthSaving;
    HuntTarget candidate;

    bool isSaved;
    Pass saved;
} self{};

// The window's slots, less what it takes to finish the last sample and to come back.
uint32_t windowMs() {
    constexpr uint32_t SHORTEST_MS = 10;
    const uint32_t slots = hunt_BackgroundSlots();
    if (slots <= 2) return SHORTEST_MS;
    return band_GetSystemType() == BAND_TYPE_MPT ? 107 * slots - 217 : 60 * slots - 160;
}

void forgetPass() {
    self.step = STEP_IDLE;
    self.pass = {.sampled = true};
    hunt_FreeResults();
    hunt_ResetCursor(HUNT_CURSOR_LIST);
}

void returnToService() {
    hunt_OnHuntFinished(HUNT_OUTCOME_NOTHING_BETTER, 0, TRUNK_MODE_NONE, HUNT_KIND_BACKGROUND);
}

void saveAndForgetPass() {
    if (self.worthSaving) {
        self.saved = self.pass;
        self.isSaved = true;
        hunt_SaveListCursor();
        hunt_SaveResults();
    }
    forgetPass();
}

void succeed() {
    forgetPass();
    hunt_OnHuntFinished(HUNT_OUTCOME_FOUND, self.candidate.key, self.candidate.mode,
                        HUNT_KIND_BACKGROUND);
    radioSvc_BroadcastEvent(RADIO_EVENT_BETTER_SITE_FOUND);
}

void check(const HuntResult& candidate) {
    self.candidate = candidate.target();
    if (candidate.level >= hunt_BestLevel()) return succeed();
    self.step = STEP_VERIFYING;
    hunt_TryChannelC(self.candidate.mode, self.candidate);
}

// Key 0: none beats the channel on which the radio has service.
HuntResult findBetter() {
    const uint8_t own = hunt_FindResult(hunt_GetLastControlChannel());
    if (own == HUNT_NOT_FOUND) return hunt_GetResult(0);
    const HuntResult service = hunt_GetResult(own);
    for (uint8_t place = 0; place < hunt_GetResultCount(); place++) {
        const HuntResult result = hunt_GetResult(place);
        if (result.status > service.status) break;
        if (place != own && hunt_IsBetterResult(service, result)) return result;
    }
    return {};
}

// True: that has completed the pass.
bool advance(HuntLevelClass levelClass) {
    Pass& pass = self.pass;
    if (!pass.sampled) return false;
    pass.sampled = false;
    pass.sample = hunt_NextListCursor(levelClass);
    if (hunt_FindListChannel(pass.start.key) == HUNT_NOT_FOUND) {
        pass.start = pass.sample;
        return false;
    }
    if (!pass.sample.is(pass.start) || ++pass.turns < hunt_BackgroundPasses()) return false;
    pass.turns = 0;
    return true;
}

bool isServiceChannel(HuntTarget target) {
    const auto [key, mode] = hunt_GetLastControlPair();
    return hunt_ChannelOf(target.key) == hunt_ChannelOf(key) && target.mode == mode;
}

void sampleNext(HuntLevelClass levelClass) {
    for (;; levelClass = HUNT_LEVEL_NOTHING) {
        self.worthSaving = true;
        if (advance(levelClass)) {
            hunt_ResetBackgroundContext();
            const HuntResult better = findBetter();
            if (better.key != 0) return check(better);
        }
        if (osClock_Milliseconds() >= self.windowEndMs || hunt_GetListCount() <= 1) {
            self.step = STEP_BETWEEN;
            return returnToService();
        }
        self.pass.sampled = true;
        if (!isServiceChannel(self.pass.sample)) break;
    }
    self.step = STEP_MEASURING;
    hunt_TryChannelB(self.pass.sample.mode, self.pass.sample);
}

void onSample(const HuntReport& report) {
    const HuntTarget sample = self.pass.sample;
    hunt_TraceHuntEvent(HUNT_TRACE_BACKGROUND_SAMPLE, sample.key, hunt_TraceRssi(report.level));
    const HuntLevelClass levelClass = hunt_ClassifyLevel(report.level, sample.mode);
    hunt_RecordResult({.target = sample,
                       .level = report.signalPresent ? report.level : HUNT_NO_SIGNAL,
                       .status = report.status,
                       .protocolValue = report.protocolValue,
                       .removeScope = levelClass});
    sampleNext(levelClass);
}

void openWindow() {
    if (self.step == STEP_IDLE) return returnToService();  // suspended while the channel closed
    self.windowEndMs = osClock_Milliseconds() + windowMs();
    sampleNext(HUNT_LEVEL_TRY_ALL);
}

}  // namespace

bool hunt_BackgroundHuntAllowed() {
    return hunt_MovesInService() && (hunt_IsInService() || hunt_IsUnregisteredService()) &&
           hunt_GetListCount() > 1 && !hunt_IsSiteHuntActive() && !hunt_IsInCall();
}

void hunt_ResumeBackgroundHunt() {
    if (!hunt_SearchesInBackground()) sysErr_Record(146);
    if (self.step >= STEP_MEASURING) return;
    if (self.worthSaving && self.isSaved) {
        self.pass = self.saved;
        self.isSaved = false;
        hunt_RestoreListCursor();
        hunt_RestoreResults();
        self.step = STEP_BETWEEN;
    } else {
        self.worthSaving = false;
        forgetPass();
        self.step = STEP_FRESH;
    }
}

void hunt_SuspendBackgroundHunt() {
    if (self.step >= STEP_MEASURING) {
        self.step = STEP_SUSPENDING;
    } else if (self.step != STEP_IDLE) {
        saveAndForgetPass();
    }
}

void hunt_StartBackgroundPreHunt() {
    if (self.step == STEP_IDLE) hunt_ResumeBackgroundHunt();
    hunt_SetKind(HUNT_KIND_BACKGROUND);
    hunt_SetPhase(HUNT_PHASE_IN_SERVICE);
    hunt_RecordServiceChannel(HUNT_TRACE_BACKGROUND_BEGINS, {});
    if (!hunt_SetTunedCallback([] { osMsg_Call<openWindow>(TASK_ID_CP); })) openWindow();
}

void hunt_OnBackgroundReport(const HuntReport& report) {
    switch (self.step) {
        case STEP_MEASURING:
            return onSample(report);
        case STEP_VERIFYING:
            if (report.result == HUNT_VERDICT_ACCEPTED) return succeed();
            return sampleNext(HUNT_LEVEL_TRY_ALL);
        case STEP_SUSPENDING:
            saveAndForgetPass();
            return returnToService();
        case STEP_IDLE:
        case STEP_FRESH:
        case STEP_BETWEEN:
            sysErr_Record(91, HUNT_KIND_BACKGROUND, self.step);
            return;
    }
}

void hunt_ResetBackgroundContext() {
    self.isSaved = false;
    self.worthSaving = false;
    hunt_ClearSavedCursor();
    hunt_FreeSavedResults();
}

void hunt_StopBackgroundHunt() {
    if (self.step >= STEP_MEASURING) forgetPass();
}
