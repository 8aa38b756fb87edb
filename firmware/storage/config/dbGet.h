// Settings that many modules read, each with its own rule.
#pragma once
#include <cstdint>

// The next channel is entered as a conventional one, whatever it is: for tests.
bool dbGet_FlagA();
void dbGet_SetFlagA(bool on);

// The radio is muted by its user: nothing is sent but emergency calls.
bool dbGet_FlagB();
void dbGet_SetFlagB(bool on);
