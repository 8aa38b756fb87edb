// Telephone lines that the user has left. The digits that disconnect one go out as soon as its
// channel and an emergency allow it; somebody pays for a line that stays open. In the task PERS.
#pragma once
#include "storage/config/channelNumbers.h"

// A target of table dtmfStatus. False: it needs no digits.
bool openLine_HangUp(ChannelEntry channel, uint16_t target);
// Another call begins there. True: it takes a line that was still to be hung up.
bool openLine_Reuse(ChannelEntry channel);

// The radio goes off, or restarts: hangs up all of them, and those of calls that stand, if that is
// possible soon.
void openLine_HangUpAll(void (*done)());
bool openLine_IsHangingUpAll();
