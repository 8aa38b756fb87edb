// Does the radio transmit, or is it about to?
#pragma once
#include <cstdint>

void persAct_Reset();
