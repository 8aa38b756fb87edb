// Reports the signal's strength (RSSI, rssiRep_), and whether the channel is busy, to user
// interface and API. In the task PERS.
#pragma once

void rssiRep_Start();  // from now on twice a second
void rssiRep_SetBusy(bool busy);
