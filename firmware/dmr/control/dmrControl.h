// The first look at each message of the current tier III channel (dmrCtl_), before the calls see
// it: C_ALOHA, announcements, and what concerns registration, challenge and stun. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"

void dmrCtl_OnControlMessage(uint16_t channelWord, DmrPduKind kind, const DmrMsg& message);
