// New settings come as what a programming tool would say to the radio's programming port. They are
// said to that port, line by line, over a cable within the radio. In FS_CLIENT.
#pragma once
#include <cstdint>

#include "hal/serial/serialChannels.h"

enum OtapDbResult : uint32_t {  // any other number is the port's own code
    OTAP_DB_UPDATED = 0,
    OTAP_DB_LOCKED = 25,
    OTAP_DB_NO_LIST = 128,
    OTAP_DB_NOT_OPENED = 129,
    OTAP_DB_NO_PATCHES = 131,
    OTAP_DB_BAD_STATUS = 132,
    OTAP_DB_BAD_FORMAT = 133,
    OTAP_DB_BAD_REPLY = 135,
};

void otap_SetProgrammingPort(const SerialOwnerOps* port);  // any task

// Replays the patches that the manifest lists. advances is called at each line, done in any case.
void otap_StartDbUpdate(uint32_t manifest, void (*advances)(), void (*done)(uint32_t result));
