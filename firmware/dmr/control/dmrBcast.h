// What a tier III site announces (C_BCAST, short link control), and its orders to move (C_MOVE).
// In the CP task.
#pragma once
#include "dmr/formats/dmrCsbk.h"
#include "dmr/formats/dmrLc.h"

void dmrBcast_OnAnnouncement(const DmrBroadcast& announcement);
void dmrBcast_OnSysParms(const DmrShortLc& parameters);
void dmrBcast_CancelMassRegistration();

void dmrCtl_OnMove(const DmrMove& move);           // while the radio has no service
void dmrCtl_MoveFromMessage(const DmrMove& move);  // while it has
void dmrCtl_MoveToChannel(uint16_t channel);
