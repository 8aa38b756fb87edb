#include "trunking/hunting/huntSurvey.h"

#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/huntResults.h"
#include "trunking/system/huntRecord.h"

namespace {

enum Step : uint8_t { STEP_IDLE, STEP_READY, STEP_MEASURING, STEP_VERIFYING, STEP_OFFERED };

constinit struct {
    const HuntSurvey* survey;
    Step step;
    HuntTarget current;
    uint8_t selected;  // its place among the results
} self{};

void measure();

void onStepTime() {
    if (self.step == STEP_READY && !hunt_RunPendingCommand()) measure();
}

void measure() {
    if (hunt_IsStepTimerRunning()) return;
    hunt_StartStepTimer(onStepTime);
    self.step = STEP_MEASURING;
    hunt_TryChannelB(self.current.mode, self.current);
}

void turnToCurrent() {
    hunt_TraceHuntEvent(self.survey->trace, self.current.key);
    self.step = STEP_READY;
    measure();
}

void offer() {
    self.step = STEP_OFFERED;
    hunt_OnHuntFinished(HUNT_OUTCOME_FOUND, self.current.key, self.current.mode, self.survey->kind);
}

void select(uint8_t place) {
    const HuntResult result = hunt_GetResult(place);
    self.step = STEP_IDLE;
    if (result.key == 0) return self.survey->exhausted();
    self.selected = place;
    self.current = result.target();
    hunt_TraceHuntEvent(HUNT_TRACE_SELECTION, result.key, hunt_TraceRssi(result.level));
    if (result.level >= hunt_BestLevel()) return offer();
    self.step = STEP_VERIFYING;
    hunt_TryChannelC(self.current.mode, self.current);
}

void onMeasured(const HuntReport& report) {
    uint8_t status = self.survey->status(report);
    if (status == 0 && report.signalPresent &&
        hunt_OpsGetChannelInfo(self.current.mode, report.protocolValue).registered) {
        status = HUNT_STATUS_REGISTERED;
    }
    const HuntLevelClass levelClass = hunt_ClassifyLevel(report.level, self.current.mode);
    hunt_RecordResult({.target = self.current,
                       .level = report.signalPresent ? report.level : HUNT_NO_SIGNAL,
                       .status = status,
                       .protocolValue = report.protocolValue,
                       .removeScope = levelClass});
    if (self.survey->next(levelClass, &self.current)) return turnToCurrent();
    hunt_StopStepTimer();
    select(0);
}

bool awaitsReport() { return self.step == STEP_MEASURING || self.step == STEP_VERIFYING; }

}  // namespace

void hunt_StartSurvey(const HuntSurvey& survey, HuntTarget first) {
    self = {.survey = &survey, .current = first};
    turnToCurrent();
}

void hunt_OnSurveyReport(const HuntSurvey& survey, const HuntReport& report) {
    if (!awaitsReport()) {
        sysErr_Record(survey.reportError, self.step);
        return;
    }
    const bool wasMeasuring = self.step == STEP_MEASURING;
    self.step = STEP_READY;
    if (hunt_RunPendingCommand()) return;
    if (wasMeasuring) return onMeasured(report);
    if (report.result == HUNT_VERDICT_ACCEPTED) return offer();
    select(self.selected + 1);
}

void hunt_ContinueSurvey(const HuntSurvey& survey) {
    if (hunt_RunPendingCommand()) return;
    hunt_SetPhase(HUNT_PHASE_SEARCHING);
    self.survey = &survey;
    select(self.selected + 1);
}

void hunt_StopSurvey(const HuntSurvey& survey) {
    if (awaitsReport()) sysErr_Record(survey.stopError, self.step);
    self = {};
    hunt_StopStepTimer();
    hunt_FreeResults();
}
