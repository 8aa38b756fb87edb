// Which bearer carries the calls of a trunked radio.
#pragma once
#include <cstdint>

void bearerSel_Reset();
