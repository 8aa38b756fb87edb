#include "pers/core/everyMode.h"
#include "pers/interface/positionMessages.h"
#include "pers/lists/tableLists.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedMode.h"
#include "trunking/calls/userRequests.h"
#include "trunking/dialling/dialRecords.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkDirectory.h"
#include "trunking/groups/groupLists.h"
#include "trunking/groups/selList.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTune.h"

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
ListProvider trkList_NewScanGroupList() { return listProv_CreateNoTexts(); }
ListProvider trkList_NewDirListA(uint32_t) { return listProv_CreateNoTexts(); }
ListProvider trkList_NewDirListB(uint32_t) { return listProv_CreateNoTexts(); }
bool trkList_IsSwitchable(const ListProviderState&) { return false; }
bool trkList_ShowsZone(const ListProviderState&) { return false; }
bool trkList_ShowsGroup(const ListProviderState&) { return false; }
uint8_t trkList_EntryOf(const ListProviderState&) { return 0; }
void trkList_PostEntryDetail(const ListAction&) {}
void trkList_OnEntryChosen(const ListAction& action) {
    pers_PostFor(action.key.client, TrunkPairChosen{.slot = action.key.slot});
}
bool trkDir_GetPairInfo(uint16_t, uint16_t, TrkPairInfo*) { return false; }
ListProvider sysList_Create(uint8_t) { return listProv_CreateNoTexts(); }
bool sysList_IsAvailable(const ListProviderState&) { return false; }
bool sysList_IsUsable(const ListProviderState&) { return false; }
void sysList_SendSelection(const ListAction&) {}
uint8_t callMgr_LoadItem117() { return 0; }
void callMgr_SaveItem117(uint8_t) {}
ListProvider callMgr_StatusModeCurrentItem() { return listProv_CreateNoTexts(); }
bool callMgr_StatusModeItemFlag(const ListProviderState&) { return false; }
void callMgr_StatusModeItemText(const ListProviderState&, std::span<char> text) { text[0] = '\0'; }
ListProvider trkCodes_CreateItemsList(bool) { return listProv_CreateNoTexts(); }
ListProvider trkCodes_CreateCodesList() { return listProv_CreateNoTexts(); }
void trkCodes_ItemName(const ListProviderState&, std::span<char> text) { text[0] = '\0'; }
uint16_t trkCodes_ItemNumber(const ListProviderState&) { return 0; }
void trkCodes_CodeText(const ListProviderState&, std::span<char> text) { text[0] = '\0'; }
TrkDialOutcome trkCall_ParseDial(const char*, TrkDialRecord*) { return TRK_DIAL_INVALID; }
void trkCall_FormatDialRecord(const TrkDialRecord&, std::span<char> text) { text[0] = '\0'; }
