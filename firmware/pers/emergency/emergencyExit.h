// The way back from an emergency call to normal operation. In the task PERS.
#pragma once

void emergencyExit_OnTransmitterFree();
