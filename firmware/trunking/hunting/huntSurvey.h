// The course that the adjacent-site hunt and the preferred hunt share (hunt_): measure each of some
// channels, then offer the best one, and the next best when it proves useless. In the CP task.
#pragma once
#include "trunking/hunting/huntController.h"
#include "trunking/hunting/huntList.h"
#include "trunking/system/huntTrace.h"

struct HuntSurvey {
    HuntKind kind;  // as which its end is reported
    HuntTraceCode trace;
    bool (*next)(HuntLevelClass levelClass, HuntTarget* target);  // false: all are measured
    uint8_t (*status)(const HuntReport& report);                  // of the one being measured
    void (*exhausted)();
    int reportError;  // a report that nothing asked for
    int stopError;    // a stop before the report that something did
};

void hunt_StartSurvey(const HuntSurvey& survey, HuntTarget first);
void hunt_OnSurveyReport(const HuntSurvey& survey, const HuntReport& report);
void hunt_ContinueSurvey(const HuntSurvey& survey);
void hunt_StopSurvey(const HuntSurvey& survey);  // its results go too
