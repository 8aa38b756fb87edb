// The DMR MAC of a modem on the MAP27 link (dmrMacB_), in place of the air. In the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"

extern const DmrMacOps dmrMacB_ops;
