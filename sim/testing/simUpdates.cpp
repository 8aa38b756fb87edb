#include "sim/testing/simUpdates.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <random>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "otap/transfer/otapBearers.h"
#include "platform/osClock.h"
#include "settings/ports.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/factory.h"
#include "sim/sim.h"
#include "tools/update/settingsPatch.h"

namespace {

constexpr uint32_t RADIO = 0x0A000002;
constexpr uint16_t PORT = 5690;
constexpr size_t HEADERS = sizeof(IpHeader) + sizeof(UdpHeader);

struct {
    SimLinkManner manner;
    uint16_t interface;
    std::deque<std::string> fromRadio;
    std::minstd_rand chance;
} self;

unsigned copiesOfNext() {
    if (self.manner.losesOneIn == 0) return 1;
    const unsigned lot = self.chance() % self.manner.losesOneIn;
    return lot == 0 ? 0 : lot == 1 ? 2 : 1;
}

void transmit(pbuf* packet) {
    std::string bytes(sock_BufferLength(packet), '\0');
    sock_ReadBuffer(packet, bytes.data(), static_cast<uint16_t>(bytes.size()));
    self.fromRadio.insert(self.fromRadio.end(), copiesOfNext(), bytes.substr(HEADERS));
}

void reportUp() {
    otap_PostBearerUp(
        RADIO, {.mostBytes = self.manner.mostBytes, .bitsPerSecond = self.manner.bitsPerSecond});
}

void bringUp() {
    const SimLinkManner& manner = self.manner;
    self.interface = sock_IfAddIp(transmit);
    sock_IfSetIpAddress(self.interface, RADIO);
    sock_IfSetNetmask(self.interface, 0xFFFFFFFF);
    sock_IfSetGateway(self.interface, SimLinkManner{}.serverAddress);
    sock_IfSetMtu(self.interface, manner.mostBytes);
    sock_IfUp(self.interface);
    reportUp();
}

void toRadio(const std::string& datagram) {
    const auto length = static_cast<uint16_t>(HEADERS + datagram.size());
    IpHeader ip{.length = length,
                .protocol = IP_UDP,
                .source = self.manner.serverAddress,
                .destination = RADIO};
    ip.checksum = ipPacket_Checksum(&ip, sizeof ip);
    const UdpHeader udp{.sourcePort = PORT,
                        .destinationPort = PORT,
                        .length = static_cast<uint16_t>(length - sizeof ip)};
    const std::string bytes = updateFiles_BytesOf(ip) + updateFiles_BytesOf(udp) + datagram;
    const uint32_t ms = length * 8000u / self.manner.bitsPerSecond;
    if (ms >= 10) sim_RunFor(ms - 10);
    for (unsigned copies = copiesOfNext(); copies > 0; copies--) {
        pbuf* packet = sock_AllocBuffer(length);
        sock_CopyToBuffer(packet, bytes.data(), length);
        osMsg_Call<sock_IfInput>(TASK_ID_SISCM_LOW_LATENCY, self.interface, packet);
    }
}

std::optional<std::string> fromRadio(unsigned ms) {
    for (const uint64_t end = osClock_Milliseconds() + ms; self.fromRadio.empty(); sim_RunFor(0)) {
        if (osClock_Milliseconds() >= end) return {};
    }
    const std::string datagram = self.fromRadio.front();
    self.fromRadio.pop_front();
    return datagram;
}

}  // namespace

const UpdateKey& simUpdates_Key() {
    static const UpdateKey key = [] {
        updateKey_SetChance([](unsigned char* out, size_t length) {
            static std::minstd_rand chance;
            std::generate_n(out, length, [] { return static_cast<unsigned char>(chance() >> 8); });
            return 0;
        });
        return updateKey_Make();
    }();
    return key;
}

void simUpdates_PutKey(Personality& pages) {
    const UpdateKey& key = simUpdates_Key();
    for (uint32_t i = 0; i < key.point.size(); i++) pages.set(otap_publicKey, 0, i, key.point[i]);
}

Personality simUpdates_Pages() {
    Personality pages = pages_Default();
    simUpdates_PutKey(pages);
    return pages;
}

void simUpdates_MakeRadio(const Personality& pages) {
    for (const StateFile chip : {STATE_NOR, STATE_SPI})
        memset(stateFiles_Map(chip), 0xFF, stateFiles_Size(chip));
    sim_MakeRadio(pages);
    factory_Finish(1);
}

SimUpdate simUpdates_Make(uint32_t manifest, const std::vector<SimPayload>& payloads,
                          const std::string& forVersion) {
    const UpdateKey& key = simUpdates_Key();
    std::vector<UpdateFile> files;
    uint32_t sufi = manifest;
    for (const SimPayload& payload : payloads) {
        files.push_back(updateFiles_Signed(++sufi, payload.format, payload.bytes, key));
    }
    files.insert(files.begin(), updateFiles_Signed(manifest, OTAP_FILE_MANIFEST,
                                                   updateFiles_Manifest(files, forVersion), key));
    return {files};
}

SimPayload simUpdates_Settings(const Personality& before, const Personality& after) {
    return {OTAP_FILE_DATABASE_PATCH, settingsPatch_Make(before, after)};
}

SimPayload simUpdates_Firmware(const std::string& image) {
    std::string diff = updateFiles_Image("1.00.00.0000").substr(0, image.size());
    for (size_t i = 0; i < diff.size(); i++) diff[i] = static_cast<char>(image[i] - diff[i]);
    const std::string extra = image.substr(diff.size());
    std::string control;
    for (const size_t number : {diff.size(), extra.size(), size_t{0}}) {
        control += updateFiles_PatchNumber(static_cast<int64_t>(number));
    }
    return {OTAP_FILE_INSTALLABLE,
            updateFiles_Installable(OTAP_IMAGE_PATCH, OTAP_REGION_FIRMWARE,
                                    updateFiles_Patch(control, diff, extra, image.size()))};
}

UpdateServer simUpdates_Connect(const SimLinkManner& manner) {
    constexpr uint16_t AROUND_BLOCK = 40;
    constexpr uint32_t ENTITY = 257;
    self.manner = manner;
    osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, bringUp);
    const bool isSlow = manner.bitsPerSecond < SimLinkManner{}.bitsPerSecond;
    return {{.send = toRadio,
             .receive = fromRadio,
             .nowMs = osClock_Milliseconds,
             .blockSize = std::min<uint16_t>(1024, manner.mostBytes - AROUND_BLOCK),
             .answerMs = isSlow ? 3000u : 1000u,
             .patienceMs = isSlow ? 60'000u : 20'000u},
            ENTITY};
}

void simUpdates_LoseLink(uint32_t forMs) {
    otap_PostBearerDown(RADIO);
    sim_RunFor(forMs);
    reportUp();
}

std::string simUpdates_Send(UpdateServer& server, const SimUpdate& update) {
    for (const UpdateFile& file : update.files) {
        const std::string complaint = server_Send(server, file);
        if (!complaint.empty()) return complaint;
    }
    return {};
}
