// What happens to the chosen item of a list.
#pragma once
#include <cstdint>

void listSel_Init();
