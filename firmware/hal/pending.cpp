#include "hal/serial/serialChannels.h"

void periph_InitChannels() {}
