// For a radio of a fleet that may be switched off, or restart: its part begins anew with each
// start, in a process of its own, until it comes to its end.
#pragma once
#include <functional>

void eachStart_Run(const std::function<void()>& part);
// Within its part: it loses ignition or supply, as this command of its panel says.
[[noreturn]] void eachStart_GoOff(const char* panelCommand);
