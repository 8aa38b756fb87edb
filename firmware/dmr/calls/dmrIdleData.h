// Texts, data and requests for its position that the radio receives on a DMR control channel while
// it has no call (dmrIdle_). In the CP task.
#pragma once
#include "dmr/formats/dmrUdt.h"

void dmrIdle_OnDataAnnounced();  // to come in a UDT
void dmrIdle_OnUdtHeader(const DmrUdt& udt);
void dmrIdle_OnUsbd(const DmrUsbd& request, uint16_t channelWord);

// True: it takes this position report, also where no data terminal does. Null: no filter.
void dmrIdle_SetUdtFilter(bool (*filter)(const DmrUdt& udt));
