#include "trunking/hunting/huntSearch.h"

#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/huntSurvey.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint8_t TRIES_OF_SERIES = 49;
constexpr uint8_t MOST_MOVE_ATTEMPTS = 3;

enum WalkStep : uint8_t { WALK_IDLE, WALK_READY, WALK_VERIFYING };
enum MoveStep : uint8_t { MOVE_IDLE, MOVE_TRYING, MOVE_MEASURING };

constinit struct {
    struct {
        uint16_t asked;
        HuntTarget current;
    } single;

    HuntTarget firstPreferred;  // where the pass over the list began

    struct {
        WalkStep step;
        HuntTarget current;
        uint8_t tries;              // of this series
        HuntLevelClass levelClass;  // of the last one
    } walk;

    struct {
        MoveStep step;
        uint8_t attempts;
        HuntVariants variants;
        HuntTarget current;
    } move;
} self{};

void succeed(HuntTarget target, HuntKind kind) {
    hunt_OnHuntFinished(HUNT_OUTCOME_FOUND, target.key, target.mode, kind);
}
void fail(HuntKind kind) { hunt_OnHuntFinished(HUNT_OUTCOME_NOT_FOUND, 0, TRUNK_MODE_NONE, kind); }

// --- Single

void probeSingle(uint16_t key) {
    self.single.current = {{key, hunt_GetListAttributeFlag(key)}, hunt_ModeOfKey(key)};
    hunt_TryChannelC(self.single.current.mode, self.single.current);
}

bool hasBothSlots(uint16_t key) { return (key & HUNT_KEY_SLOTS) == HUNT_KEY_SLOTS; }

// --- Preferred

// A pass whose first channel has left the list meanwhile would never come back to it.
bool nextListed(HuntLevelClass levelClass, HuntTarget* target) {
    *target = hunt_NextListCursor(levelClass);
    const bool goesOn = hunt_ChannelOf(target->key) != 0 && !target->is(self.firstPreferred) &&
                        hunt_FindListChannel(self.firstPreferred.key) != HUNT_NOT_FOUND;
    if (!goesOn) hunt_ResetCursor(HUNT_CURSOR_LIST);
    return goesOn;
}

void failPreferred() {
    hunt_StopPreferredHunt();
    fail(HUNT_KIND_PREFERRED);
}

// Where the preferred hunt follows itself, a short list must not make it spin.
void endPreferred() {
    if (hunt_TriesListOnly() && hunt_GetListCount() <= 1) {
        return hunt_StartStepTimer(failPreferred);
    }
    failPreferred();
}

constexpr HuntSurvey preferred{.kind = HUNT_KIND_PREFERRED,
                               .trace = HUNT_TRACE_PREFERRED_HUNT,
                               .next = nextListed,
                               .status = [](const HuntReport& report) { return report.status; },
                               .exhausted = endPreferred,
                               .reportError = 201,
                               .stopError = 380};

// --- Comprehensive

void stepOn();

void onStepTime() {
    if (self.walk.step == WALK_READY && !hunt_RunPendingCommand()) stepOn();
}

void stepOn() {
    auto& walk = self.walk;
    if (hunt_IsStepTimerRunning()) return;
    if (++walk.tries > TRIES_OF_SERIES) {
        walk.tries = 0;
        return hunt_StartPreferredHunt(HUNT_KIND_PREFERRED_BETWEEN);
    }
    hunt_StartStepTimer(onStepTime);
    walk.current = hunt_NextBandCursor(walk.levelClass);
    hunt_TraceHuntEvent(HUNT_TRACE_COMPREHENSIVE_HUNT, walk.current.key);
    walk.step = WALK_VERIFYING;
    hunt_TryChannelC(walk.current.mode, walk.current);
}

// --- Move

void tryNextVariant(uint16_t channel) {
    auto& move = self.move;
    if (!hunt_NextUsableVariant(&move.variants, channel)) sysErr_Record(150, channel);
    move.attempts++;
    move.current = hunt_MakeHuntKey(channel, move.variants.current);
    move.step = MOVE_TRYING;
    hunt_TryChannelA(move.current.mode, move.current);
}

}  // namespace

