// A wrong value in the personality must not stop the radio, which would come back to the channel
// again and again: whoever selects a channel asks here first. In the CP task.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

bool convChan_IsUsable(RadioChannel channel);
