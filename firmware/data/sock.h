// Sockets for all tasks, over the radio's own network stack.
#pragma once
#include <cstdint>

void sock_Init();
void sock_SetPingReply(bool on);
