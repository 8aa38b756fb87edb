// The codewords of MPT1327, and who has the signalling modem. In the caller's task.
#pragma once
#include <cstdint>

// Steps of whoever has the modem; nothing without one.
void mpt_InvokeClientSlot4();  // sends its first words
void mpt_InvokeClientHookA();  // has sent its last one
void mpt_InvokeClientSlot7();  // a signal is received: listens to it
void mpt_InvokeClientSlot8();  // no longer
