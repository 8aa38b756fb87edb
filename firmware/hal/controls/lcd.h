// The LCD (display_): its controller, refreshed every 5 s while on, and test patterns.
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

constexpr uint32_t DISPLAY_COLUMNS = 128;
constexpr uint32_t DISPLAY_PAGES = 8;
// Page by page of 8 rows, one byte a column, bit 0 at the top.
using DisplayFrame = uint8_t[DISPLAY_PAGES][DISPLAY_COLUMNS];

struct DisplayDescription {
    uint32_t columns;
    uint32_t rows;
    uint32_t word3;
    uint32_t word4;
    uint32_t word5;
};

void display_Attach();  // once
void display_On();
void display_Off();
void display_Draw(const DisplayFrame& frame);
void display_SetContrast(int8_t value);
int8_t display_ContrastMax();
int8_t display_ContrastMin();
void display_Describe(DisplayDescription* description);

// Test mode: a pattern, the contrast, a command to the controller.
void hal_TestCmd1C(const TestCommandBlock& command, TestCommandResult& result);
void hal_TestCmdFC(const TestCommandBlock& command, TestCommandResult& result);
void hal_TestCmdF1(const TestCommandBlock& command, TestCommandResult& result);
