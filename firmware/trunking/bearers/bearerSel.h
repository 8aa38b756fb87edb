// Which bearer carries the calls of a trunked radio.
#pragma once
#include "pers/interface/persMessage.h"

void bearerSel_Reset();
void bearerSel_Apply(uint32_t bearer, Requester requester);   // unless the user has chosen one
void bearerSel_Select(uint32_t bearer, Requester requester);  // the user does

// What location zones prefer, and whether there are any that do.
struct ZoneBearers;
void callCtl_HandleTimer143A(const ZoneBearers& preferred);
void callCtl_SetFlag143B(bool zonesHaveBearers);
