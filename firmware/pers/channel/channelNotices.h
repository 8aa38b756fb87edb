// Notices about scanning, and a change of channel that waits until the channel is free.
#pragma once
#include "pers/interface/persMessage.h"

void chanAction_Cancel();
void pers_NoticeScanState(Requester requester, uint16_t list, uint32_t result, uint32_t operation);
