// Requests to the list of those who hold the channel.
#pragma once
#include <cstdint>

void pers_CancelPendingSelection();
