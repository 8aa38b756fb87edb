#include "pers/core/everyMode.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedMode.h"
#include "trunking/calls/userRequests.h"
#include "trunking/groups/groupLists.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptPai.h"

void mpt_TaskStartHook() {}
void mpt_TaskMessageHandler(const TaskMessageBody&) {}
void mptPai_TaskStart() {}
void mptPai_HandleMessage(const TaskMessageBody&) {}
void callMgr_OnTrunkedModeMessage(const TaskMessageBody& body) { sysman_OnCommonMessage(body); }
void trkUi_ResetFlags() {}
bool trkUi_OnRequest(const TaskMessageBody&) { return false; }
bool trkUi_OnNotice(const TaskMessageBody&) { return false; }
void trkScan_Init() {}
void bearerSel_Reset() {}
void svcFlag_Set2(bool) {}
