// Tells the user interface how full the battery is, once it wants to know. In the task PERS.
#pragma once

void sysman_InstallSignalHook();
void pers_EnableSignalReport();  // the user interface has started
