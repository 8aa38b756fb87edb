#include "pers/core/persMessages.h"
#include "pers/core/persTask.h"
#include "pers/core/relayNotices.h"
#include "platform/osBoot.h"

void avail_PostStartDecision() {}
void sysman_TaskStartHook() {}
void sysman_DispatchMessage(const TaskMessageBody& body) {
    if (body.id == PowerDownRequest::ID) osTask_PowerDown(true);  // nobody has anything to finish
}
void sysman_NetworkTaskHandler(const TaskMessageBody&) {}
