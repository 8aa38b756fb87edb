// A channel or a scan list by its zone and number. In the task PERS.
#pragma once
#include "pers/interface/persMessage.h"

bool posDial_Exists(uint32_t zone, uint32_t number);
bool posDial_Dial(uint32_t zone, uint32_t number, Requester requester);  // false: there is none

void posMemory_Start(bool trunked, bool always);
