// The emergency call of conventional channels.
#pragma once
#include <cstdint>

void emergency_Init();
bool pers_AreBothFlagsSet();      // an emergency call runs
bool emergency_IsPriorityHold();  // and may still move to another channel

// A selective call ends it, with the mark or to the radio's third address. The call waits for
// emergCall_OnEmergencyStep.
void emergency_OnRemoteReset(bool byMark);
void emergency_OnSessionEnded();  // that call is over
