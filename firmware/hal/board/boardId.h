// Which hardware this is: the answers follow from the board's name and its identification byte.
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

uint32_t hal_VariantGroup();
uint32_t hal_HardwareVariant();
uint32_t hal_ReferenceClockKind();
uint32_t hal_LightSensorSetUp();
uint32_t hal_BoardRevision();  // 0 to 2
bool hal_IsRevision1or2();
uint32_t hal_FamilyCode();      // 2: this family, revision 1 or 2; else 0
uint16_t hal_BoardTypeChars();  // two characters of the name
bool hal_IsBoardTypeN();

constexpr uint32_t BOARD_ID_ANSWERED = 7;
uint32_t hal_BoardIdRead();  // 0: no answer
bool hal_HasDisplay();

uint32_t hal_UnitVariant();
uint32_t hal_LeastTransmitSenseMv();  // below it, something is wrong with the antenna
uint32_t hal_HighestSilentLevel();    // of the volume

// Test mode: the board's type, and a range check.
void hal_TestCmdC0(const TestCommandBlock& command, TestCommandResult& result);
void hal_TestCmdB0(const TestCommandBlock& command, TestCommandResult& result);
