// Makes sure that the radio has a DMR repeater to itself: it sends a probe, and listens whose probe
// comes back. One run at a time. In the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"

struct DmrAccessConfig {
    bool enabled;
    bool useSignallingService;  // on a trunked call's channel
    uint32_t ownAddress;
    uint16_t responseTimeMs;
    uint8_t maxAttempts;
    uint16_t backoffSlots;
};
void dmrAccess_Configure(const DmrAccessConfig& config);
void dmrAccess_Reset();
bool dmrAccess_IsEnabled();
bool dmrAccess_IsBusy();

// DMR_JOB_DONE: it was the own one. DMR_JOB_CHANNEL_BUSY: another radio's. DMR_JOB_NO_RESPONSE and
// DMR_JOB_NO_ACCESS: none.
using DmrAccessDone = void (*)(DmrJobResult result);
void dmrAccess_StartPreamble(uint16_t channelWord, bool group, uint32_t destination,
                             DmrAccessDone done);
void dmrAccess_StartLc(uint16_t channelWord, const DmrLcVoiceUser& linkControl, DmrAccessDone done);
void dmrAccess_Cancel();  // done isn't called
