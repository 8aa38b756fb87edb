#include "sim/bluetooth/btChip.h"

#include <fcntl.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <random>

#include "sim/bluetooth/btPeers.h"
#include "sim/board/headChip.h"
#include "sim/board/uartChannels.h"

namespace {

constexpr unsigned PORT = 1;
constexpr size_t MOST_AT_ONCE = 32;
constexpr size_t COMMAND_HEAD = 4;
constexpr uint16_t DOWNLOAD_PATCH = 0xFC2E;

struct {
    UartPeer peer;
    SimEvent transmit;
    std::string input;
    std::multimap<RawTime, std::string> waiting;  // packets, by when they are due
    std::string output;
    uint16_t maker = 13;
    bool misbehaves;
    std::minstd_rand chance;
    std::string tracePath;
    int trace = -1;
} self;

// --- The trace

void writeTrace(const std::string& bytes) {
    if (write(self.trace, bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size())) return;
    perror(self.tracePath.c_str());
    self.tracePath.clear();
}

void trace(const std::string& packet, bool fromController) {
    if (self.tracePath.empty()) return;
    if (self.trace < 0) {
        self.trace = open(self.tracePath.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
        const std::string versionOneOfH4("btsnoop\0\0\0\0\1\0\0\x03\xEA", 16);
        if (lseek(self.trace, 0, SEEK_END) == 0) writeTrace(versionOneOfH4);
    }
    constexpr uint64_t YEAR_0_TO_1970_US = 0x00DCDDB30F2F8000;
    timeval now;
    gettimeofday(&now, nullptr);
    const uint64_t us =
        static_cast<uint64_t>(now.tv_sec) * 1'000'000 + static_cast<uint64_t>(now.tv_usec);
    const auto size = static_cast<uint32_t>(packet.size());
    const uint32_t flags = (fromController ? 1 : 0) | (packet[0] == H4_DATA ? 0 : 2);
    const struct {
        Be32 size, included, flags, dropped;
        Be64 timeUs;
    } head{size, size, flags, 0, YEAR_0_TO_1970_US + us};
    writeTrace(std::string(reinterpret_cast<const char*>(&head), sizeof head) + packet);
}

// --- To the radio

void plan() {
    if (!self.output.empty()) {
        simClock_At(&self.transmit, simClock_Now() + MOST_AT_ONCE * UART_BYTE_TIME);
    } else if (!self.waiting.empty()) {
        simClock_At(&self.transmit, std::max(simClock_Now(), self.waiting.begin()->first));
    }
}

void transmit(SimEvent*) {
    while (!self.waiting.empty() && self.waiting.begin()->first <= simClock_Now()) {
        const std::string packet = self.waiting.extract(self.waiting.begin()).mapped();
        if (packet[0] == H4_EVENT || packet[0] == H4_DATA) trace(packet, true);
        self.output += packet;
    }
    if (!btChip_IsPowered()) self.output.clear();
    const std::string piece =
        self.output.substr(0, std::min(MOST_AT_ONCE, uartChannels_Room(PORT)));
    self.output.erase(0, piece.size());
    plan();
    if (!piece.empty()) uartChannels_SendFromChip(PORT, piece.data(), piece.size());
}

void queue(const std::string& packet, uint32_t afterMs) {
    if (self.maker == 0) return;
    self.waiting.emplace(simClock_Now() + afterMs * BT_MS, packet);
    if (self.output.empty()) plan();
}

bool onceIn(uint32_t times) { return self.misbehaves && self.chance() % times == 0; }

uint16_t anyOf(std::initializer_list<uint16_t> items) {
    return items.begin()[self.chance() % items.size()];
}
uint16_t anyStatus() { return anyOf({0, 7, 20, 21, 22, 23, 27, 31, 32, 99}); }

void tellSomethingElse(BtMessage message) {
    message.ticket = 0;
    message.value = onceIn(3) ? anyStatus() : uint16_t{0};
    message.operation =
        anyOf({KIT_PAIRED, KIT_INQUIRY_ENDED, KIT_REMOTE_NAME, KIT_RECEIVED, KIT_AUDIO_CLOSED,
               KIT_DEVICE_FOUND, KIT_PIN_WANTED, KIT_DEVICE_CALLS, KIT_DEVICE_GONE, KIT_SERIAL_LOST,
               KIT_GATEWAY_LOST, KIT_READY, 0x1234});
    queue(btPacket_Make(message, ""), static_cast<uint32_t>(self.chance() % 200));
}

// --- From the radio

void onCommand(const std::string& packet) {
    Le16 opcode;
    packet.copy(reinterpret_cast<char*>(opcode.bytes), sizeof opcode, 1);
    if (opcode == HCI_RESET) {
        self.waiting.clear();
        btPeers_Reset();
    }
    std::string result{1, packet[1], packet[2], 0};
    if (opcode == HCI_READ_LOCAL_VERSION) {
        constexpr char VERSION_4_0 = 6;
        result += {VERSION_4_0, 0, 0, VERSION_4_0, static_cast<char>(self.maker), 0, 0, 0};
    }
    queue(std::string{H4_EVENT, HCI_COMMAND_COMPLETE, static_cast<char>(result.size())} + result,
          1);
    if (opcode == DOWNLOAD_PATCH) queue("41", 2);
}

// 0: more must come before that is known.
size_t sizeOfFirst(const std::string& bytes) {
    if (bytes[0] == H4_COMMAND) {
        return bytes.size() < COMMAND_HEAD ? 0 : COMMAND_HEAD + static_cast<uint8_t>(bytes[3]);
    }
    if (bytes[0] != H4_DATA) return 1;
    BtPacketHead head;
    if (bytes.copy(reinterpret_cast<char*>(&head), H4_DATA_HEAD) < H4_DATA_HEAD) return 0;
    return H4_DATA_HEAD + head.length;
}

size_t take(UartPeer*, const uint8_t* data, size_t size) {
    self.input.append(data, data + size);
    while (!self.input.empty()) {
        const size_t length = sizeOfFirst(self.input);
        if (length == 0 || length > self.input.size()) break;
        const std::string packet = self.input.substr(0, length);
        self.input.erase(0, length);
        trace(packet, false);
        if (packet[0] == H4_COMMAND) onCommand(packet);
        if (packet[0] != H4_DATA || length < sizeof(BtPacketHead)) continue;
        BtPacketHead head;
        packet.copy(reinterpret_cast<char*>(&head), sizeof head);
        btPeers_Take(head.message, std::string_view(packet).substr(sizeof head));
    }
    return size;
}

}  // namespace

void btChip_PowerOn() {
    self.peer.take = take;
    self.transmit.run = transmit;
    uartChannels_Share(PORT, &self.peer, btChip_IsPowered);
}

bool btChip_IsPowered() {
    constexpr uint8_t LINES = 3, SUPPLY_AND_RUN = 0b1010;
    return (headChip_Port(LINES) & SUPPLY_AND_RUN) == SUPPLY_AND_RUN;
}

void btChip_Tell(const BtMessage& message, std::string_view data, uint32_t afterMs) {
    if (onceIn(6)) tellSomethingElse(message);
    if (message.ticket != 0 && onceIn(30)) return;
    BtMessage told = message;
    if (message.ticket != 0 && onceIn(12)) told.value = anyStatus();
    queue(btPacket_Make(told, data), afterMs);
}

void btChip_SetMaker(uint16_t maker) { self.maker = maker; }

void btChip_Misbehave(uint32_t seed) {
    self.misbehaves = seed != 0;
    self.chance.seed(seed * 2'654'435'761u);
}

void btChip_Trace(std::string_view path) { self.tracePath = path; }
