// When a scan goes on, and when it looks at its channels with priority. In the CP task.
#pragma once

void convScan_PriorityTimerPause();
void convScan_PriorityTimerResume();
