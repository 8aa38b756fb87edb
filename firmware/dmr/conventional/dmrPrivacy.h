// Encrypted speech and data on conventional DMR channels.
#pragma once
#include <cstdint>

void dmrConv_PostPrivacyChannel(uint16_t channel);  // any task
void dmrData_PostModeByte(bool on);                 // the user's switch
void dmrConv_PostPrivacyQuery(void (*answer)(bool on));
