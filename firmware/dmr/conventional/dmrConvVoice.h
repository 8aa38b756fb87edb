// PTT on a conventional DMR channel (dmrConv_): finds whom it calls, asks him if it must, has the
// privacy key loaded, probes the repeater, and has the MAC speak. However that ends, the transmit
// engine hears that the radio receives again. In the CP task.
#pragma once
#include "cp/task/cpEvents.h"

void dmrConv_VoiceInit();

// The transmit engine's key-up and de-key, also for the services of dmrConvRequests.h.
void dmrConv_VoiceKeyed();
void dmrConv_VoiceDekeyed();
void dmrConv_RefuseVoice(TxRefusal reason);  // in place of the key-up

bool dmrConv_VoiceStarting();
bool dmrConv_VoiceActive();
