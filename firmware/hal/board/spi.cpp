#include "hal/board/spi.h"

#include "hal/serial/serialInterrupt.h"
#include "platform/hw.h"
#include "platform/mutexLock.h"
#include "platform/osClock.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

struct SpiDevice {
    uint8_t bus;
    bool activeHigh;  // of the select line
    uint8_t mode;
    uint16_t select;
    uint8_t prefix;  // goes out before the data; 0: none
    KernelMutex* lock;
    KernelThread* owner;  // without a lock: the only thread that has used it
};

namespace {

enum : uint32_t {
    SPI_STATUS = 0x80000110,
    SPI_MODE = 0x80000124,
    SPI_SELECT = 0x80000128,
    SPI_FIFO = 0x80000144,
};
enum : uint32_t { STATUS_DONE = 1, STATUS_READY = 2 };
constexpr uint8_t MODE_CLOCK = 0xC0;
constexpr uint8_t MODE_TRANSMIT_ONLY = 1u << 4;
constexpr uint16_t FIFO_SIZE = 16;
constexpr uint64_t LONGEST_BURST_US = 300'000;

struct SpiBus {
    bool shared;  // by devices of several threads: whole transfers take turns
    SpiDevice* owner;
    bool dataStarted;
    KernelMutex mutex;
};

constinit struct {
    bool initialised;
    uint16_t select;        // what the register holds
    KernelMutex registers;  // of the one controller behind all buses
    SpiBus buses[3] = {{.shared = false}, {.shared = true}, {.shared = true}};
    SpiDevice devices[SPI_DEVICE_COUNT] = {
        {.bus = 0, .mode = 0x41, .select = 0x0001},                  // the converter
        {.bus = 2, .mode = 0x43, .select = 0x0004, .prefix = 0x06},  // display data
        {.bus = 2, .mode = 0x43, .select = 0x0004, .prefix = 0x02},  // display commands
        {.bus = 2, .mode = 0x43, .select = 0x0004, .prefix = 0x08},  // display reset
        {.bus = 2, .mode = 0x43, .select = 0x0004, .prefix = 0x10},
        {.bus = 2, .mode = 0x43, .select = 0x0004, .prefix = 0x01},      // port expander
        {.bus = 2, .mode = 0x43, .select = 0x0004, .prefix = 0x80},      // board inputs
        {.bus = 2, .mode = 0x43, .select = 0x0004},                      // identification
        {.bus = 1, .activeHigh = true, .mode = 0x46, .select = 0x0020},  // clock chip
        {.bus = 1, .mode = 0xC6, .select = 0x0040},                      // accelerometer
    };
} self{};

void loadMode(uint8_t mode) {
    hw_Write32(SPI_MODE, 0);
    hw_Write32(SPI_MODE, mode & MODE_CLOCK);
    hw_Write32(SPI_MODE, mode);
}

void setSelected(const SpiDevice& device, bool selected) {
    if (selected == device.activeHigh) {
        self.select |= device.select;
    } else {
        self.select &= static_cast<uint16_t>(~device.select);
    }
}

void checkReady() {
    const uint32_t status = hw_Read32(SPI_STATUS);
    if ((status & STATUS_READY) == 0) sysErr_FatalStop(status, STATUS_READY);
}

void waitUntilDone() {
    const uint64_t start = osClock_Microseconds();
    while ((hw_Read32(SPI_STATUS) & STATUS_DONE) == 0) {
        const uint64_t now = osClock_Microseconds();
        if (now < start) {
            sysErr_Record(146, static_cast<uint32_t>(now), static_cast<uint32_t>(start));
        } else if (now - start > LONGEST_BURST_US) {
            sysErr_FatalStop(static_cast<uint32_t>(now), static_cast<uint32_t>(start));
        }
    }
}

// As much as the FIFO takes. Gives the count without the prefix.
uint16_t sendBurst(const uint8_t* data, uint16_t length, uint8_t prefix) {
    uint16_t room = FIFO_SIZE;
    if (prefix != 0) {
        hw_Write32(SPI_FIFO, prefix);
        room--;
    }
    const uint16_t count = length < room ? length : room;
    for (uint16_t i = 0; i < count; i++) hw_Write32(SPI_FIFO, data != nullptr ? data[i] : 0);
    return count;
}

void receiveBurst(uint8_t* data, uint16_t count, bool skipFirst) {
    if (skipFirst) hw_Read32(SPI_FIFO);
    const InterruptLock lock;
    for (uint16_t i = 0; i < count; i++) data[i] = static_cast<uint8_t>(hw_Read32(SPI_FIFO));
}

SpiBus& ownBus(const SpiDevice* device) {
    SpiBus& bus = self.buses[device->bus];
    if (bus.shared && osTask_MutexOwner(&bus.mutex) != cyg_thread_self()) sysErr_FatalStop();
    if (bus.owner != device) sysErr_FatalStop();
    return bus;
}

void checkThread(SpiDevice& device) {
    KernelThread* thread = cyg_thread_self();
    if (device.lock == nullptr && device.owner == nullptr) device.owner = thread;
    const KernelThread* owner =
        device.lock != nullptr ? osTask_MutexOwner(device.lock) : device.owner;
    if (owner != thread) sysErr_FatalStop(static_cast<uintptr_t>(&device - self.devices));
}

}  // namespace

