// Sub-audible signalling that the user has chosen for up to ten channels, in the place of their
// own. It outlives restarts. In the CP task.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

struct SignallingOverride {
    RadioChannel channel;
    uint16_t txType;  // a SubSigType
    uint16_t txCode;  // record of the table for this type
    uint16_t rxType;
    uint16_t rxCode;
};
void convChan_LoadOverrides();
bool convChan_FindOverride(RadioChannel channel, SignallingOverride* found);  // may be null
[[nodiscard]] bool convChan_StoreOverride(const SignallingOverride& entry);   // false: no room
[[nodiscard]] bool convChan_RemoveOverride(RadioChannel channel);             // false: it has none
void convChan_ResetOverrides();
