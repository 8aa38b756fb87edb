// What the radio's input lines do.
#pragma once
#include <cstdint>

void inFn_Start();
bool inFn_RestartSelection();  // true: the lines have chosen the channel
// An emergency line that was active at switch-on, 0: none.
uint32_t inFn_HoldState();

// The user is reminded when nobody has used the radio for long.
void inFn_ReminderLoad();
void inFn_ReminderArm();
