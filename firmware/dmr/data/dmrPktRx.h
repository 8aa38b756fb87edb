// Receives DMR packets (dmrPkt_): collects their blocks, hands a whole message to its service, and
// answers a sender who wants that. In the CP task.
#pragma once
#include "dmr/mac/dmrMacRx.h"

// For data headers, blocks and the data terminator. True: it waits for more bursts.
bool dmrPkt_RxBurst(const DmrReceivedBurst& received);

bool dmrPkt_IsReceiving();

void dmrPkt_RxResetAll();
void dmrPkt_ForgetLastHeader();  // the sequence numbers of both directions begin anew
