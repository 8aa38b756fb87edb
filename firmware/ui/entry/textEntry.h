// The editor for texts (textEntry_).
#pragma once
#include "ui/screens/screen.h"

enum TextEntryOp : uint32_t {
    TEXT_ENTRY_LEFT_KEY = 0,
    TEXT_ENTRY_RIGHT_KEY = 1,
    TEXT_ENTRY_CLOSING = 10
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
    bool preview;
    bool changed;
};
using TextEntryCallback = TextEntryAnswer (*)(PwWindow* entry, const TextEntryState& state,
                                              TextEntryOp op, uint8_t* levels);
enum TextUnit : uint32_t { TEXT_UNIT_NONE, TEXT_UNIT_CHARACTERS, TEXT_UNIT_ENCODED };

PwWindow* textEntry_Create(PwWindow* parent, bool flag);  // null: it can't
void textEntry_SetMinLength(PwWindow* entry, uint8_t length);
void textEntry_OpenWith(PwWindow* entry, ShortText titleId, const char* title, const char* text,
                        uint16_t most, TextUnit unit, LabelText labelA, LabelText labelB,
                        TextEntryCallback callback);
