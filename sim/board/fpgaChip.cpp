#include "sim/board/fpgaChip.h"

#include "sim/board/registers.h"

namespace {

enum : uint32_t {
    FPGA_ADDRESS = 0x800001B0,
    FPGA_DATA = 0x800001B4,
    FPGA_CONTROL = 0x800001B8,
};
constexpr uint32_t READ_SELECT = 37;  // holds the address of the word that FPGA_DATA reads

constinit struct {
    uint32_t address;
    uint16_t data;
    uint32_t control;
    uint16_t words[FPGA_WORDS];
} self{};

uint32_t read(uint32_t address) {
    switch (address) {
        case FPGA_ADDRESS:
            return self.address;
        case FPGA_CONTROL:
            return self.control;
    }
    return fpgaChip_Word(self.words[READ_SELECT]);
}

void write(uint32_t address, uint32_t value) {
    switch (address) {
        case FPGA_ADDRESS:
            self.address = value;
            if (value < FPGA_WORDS) self.words[value] = self.data;
            break;
        case FPGA_DATA:
            self.data = static_cast<uint16_t>(value);
            break;
        case FPGA_CONTROL:
            self.control = value;
            break;
    }
}

constinit RegisterRange range{FPGA_ADDRESS, FPGA_CONTROL, read, write};

}  // namespace

void fpgaChip_PowerOn() { registers_Attach(&range); }
uint16_t fpgaChip_Word(uint32_t address) { return address < FPGA_WORDS ? self.words[address] : 0; }
