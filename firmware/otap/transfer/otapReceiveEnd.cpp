#include "otap/transfer/otapReceiveEnd.h"

#include <algorithm>

#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapStore.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"

namespace {

constexpr uint32_t RETRY_MS = 500;

constinit struct {
    SoftTimer* refusalTimer;  // null: no refusal waits
    OtapTransfer refused;     // without the bits of its map
    OtapAbortCode refusalCode;
} self{};

// At a random moment of the window, unless the timer ends within it as it is.
void startWithin(SoftTimer* timer, uint32_t windowMs) {
    if (osTimer_IsRunning(timer) && osTimer_Remaining(timer) <= windowMs) return;
    osTimer_Start(timer, windowMs == 0 ? RETRY_MS : 1 + baseLib_Random(windowMs - 1));
}

// --- The check of the whole file

bool isAsAnnounced(const OtapReception& reception, const OtapFileHeader* header) {
    if (!header) {
        otap_Log(OTAP_LOG_ALL, "Abort: Header was NULL");
    } else {
        const bool isManifest = header->format == OTAP_FILE_MANIFEST;
        if (header->sufi == reception.transfer.sufi && isManifest == reception.isManifest)
            return true;
        otap_Log(OTAP_LOG_ALL, "Abort: File Header Sufi (file transfer sufi)  %u (%u)",
                 header->sufi, reception.transfer.sufi);
        otap_Log(OTAP_LOG_ALL, "Abort: IsManifest file format (transfer manifest bit set) %d (%d)",
                 isManifest, reception.isManifest);
    }
    otap_Log(OTAP_LOG_ALL, "Abort: rejected File Header");
    return false;
}

bool beginCheck(OtapReception& reception) {
    OtapFileHeader* header = otap_ParseFileHeader(reception.checked);
    const bool passes = isAsAnnounced(reception, header);
    if (passes) otap_BeginSignatureCheck(&reception.signature, reception.checked, *header);
    if (header) otap_FreeFileHeader(header);
    flashFs_SetHandleValue(reception.checked, 0);
    return passes;
}

bool isSound(OtapReception& reception) {
    const OtapPayloadCrcState& crc = reception.crc;
    if (crc.phase != OTAP_CRC_COMPLETE) {
        otap_Log(OTAP_LOG_ALL, "Abort: CRC Incomplete");
    } else if (crc.crc != crc.expected) {
        otap_Log(OTAP_LOG_ALL, "Abort: Crc didn't match, expected: %X, Calc'd: %X", crc.expected,
                 crc.crc);
    } else if (!otap_IsSignatureRight(&reception.signature)) {
        otap_Log(OTAP_LOG_CRITICAL, "Abort: Signature");
    } else {
        return true;
    }
    return false;
}

// The file counts even where its reception has ended meanwhile: it can't be sent again.
void otap_OnReceivedFileRenamed(bool failed, uint32_t sufi) {
    OtapReception* reception = otap_ReceptionOf(sufi);
    if (!failed) otap_TransferEvent({.sufi = sufi}, OTAP_FILE_RECEIVED);
    if (!reception || reception->state != OTAP_CHECKING) return;
    if (failed) return otap_FinishReception(reception, OTAP_ABORT_STORE);
    reception->state = OTAP_RECEIVED;
    otap_ScheduleReplyStep(reception);
}

void endCheck(OtapReception& reception, bool passed) {
    const uint32_t sufi = reception.transfer.sufi;
    flashFs_FreeHandleBuffer(&reception.checked);
    otap_DeleteFileAsync(otap_TempMapPath(sufi));
    if (passed) {
        return otap_RenameFileAsync(otap_TempPartPath(sufi), otap_TempDatPath(sufi),
                                    otap_OnReceivedFileRenamed, sufi);
    }
    otap_DeleteFileAsync(otap_TempPartPath(sufi));
    otap_FinishReception(&reception, OTAP_ABORT_BAD_FILE);
}

void otap_TransferComplete(uint32_t serial) {
    OtapReception* reception = otap_FindReception(serial);
    if (!reception || reception->state != OTAP_CHECKING) return;
    if (!reception->checked) {
        if (flashFs_Open(&reception->checked, otap_TempPartPath(reception->transfer.sufi)) != 0) {
            return otap_FinishReception(reception, OTAP_ABORT_STORE);
        }
        if (!beginCheck(*reception)) return endCheck(*reception, false);
    }
    const bool goesOn = otap_PayloadCrcStep(reception->checked, &reception->crc);
    otap_SignatureStep(&reception->signature, reception->checked, reception->crc.position);
    if (goesOn) return otap_Post<otap_TransferComplete>(serial);
    endCheck(*reception, isSound(*reception));
}

// --- Replies

void otap_OnMapWritten(bool failed, uint32_t serial) {
    OtapReception* reception = otap_FindReception(serial);
    if (!reception) return;
    reception->writesMap = false;
    if (failed) return otap_FinishReception(reception, OTAP_ABORT_STORE);
    otap_CheckWhenReady(reception);
}

void saveMap(OtapReception& reception) {
    if (!reception.mapDirty || reception.writesMap) return;
    reception.mapDirty = false;
    reception.writesMap = true;
    const std::span<uint8_t> image = otap_WriteTransferMap(reception.transfer);
    otap_WriteFileAsync(otap_TempMapPath(reception.transfer.sufi), 0, image.data(),
                        static_cast<uint32_t>(image.size()), otap_OnMapWritten, reception.serial);
    osHeap_Free(image.data());
}

// False: it has to be tried again.
bool reply(OtapReception& reception) {
    const OtapTransfer& transfer = reception.transfer;
    const OtapEndpoint* server = otap_PeerPrimary(transfer.peerId);
    switch (reception.state) {
        case OTAP_RECEIVING:
        case OTAP_CHECKING:
            saveMap(reception);
            if (!otap_SendHoleList(server, transfer.sufi, reception.accepted)) return false;
            otap_TransferEvent(transfer, OTAP_HOLE_LIST_SENT);
            return true;
        case OTAP_RECEIVED:
            if (!otap_SendDonePacket(server, transfer.sufi, transfer.entityAddress)) return false;
            otap_TransferEvent(transfer, OTAP_DONE_SENT);
            break;
        case OTAP_NOT_RECEIVED:
            if (!otap_SendAbortPacket(server, transfer.sufi, reception.failCode,
                                      transfer.entityAddress)) {
                return false;
            }
            otap_TransferEvent(transfer, OTAP_RECEIVER_ABORTS);
            break;
    }
    otap_DestroyReception(&reception);
    return true;
}

void otap_AbortReplyStep() {
    if (!self.refusalTimer) return;
    const OtapTransfer& transfer = self.refused;
    if (!otap_SendAbortPacket(otap_PeerPrimary(transfer.peerId), transfer.sufi, self.refusalCode,
                              transfer.entityAddress)) {
        return osTimer_Start(self.refusalTimer, RETRY_MS);
    }
    otap_TransferEvent(transfer, OTAP_RECEIVER_ABORTS);
    otap_DropAbortReply();
}

}  // namespace

