// Zones on the map, and the radio in them.
#pragma once
#include "platform/osMsg.h"

// True: the message was for the zones alone.
bool geoZone_OnPersMessage(const TaskMessageBody& body);
void geoZone_Start(bool trunked, uint8_t system);
