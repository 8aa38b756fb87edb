// Which group's call a radio at a DMR site returns to: one that it has missed, lost, or been
// restarted in. In the CP task.
#pragma once
#include "dmr/calls/dmrCallListeners.h"

void dmrRejoin_Start();
void dmrRejoin_Stop();
void dmrRejoin_OnSite(bool isNew);

void dmrRejoin_NoteCall(const DmrGrant& grant);    // anybody's: he may choose its group
void dmrRejoin_ForgetCall(const DmrGrant& grant);  // it is over
void dmrRejoin_NoteJoined(const DmrGrant& grant);  // and returns to it behind a restart
void dmrRejoin_ForgetJoined();

// A group whose call this radio may have missed: it looks there as soon as it is free.
void dmrRejoin_SeekCall(uint32_t group);
void dmrRejoin_SeekLostCall(const DmrGrant& grant);  // once its site is heard again
void dmrRejoin_ReturnToCall();
// Its call may go on. Choosing may have ended it, but not because he didn't want to hear it.
void dmrRejoin_OnGroupChosen(TrunkAddress group);