void otap_OnPartWritten(bool failed, uint32_t serial) {
    OtapReception* reception = otap_FindReception(serial);
    if (!reception) return;
    const uint16_t block = reception->writing[0];
    std::shift_left(reception->writing, reception->writing + reception->writes--, 1);
    if (failed) {
        otap_BlockMapClear(&reception->accepted, block);
        return otap_FinishReception(reception, OTAP_ABORT_STORE);
    }
    otap_BlockMapSet(&reception->transfer.map, block);
    reception->mapDirty = true;
}

void otap_ReplyStep(uint32_t serial) {
    OtapReception* reception = otap_FindReception(serial);
    if (reception && !reply(*reception)) osTimer_Start(reception->replyTimer, RETRY_MS);
}

void otap_OnIdleEnd(uint32_t serial) {
    OtapReception* reception = otap_FindReception(serial);
    if (!reception || reception->state != OTAP_RECEIVING) return;
    if (!osTimer_IsRunning(reception->idleTimer))
        otap_FinishReception(reception, OTAP_ABORT_SILENCE);
}

void otap_CheckWhenReady(OtapReception* reception) {
    if (reception->state != OTAP_RECEIVING || reception->transfer.map.outstanding != 0 ||
        reception->writes != 0 || reception->writesMap || reception->mapDirty) {
        return;
    }
    reception->state = OTAP_CHECKING;
    osTimer_Stop(reception->idleTimer);
    otap_Post<otap_TransferComplete>(reception->serial);
}

void otap_ScheduleReplyStep(OtapReception* reception) {
    if (reception->windowSeconds != 0) {
        return startWithin(reception->replyTimer, reception->windowSeconds * 1000);
    }
    osTimer_Stop(reception->replyTimer);
    otap_Post<otap_ReplyStep>(reception->serial);
}

void otap_FinishReception(OtapReception* reception, OtapAbortCode code) {
    if (reception->state == OTAP_NOT_RECEIVED) return;
    reception->state = OTAP_NOT_RECEIVED;
    reception->failCode = code;
    otap_ScheduleReplyStep(reception);
}

void otap_QueueAbortReply(const OtapTransfer& transfer, OtapAbortCode code,
                          uint32_t windowSeconds) {
    if (!self.refusalTimer) {
        self.refusalTimer = otap_NewTimer<otap_AbortReplyStep>();
        self.refused = transfer;
    } else if (transfer.sufi != self.refused.sufi || transfer.peerId != self.refused.peerId) {
        return;
    }
    self.refusalCode = code;
    // A server that asks again and again must not put its answer off.
    if (windowSeconds == 0 && osTimer_IsRunning(self.refusalTimer) &&
        osTimer_Remaining(self.refusalTimer) <= 2 * RETRY_MS) {
        return;
    }
    startWithin(self.refusalTimer, windowSeconds * 1000);
}

void otap_DropAbortReply() {
    if (self.refusalTimer) osTimer_Delete(&self.refusalTimer);
}
