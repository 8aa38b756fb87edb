// Encrypted speech and data on conventional DMR channels.
#pragma once
#include <cstdint>

void dmrConv_PostPrivacyChannel(uint16_t channel);  // any task
