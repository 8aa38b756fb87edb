// A tone burst that opens the receivers of a channel (SIBT); its sender is sibt_transmitUser. In
// the CP task.
#pragma once
#include "platform/osMsg.h"

uint16_t sibt_LeadMs();  // from the carrier to the burst
void sibt_OnToneDetected();
void sibt_OnToneLost();
bool toneBurst_HandleMessage(const TaskMessageBody& body);
