// The emergency of conventional channels: it takes a channel, calls for help until somebody
// answers, opens the microphone in cycles, and gives the radio back. In the task PERS.
#pragma once
#include "pers/interface/emergencyMessages.h"

void emergency_Init();

enum EmergencyKind : uint8_t {
    EMERGENCY_KIND_SHOWN,   // a second request ends it
    EMERGENCY_KIND_SILENT,  // takes the place of a shown one, and outlasts its cycles
    EMERGENCY_KIND_NONE,    // as a request: the end
};
enum EmergencySource : uint8_t {
    EMERGENCY_SOURCE_DIRECT,
    EMERGENCY_SOURCE_COUNTDOWN,  // the user may still take it back
};
// False: nothing comes of it.
bool emergency_Request(EmergencyKind wanted, Requester requester, EmergencySource source,
                       bool notifies);
void emergency_OnRequestMessage(const EmergencyRequest& request);
void emergency_OnInputMessage(uint32_t inputType, Requester requester);

bool pers_AreBothFlagsSet();              // an emergency runs
EmergencyRequestCode emergency_Wanted();  // the one that nobody has ended; none: a cancel
bool emergency_IsPriorityHold();          // and may still move to another channel
bool emergency_IsInState15();             // it gives the radio back
EmergencyKind emergency_GetKind();

// A selective call ends it, with the mark or to the radio's third address. The call waits for
// emergCall_OnEmergencyStep.
void emergency_OnRemoteReset(bool byMark);
void emergency_OnSessionEnded();  // that call is over

void emergency_OnNoTransmitter();  // nobody transmits any more, or nobody wants to
bool emergency_HandleMessage(const TaskMessageBody& body);
