// Receivers (dmrBurst_) for the DMR bursts that aren't packets: each checks what it gets, and hands
// on what is whole. True: it waits for more bursts. In the CP task.
#pragma once
#include "dmr/mac/dmrMacRx.h"

bool dmrBurst_RxLc(const DmrReceivedBurst& received);  // all that goes with speech
bool dmrBurst_RxCsbk(const DmrReceivedBurst& received);
bool dmrBurst_RxMbc(const DmrReceivedBurst& received);
bool dmrBurst_RxUdt(const DmrReceivedBurst& received);
bool dmrBurst_RxIdle(const DmrReceivedBurst& received);
bool dmrBurst_RxShortLc(const DmrReceivedBurst& received);
bool dmrBurst_RxReverseChannel(const DmrReceivedBurst& received);

// Whether speech is being received. True: that is news, and has been reported.
bool dmrBurst_SetVoiceRx(bool on, uint16_t channelWord);
void dmrBurst_RxReset();
