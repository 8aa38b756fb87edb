// A server announces a file and sends its blocks. Each goes into a partial file; a reception that
// was interrupted goes on where it was. In FS_CLIENT, unless said.
#pragma once
#include "otap/transfer/otapBroadcast.h"
#include "otap/update/otapSignature.h"
#include "platform/osTimer.h"

void otap_ReceivePutFile(uint32_t peerId, const OtapDatagram& announcement, bool acceptable);
void otap_ReceiveTransferPacket(uint32_t peerId, const OtapBroadcastPacket& packet);
void otap_ResetReceptions();
bool otap_IsReceiving(uint32_t sufi);
void otap_SetReceiveBackpressure(bool on);  // any task: blocks are dropped, and asked for again

// --- Between this module and otapReceiveEnd

enum OtapReceptionState : uint8_t {
    OTAP_RECEIVING,
    OTAP_CHECKING,
    OTAP_RECEIVED,  // this and the next: until the server has been told
    OTAP_NOT_RECEIVED,
};

struct OtapReception {
    uint32_t serial;  // tells it from an earlier one of the same file
    OtapReceptionState state;
    OtapAbortCode failCode;
    OtapTransfer transfer;  // its map: the blocks that are written
    OtapBlockMap accepted;  // those too that wait to be
    bool isManifest;

    uint8_t lastNs;
    uint32_t windowSeconds;  // over which the radios of a fleet spread their replies
    SoftTimer* replyTimer;
    SoftTimer* idleTimer;

    uint16_t writing[11];  // blocks on their way to flash, the oldest first
    uint8_t writes;
    bool writesMap;
    bool mapDirty;

    FsFileRecord* checked;
    OtapPayloadCrcState crc;
    OtapSignatureCheck signature;
};
OtapReception* otap_ReceptionOf(uint32_t sufi);  // both: null for none
OtapReception* otap_FindReception(uint32_t serial);
void otap_DestroyReception(OtapReception* reception);
