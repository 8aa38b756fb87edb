#include "otap/transfer/otapDiscovery.h"

#include <algorithm>

#include "otap/transfer/otapQueue.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapStore.h"

namespace {

constexpr uint32_t NO_OFFSET = UINT32_MAX;
constexpr uint8_t ERROR_NO_FILE = 3;

constinit struct {
    OtapDiscoveryWriter write;
    uint32_t lastOffset = NO_OFFSET;
    bool isWriting;
    uint32_t peerId;  // who waits for it,
    uint16_t length;  // and for how much
} self{};

void otap_ServeDiscoveryFile(uint32_t peerId, uint32_t offset, uint32_t length) {
    const OtapEndpoint* to = otap_PeerPrimary(peerId);
    FsFileRecord* file;
    if (!to) return;
    if (flashFs_Open(&file, OTAP_DISCOVERY_FILE) != 0) {
        return otap_SendAnswer(peerId, OTAP_DISC_FILE_ERROR_RESP, {.code = ERROR_NO_FILE});
    }
    if (OtapDatagram* answer = otap_NewDatagram(OTAP_DISC_FILE_DATA_RESP)) {
        const uint32_t room = otap_BearerMaxPayload() - answer->packet->length;
        offset = std::min(offset, flashFs_Size(file));
        length = std::min({length, flashFs_Size(file) - offset, room});
        otap_SetDatagramAddress(answer, peerId);
        otap_SetBody(answer, {.offset = offset});
        const std::span<uint8_t> data = otap_ResizeDiscoveryData(answer, length);
        // Where it comes to nothing, the server asks again.
        if (length == 0 || flashFs_TryRead(file, offset, length, data.data()))
            static_cast<void>(otap_SendPacket(*to, *answer->packet));
        otap_FreeDatagram(answer);
    }
    flashFs_FreeHandleBuffer(&file);
}

void onWritten() {
    self.isWriting = false;
    otap_ServeDiscoveryFile(self.peerId, 0, self.length);
}

}  // namespace

void otap_SetDiscoveryWriter(OtapDiscoveryWriter write) { self.write = write; }

void otap_OnDiscoveryRequest(uint32_t peerId, const OtapDatagram& request) {
    const OtapBody wanted = otap_Body(request);
    if (wanted.offset == self.lastOffset) {  // its answer may still be on the way
        self.lastOffset = NO_OFFSET;
        return;
    }
    self.lastOffset = wanted.offset;
    if (wanted.offset != 0 || !self.write) {
        return otap_ServeDiscoveryFile(peerId, wanted.offset, wanted.length);
    }
    if (self.isWriting) return;
    self.isWriting = true;
    self.peerId = peerId;
    self.length = wanted.length;
    self.write(
        OTAP_DISCOVERY_FILE, [](uintptr_t) { otap_Post<onWritten>(); }, 0);
}
