// What tests of the radio use: its time, its tasks, its board.
#pragma once
#include <cstdint>

#include "platform/osTask.h"

// Lets the radio run for so long; one tick longer than asked, as its timers do.
void sim_RunFor(uint32_t ms);
