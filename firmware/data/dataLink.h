// PPP over the serial channels.
#pragma once
#include <cstdint>

void dataLink_Init();
void dataLink_CloseAll();
void dataLink_SendDownNotice();
