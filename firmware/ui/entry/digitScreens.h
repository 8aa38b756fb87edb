// The screens that are a digit entry (digitEntry_): numbers to call, tones, a channel's number,
// codes. Most are opened through the screen table.
#pragma once
#include "ui/entry/digitEntry.h"

// Asks for the code that unlocks the radio.
void uiState_OnSignal801B(bool flush, PwWindow* window);

// The trunked dial entry gets its keys as messages, so that they keep their place behind others.
struct DigitTyped : TaskMessageBody {
    static constexpr uint16_t ID = SIGNAL_DIGIT_REFUSED;
    char character;
    bool accepted;
    bool appends;
};
