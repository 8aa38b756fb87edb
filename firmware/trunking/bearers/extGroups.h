// Talk groups over an outside bearer: it learns which ones the radio follows and says which it
// serves, and may give the radio a list of its own. In PERS.
#pragma once
#include "trunking/system/huntFlags.h"

void extGroups_Init();
void extGroups_SetOwnList(const HuntAddressList& groups);
const HuntListedAddress* extGroups_Find(uint32_t group);  // null: the radio doesn't follow it

// The active bearer's own list is followed, where the system allows it.
void extGroups_Resume();
void extGroups_Suspend();
