// The eight status inputs of the connector, for those who report them. Any task.
#pragma once
#include <cstdint>

struct StatusInputs {
    uint8_t changed;  // 1 to 8; 0: none, this is how they are
    bool active;
    uint16_t inputs;  // a bit for each that is active
};
// Runs in the task that notifies, and must not add or remove listeners.
using StatusInputListener = void (*)(const StatusInputs& status);

void cp_InitListeners();
bool cp_AddListener(StatusInputListener listener);  // hears of them at once; false: too early
void cp_RemoveListener(StatusInputListener listener);
void cp_NotifyListeners(uint8_t changed, bool active, uint16_t inputs);
uint16_t cp_LastListenerWord();  // the inputs
