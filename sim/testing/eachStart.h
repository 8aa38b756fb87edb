// For a radio of a fleet that may be switched off, or restart: its part begins anew with each
// start, in a process of its own, until it comes to its end.
#pragma once
#include <functional>

void eachStart_Run(const std::function<void()>& part);
