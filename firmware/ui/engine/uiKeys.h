// Keys (key_): from the board's inputs and the messages of PERS to presses, holds, repeats and
// releases. The talk key (PTT) goes to PERS before anything is drawn.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"

enum UiKey : uint32_t {
    UI_KEY_0 = 1,
    UI_KEY_9 = 10,
    UI_KEY_STAR,
    UI_KEY_HASH,
    UI_KEY_LEFT,  // the soft keys, under labels A and B
    UI_KEY_RIGHT,
    UI_KEY_UP,
    UI_KEY_DOWN,
    UI_KEY_F1,
    UI_KEY_F2,
    UI_KEY_F3,
    UI_KEY_F4,
    UI_KEY_ACCESSORY_A,
    UI_KEY_ACCESSORY_B,
    UI_KEY_TALK,
    UI_KEY_EMERGENCY,
    UI_KEY_HOOK,
    UI_KEY_LOUDER = 28,
    UI_KEY_SOFTER,
    UI_KEY_NONE,
};

enum UiKeyAction : uint32_t {
    UI_KEY_PRESSED,
    UI_KEY_RELEASED,
    UI_KEY_TAPPED,  // released before it was held
    UI_KEY_HELD,    // for a second
};

constexpr uint32_t KEY_SOURCE_KEYPAD =
    3;  // 0 to 2: the talk keys of microphone, accessory, headset
struct KeyEvent {
    UiKey key;
    UiKeyAction action;
    uint8_t unit;
    uint32_t source = KEY_SOURCE_KEYPAD;
};

// What a window gets: all three in one word.
constexpr uint32_t key_Value(UiKey key, UiKeyAction action = UI_KEY_PRESSED,
                             uint32_t source = KEY_SOURCE_KEYPAD) {
    return key | (source & 7) << 25 | action << 28;
}
// And each of them from that word.
constexpr UiKey widget_Mask25(uint32_t value) { return UiKey{value & 0x1FFFFFF}; }
constexpr uint32_t widget_KeySource(uint32_t value) { return value >> 25 & 7; }
constexpr UiKeyAction widget_KeyPressKind(uint32_t value) { return UiKeyAction{value >> 28}; }

constexpr bool key_IsDigit(UiKey key) { return key >= UI_KEY_0 && key <= UI_KEY_HASH; }
constexpr char key_ToDigit(UiKey key) { return key_IsDigit(key) ? "0123456789*#"[key - 1] : 0; }
constexpr bool key_IsHashEnd(char character, bool takesHash) {
    return character == '#' && !takesHash;
}

void key_Start();  // listens to buttons and selector
bool key_HandleMessage(const TaskMessageBody& body);
bool key_IsTalkKeyDown();
bool key_AwaitsChoice();  // a talk key waits for the channel or group that is being chosen
void key_ForgetHolders(uint32_t source);  // the radio has ended their speech
void key_TurnSelector(int16_t steps);     // any task: as if the user had turned it

// SIGNAL_KEY_REPEAT comes from 500 ms after the one until the other, or the key's release.
void key_StartRepeat();
void widget_StopWaitTimer();

bool uiState_KeyHasHoldAction(UiKey key);
bool uiState_Condition(UiKey key);  // it has that action on every screen
void uiState_HoldAction(UiKey key);

// The function keys have their functions, unless the screen with the focus takes them itself
// (ScreenDescriptor) or their functions are switched off here.
enum KeySlotMode : uint8_t { KEY_FUNCTIONS_OFF, KEY_FUNCTIONS_ON };
void key_SetSlotMode(KeySlotMode mode);
KeySlotMode key_GetSlotMode();
// Sees the next key that is pressed, once; true: no screen does.
void key_SetSlotHandler(bool (*handler)(UiKey key));
