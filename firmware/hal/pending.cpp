#include "hal/dsp/toneGen.h"

void toneGen_CheckFreed() {}
