#include "otap/transfer/otapReceive.h"

#include <algorithm>
#include <iterator>

#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapReceiveEnd.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapStore.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr size_t MOST_RECEPTIONS = 10;
constexpr uint32_t MOST_BLOCKS = 65'536;
constexpr uint8_t NO_SEQUENCE = 0xFF;
constexpr int ERROR_FILE_GONE = 1;

constinit struct {
    OtapReception* receptions[MOST_RECEPTIONS];
    uint32_t lastSerial;
    bool backpressure;
} self{};

template <class Test>
OtapReception* findReception(Test test) {
    for (OtapReception* reception : self.receptions) {
        if (reception && test(*reception)) return reception;
    }
    return nullptr;
}

void awaitMore(OtapReception& reception) {
    const uint32_t ms = std::max(reception.windowSeconds * 1000, otap_BearerReplyMarginMs());
    osTimer_Start(reception.idleTimer, ms);
}

// --- The announcement

bool isRefused(const OtapBody& file, bool acceptable, OtapAbortCode* code) {
    const uint32_t size = file.blockSize * file.blockCount;
    if (!acceptable) {
        *code = OTAP_ABORT_NOT_ACCEPTABLE;
    } else if (flashFs_Exists(otap_TempDatPath(file.sufi)) ||
               flashFs_Exists(otap_CommitPath(file.sufi))) {
        *code = OTAP_ABORT_HAS_FILE;
    } else if (size < sizeof(OtapStoredHeader)) {
        otap_Log(OTAP_LOG_ALL, "Sending an abort because %u < %u", size,
                 unsigned{sizeof(OtapStoredHeader)});
        *code = OTAP_ABORT_BAD_FILE;
    } else if (file.blockCount > MOST_BLOCKS || !otap_CouldHold(size - file.blockSize + 1)) {
        *code = OTAP_ABORT_STORE;
    } else if (std::ranges::count(self.receptions, nullptr) == 0) {
        *code = OTAP_ABORT_BUSY;
    } else {
        return false;
    }
    return true;
}

bool resume(OtapTransfer* transfer) {
    FsFileRecord* map;
    if (!flashFs_Exists(otap_TempPartPath(transfer->sufi)) ||
        flashFs_Open(&map, otap_TempMapPath(transfer->sufi)) != 0) {
        return false;
    }
    const bool fits = otap_ReadTransferMap(map, transfer);
    flashFs_FreeHandleBuffer(&map);
    return fits;
}

// The map first: what it says of an earlier partial file must not count for the new one.
bool beginAnew(uint32_t sufi) {
    for (const OtapPath& path : {otap_TempMapPath(sufi), otap_TempPartPath(sufi)}) {
        FsFileRecord* file;
        if (otap_CreateFile(&file, path) != FS_DONE) return false;
        flashFs_FreeHandleBuffer(&file);
    }
    return true;
}

OtapReception* newReception(OtapTransfer transfer, uint32_t blockCount) {
    transfer.map = otap_NewBlockMap(blockCount);
    if (!resume(&transfer) && !beginAnew(transfer.sufi)) {
        otap_FreeBlockMap(&transfer.map);
        return nullptr;
    }
    auto* reception = osHeap_New<OtapReception>();
    const uint32_t serial = ++self.lastSerial;
    *reception = {.serial = serial,
                  .transfer = transfer,
                  .accepted = otap_CloneBlockMap(transfer.map),
                  .lastNs = NO_SEQUENCE,
                  .replyTimer = otap_NewTimer<otap_ReplyStep>(serial),
                  .idleTimer = otap_NewTimer<otap_OnIdleEnd>(serial)};
    *std::ranges::find(self.receptions, nullptr) = reception;
    otap_TransferEvent(transfer, OTAP_RECEPTION_STARTED);
    if (transfer.map.outstanding == 0) {
        otap_Log(OTAP_LOG_ALL,
                 "Found partial file at 100%% for PUTFILE (sufi=%u) - moving to finalise",
                 transfer.sufi);
    }
    return reception;
}

OtapReception* accept(uint32_t peerId, const OtapDatagram& announcement, bool acceptable) {
    const OtapBody file = otap_Body(announcement);
    const OtapTransfer transfer{.sufi = file.sufi,
                                .entityAddress = otap_DatagramAddress(announcement),
                                .peerId = peerId,
                                .blockSize = file.blockSize,
                                .map = {nullptr, file.blockCount, file.blockCount}};
    otap_TransferEvent(transfer, OTAP_PUT_FILE_RECEIVED);
    OtapAbortCode code = OTAP_ABORT_STORE;
    OtapReception* reception =
        isRefused(file, acceptable, &code) ? nullptr : newReception(transfer, file.blockCount);
    if (!reception) otap_QueueAbortReply(transfer, code, otap_DatagramTimeout(announcement));
    return reception;
}

