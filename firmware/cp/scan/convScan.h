// The conventional scan. In the CP task.
#pragma once

void convScan_RememberChecked();        // the present channel is the last one examined
bool convScan_IsNotIdle();              // it has a list; else scan and vote may have one
bool convScan_SignallingNotRequired();  // it stands on a member whose every call counts
void convScan_ExtendDwell();            // a DMR burst has come, and more will tell whose it is
