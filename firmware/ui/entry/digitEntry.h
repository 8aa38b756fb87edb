// The window in which the user keys a number (digitEntry_). What each screen does with it is its
// mode callback's business: digitScreens.h.
#pragma once
#include "pers/interface/dialMessages.h"
#include "ui/screens/screen.h"

enum DigitEvent : uint32_t {
    DIGIT_LEFT_KEY,
    DIGIT_RIGHT_KEY,
    DIGIT_TALK_KEY,
    DIGIT_TALK_RELEASED,
    DIGIT_KEY,  // the record's lastKey
    DIGIT_KEY_RELEASED,
    DIGIT_UP_KEY,
    DIGIT_DOWN_KEY,
    DIGIT_DESTROYED,
    DIGIT_PAINT,
    DIGIT_CHECK_ANSWERED,
};
using DigitEntryModeCallback = ScreenAnswer (*)(PwWindow* entry, DigitEvent event, uint8_t* levels);

enum DigitMode : uint32_t {
    DIGITS_UNKNOWN,
    DIGITS_COLLECTED,  // and sent together
    DIGITS_SOUNDED,    // as tones, while each key is down
};
enum DigitPurpose : uint32_t { DIGITS_FOR_OTHERS, DIGITS_FOR_CALL, DIGITS_FOR_TONES };

// Where they stand in the options of DialLimits.
enum DialOption : size_t {
    DIAL_WILDCARD_DIGIT,
    DIAL_REPEAT_DIGIT,
    DIAL_WILDCARD_ALLOWED,
    DIAL_AUTO_SEND,
    DIAL_HAS_TEMPLATE,
};

constexpr size_t DIGITS_SIZE = 138;
constexpr uint32_t DIGITS_VALUE_SIGN = 0x80000000;  // in the argument, beside the first key's value

struct DigitEntryRecord : ScreenDescriptor {  // its callTarget is the channel that it dials on
    DigitMode mode;
    DigitPurpose submode;
    bool tonesSent;
    uint8_t templateValue;
    bool hasTemplate;
    char pattern[63];  // X a digit, Q one of the status, - a separator
    bool wildcardAllowed;
    char wildcardDigit;
    char repeatDigit;
    bool autoSend;
    bool dialOpen;
    bool labelKept;
    bool valueSign;
    bool answered;

    uint8_t maximum;
    uint8_t minimum;  // behind the prefix
    uint8_t length;
    uint8_t prefixLength;
    char digits[DIGITS_SIZE];
    char display[DIGITS_SIZE];
    bool showsArrows;
    uint32_t lastKey;
    bool keepFirst;
    bool tallLayout;
    DigitEntryModeCallback onEvent;
    PwWindow* textWindow;
};

// The constructor of SCREEN_KIND_DIGITS; the argument is the value of its first key, or 0.
PwWindow* digitEntry_Open(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
// An empty one; digitEntry_SetModeCallback shows it.
PwWindow* digitEntry_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
DigitEntryRecord& digitEntry_Record(const PwWindow* entry);
void digitEntry_SetModeCallback(PwWindow* entry, DigitEntryModeCallback callback);
void digitEntry_Layout(PwWindow* entry);
// False: it has none.
bool digitEntry_CallModeCallback(PwWindow* entry, DigitEvent event, ScreenAnswer* answer = nullptr);

[[nodiscard]] bool digitEntry_AppendChar(DigitEntryRecord& record, char character);
[[nodiscard]] bool digitEntry_DeleteLast(PwWindow* entry, LabelText labelWhenEmpty);
void digitEntry_UpdateLabels(DigitEntryRecord& record, LabelText labelB);
void digitEntry_TakeLimits(DigitEntryRecord& record);  // maximum and autoSend, from the channel
char digitEntry_KeyToChar(uint32_t keyValue);
char digitEntry_ToneChar(uint32_t keyValue, DigitMode mode);  // held, 2, 5, 8 and 0 are A to D
uint32_t digitEntry_FirstKey(const PwWindow* entry);          // 0: none
bool digitEntry_TellsHeldKeys(const PwWindow* entry);         // it dials letters with them
bool digitEntry_DigitReleased();
void digitEntry_SetDigitReleased(bool released);

// Asks PERS whether and how the channel dials. False: another question is open.
bool digitEntry_RequestCheck(PwWindow* entry, uint32_t argument, bool tellsWhyNot);
void digitEntry_SendTone(DigitEntryRecord& record, char character);
void digitEntry_EndTones(DigitEntryRecord& record, bool onlyAfterTones);
void digitEntry_Dial(const DigitEntryRecord& record);
void uiState_ReloadParty(ScreenId entryScreen);  // asks PERS how that screen may dial

// What PERS has made of a number.
void digitEntry_ShowIdentityResult(const DialAnswer& answer, ScreenId screen);
void digitEntry_ShowClassPopup(UiText what);  // the channel doesn't offer it
bool digitEntry_CheckGate(UiText what);       // false: a popup says that it needs a keypad
