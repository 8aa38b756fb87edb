// The followed groups as a list of whom to call (sysList_), and what the user has chosen there
// last.
#pragma once
#include "pers/lists/list.h"

ListProvider sysList_Create(uint8_t start);  // on that entry of the selection list; 0: the first
bool sysList_IsAvailable(const ListProviderState& state);
bool sysList_IsUsable(const ListProviderState& state);
void sysList_SendSelection(const ListAction& action);

uint8_t callMgr_LoadItem117();
void callMgr_SaveItem117(uint8_t entry);
