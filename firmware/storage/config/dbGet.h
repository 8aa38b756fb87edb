// Settings that many modules read, each with its own rule.
#pragma once
#include <cstddef>
#include <cstdint>

uint8_t dbGet_Field6a05();  // the type of the trunked system in use; 3: there is none
