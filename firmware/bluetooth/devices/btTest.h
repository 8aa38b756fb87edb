// Bluetooth driven by hand, from the test console or, in a coded form, from a serial port.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/BaseLibrary/sidata.h"

void btTest_ConsoleCommand(const TestCommandBlock& command, TestCommandResult& result);

struct BtCodedReply {
    uint32_t numbers[2];
    char line[340];  // begins with the command's number in two hex digits
};

constexpr size_t BT_LONGEST_ARGUMENT = 20;
struct BtCodedCommand {
    uint32_t command;
    uint8_t argumentCount;
    char arguments[2][BT_LONGEST_ARGUMENT + 1];
    void (*output)(const BtCodedReply& reply);  // in the Bluetooth task
};
void bt_PostTestCommand(const BtCodedCommand& command);  // any task
