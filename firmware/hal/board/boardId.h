// Which hardware this is: the answers follow from the board's name and its identification byte.
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

uint32_t hal_VariantGroup();
uint32_t hal_HardwareVariant();
uint32_t hal_HardwareAttributeB();
uint32_t hal_HardwareAttributeC();  // set-up of the light sensor
uint32_t hal_BoardRevision();       // 0 to 2
bool hal_IsRevision1or2();
uint32_t hal_FamilyCode();      // 2: this family, revision 1 or 2; else 0
uint16_t hal_BoardTypeChars();  // two characters of the name
bool hal_IsBoardTypeN();

constexpr uint32_t BOARD_ID_ANSWERED = 7;
uint32_t hal_BoardIdRead();  // 0: no answer
bool hal_BoardIdBit0();
bool hal_BoardIdBit1();
bool hal_BoardFlagA();  // the radio has a display

uint32_t hal_UnitVariant();
uint8_t hal_MapIdentity(uint8_t value);
uint32_t hal_BoardValue250();
uint32_t hal_FixedZeroA();
uint32_t hal_FixedZeroB();
uint32_t hal_BoardValue7();
uint32_t hal_SetOnceFlag();

// Test mode: the board's type, and a range check.
void hal_TestCmdC0(const TestCommandBlock& command, TestCommandResult& result);
void hal_TestCmdB0(const TestCommandBlock& command, TestCommandResult& result);
