// The radio as its server knows it, and what becomes of received packets. A manifest lists the
// files of one update; the radio works on one at a time, and takes no file that it doesn't list.
// In FS_CLIENT.
#pragma once
#include "otap/transfer/otapBlocks.h"
#include "otap/transfer/otapDatagram.h"

void otap_CreateEntity(uint32_t address);
void otap_DestroyEntity();
bool otap_HasEntity();
uint32_t otap_CurrentManifest();  // OTAP_NO_SUFI: none

void otap_HandleDatagram(const OtapEndpoint& source, const OtapPacket& packet);

enum OtapTransferEvent : uint32_t {
    OTAP_SENDING_STARTED,
    OTAP_BLOCK_SENT,
    OTAP_PUT_FILE_SENT,
    OTAP_SENDER_ABORTS,
    OTAP_HOLE_LIST_RECEIVED,
    OTAP_ABORT_RECEIVED,
    OTAP_DONE_RECEIVED,
    OTAP_SENDING_FINISHED,
    OTAP_SENDING_FAILED,
    OTAP_RECEPTION_STARTED = 10,
    OTAP_BLOCK_RECEIVED,
    OTAP_PUT_FILE_RECEIVED,
    OTAP_HOLE_LIST_SENT,
    OTAP_DONE_SENT,
    OTAP_RECEIVER_ABORTS,
    OTAP_FILE_RECEIVED,
    OTAP_RECEPTION_COMPLETED,
    OTAP_RECEPTION_FAILED,
};
void otap_TransferEvent(const OtapTransfer& transfer, OtapTransferEvent event);

enum OtapTransferNews : uint32_t {  // a controller reads these numbers
    OTAP_NEWS_SENDING,
    OTAP_NEWS_SENT,
    OTAP_NEWS_NOT_SENT,
    OTAP_NEWS_RECEIVING,
    OTAP_NEWS_RECEIVED,
    OTAP_NEWS_NOT_RECEIVED,
};
// Hears of each transfer's begin and end, in FS_CLIENT. Any task.
void otap_SetTransferListener(void (*listener)(OtapTransferNews news, uint32_t sufi));
