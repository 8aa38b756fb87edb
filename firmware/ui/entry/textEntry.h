// The editor for texts (textEntry_): letters by repeated presses of the digit keys, # for the case,
// the scroll keys for the cursor. Its callback is asked before every step that matters.
#pragma once
#include "ui/screens/screen.h"

enum TextEntryOp : uint32_t {
    TEXT_ENTRY_LEFT_KEY,  // with nothing to delete
    TEXT_ENTRY_RIGHT_KEY,
    TEXT_ENTRY_TALK_KEY,
    TEXT_ENTRY_OPENED,
    TEXT_ENTRY_PREVIEWED,
    TEXT_ENTRY_CURSOR_RIGHT,  // from here to INSERTED, REFUSED and QUIET refuse the step
    TEXT_ENTRY_CURSOR_LEFT,
    TEXT_ENTRY_INSERTS,  // textEntry_LastChar
    TEXT_ENTRY_INSERTED,
    TEXT_ENTRY_CASE_CHANGED,  // QUIET: on to the next one
    TEXT_ENTRY_CLOSING,
    TEXT_ENTRY_MODE_CONFIRMED,
};
enum TextEntryAnswer : uint32_t {
    TEXT_ENTRY_USED,
    TEXT_ENTRY_REFUSED,
    TEXT_ENTRY_GO_ON,
    TEXT_ENTRY_QUIET
};
struct TextEntryState {
    const char* text;
    bool previewAllowed;
    bool preview;  // it is shown, and can't be changed yet
    bool changed;
};
using TextEntryCallback = TextEntryAnswer (*)(PwWindow* entry, const TextEntryState& state,
                                              TextEntryOp op, uint8_t* levels);

constexpr size_t TEXT_ENTRY_BYTES = 160;
enum TextUnit : uint32_t {
    TEXT_UNIT_NONE,
    TEXT_UNIT_CHARACTERS,
    TEXT_UNIT_ENCODED
};  // none: bytes
enum TextUnitEncoding : uint32_t {
    UNITS_OF_ASCII = 1,  // 2 to 4: of the code page
    UNITS_OF_UTF8 = 5,
    UNITS_OF_UTF16 = 6,
};
struct TextLimit {
    uint16_t most;
    TextUnit unit;
    TextUnitEncoding encoding;
};

enum InputClass : uint32_t { INPUT_DIGITS, INPUT_DIGITS_STAR, INPUT_DIAL, INPUT_ASCII, INPUT_ANY };
enum CaseMode : uint32_t { CASE_LOWER = 1, CASE_FIRST_UPPER, CASE_UPPER, CASE_DIGITS };

// Over the top window when the parent is null. Null: there are no screens. endsDial: it has begun a
// level of the dial buffer.
PwWindow* textEntry_Create(PwWindow* parent, bool endsDial);

// Between the two, what differs from a plain text.
void textEntry_SetInputClass(PwWindow* entry, InputClass inputClass);
void textEntry_SetCaseMode(PwWindow* entry, CaseMode mode);
void textEntry_SetCounterShown(PwWindow* entry, bool shown);
void textEntry_SetMinLength(PwWindow* entry, uint8_t length);
void textEntry_SetScreenId(PwWindow* entry, ScreenId screen);
void textEntry_SetPreview(PwWindow* entry, LabelText labelA, LabelText labelB, LabelText middle);
void textEntry_SetTag(PwWindow* entry, uint32_t tag);
void textEntry_SetUiFlag(PwWindow* entry, uint16_t flag);  // set while it is open

// Shows it; null: a new one. An empty title: that of the id.
void textEntry_Open(PwWindow* entry, ShortText titleId, const char* title, const char* text,
                    const TextLimit& limit, LabelText labelA, LabelText labelB,
                    TextEntryCallback callback);
void textEntry_OpenWith(PwWindow* entry, ShortText titleId, const char* title, const char* text,
                        uint16_t most, TextUnit unit, LabelText labelA, LabelText labelB,
                        TextEntryCallback callback);

// Each keeps as much of the text as fits.
void textEntry_SetText(PwWindow* entry, const char* text);
void textEntry_SetLimit(PwWindow* entry, const TextLimit& limit);

CaseMode textEntry_GetCaseMode(PwWindow* entry);
uint32_t textEntry_GetTag(PwWindow* entry);
char32_t textEntry_LastChar(PwWindow* entry);
// As uiMode_Request; the right soft key waits for the answer.
bool textEntry_RequestMode(PwWindow* entry, uint32_t subMode, uint32_t argument, uint32_t option);
