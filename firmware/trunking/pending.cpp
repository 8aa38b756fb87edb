#include "pers/core/everyMode.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedMode.h"
#include "trunking/calls/userRequests.h"
#include "trunking/groups/groupLists.h"
#include "trunking/groups/selList.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTune.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

void mpt_TaskStartHook() {}
void mpt_TaskMessageHandler(const TaskMessageBody&) {}
void mptPai_TaskStart() {}
void mptPai_HandleMessage(const TaskMessageBody&) {}
void callMgr_OnTrunkedModeMessage(const TaskMessageBody& body) { sysman_OnCommonMessage(body); }
void trkUi_ResetFlags() {}
bool trkUi_OnRequest(const TaskMessageBody&) { return false; }
bool trkUi_OnNotice(const TaskMessageBody&) { return false; }
void trkScan_Init() {}
bool trkScan_CurrentPair(bool, uint16_t*, uint16_t*) { return false; }
bool selList_GetAllEntriesActive() { return false; }
void selList_SetAllEntriesActive(bool, uint8_t, bool) {}
void bearerSel_Apply(uint32_t, Requester) {}
void bearerSel_Select(uint32_t, Requester) {}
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
void svcFlag_Set2(bool, bool) {}
bool svcFlag_IsAnySet() { return false; }
HuntState hunt_GetState() { return HUNT_STOPPED; }
TrunkAddress hunt_GetOwnTrunkAddress() { return {TRUNK_SCHEME_NONE, ~0u}; }
TrunkScheme hunt_GetNumberingScheme() { return TRUNK_SCHEME_NONE; }
uint32_t hunt_SetOwnAddressValue(uint32_t value) { return value; }
bool hunt_GetSysParam017D0D() { return false; }
uint8_t hunt_GetAddressList(const HuntListedAddress**) { return 0; }
