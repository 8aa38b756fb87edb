// Between the members of one air that run in real time: a process that passes on what each of them
// sends to all others. It believes nobody and waits for nobody.
#pragma once
#include <string>

bool airHub_IsName(const std::string& air);

// Connects to the hub of the air with this name. The first member starts it; it ends some seconds
// after the last one has gone. Negative, with a line that says why: it can't.
int airHub_Join(const std::string& air);
// One try, in silence and without waiting: the greeting is still to come.
int airHub_TryToJoin(const std::string& air);
