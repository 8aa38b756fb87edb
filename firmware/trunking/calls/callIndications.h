// The statuses of the trunked system in use, as a list.
#pragma once
#include "pers/lists/listProv.h"

ListProvider callMgr_StatusModeCurrentItem();  // on the status that was sent last
bool callMgr_StatusModeItemFlag(const ListProviderState& state);  // the user may send it
void callMgr_StatusModeItemText(const ListProviderState& state,
                                std::span<char> text);  // its number
