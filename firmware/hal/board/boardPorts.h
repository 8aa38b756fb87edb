// The board's 16 slow outputs behind the port expander (portOut_, btPower_), and the register that
// gathers its buttons, selectors and presence lines (boardInput_).
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

void portOut_Init();
void portOut_AllOff();  // lights, amplifier, GNSS receiver and Bluetooth controller
void portOut_Write(uint32_t port, uint8_t value, uint8_t mask);  // four ports of four bits
void portOut_SetBits(uint32_t port, uint8_t bits, bool on);
bool portOut_AllSet(uint32_t port, uint8_t bits);

void portOut_BacklightOn();
void portOut_BacklightOff();
void portOut_IndicatorA(bool on);
void portOut_IndicatorB(bool on);
bool portOut_HasBacklight();

enum AudioSwitch : uint32_t { AUDIO_SWITCH_A, AUDIO_SWITCH_B };
void portOut_AudioSwitchStart();
void portOut_AudioSwitch(AudioSwitch selection);
void portOut_AudioSwitchChecked(AudioSwitch selection);  // plain on boards without the switch
void portOut_AudioSwitchPlain();

void portOut_GnssEnable();
void portOut_GnssDisable();
bool portOut_IsGnssEnabled();

// Power and reset lines of the Bluetooth controller, and its request to the radio.
void btPower_Init();
void btPower_LineAOn(uint32_t line, void (*onRequest)());
void btPower_LineAOff(uint32_t line);
void btPower_LineBOn(uint32_t line);
void btPower_LineBOff(uint32_t line);
void btPower_Sequence();

enum BoardInputField : uint32_t {
    BOARD_INPUT_BUTTONS,
    BOARD_INPUT_ACCESSORY_PRESENT,
    BOARD_INPUT_ACCESSORY_TALK,
    BOARD_INPUT_BLUETOOTH_REQUEST,  // reported on every reading while set
    BOARD_INPUT_SELECTOR,           // bits 24 to 27: position, 31: one turn up, 15: one down
    BOARD_INPUT_SWITCH,
    BOARD_INPUT_FIELD_COUNT,
};
void boardInput_Start();
void boardInput_Dsr();  // after an interrupt of the register
// Runs with the scheduler locked: it only posts. Gives the field's present value.
uint32_t boardInput_SetCallback(BoardInputField field, void (*callback)(uint32_t value));

// Test mode: backlight, indicators.
void hal_TestCmdFB(const TestCommandBlock& command, TestCommandResult& result);
void hal_TestCmd5B(const TestCommandBlock& command, TestCommandResult& result);
