#include "pers/core/everyMode.h"
#include "pers/interface/positionMessages.h"
#include "pers/lists/tableLists.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedMode.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTune.h"

void mpt_TaskStartHook() {}
void mpt_TaskMessageHandler(const TaskMessageBody&) {}
void mptPai_TaskStart() {}
void mptPai_HandleMessage(const TaskMessageBody&) {}
void callMgr_OnTrunkedModeMessage(const TaskMessageBody& body) { sysman_OnCommonMessage(body); }
void bearerSel_Apply(uint32_t, Requester) {}
void bearerSel_Select(uint32_t, Requester) {}
void bearerSel_Reset() {}
void callCtl_HandleTimer143A(const ZoneBearers& preferred) { preferred.done(); }
void callCtl_SetFlag143B(bool) {}
void mpt_RunFileInits() {}
void mpt_OnChannelEvent() {}
void mpt_StopTransmitCycle() {}
bool mptModem_HandleMessage(const TaskMessageBody&) { return false; }
bool mpt_IsModemSuspended() { return false; }
void mpt_PostLockSemaphore() {}
void mpt_CpPoll() {}
void mpt_StopCpPoll() {}
bool mptTune_HandleMessage(const TaskMessageBody&) { return false; }
void svcFlag_Set2(bool, bool) {}
bool svcFlag_IsAnySet() { return false; }

// The lists of a trunked system are empty.
ListProvider callMgr_StatusModeCurrentItem() { return listProv_CreateNoTexts(); }
bool callMgr_StatusModeItemFlag(const ListProviderState&) { return false; }
void callMgr_StatusModeItemText(const ListProviderState&, std::span<char> text) { text[0] = '\0'; }