bool goesOn(OtapReception& reception, const OtapBody& file) {
    otap_TransferEvent(reception.transfer, OTAP_PUT_FILE_RECEIVED);
    if (reception.state != OTAP_RECEIVING && reception.state != OTAP_CHECKING) return false;
    const bool isSame = file.blockCount == reception.transfer.map.count &&
                        file.blockSize == reception.transfer.blockSize;
    if (!isSame) otap_FinishReception(&reception, OTAP_ABORT_BUSY);
    return isSame;
}

// --- Blocks

bool fits(const OtapTransfer& transfer, const OtapBroadcastPacket& data) {
    const size_t length = data.rest.size();
    if (data.block + 1 == transfer.map.count) return length != 0 && length <= transfer.blockSize;
    return data.block < transfer.map.count && length == transfer.blockSize;
}

void onBlock(OtapReception& reception, const OtapBroadcastPacket& data) {
    if (reception.state != OTAP_RECEIVING) return;
    awaitMore(reception);
    const OtapTransfer& transfer = reception.transfer;
    if (!fits(transfer, data) || self.backpressure ||
        otap_BlockMapTest(reception.accepted, data.block) ||
        reception.writes == std::size(reception.writing)) {
        return;
    }
    const OtapPath part = otap_TempPartPath(transfer.sufi);
    if (!flashFs_Exists(part)) {
        sysErr_Record(ERROR_FILE_GONE, transfer.sufi);
        return otap_FinishReception(&reception, OTAP_ABORT_BUSY);
    }
    reception.writing[reception.writes++] = static_cast<uint16_t>(data.block);
    otap_BlockMapSet(&reception.accepted, data.block);
    otap_WriteFileAsync(part, data.block * transfer.blockSize, data.rest.data(),
                        static_cast<uint32_t>(data.rest.size()), otap_OnPartWritten,
                        reception.serial);
    otap_TransferEvent(transfer, OTAP_BLOCK_RECEIVED);
}

}  // namespace

void otap_ReceivePutFile(uint32_t peerId, const OtapDatagram& announcement, bool acceptable) {
    const OtapBody file = otap_Body(announcement);
    OtapReception* reception = otap_ReceptionOf(file.sufi);
    if (reception && !goesOn(*reception, file)) return;
    if (!reception) reception = accept(peerId, announcement, acceptable);
    if (!reception) return;
    reception->transfer.peerId = peerId;
    reception->windowSeconds = otap_DatagramTimeout(announcement);
    reception->isManifest = file.isManifest;
    if (reception->state == OTAP_RECEIVING) awaitMore(*reception);
    const uint8_t sequence = otap_DatagramSequence(announcement);
    if (otap_DatagramReplyFlag(announcement) && sequence != reception->lastNs) {
        otap_ScheduleReplyStep(reception);
    }
    reception->lastNs = sequence;
    otap_CheckWhenReady(reception);
}

void otap_ReceiveTransferPacket(uint32_t peerId, const OtapBroadcastPacket& packet) {
    OtapReception* reception = otap_ReceptionOf(packet.sufi);
    if (!reception) return;
    if (packet.packetKind == OTAP_DATA) return onBlock(*reception, packet);
    if (packet.packetKind == OTAP_ABORT && peerId == reception->transfer.peerId &&
        reception->writes == 0 && !reception->writesMap) {
        otap_DestroyReception(reception);
    }
}

void otap_ResetReceptions() {
    for (OtapReception* reception : self.receptions) {
        if (reception) otap_DestroyReception(reception);
    }
    otap_DropAbortReply();
}

bool otap_IsReceiving(uint32_t sufi) { return otap_ReceptionOf(sufi) != nullptr; }
void otap_SetReceiveBackpressure(bool on) { self.backpressure = on; }

OtapReception* otap_ReceptionOf(uint32_t sufi) {
    return findReception([sufi](const OtapReception& one) { return one.transfer.sufi == sufi; });
}

OtapReception* otap_FindReception(uint32_t serial) {
    return findReception([serial](const OtapReception& one) { return one.serial == serial; });
}

void otap_DestroyReception(OtapReception* reception) {
    *std::ranges::find(self.receptions, reception) = nullptr;
    if (reception->checked) flashFs_FreeHandleBuffer(&reception->checked);
    osTimer_Delete(&reception->idleTimer);
    osTimer_Delete(&reception->replyTimer);
    otap_TransferEvent(reception->transfer, reception->state == OTAP_RECEIVED
                                                ? OTAP_RECEPTION_COMPLETED
                                                : OTAP_RECEPTION_FAILED);
    otap_FreeBlockMap(&reception->accepted);
    otap_FreeBlockMap(&reception->transfer.map);
    osHeap_Free(reception);
}
