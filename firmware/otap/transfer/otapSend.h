// A server fetches a file that the radio has received: one at a time. In FS_CLIENT.
#pragma once
#include "otap/transfer/otapBroadcast.h"

void otap_HandleGetFile(uint32_t peerId, const OtapDatagram& request);
void otap_HandleSenderControl(uint32_t peerId, const OtapBroadcastPacket& packet);
void otap_FreeAllOutgoing();
bool otap_IsSending(uint32_t sufi);
