// Thirty numbered inputs (inp_: buttons, accessory keys, ignition) and two selectors (sel_),
// gathered from wherever the board has them.
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

constexpr uint32_t INPUT_COUNT = 30;
constexpr uint32_t INPUT_IGNITION = 27;

// The second value is 0 when a button goes down. Listeners must not call back into this module.
using InputListener = void (*)(uint32_t input, bool active);

void inp_Init();
void inp_Poll();
enum InputState : uint8_t { INPUT_INACTIVE = 0, INPUT_ACTIVE = 1, INPUT_UNWIRED = 4 };
InputState periph_InputTest(uint32_t input);  // as last polled
InputState inp_TestFresh(uint32_t input);
InputListener inp_SetListener(InputListener listener);  // gives the former one

enum SelectorChannel : uint32_t {
    SELECTOR_ROTARY,
    SELECTOR_SWITCH,
    SELECTOR_SPARE,
    SELECTOR_COUNT
};
enum SelectorDirection : uint32_t { SELECTOR_SET, SELECTOR_UP, SELECTOR_DOWN };
using SelectorListener = void (*)(uint32_t channel, uint8_t position, SelectorDirection direction,
                                  uint8_t steps);
void sel_Init();
SelectorListener sel_SetListener(SelectorListener listener);  // called at once with the positions
uint8_t sel_Position(uint32_t channel);                       // from 1
void sel_Refresh(uint32_t channel);                           // forces a report
bool sel_ReportNow(uint32_t channel);  // before it rests; false: there is nothing to report

// Test mode: reports changes to the console.
void inp_TestCommand(const TestCommandBlock& command, TestCommandResult& result);
