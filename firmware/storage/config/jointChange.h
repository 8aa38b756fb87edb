// New settings change what the radio remembers, too: they bring privacy keys, and the chosen
// channel or group may have another number. Whenever the power fails, the next start finds the
// database and these items all as they were, or all new. They are noted, saved beside the old ones,
// and count once the database is on flash.
#pragma once
#include "storage/config/persItems.h"

struct ParamDbEditSession;

// Within a bracket of the store. It has to be saved before the copy is committed.
void jointChange_Reset(ParamDbEditSession* edit, PersItem item);
void jointChange_Write(ParamDbEditSession* edit, PersItem item, const void* value);

// After the commit, done or refused, and at each start: the noted items count, or are forgotten.
void jointChange_Settle();
