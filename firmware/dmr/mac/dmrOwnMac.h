// The radio's own DMR MAC (dmrMacA_), whose modem is the DSP. In the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"

extern const DmrMacOps dmrMacA_ops;
