// Keys that send DTMF while they are down (cpSig_). They wait here until a call or a send job has
// the transmitter for them, which stays on until no further key comes. In the task PERS.
#pragma once
#include "pers/interface/dialMessages.h"

void cpSig_OnRequestMessage(const ToneKey& key);
void cpSig_OnCpStopped();  // no key has come for a while
