#include "pers/core/everyMode.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedMode.h"
#include "trunking/calls/userRequests.h"
#include "trunking/groups/groupLists.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTune.h"
#include "trunking/system/dtmf.h"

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
void mpt_RunFileInits() {}
void mpt_OnChannelEvent() {}
void mpt_StopTransmitCycle() {}
bool mptModem_HandleMessage(const TaskMessageBody&) { return false; }
bool mpt_IsModemSuspended() { return false; }
void mpt_PostLockSemaphore() {}
void mpt_CpPoll() {}
void mpt_StopCpPoll() {}
bool mptTune_HandleMessage(const TaskMessageBody&) { return false; }
bool huntMachine_HandleMessage(const TaskMessageBody&) { return false; }
bool dtmf_HandleMessage(const TaskMessageBody&) { return false; }
void svcFlag_Set2(bool) {}
