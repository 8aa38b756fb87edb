#include "pers/core/persMessages.h"
#include "pers/core/persTask.h"
#include "pers/core/relayNotices.h"
#include "platform/osBoot.h"

void avail_PostStartDecision() {}
void sysman_TaskStartHook() {}
void sysman_DispatchMessage(const TaskMessageBody& body) {
    if (body.id == PowerDownRequest::ID) osMsg_Send(TASK_ID_UIMMI_ENGINE, &body);
    if (body.id == PowerDownReady::ID) osTask_PowerDown(true);
    if (body.id == RestartRequest::ID) osTask_RestartToBootLoader();
}
void sysman_NetworkTaskHandler(const TaskMessageBody&) {}
