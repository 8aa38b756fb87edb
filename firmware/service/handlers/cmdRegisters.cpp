#include "service/handlers/cmdRegisters.h"

#include <cstdio>

#include "hal/board/fpga.h"
#include "platform/hw.h"
#include "service/testmode/testCommands.h"

namespace {

// Banks of 16 registers. The last one also answers without a bank's number.
constexpr uint32_t WINDOW = 0x80000800;
constexpr int32_t LAST_BANK = 16;
constexpr int32_t BANK_SIZE = 16;
constexpr int32_t NO_BANK = -1;

uint32_t fpgaReg_Address(int32_t bank, int32_t index) {  // 0: there is none
    if (bank == NO_BANK) bank = LAST_BANK;
    if (bank < 0 || bank > LAST_BANK || index < 0 || index >= BANK_SIZE) return 0;
    return WINDOW + static_cast<uint32_t>(bank * BANK_SIZE + index) * sizeof(uint32_t);
}

struct Access {
    int32_t index;
    int32_t bank;
    bool writes;
    uint32_t value;
};

void carryOut(Access access, const TestCommandBlock& command, TestCommandResult& result) {
    const uint32_t address = fpgaReg_Address(access.bank, access.index);
    if (address == 0) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (access.writes) {
        hw_Write32(address, access.value);
    } else {
        access.value = hw_Read32(address);
    }
    char text[100];
    snprintf(text, sizeof text, "FPGA_REG[%2u:%2u] -> 0x%04X : 0x%08X",
             static_cast<unsigned>(access.index), static_cast<unsigned>(access.bank),
             address & 0xFFFF, access.value);
    sidata_ReplyTextInterim(command.commandId, text);
    result.status = TEST_STATUS_OK;
}

int32_t bankOf(const TestCommandBlock& command, size_t place) {
    return sidata_SignedCount(command.parameters) > place ? cctm_Value(command, place) : NO_BANK;
}

}  // namespace

void cmdRegisters_FpgaWrite(const TestCommandBlock& command, TestCommandResult& result) {
    fpga_WriteRegister(static_cast<uint16_t>(cctm_Value(command, 0)),
                       static_cast<int16_t>(cctm_Value(command, 1)));
    result.status = TEST_STATUS_OK;
}

void cmdRegisters_FpgaSelect(const TestCommandBlock& command, TestCommandResult& result) {
    const bool done = fpga_SetRegister37(static_cast<uint16_t>(cctm_Value(command, 0)));
    result.status = done ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
}

void cmdRegisters_FpgaRead(const TestCommandBlock&, TestCommandResult& result) {
    sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(result.values, fpga_ReadData());
    result.status = TEST_STATUS_OK;
}

void cmdRegisters_WindowRead(const TestCommandBlock& command, TestCommandResult& result) {
    carryOut({.index = cctm_Value(command, 0), .bank = bankOf(command, 1)}, command, result);
}

void cmdRegisters_WindowWrite(const TestCommandBlock& command, TestCommandResult& result) {
    carryOut({.index = cctm_Value(command, 0),
              .bank = bankOf(command, 2),
              .writes = true,
              .value = static_cast<uint32_t>(cctm_Value(command, 1))},
             command, result);
}

void cmdRegisters_Nothing(const TestCommandBlock&, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
}
