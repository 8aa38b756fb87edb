// Outside bearers as a signalling of the call manager: start, stop, the table of operations, and
// the gate through which a change of bearer suspends, hands over and resumes call control. In PERS.
#pragma once
#include "pers/interface/networkMessages.h"

void extTrunk_Offer();  // to the call manager, when PERS starts

enum GateStep : uint32_t {
    GATE_NONE,
    GATE_SUSPEND,    // the calls make way
    GATE_TO_AIR,     // the radio's own signalling takes over
    GATE_TO_BEARER,  // or this one
    GATE_RESUME,
    GATE_REMEMBER,  // only who has chosen the bearer has changed
};
using GateCompletion = void (*)(GateStep step, bool isDone);  // may be null
void extTrunk_OnBearerChange(GateStep step, BearerChooser chooser, GateCompletion completion);
