// The channel of an emergency call. In the task PERS.
#pragma once

void emergencyChannel_OnHostReady();    // nobody transmits any more
void emergencyChannel_RetryFromHold();  // the scan has ended
