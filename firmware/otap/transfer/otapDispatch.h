// What becomes of received packets. In FS_CLIENT.
#pragma once
#include "otap/transfer/otapDatagram.h"

void otap_HandleDatagram(const OtapEndpoint& source, const OtapPacket& packet);
