// While an outside bearer has the calls, the computer at the radio's data port hears by UDP when
// the radio makes a sound of its own. In the CP task.
#pragma once

void beacon_Start();
void beacon_Stop();
