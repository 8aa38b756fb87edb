// Buttons, selectors and presence lines, gathered in one register pair that reports each change.
#pragma once
#include <cstdint>

constexpr uint32_t BUTTONS = 0x003F7FFF;  // one bit each
constexpr unsigned SELECTOR_POSITIONS = 16;
constexpr unsigned SWITCH_POSITIONS = 3;

void buttons_PowerOn();
void buttons_StartReports();

void buttons_Press(unsigned button, bool pressed);
void buttons_TurnSelector(unsigned position);  // from 1, the shorter way round
unsigned buttons_Selector();
void buttons_SetSwitch(unsigned position);  // from 1
void buttons_PlugAccessory(bool in);
void buttons_Talk(bool on);  // the accessory's talk input
void buttons_BluetoothRequest(bool on);
