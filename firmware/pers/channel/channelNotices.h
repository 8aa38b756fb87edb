// Notices about scanning, and a change of channel that waits until the channel is free.
#pragma once
#include <cstdint>

void chanAction_Cancel();
