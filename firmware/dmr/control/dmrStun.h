// Stun and revive by a tier III site, which first has to answer the radio's challenge if the
// settings say so. A kill is refused. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"

void dmrStun_OnStunAhoy(const DmrMsg& ahoy);
void dmrStun_OnKillAhoy(const DmrMsg& ahoy);
void dmrStun_OnAnswer(const DmrMsg& ack);
void dmrStun_Reset();
