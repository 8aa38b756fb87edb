// Reports of the radio's position and state to a dispatcher on a trunked system (posRpt_): what
// they hold, their queue, and the positions that other radios report. In the task PERS.
#pragma once
#include "trunking/calls/callRecord.h"
#include "trunking/dialling/trunkDirectory.h"

bool posRpt_IsPositionAvailable();
bool posRpt_GetPosition(PositionFix* position);  // false: there is no receiver
RadioSnapshot posRpt_BuildSnapshot();

void posRpt_StartQueue();
uint32_t posRpt_Enqueue(const TrunkCallRecord& record);  // of a dialled position report

// Where reports go that name nobody.
void posRpt_PostAddress(const TrunkTarget& target);
TrunkTarget posRpt_GetAddress();

// Any task.
void posRpt_PostReceived(TrunkAddress sender, const PositionBlock& position);
