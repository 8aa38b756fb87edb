// PTT (linkMachine_): from a transmit key that may transmit to the CP task, with what is to be sent
// before and behind the speech. Of several keys the most important one has the microphone. In the
// task PERS.
#pragma once
#include "pers/interface/keyMessages.h"

struct LinkRequest {
    TalkKey key;
    uint32_t priority;
    bool emergency;
    bool skipsSteps;  // a call has just been set up
    // No key asks for these two. The steps go out in transmissions of their own, before the carrier
    // and after it; with the second one they go out with the speech as well.
    bool stepsApart;
    bool stepsWithin;
};

void linkMachine_Init();
void linkMachine_Submit(const LinkRequest& request);
void linkMachine_Withdraw(TalkKey key, bool immediate);  // immediate: without the steps behind it
void linkMachine_SetHold();                              // no steps behind this transmission
