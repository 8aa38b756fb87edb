// When a scan (convScan_) goes on, and when it looks at its priority channels; and that look, which
// it takes without leaving the channel that it stands on. In the CP task.
#pragma once
#include "cp/scan/scanList.h"
#include "cp/task/cpMessages.h"

void convScan_ResetTimers(uint16_t list = 0);  // all stand still; their times are this list's

// --- Until it leaves a channel that has gone quiet

void convScan_ResumeTimerStart(bool afterTalk);
void convScan_ResumeTimerContinue(bool afterTalk);  // or starts, if it has no time left
void convScan_ResumeTimerRun(uint32_t ms);
uint32_t convScan_ResumeTimerRemaining();
void convScan_ResumeTimerStop();
void convScan_ResumeTimerPause();
bool convScan_ResumeTimerExpired();
bool convScan_TakeResumeExpired();
[[nodiscard]] bool convScan_OnResumeExpiry();  // its message; false: it no longer counts

// --- Until the next look at the priority channels

enum PriorityInterval : uint8_t { PRIORITY_SCANNING, PRIORITY_STANDING, PRIORITY_BUSY };
void convScan_PriorityTimerStart(PriorityInterval interval);
bool convScan_PriorityTimerIsActive();  // it runs, or is paused
PriorityInterval convScan_PriorityTimerInterval();
void convScan_PriorityTimerPause();
void convScan_PriorityTimerResume();
bool convScan_PriorityIsDue();
bool convScan_TakePriorityDue();
[[nodiscard]] bool convScan_OnPriorityExpiry();

// --- Until a channel must have shown what it carries

void convScan_DwellTimerStart(uint32_t ms);
void convScan_DwellTimerStop();

// --- The look

struct PriorityLook {
    ScanEntryRef home;  // only what is more important than this channel is looked at
    bool looksAtAll;    // or the less important one too
    bool isHeard;
    bool needsSignal;  // its CTCSS or DCS
    bool (*mustEnd)();
    void (*done)(ScanEntryRef busy);  // none: the receiver is back at home
};
void convScan_PrioritySampleStep(const PriorityLook& look);
void convScan_OnPrioritySample(const PrioritySample& sample);
bool convScan_IsSampling();
