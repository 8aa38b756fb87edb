// Corrections of the audio (keyedRec_): gains and a filter for a trunked system or a channel, which
// names them by a key of table keyedRecord. Any task.
#pragma once
#include <cstdint>

#include "cp/speaker/audioProf.h"
#include "storage/config/channelNumbers.h"

AudioProfileConfig keyedRec_Lookup(uint16_t key);  // no such key: all 0
AudioProfileConfig keyedRec_ForSystem();
AudioProfileConfig keyedRec_ForChannel(RadioChannel channel);
