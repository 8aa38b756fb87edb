// Does the radio transmit, or is it about to (persAct_)? Also: whether its synthesizer's PLL is
// locked (diag_), and changes of scan lists (recQuery_). In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/interface/scanMessages.h"

void persAct_Reset();
bool pers_IsChannelActivityOn();
void persAct_PostRequestPending(uint8_t profile);  // any task: it is about to

void persAct_OnEvent0c00();  // its time is nearly over
void persAct_OnEvent0c02();  // its time is over
void persAct_OnEvent0c03(const TxLockout& event);
void persAct_OnActivityStarted(const TxOn& event);
void persAct_OnActivityStopped();

void diag_OnConditionEvent(bool locked);  // reports it once it has settled
void diag_Report(bool locked);

void recQuery_Start(const ScanMembersRequest& request);
void recQuery_AnswerRecordInfo(const ScanListQuery& query);
