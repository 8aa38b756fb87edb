// The channel that the user has chosen, and the one after switch-on.
#pragma once
#include <cstdint>

void pers_InitChannelFunctions();
void pers_RestoreUserChannel();
