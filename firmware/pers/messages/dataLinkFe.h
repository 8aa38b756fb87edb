// Short data frames: the side of PERS.
#pragma once
#include <cstdint>

void dataLinkFe_Init();
void dataLinkFe_RefreshLocation();
