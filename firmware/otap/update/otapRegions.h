// The places on flash where updates are installed, and the count of starts of a new software.
#pragma once

bool otap_TrialRunning();  // a new software runs and isn't confirmed yet
// Counts a start of a new software. False: the databases stay closed, an update is being installed.
bool otap_DatabaseStartHook();
