// Low transmit power, as long as the user wants it.
#pragma once
#include <cstdint>

void limitMode_Init(bool on);
bool limitMode_IsOn();
