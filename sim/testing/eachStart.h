// For a radio of a fleet that may be switched off, or restart: its part begins anew with each
// start, in a process of its own, until it comes to its end.
#pragma once
#include <functional>

void eachStart_Run(const std::function<void()>& part);
// Within its part: it is about to go off, or to restart. The test fails if it stays on.
[[noreturn]] void eachStart_AwaitEnd();
[[noreturn]] void eachStart_GoOff(const char* panelCommand);  // by ignition or supply
