// The accessory connector (acc_): is something plugged in, its PTT and its two keys.
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

enum AccessorySlot : uint32_t {
    ACCESSORY_TALK,
    ACCESSORY_KEY_A,
    ACCESSORY_KEY_B,
    ACCESSORY_PRESENT,
    ACCESSORY_SPARE,
    ACCESSORY_SLOT_COUNT,
};

void acc_Init();
void acc_Poll();
uint8_t acc_SlotValue(AccessorySlot slot);
// Gives the slot's present value.
uint8_t acc_SetSlotCallback(AccessorySlot slot, void (*callback)(uint32_t value));
void acc_SetKeys(bool keyA, bool keyB);
bool acc_TestOutput(uint32_t output, bool on);  // gives the former state

void acc_TestCommand(const TestCommandBlock& command, TestCommandResult& result);
