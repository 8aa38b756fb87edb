#include "pers/core/persTask.h"
#include "pers/core/relayNotices.h"

void avail_PostStartDecision() {}
void sysman_TaskStartHook() {}
void sysman_DispatchMessage(const TaskMessageBody&) {}
void sysman_NetworkTaskHandler(const TaskMessageBody&) {}
