#include "otap/transfer/otapSend.h"

#include <algorithm>

#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapQueue.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapStore.h"
#include "platform/osClock.h"

namespace {

constexpr uint32_t STEP_MS = 100;
constexpr uint32_t REPLY_EXTRA_MS = 2000;
constexpr uint32_t MOST_ABORTS = 11;
constexpr uint32_t LARGEST_BLOCK = 2047;

enum State : uint8_t { IDLE, SENDING, FINISHED, ABORTING };

constinit struct {
    State state;
    OtapTransfer transfer;  // its map: the blocks that are sent
    FsFileRecord* file;
    uint32_t size;
    bool isManifest;

    bool isAnnounced;
    uint64_t announcedMs;
    OtapAbortCode abortCode;
    uint32_t aborts;
    SoftTimer* replyTimer;
    SoftTimer* stepTimer;
} self{};

void otap_SendFileStep();

bool isOnDmr() { return otap_BearerMedium() == IP_OVER_DMR; }

uint32_t estimatedSeconds() {
    const uint64_t packets = 1 + (isOnDmr() ? self.transfer.map.outstanding : 0);
    const uint64_t seconds = 300 * packets * otap_BearerAirTimeMs(otap_BearerMaxPayload()) /
                             (1000u * otap_BearerWindowDivisor());
    return static_cast<uint32_t>(std::clamp<uint64_t>(seconds, 1, INT16_MAX));
}

void awaitReply(uint32_t seconds) {
    osTimer_Start(self.replyTimer, seconds * 1000 + otap_BearerReplyMarginMs() + REPLY_EXTRA_MS);
}

void abort(OtapAbortCode code) {
    self.state = ABORTING;
    self.abortCode = code;
    self.aborts = 0;
}

void onNoReply() {
    if (self.state != SENDING || osTimer_IsRunning(self.replyTimer)) return;
    abort(OTAP_ABORT_SILENCE);
    otap_SendFileStep();
}

// --- One packet a step. False: it has to be tried again.

bool announce(const OtapEndpoint& to) {
    const OtapTransfer& transfer = self.transfer;
    const bool wantsReply = !isOnDmr() || transfer.map.outstanding == 0;
    if (!wantsReply) osTimer_Stop(self.replyTimer);
    OtapDatagram* datagram = otap_NewDatagram(OTAP_PUT_FILE_COMMAND);
    if (!datagram) return false;
    otap_SetDatagramSequence(datagram, otap_NextSequence());
    otap_SetDatagramAddress(datagram, transfer.peerId);
    otap_SetDatagramTimeout(datagram, estimatedSeconds());
    otap_SetDatagramReplyFlag(datagram, wantsReply);
    otap_SetBody(datagram, {.sufi = transfer.sufi,
                            .isManifest = self.isManifest,
                            .blockSize = transfer.blockSize,
                            .blockCount = transfer.map.count});
    otap_SetChecksumKind(datagram, OTAP_CRC_16);
    otap_AppendCrc(datagram);
    const bool queued = otap_SendPacket(to, *datagram->packet);
    const uint32_t seconds = otap_DatagramTimeout(*datagram);
    otap_FreeDatagram(datagram);
    if (!queued) return false;

    otap_TransferEvent(transfer, OTAP_PUT_FILE_SENT);
    self.isAnnounced = true;
    self.announcedMs = osClock_Milliseconds();
    if (isOnDmr() && wantsReply && !osTimer_IsRunning(self.replyTimer)) awaitReply(seconds);
    const uint32_t repeatMs = transfer.map.outstanding != 0 ? 0 : otap_BearerRepeatIntervalMs();
    osTimer_Start(self.stepTimer, std::max(repeatMs, STEP_MS));
    return true;
}

bool sendBlock(const OtapEndpoint& to, uint32_t block) {
    OtapTransfer& transfer = self.transfer;
    const uint32_t offset = block * transfer.blockSize;
    const uint32_t length = std::min<uint32_t>(transfer.blockSize, self.size - offset);
    OtapPacket* packet = otap_NewDataPacket(transfer.sufi, block, length);
    if (!packet) return false;
    if (!flashFs_TryRead(self.file, offset, length, packet->data + OTAP_DATA_HEADER_SIZE)) {
        otap_FreePacket(packet);
        abort(OTAP_ABORT_NO_FILE);  // it was deleted meanwhile
        return false;
    }
    const bool queued = otap_SendPacket(to, *packet, [](bool) { otap_Post<otap_SendFileStep>(); });
    otap_FreePacket(packet);
    if (!queued) return false;
    otap_BlockMapSet(&transfer.map, block);
    otap_TransferEvent(transfer, OTAP_BLOCK_SENT);
    if (isOnDmr()) {
        osTimer_Stop(self.replyTimer);
    } else {
        awaitReply(estimatedSeconds());  // a long file takes longer than any reply
    }
    return true;
}

bool sendNext(const OtapEndpoint& to) {
    const uint32_t repeatMs = otap_BearerRepeatIntervalMs();
    const bool isDue = repeatMs != 0 && osClock_Milliseconds() - self.announcedMs >= repeatMs;
    OtapRange hole;
    if (!self.isAnnounced || isDue || !otap_NextHole(self.transfer.map, 0, &hole))
        return announce(to);
    return sendBlock(to, hole.first);
}

void sendAbort(const OtapEndpoint* to) {
    const OtapTransfer& transfer = self.transfer;
    if (otap_SendAbortPacket(to, transfer.sufi, self.abortCode, transfer.entityAddress)) {
        otap_TransferEvent(transfer, OTAP_SENDER_ABORTS);
        self.aborts++;
    }
    osTimer_Start(self.stepTimer, STEP_MS);
    if (self.aborts == MOST_ABORTS) otap_FreeAllOutgoing();
}

void otap_SendFileStep() {
    const OtapEndpoint* to = otap_PeerSecondary(self.transfer.peerId);
    switch (self.state) {
        case IDLE:
            return;
        case SENDING:
            if (!to || !sendNext(*to)) osTimer_Start(self.stepTimer, STEP_MS);
            return;
        case FINISHED:
            return otap_FreeAllOutgoing();
        case ABORTING:
            return sendAbort(to);
    }
}

void begin(OtapTransfer transfer) {
    transfer.blockSize = static_cast<uint16_t>(
        std::min<size_t>(otap_BearerMaxPayload() - OTAP_DATA_HEADER_SIZE, LARGEST_BLOCK));
    const uint32_t size = flashFs_Size(self.file);
    transfer.map = otap_NewBlockMap((size + transfer.blockSize - 1) / transfer.blockSize);
    self = {.state = SENDING,
            .transfer = transfer,
            .file = self.file,
            .size = size,
            .replyTimer = otap_NewTimer<onNoReply>(),
            .stepTimer = otap_NewTimer<otap_SendFileStep>()};
    otap_TransferEvent(transfer, OTAP_SENDING_STARTED);
    if (OtapFileHeader* header = otap_ParseFileHeader(self.file)) {
        self.isManifest = header->format == OTAP_FILE_MANIFEST;
        otap_FreeFileHeader(header);
    } else {
        abort(OTAP_ABORT_BAD_FILE);
    }
    awaitReply(estimatedSeconds());
}

void onHoleList(const OtapBroadcastPacket& list) {
    OtapBlockMap& map = self.transfer.map;
    self.state = SENDING;
    if (map.outstanding == 0) otap_Post<otap_SendFileStep>();
    if (otap_HoleCount(list) != 0) otap_MarkAllDone(&map);
    for (size_t i = 0; i < otap_HoleCount(list); i++) otap_MarkHole(&map, otap_Hole(list, i));
    otap_TransferEvent(self.transfer, OTAP_HOLE_LIST_RECEIVED);
    if (osTimer_IsRunning(self.replyTimer)) awaitReply(estimatedSeconds());
}

}  // namespace

