#include "pers/core/everyMode.h"
#include "pers/interface/positionMessages.h"
#include "pers/lists/tableLists.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedMode.h"

void callMgr_OnTrunkedModeMessage(const TaskMessageBody& body) { sysman_OnCommonMessage(body); }
void bearerSel_Apply(uint32_t, Requester) {}
void bearerSel_Select(uint32_t, Requester) {}
void bearerSel_Reset() {}
void callCtl_HandleTimer143A(const ZoneBearers& preferred) { preferred.done(); }
void callCtl_SetFlag143B(bool) {}
void svcFlag_Set2(bool, bool) {}
bool svcFlag_IsAnySet() { return false; }

// The lists of a trunked system are empty.
ListProvider callMgr_StatusModeCurrentItem() { return listProv_CreateNoTexts(); }
bool callMgr_StatusModeItemFlag(const ListProviderState&) { return false; }
void callMgr_StatusModeItemText(const ListProviderState&, std::span<char> text) { text[0] = '\0'; }
