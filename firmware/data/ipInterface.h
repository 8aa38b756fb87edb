// The IP interfaces of the radio.
#pragma once
#include <cstdint>

void sock_IfInitTable();
