// Does the radio transmit, or is it about to (persAct_)? Those who wait for the end of a
// transmission are called here. Also: whether the synthesizer's PLL is locked (diag_). In the task
// PERS.
#pragma once
#include "cp/task/cpEvents.h"

void persAct_Reset();
bool pers_IsChannelActivityOn();
void persAct_PostRequestPending(uint8_t profile);  // any task: it is about to

void persAct_OnEvent0c00();                        // the time-out timer (TOT) is nearly over
void persAct_OnEvent0c02();                        // it is over
void persAct_OnEvent0c03(const TxLockout& event);  // no key transmits for a while after that
void persAct_OnActivityStarted(const TxOn& event);
void persAct_OnActivityStopped();

void diag_OnConditionEvent(bool locked);  // reports it once it has settled
void diag_Report(bool locked);
