// How the editor's text is wrapped and painted (textArea_).
#pragma once
#include <string_view>

#include "ui/window/pw_draw.h"

struct TextAreaView {
    std::u32string_view text;
    size_t cursor;
    bool hasCursor;
    bool cursorShown;
    bool overwrites;
    PwColour background;
};

// In the context's font and colour. firstLine follows the cursor.
void textArea_Paint(PwGc& gc, const TextAreaView& view, size_t* firstLine);
