#include "pers/interface/positionMessages.h"
#include "trunking/bearers/bearerSel.h"

void bearerSel_Apply(uint32_t, Requester) {}
void bearerSel_Select(uint32_t, Requester) {}
void bearerSel_Reset() {}
void callCtl_HandleTimer143A(const ZoneBearers& preferred) { preferred.done(); }
void callCtl_SetFlag143B(bool) {}
