#include "sim/board/accelChip.h"

#include "sim/board/spiMaster.h"

namespace {

enum Register : uint8_t { ACCEL_DATA = 0x32, ACCEL_FIFO_STATUS = 0x39, ACCEL_REGISTERS = 0x40 };
constexpr uint8_t READ = 0x80;

constinit struct {
    uint8_t registers[ACCEL_REGISTERS];
    bool addressed;
    bool reads;
    uint8_t next;
} self{};

void begin() { self.addressed = false; }

uint8_t exchange(uint8_t byte) {
    if (!self.addressed) {
        self.addressed = true;
        self.reads = byte & READ;
        self.next = byte % ACCEL_REGISTERS;
        return 0;
    }
    uint8_t& place = self.registers[self.next];
    self.next = (self.next + 1) % ACCEL_REGISTERS;
    if (self.reads) return place;
    place = byte;
    return 0;
}

constinit SpiChip chip{
    .wires = SPI_WIRES_BOARD, .select = 0x0040, .begin = begin, .exchange = exchange};

}  // namespace

void accelChip_PowerOn() {
    spiMaster_Attach(&chip);
    self.registers[ACCEL_FIFO_STATUS] = 1;  // there is always one sample
    accelChip_Set(-256, 0, 0);              // the radio stands upright
}

void accelChip_Set(int16_t x, int16_t y, int16_t z) {
    const int16_t axes[] = {x, y, z};
    uint8_t* data = &self.registers[ACCEL_DATA];
    for (int16_t axis : axes) {
        *data++ = static_cast<uint8_t>(axis);
        *data++ = static_cast<uint8_t>(axis >> 8);
    }
}