void hunt_StartSingleHunt(uint16_t key) {
    hunt_TraceHuntEvent(HUNT_TRACE_SINGLE_HUNT, key);
    hunt_SetKind(HUNT_KIND_SINGLE);
    hunt_SetPhase(HUNT_PHASE_SEARCHING);
    if (key == 0 || !hunt_IsChannelInBandPlan(key)) return fail(HUNT_KIND_SINGLE);
    self.single.asked = key;
    probeSingle(hasBothSlots(key) ? key & ~HUNT_KEY_SLOT_2 : key);
}

void hunt_OnSingleReport(const HuntReport& report) {
    const auto [asked, current] = self.single;
    if (hunt_RunPendingCommand()) return;
    if (report.result == HUNT_VERDICT_ACCEPTED) return succeed(current, HUNT_KIND_SINGLE);
    if (hasBothSlots(asked) && current.key & HUNT_KEY_SLOT_1) {
        return probeSingle(asked & ~HUNT_KEY_SLOT_1);
    }
    fail(HUNT_KIND_SINGLE);
}

void hunt_StartPreferredHunt(HuntKind kind) {
    hunt_StopPreferredHunt();
    hunt_SetKind(kind);
    hunt_SetPhase(HUNT_PHASE_SEARCHING);
    self.firstPreferred = hunt_NextListCursor(HUNT_LEVEL_TRY_ALL);
    if (hunt_ChannelOf(self.firstPreferred.key) == 0) {
        hunt_TraceHuntEvent(HUNT_TRACE_PREFERRED_HUNT);
        return endPreferred();
    }
    hunt_StartSurvey(preferred, self.firstPreferred);
}

void hunt_OnPreferredReport(const HuntReport& report) { hunt_OnSurveyReport(preferred, report); }
void hunt_ContinuePreferredHunt() { hunt_ContinueSurvey(preferred); }

void hunt_StopPreferredHunt() {
    hunt_StopSurvey(preferred);
    hunt_ResetCursor(HUNT_CURSOR_LIST);
}

void hunt_StartComprehensiveHunt() {
    hunt_StopComprehensiveHunt();
    hunt_ContinueComprehensiveHunt();
}

void hunt_OnComprehensiveReport(const HuntReport& report) {
    auto& walk = self.walk;
    walk.step = WALK_READY;
    walk.levelClass = hunt_ClassifyLevel(report.level, walk.current.mode);
    if (hunt_RunPendingCommand()) return;
    if (report.result != HUNT_VERDICT_ACCEPTED) return stepOn();
    walk.step = WALK_IDLE;
    hunt_StopStepTimer();
    succeed(walk.current, HUNT_KIND_COMPREHENSIVE);
}

void hunt_ContinueComprehensiveHunt() {
    hunt_SetKind(HUNT_KIND_COMPREHENSIVE);
    hunt_SetPhase(HUNT_PHASE_SEARCHING);
    self.walk.step = WALK_READY;
    self.walk.levelClass = HUNT_LEVEL_TRY_ALL;
    if (!hunt_RunPendingCommand()) stepOn();
}

void hunt_StopComprehensiveHunt() {
    if (self.walk.step == WALK_VERIFYING) sysErr_Record(124);
    self.walk = {};
    hunt_StopStepTimer();
    hunt_ResetCursor(HUNT_CURSOR_BAND);
}

void hunt_StartMoveHunt(uint16_t key) {
    self.move = {};
    hunt_SetKind(HUNT_KIND_MOVE);
    hunt_SetPhase(HUNT_PHASE_SEARCHING);
    hunt_TraceHuntEvent(HUNT_TRACE_MOVE_HUNT, key, hunt_TraceRssi(hunt_GetSignalLevel()));
    tryNextVariant(hunt_ChannelOf(key));
}

void hunt_OnMoveReport(const HuntReport& report) {
    auto& move = self.move;
    if (hunt_RunPendingCommand()) return;
    switch (move.step) {
        case MOVE_IDLE:
            sysErr_Record(171);
            return;
        case MOVE_TRYING:
            if (move.attempts >= MOST_MOVE_ATTEMPTS) break;
            move.step = MOVE_MEASURING;
            return hunt_TryChannelB(move.current.mode, move.current);
        case MOVE_MEASURING:
            if (report.signalPresent) break;
            return tryNextVariant(hunt_ChannelOf(move.current.key));
    }
    move.step = MOVE_IDLE;
    succeed(move.current, HUNT_KIND_MOVE);
}