void spi_Init() {
    if (self.initialised) sysErr_FatalStop();
    serBlk_DisableSources(SERIAL_SOURCE_SPI);
    for (uint16_t i = 0; i < FIFO_SIZE; i++) hw_Read32(SPI_FIFO);
    cyg_mutex_init(&self.registers);
    for (SpiBus& bus : self.buses) {
        bus.owner = nullptr;
        bus.dataStarted = false;
        cyg_mutex_init(&bus.mutex);
    }
    self.initialised = true;
    spi_ResetDevices();
}

void spi_Shutdown() {
    if (!self.initialised) sysErr_FatalStop();
    self.initialised = false;
    spi_ResetDevices();
    for (uint32_t i = 0; i < 3; i++) {
        SpiBus& bus = self.buses[i];
        if (bus.owner != nullptr) {
            sysErr_Record(19, i, static_cast<uintptr_t>(bus.owner - self.devices));
        }
        cyg_mutex_destroy(&bus.mutex);
    }
    cyg_mutex_destroy(&self.registers);
}

void spi_ResetDevices() {
    for (SpiDevice& device : self.devices) {
        device.lock = nullptr;
        device.owner = nullptr;
        setSelected(device, false);
    }
    hw_Write32(SPI_SELECT, self.select);
}

void spi_SetDeviceLock(SpiDeviceId device, KernelMutex* lock) {
    if (device >= SPI_DEVICE_COUNT || !self.initialised) {
        sysErr_FatalStop(device, SPI_DEVICE_COUNT);
    }
    self.devices[device].lock = lock;
}

SpiDevice* spi_Begin(SpiDeviceId id) {
    if (id >= SPI_DEVICE_COUNT || !self.initialised) sysErr_FatalStop(id, SPI_DEVICE_COUNT);
    SpiDevice& device = self.devices[id];
    SpiBus& bus = self.buses[device.bus];
    if (bus.shared) cyg_mutex_lock(&bus.mutex);
    if (bus.owner != nullptr) {
        sysErr_FatalStop(id, static_cast<uintptr_t>(bus.owner - self.devices));
    }
    bus.owner = &device;
    checkThread(device);

    const MutexLock lock(self.registers);
    loadMode(device.mode);
    setSelected(device, true);
    hw_Write32(SPI_SELECT, self.select);
    return &device;
}

void spi_TransferData(const void* send, void* receive, uint16_t length, SpiDevice* device) {
    SpiBus& bus = ownBus(device);
    const auto* out = static_cast<const uint8_t*>(send);
    auto* in = static_cast<uint8_t*>(receive);
    uint8_t prefix = device->prefix;
    // The chips take the prefix only right after their selection.
    if (prefix != 0 && bus.dataStarted) sysErr_FatalStop(prefix);
    while (length != 0 || prefix != 0) {
        const MutexLock lock(self.registers);
        loadMode(in != nullptr ? device->mode : device->mode | MODE_TRANSMIT_ONLY);
        checkReady();
        const uint16_t count = sendBurst(out, length, prefix);
        bus.dataStarted = true;
        waitUntilDone();
        if (in != nullptr) {
            receiveBurst(in, count, prefix != 0);
            checkReady();
            in += count;
        }
        if (out != nullptr) out += count;
        length -= count;
        prefix = 0;
    }
}

void spi_End(SpiDevice* device) {
    SpiBus& bus = ownBus(device);
    {
        const MutexLock lock(self.registers);
        setSelected(*device, false);
        hw_Write32(SPI_SELECT, self.select);
        hw_Write32(SPI_MODE, device->mode & ~MODE_CLOCK);
        hw_Write32(SPI_MODE, 0);
    }
    bus.owner = nullptr;
    bus.dataStarted = false;
    if (bus.shared) cyg_mutex_unlock(&bus.mutex);
}

void spi_Transfer(const void* send, void* receive, uint16_t length, SpiDeviceId id) {
    SpiDevice* device = spi_Begin(id);
    spi_TransferData(send, receive, length, device);
    spi_End(device);
}
