// Scan and vote in search of a channel: it sweeps the list until one has a signal, then measures
// all and hands the strongest to scanStep. In the CP task.
#pragma once
#include "cp/scan/scanVote.h"

void scanCheck_Create();
void scanCheck_Destroy();
void scanCheck_OnEvent(VoteEvent event);
void scanCheck_OnDwellTimer();
void scanCheck_OnTimer();

bool scanCheck_IsEnough(int16_t level);  // 0.1 dBm; no other channel needs to be measured
void scanCheck_OnNoWinner();             // all whom the vote has found had the wrong tone
