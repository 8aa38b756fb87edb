#include "sim/sim.h"

void sim_RunFor(uint32_t ms) { cyg_thread_delay((ms + 9) / 10 + 1); }
