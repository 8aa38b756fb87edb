// Received bursts on their way to whoever asked for them. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"

bool dmrMacRx_HasService(DmrPduKind kind);  // somebody takes these
