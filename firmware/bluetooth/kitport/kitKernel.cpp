#include "bluetooth/kitport/kitKernel.h"

#include <cstring>

#include "bluetooth/kitport/btController.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "storage/config/persStore.h"

struct KitThread {
    KernelThread thread;
    void* stack;
};

namespace {

constexpr uint32_t FILE_ID = 2000;
constexpr uint32_t TICK_MS = 10;
constexpr uint8_t RECEIVER_PRIORITY = 4;
constexpr uint8_t KIT_PRIORITY = 28;
constexpr uint32_t DEFAULT_STACK_SIZE = 8192;
constexpr uint32_t VENDOR_COMMAND_MS = 3000;
constexpr uint32_t CLOSED_PORT_WAIT_MS = 500;
constexpr size_t AREA_SIZE = 384 * 1024;
constexpr size_t ALIGNMENT = 8;

constexpr KitPool pools[] = {{4, 150},  {8, 220},  {12, 30},  {28, 300}, {44, 120}, {112, 110},
                             {172, 30}, {340, 40}, {372, 16}, {512, 16}, {800, 3},  {1144, 15},
                             {2060, 3}, {2640, 3}, {7040, 6}, {8192, 9}, {10200, 1}};

constexpr const char* bt_KitConfigText[] = {
    "Device Role = Master",
    "Emulation Remote IP Address = 127.0.0.1",
    "Transport Type = TT_UART_H4",
    "Usb Port Name = \\\\.\\CSR0",
    "Trace Mode = TraceOff",
    "UnitType = Headset",
    "UnitId = 0",
    "GroupId = 3",
    "Max Inquiry Period = 5",
    "Min Inquiry Period = 4",
    "Max Inquiry Time Units = 3",
    "Max Devices To Report = 2",
    "ConfigEnd",
};

struct KitPersistBlob {
    Be32 length;
    uint8_t data[KIT_MOST_STORED];
};
static_assert(sizeof(KitPersistBlob) == 1504);

constinit struct {
    alignas(ALIGNMENT) uint8_t area[AREA_SIZE];
    size_t areaUsed;
    KitPersistBlob blob;
} self{};

void* allocate(size_t size, uint32_t line) {
    void* block = _kitAlloc_(size, FILE_ID, line);
    if (block == nullptr) sysErr_FatalStop(size, line);
    return block;
}

KernelSemaphore* newSemaphore(uint32_t count, uint32_t line) {
    auto* semaphore = static_cast<KernelSemaphore*>(allocate(sizeof(KernelSemaphore), line));
    cyg_semaphore_init(semaphore, count);
    return semaphore;
}

// --- The area in which the kit builds its pools

bool isInArea(const void* place) {
    return reinterpret_cast<uintptr_t>(place) - reinterpret_cast<uintptr_t>(self.area) < AREA_SIZE;
}

void* areaAllocate(size_t size) {
    const size_t aligned = (size + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
    if (aligned > AREA_SIZE - self.areaUsed) sysErr_FatalStop(size, AREA_SIZE - self.areaUsed);
    void* place = self.area + self.areaUsed;
    self.areaUsed += aligned;
    return place;
}

void* areaCheck(void* place) {
    if (!isInArea(place)) sysErr_FatalStop(reinterpret_cast<uintptr_t>(place));
    return place;
}

// --- The kit's keys

bool readBlob() {
    return persStore_ReadItem(PERS_ITEM_BLUETOOTH_STACK, &self.blob, sizeof self.blob);
}

bool writeBlob() {
    if (!persStore_BeginWrite()) return false;
    persStore_WriteItem(PERS_ITEM_BLUETOOTH_STACK, &self.blob, sizeof self.blob);
    persStore_EndWrite();
    return true;
}

uint32_t load(uint8_t* buffer) {
    if (!readBlob() || self.blob.length > KIT_MOST_STORED) return 0;
    memcpy(buffer, self.blob.data, self.blob.length);
    return self.blob.length;
}

int save(const uint8_t* data, uint32_t length) {
    if (length > KIT_MOST_STORED) {
        sysErr_Record(112, length, KIT_MOST_STORED);
        return 0;
    }
    self.blob = {.length = length};  // nothing stays of a key that was forgotten
    memcpy(self.blob.data, data, length);
    if (!writeBlob()) return 0;
    kitHooks().load = load;
    return 1;
}

void transportWrite(const uint8_t* bytes, uint32_t length) {
    const uint32_t written = bt_UartWrite(bytes, length);
    if (written != length) sysErr_FatalStop(written, length);
}

}  // namespace

constinit const std::span<const KitPool> bt_KitPoolTable = pools;

KernelMutex* bt_PortMutexCreate() {
    auto* mutex = static_cast<KernelMutex*>(allocate(sizeof(KernelMutex), 102));
    cyg_mutex_init(mutex);
    return mutex;
}
void bt_PortMutexDestroy(KernelMutex* mutex) {
    cyg_mutex_destroy(mutex);
    kitFree(mutex);
}

KernelSemaphore* bt_PortSemaphoreCreate(uint32_t count) { return newSemaphore(count, 201); }
KernelSemaphore* bt_PortSemaphoreCreateBinary(uint32_t count) { return newSemaphore(count, 220); }
void bt_PortSemaphoreDestroy(KernelSemaphore* semaphore) {
    cyg_semaphore_destroy(semaphore);
    kitFree(semaphore);
}
int bt_PortSemaphoreTimedWait(KernelSemaphore* semaphore, uint32_t ms) {
    return cyg_semaphore_timed_wait(semaphore, cyg_current_time() + ms / TICK_MS) ? 0 : -1;
}

KitThread* bt_PortThreadCreate(uintptr_t argument, const char* name, uint32_t stackSize) {
    const bool receives = strcmp(name, "UartReceiveThread") == 0;
    if (stackSize == 0) stackSize = DEFAULT_STACK_SIZE;
    auto* record = static_cast<KitThread*>(allocate(sizeof(KitThread), 383));
    *record = {.stack = allocate(stackSize, 384)};
    cyg_thread_create(receives ? RECEIVER_PRIORITY : KIT_PRIORITY, kitThreadEntry, argument, name,
                      record->stack, stackSize, &record->thread);
    cyg_thread_resume(&record->thread);
    return record;
}

void kitBspThreadInterfaceDestroy(KitThread* thread) {
    if (!cyg_thread_delete(&thread->thread)) sysErr_FatalStop(FILE_ID, 423);
    if (thread->stack == nullptr) sysErr_FatalStop(FILE_ID, 424);
    kitFree(thread->stack);
    kitFree(thread);
}

void bt_PortSleepMs(uint32_t ms) { cyg_thread_delay(ms / TICK_MS); }
uint32_t bt_PortTimeMs() { return static_cast<uint32_t>(cyg_current_time() * TICK_MS); }

void bt_PortInstallRegionHooks() {
    kitHooks().areaReset = [] { self.areaUsed = 0; };
    kitHooks().areaAllocate = areaAllocate;
    kitHooks().areaCheck = areaCheck;
    osHeap_SetKitPool(bt_PortFreeKitBlock);
}

void bt_PortInstallTransportHooks() {
    kitHooks().write = transportWrite;
    kitHooks().read = [](uint8_t* buffer, uint32_t size) {
        return bt_UartRead(buffer, size, CLOSED_PORT_WAIT_MS);
    };
}

void bt_PersistInit() {
    kitHooks().save = save;
    kitHooks().load = nullptr;
    if (!readBlob() || self.blob.length == 0) return;
    if (self.blob.length <= KIT_MOST_STORED) {
        kitHooks().load = load;
        return;
    }
    sysErr_Record(77, self.blob.length, KIT_MOST_STORED);
    self.blob = {};
    writeBlob();
}

int bt_PortStartStack(const KitParameters& parameters, KitCallback application,
                      void (*exception)(uint32_t a, uint32_t b), void (*initialiseController)(),
                      KitHandle* handle) {
    kitHooks().initialiseController = initialiseController;
    kitHooks().configuration = bt_KitConfigText;
    return kitInit(parameters, application, exception, handle);
}

bool bt_PortFreeKitBlock(void* block) {
    if (!isInArea(block)) return false;
    kitFree(block);
    return true;
}

void bt_VendorCommand(uint16_t opcode, std::span<const uint8_t> parameters) {
    if (kitVendorCommand(opcode, parameters, VENDOR_COMMAND_MS) != KIT_DONE)
        sysErr_Record(1404, opcode);
}
