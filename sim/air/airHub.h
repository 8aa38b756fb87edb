// Between the radios of one air that run in real time: a process that passes on what each of them
// sends to all others.
#pragma once
#include <string>

// Connects to the hub of the air with this name. The first radio starts it; it ends some seconds
// after the last one has gone. Negative, with a line that says why: it can't.
int airHub_Join(const std::string& air);
