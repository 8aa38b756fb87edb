// All that the radio sends to a server waits here, so that a slow link isn't flooded: the next
// packet goes when the last one has had its time on the air. In FS_CLIENT.
#pragma once
#include "otap/transfer/otapDatagram.h"

// Keeps a copy. False: eight are waiting. taken hears whether the link has taken the packet.
[[nodiscard]] bool otap_SendPacket(const OtapEndpoint& to, const OtapPacket& packet,
                                   void (*taken)(bool ok) = nullptr);
// A datagram without a checksum to a peer. It is lost like any other when it can't be queued.
void otap_SendAnswer(uint32_t peerId, OtapDatagramType type, const OtapBody& body);

// For the socket.
void otap_InitSendQueue();
void otap_FlushSendQueue();
void otap_SendDone();