void otap_HandleGetFile(uint32_t peerId, const OtapDatagram& request) {
    const uint32_t sufi = otap_Body(request).sufi;
    const uint32_t entity = otap_DatagramAddress(request);
    if (otap_IsSending(sufi)) {
        self.transfer.peerId = peerId;
        self.isAnnounced = false;
    } else if (self.state != IDLE) {
        otap_SendAbortPacket(otap_PeerPrimary(peerId), sufi, OTAP_ABORT_BUSY, entity);
        return;
    } else if (flashFs_Open(&self.file, otap_TempDatPath(sufi)) != 0) {
        otap_SendAbortPacket(otap_PeerPrimary(peerId), sufi, OTAP_ABORT_NO_FILE, entity);
        return;
    } else {
        begin({.sufi = sufi, .entityAddress = entity, .peerId = peerId});
    }
    otap_Post<otap_SendFileStep>();
}

void otap_HandleSenderControl(uint32_t peerId, const OtapBroadcastPacket& packet) {
    if (!otap_IsSending(packet.sufi) || peerId != self.transfer.peerId) return;
    switch (packet.packetKind) {
        case OTAP_DATA:
            return;
        case OTAP_HOLE_LIST:
            return onHoleList(packet);
        case OTAP_DONE:
        case OTAP_ABORT:
            if (packet.value != peerId) return;
            otap_TransferEvent(self.transfer, packet.packetKind == OTAP_DONE ? OTAP_DONE_RECEIVED
                                                                             : OTAP_ABORT_RECEIVED);
            self.state = FINISHED;
            return otap_Post<otap_SendFileStep>();
    }
}

void otap_FreeAllOutgoing() {
    if (self.state == IDLE) return;
    osTimer_Delete(&self.replyTimer);
    osTimer_Delete(&self.stepTimer);
    flashFs_FreeHandleBuffer(&self.file);
    otap_TransferEvent(self.transfer,
                       self.state == FINISHED ? OTAP_SENDING_FINISHED : OTAP_SENDING_FAILED);
    otap_FreeBlockMap(&self.transfer.map);
    self.state = IDLE;
}

bool otap_IsSending(uint32_t sufi) { return self.state != IDLE && self.transfer.sufi == sufi; }
