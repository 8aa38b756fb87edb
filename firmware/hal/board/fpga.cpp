#include "hal/board/fpga.h"

#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/osClock.h"

namespace {

enum : uint32_t {
    FPGA_ADDRESS = 0x800001B0,
    FPGA_DATA = 0x800001B4,
    FPGA_CONTROL = 0x800001B8,
};
constexpr uint16_t READ_SELECT = 37;
constexpr uint16_t LAST_READABLE = 256;
constexpr uint32_t SETTLING_US = 25;

constinit struct { uint16_t control; } self{};

void setControl(uint16_t control) {
    self.control = control;
    hw_Write32(FPGA_CONTROL, control);
}

}  // namespace

void fpga_WriteRegister(uint16_t address, int16_t value) {
    const InterruptLock lock;
    hw_Write32(FPGA_DATA, static_cast<uint32_t>(int32_t{value}));
    hw_Write32(FPGA_ADDRESS, address);
    osClock_BusyWaitUs(SETTLING_US);
}

bool fpga_SetRegister37(uint16_t value) {
    if (value > LAST_READABLE) return false;
    fpga_WriteRegister(READ_SELECT, static_cast<int16_t>(value));
    return true;
}

uint16_t fpga_ReadData() { return static_cast<uint16_t>(hw_Read32(FPGA_DATA)); }

void fpga_ControlBitsClear() {
    setControl(self.control & ~2);
    setControl(self.control & ~1);
}

void fpga_ControlBitsSet() {
    setControl(self.control | 2);
    setControl(self.control | 1);
}
