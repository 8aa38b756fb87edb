// The stand-in for the host-stack kit. It keeps the keys, passes each operation on to the
// controller, and sees to it that each is completed once, whatever the controller does. Threads
// change only inside calls of the kernel here, so only the line needs a lock.
#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "bluetooth/kitport/kitKernel.h"
#include "platform/BaseLibrary/boundedList.h"
#include "sim/bluetooth/btPacket.h"

namespace {

constexpr int REFUSED = -1;
constexpr uint32_t PATIENCE_MS = 5000;
constexpr uint32_t TICK_MS = 10;

enum Thread : uintptr_t { THREAD_RECEIVER, THREAD_EVENTS, THREAD_COUNT };

struct alignas(8) Block {  // of a pool; what is handed out follows it
    Block* nextFree;
    size_t pool;
};

struct Address {
    uint8_t bytes[BT_ADDRESS_SIZE];
    bool operator==(const Address&) const = default;
};
struct Acquaintance {  // its place is its id, less one
    Address address;
    char name[BT_NAME_SIZE];
};

struct Bond {
    Address address;
    uint8_t key[16];
    char name[BT_NAME_SIZE];
};
struct Bonds {  // as they are stored
    uint8_t count;
    Bond bonds[27];
};
static_assert(sizeof(Bonds) <= KIT_MOST_STORED);

struct Profile {
    KitHandle handle;
    KitCallback callback;
};

struct Call {  // that waits for its event
    KitHandle handle;
    KitEvent event;
    KitStatus ifUnanswered;
    KitDeviceId device;
    std::span<std::byte> results;
    uint16_t ticket;
    uint32_t dueMs;
};

struct Arrival {  // its data follow it
    Arrival* next;
    size_t size;
    BtMessage message;
};

constinit struct {
    KitHooks hooks;
    Block* freeBlocks[32];
    bool running;
    bool ending;
    KitThread* threads[THREAD_COUNT];
    KernelMutex* line;
    KernelSemaphore* work;
    KernelSemaphore* commandDone;
    uint16_t commandAwaited;  // 0: none
    uint8_t commandStatus;
    Arrival* arrivals;
    BoundedList<Profile, 32> profiles;  // the application is the first
    BoundedList<Call, 64> calls;
    KitHandle lastHandle;
    uint16_t lastTicket;
    Bonds stored;
    std::vector<Acquaintance> devices;  // outlasts the kit's end
} self{};

template <class List, class Which>
void eraseIf(List& list, Which which) {
    list.count -= std::ranges::remove_if(list, which).size();
}

void buildPools() {
    self.hooks.areaReset();
    for (size_t pool = 0; pool < bt_KitPoolTable.size(); pool++) {
        self.freeBlocks[pool] = nullptr;
        for (uint32_t i = 0; i < bt_KitPoolTable[pool].blocks; i++) {
            void* place = self.hooks.areaAllocate(sizeof(Block) + bt_KitPoolTable[pool].blockSize);
            kitFree(new (place) Block{nullptr, pool} + 1);
        }
    }
}

// --- Devices and their keys

KitDeviceId meet(const Address& address, std::string_view name) {
    auto known = std::ranges::find(self.devices, address, &Acquaintance::address);
    if (known == self.devices.end()) known = self.devices.insert(known, Acquaintance{address});
    if (!name.empty()) known->name[name.copy(known->name, BT_NAME_SIZE - 1)] = '\0';
    return static_cast<KitDeviceId>(known - self.devices.begin() + 1);
}

bool isKnown(KitDeviceId id) { return id != 0 && id <= self.devices.size(); }

KitDevice describe(KitDeviceId id) {
    KitDevice device{id};
    if (!isKnown(id)) return device;
    memcpy(device.address, self.devices[id - 1].address.bytes, sizeof device.address);
    memcpy(device.name, self.devices[id - 1].name, sizeof device.name);
    return device;
}

std::span<Bond> bonds() { return {self.stored.bonds, self.stored.count}; }

bool isBonded(KitDeviceId id) {
    return isKnown(id) && std::ranges::count(bonds(), self.devices[id - 1].address, &Bond::address);
}

void loadBonds() {
    uint8_t bytes[KIT_MOST_STORED]{};
    if (self.hooks.load != nullptr) self.hooks.load(bytes);
    memcpy(&self.stored, bytes, sizeof self.stored);
    if (self.stored.count > std::size(self.stored.bonds)) self.stored = {};
}

void setBonded(KitDeviceId id, bool bonded) {
    const Acquaintance device = self.devices[id - 1];
    self.stored.count -= std::ranges::remove(bonds(), device.address, &Bond::address).size();
    if (bonded) {
        if (self.stored.count == std::size(self.stored.bonds)) {
            std::shift_left(bonds().begin(), bonds().end(), 1);
            self.stored.count--;
        }
        Bond& bond = self.stored.bonds[self.stored.count++];
        bond = {device.address};
        memcpy(bond.name, device.name, sizeof bond.name);
        uint32_t chance = bt_PortTimeMs();  // nothing is enciphered with it
        for (uint8_t& byte : bond.key) byte = static_cast<uint8_t>((chance *= 69'069) >> 24);
    }
    self.hooks.save(reinterpret_cast<const uint8_t*>(&self.stored),
                    static_cast<uint32_t>(1 + bonds().size_bytes()));
}

// --- To the controller

void write(const std::string& packet) {
    bt_PortMutexLock(self.line);
    self.hooks.write(reinterpret_cast<const uint8_t*>(packet.data()),
                     static_cast<uint32_t>(packet.size()));
    bt_PortMutexUnlock(self.line);
}

void send(BtMessage message, KitDeviceId device, std::string_view data = {}) {
    const KitDevice described = describe(device);
    memcpy(message.address, described.address, sizeof message.address);
    write(btPacket_Make(message, data));
}

int order(BtOrder what, uint16_t value, KitDeviceId device = 0) {
    if (!self.running) return REFUSED;
    send({what, 0, KIT_APPLICATION, value}, device);
    return KIT_DONE;
}

const Profile* profileOf(KitHandle handle) {
    const Profile* profile = std::ranges::find(self.profiles, handle, &Profile::handle);
    return profile != self.profiles.end() ? profile : nullptr;
}

int begin(Call call, size_t value = 0, std::string_view data = {}) {
    if (!self.running || !profileOf(call.handle) || data.size() > BT_PACKET_MOST_DATA)
        return REFUSED;
    if (++self.lastTicket == 0) self.lastTicket++;
    call.ticket = self.lastTicket;
    call.dueMs = bt_PortTimeMs() + PATIENCE_MS;
    if (!self.calls.add(call)) return REFUSED;
    bt_PortSemaphoreRelease(self.work);
    send({call.event, call.ticket, call.handle, static_cast<uint16_t>(value)}, call.device, data);
    return KIT_BEGUN;
}

int beginWithDevice(const Call& call, uint32_t value = 0) {
    return isKnown(call.device) ? begin(call, value) : REFUSED;
}

int beginWithPaired(const Call& call, uint32_t value = 0) {
    return isBonded(call.device) ? begin(call, value) : REFUSED;
}

// --- The receiver, which outranks nearly every task: it only reads

bool read(void* buffer, size_t size) {
    const auto wanted = static_cast<uint32_t>(size);
    return size == 0 || self.hooks.read(static_cast<uint8_t*>(buffer), wanted) == wanted;
}

void readEvent() {
    struct {
        uint8_t code;
        uint8_t length;
    } head;
    struct {
        uint8_t moreCommands;
        Le16 opcode;
        uint8_t status;
        uint8_t rest[UINT8_MAX];
    } event{};
    if (!read(&head, sizeof head) || !read(&event, head.length)) return;
    if (head.code != HCI_COMMAND_COMPLETE || self.commandAwaited == 0) return;
    if (event.opcode != self.commandAwaited) return;
    self.commandAwaited = 0;
    self.commandStatus = event.status;
    bt_PortSemaphoreRelease(self.commandDone);
}

void readData() {
    BtPacketHead head;
    uint8_t data[BT_PACKET_MOST_DATA];
    if (!read(&head.connection, sizeof head - sizeof head.type)) return;
    const size_t size = head.dataLength - sizeof(BtMessage);
    if (size > sizeof data || !read(data, size)) return;
    auto* arrival = static_cast<Arrival*>(_kitAlloc_(sizeof(Arrival) + size, 0, 0));
    if (arrival == nullptr) return;  // its call ends as an unanswered one
    *arrival = {nullptr, size, head.message};
    memcpy(arrival + 1, data, size);
    Arrival** last = &self.arrivals;
    while (*last != nullptr) last = &(*last)->next;
    *last = arrival;
    bt_PortSemaphoreRelease(self.work);
}

[[noreturn]] void receive() {
    for (;;) {
        H4Packet type;
        if (!read(&type, sizeof type)) continue;
        if (type == H4_EVENT) readEvent();
        if (type == H4_DATA) readData();
    }
}

// --- The thread of the events

void tell(KitHandle handle, KitEvent event, KitStatus status, const KitEventData& data = {}) {
    if (const Profile* profile = profileOf(handle)) {
        profile->callback(KIT_APPLICATION, handle, event, status, data);
    }
}

void complete(Call call, KitStatus status, std::string_view data = {}) {
    eraseIf(self.calls, [&](const Call& other) { return other.ticket == call.ticket; });
    const size_t size =
        data.copy(reinterpret_cast<char*>(call.results.data()), call.results.size());
    const size_t count = call.event == KIT_PORTS_DISCOVERED ? size / sizeof(KitPort) : size;
    if (call.event == KIT_PAIRED && status == KIT_OK) setBonded(call.device, true);
    if (call.event == KIT_UNPAIRED) setBonded(call.device, false);
    tell(call.handle, call.event, status, {describe(call.device), static_cast<uint32_t>(count)});
}

void take(const Arrival& arrival) {
    const BtMessage& message = arrival.message;
    const std::string_view data(reinterpret_cast<const char*>(&arrival + 1), arrival.size);
    const auto status = static_cast<KitStatus>(uint16_t{message.value});
    const auto event = static_cast<KitEvent>(uint16_t{message.operation});
    if (message.ticket != 0) {
        const Call* call = std::ranges::find(self.calls, uint16_t{message.ticket}, &Call::ticket);
        if (call != self.calls.end()) complete(*call, status, data);
        return;
    }
    const auto waitsForIt = [&](const Call& call) {
        return call.handle == message.handle && call.event == event;
    };
    if (std::ranges::any_of(self.calls, waitsForIt)) return;
    Address address;
    memcpy(address.bytes, message.address, sizeof address.bytes);
    const KitDeviceId device = address == Address{} ? 0 : meet(address, data);
    tell(message.handle, event, status, {describe(device)});
}

void waitForWork() {
    if (self.calls.empty()) return kitAcquireSemaphore(self.work);
    const Call oldest = self.calls[0];
    const auto leftMs = static_cast<int32_t>(oldest.dueMs - bt_PortTimeMs());
    if (leftMs <= 0) return complete(oldest, oldest.ifUnanswered);
    bt_PortSemaphoreTimedWait(self.work, static_cast<uint32_t>(leftMs) + TICK_MS);
}

[[noreturn]] void serveEvents() {
    self.hooks.initialiseController();
    tell(KIT_APPLICATION, KIT_READY, KIT_OK);
    while (!self.ending) {
        waitForWork();
        while (Arrival* arrival = self.arrivals) {
            self.arrivals = arrival->next;
            take(*arrival);
            kitFree(arrival);
        }
    }
    kitVendorCommand(HCI_RESET, {}, PATIENCE_MS);
    self.running = false;
    tell(KIT_APPLICATION, KIT_ENDED, KIT_OK);
    bt_PortThreadExit();
}

}  // namespace

KitHooks& kitHooks() { return self.hooks; }

void* _kitAlloc_(size_t size, uint32_t, uint32_t) {
    for (size_t pool = 0; pool < bt_KitPoolTable.size(); pool++) {
        Block* block = self.freeBlocks[pool];
        if (block == nullptr || bt_KitPoolTable[pool].blockSize < size) continue;
        self.freeBlocks[pool] = block->nextFree;
        return block + 1;
    }
    return nullptr;
}

void kitFree(void* place) {
    Block* block = static_cast<Block*>(self.hooks.areaCheck(place)) - 1;
    block->nextFree = std::exchange(self.freeBlocks[block->pool], block);
}

void kitThreadEntry(uintptr_t thread) {
    if (thread == THREAD_RECEIVER) receive();
    serveEvents();
}

int kitInit(const KitParameters&, KitCallback application, void (*)(uint32_t, uint32_t),
            KitHandle* handle) {
    if (!self.profiles.empty()) return REFUSED;
    buildPools();
    loadBonds();
    self.line = bt_PortMutexCreate();
    self.work = bt_PortSemaphoreCreate(0);
    self.commandDone = bt_PortSemaphoreCreateBinary(0);
    self.profiles.add({KIT_APPLICATION, application});
    self.running = true;
    *handle = KIT_APPLICATION;
    self.threads[THREAD_RECEIVER] = bt_PortThreadCreate(THREAD_RECEIVER, "UartReceiveThread", 0);
    self.threads[THREAD_EVENTS] = bt_PortThreadCreate(THREAD_EVENTS, "KitEventThread", 0);
    return KIT_BEGUN;
}

int kitEndScheduler() {
    if (!self.running || std::exchange(self.ending, true)) return REFUSED;
    bt_PortSemaphoreRelease(self.work);
    return KIT_BEGUN;
}

int kitCloseApplication(KitHandle application) {
    if (application != KIT_APPLICATION || self.running || !self.ending) return REFUSED;
    for (KitThread* thread : self.threads) kitBspThreadInterfaceDestroy(thread);
    bt_PortMutexDestroy(self.line);
    bt_PortSemaphoreDestroy(self.work);
    bt_PortSemaphoreDestroy(self.commandDone);
    self.hooks.areaReset();
    self.ending = false;
    self.arrivals = nullptr;
    self.profiles = {};
    self.calls = {};
    return KIT_DONE;
}

int kitVendorCommand(uint16_t opcode, std::span<const uint8_t> parameters, uint32_t mostMs) {
    if (!self.running) return REFUSED;
    const Le16 code = opcode;
    std::string packet{H4_COMMAND, static_cast<char>(code.bytes[0]),
                       static_cast<char>(code.bytes[1]), static_cast<char>(parameters.size())};
    self.commandAwaited = opcode;
    write(packet.append(parameters.begin(), parameters.end()));
    if (bt_PortSemaphoreTimedWait(self.commandDone, mostMs) == 0) return self.commandStatus;
    self.commandAwaited = 0;
    return REFUSED;
}

int kitSetDiscoverable(bool on) { return order(BT_ORDER_DISCOVERABLE, on); }
int kitSetConnectable(bool on) { return order(BT_ORDER_CONNECTABLE, on); }
int kitSetInquiring(bool on) { return order(BT_ORDER_INQUIRE, on); }

int kitPairedDevices(std::span<KitDevice> devices, uint32_t* count) {
    if (!self.running) return REFUSED;
    *count = self.stored.count;
    for (size_t i = 0; i < std::min(devices.size(), bonds().size()); i++) {
        const Bond& bond = bonds()[i];
        devices[i] = describe(meet(bond.address, {bond.name, strnlen(bond.name, BT_NAME_SIZE)}));
    }
    return KIT_DONE;
}

int kitPair(KitDeviceId device) {
    return beginWithDevice({KIT_APPLICATION, KIT_PAIRED, KIT_FAILED, device});
}
int kitReplyPin(KitDeviceId device, const char* pin) {
    return order(BT_ORDER_PIN, btPacket_Proof(pin), device) == KIT_DONE ? KIT_BEGUN : REFUSED;
}
int kitUnpair(KitDeviceId device) {
    return beginWithDevice({KIT_APPLICATION, KIT_UNPAIRED, KIT_OK, device});
}
int kitAccept(KitDeviceId device) {
    return beginWithDevice({KIT_APPLICATION, KIT_ACCEPTED, KIT_FAILED, device});
}
int kitReject(KitDeviceId device, uint32_t reason) {
    return beginWithDevice({KIT_APPLICATION, KIT_REJECTED, KIT_OK, device}, reason);
}

KitHandle kitCreateProfile(KitHandle application, KitCallback callback, const char*) {
    if (!self.running || application != KIT_APPLICATION) return 0;
    do {
        self.lastHandle++;
    } while (self.lastHandle == 0 || profileOf(self.lastHandle) != nullptr);
    return self.profiles.add({self.lastHandle, callback}) ? self.lastHandle : 0;
}

int kitClose(KitHandle handle) {
    if (handle == KIT_APPLICATION || profileOf(handle) == nullptr) return REFUSED;
    eraseIf(self.profiles, [&](const Profile& profile) { return profile.handle == handle; });
    eraseIf(self.calls, [&](const Call& call) { return call.handle == handle; });
    return KIT_DONE;
}

int kitDiscoverServices(KitHandle handle, KitDeviceId device, std::span<KitProfile> found,
                        bool secondAttempt) {
    return beginWithDevice(
        {handle, KIT_SERVICES_DISCOVERED, KIT_NOTHING_FOUND, device, as_writable_bytes(found)},
        secondAttempt);
}

int kitDiscoverPorts(KitHandle handle, KitDeviceId device, std::span<KitPort> found) {
    return beginWithDevice(
        {handle, KIT_PORTS_DISCOVERED, KIT_FAILED, device, as_writable_bytes(found)});
}
int kitConnectSerial(KitHandle handle, KitDeviceId device, uint32_t channel) {
    return beginWithPaired({handle, KIT_SERIAL_CONNECTED, KIT_FAILED, device}, channel);
}
int kitSend(KitHandle handle, std::span<const uint8_t> data) {
    return begin({handle, KIT_SENT, KIT_NO_LINK}, 0,
                 {reinterpret_cast<const char*>(data.data()), data.size()});
}
int kitReceive(KitHandle handle, std::span<uint8_t> room) {
    return begin({handle, KIT_RECEIVED, KIT_NO_LINK, 0, as_writable_bytes(room)}, room.size());
}
int kitDisconnectSerial(KitHandle handle) {
    return begin({handle, KIT_SERIAL_DISCONNECTED, KIT_NO_LINK});
}

int kitConnectGateway(KitHandle handle, KitDeviceId device) {
    return beginWithPaired({handle, KIT_GATEWAY_CONNECTED, KIT_FAILED, device});
}
int kitDisconnectGateway(KitHandle handle) {
    return begin({handle, KIT_GATEWAY_DISCONNECTED, KIT_NO_LINK});
}
int kitOpenAudio(KitHandle handle, const KitAudioLink& link) {
    return begin({handle, KIT_AUDIO_OPENED, KIT_FAILED}, link.voiceSetting);
}
int kitCloseAudio(KitHandle handle) { return begin({handle, KIT_AUDIO_CLOSED, KIT_OK}); }
