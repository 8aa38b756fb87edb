// Cuts a text into lines (text_).
#pragma once
#include <span>

#include "ui/popups/popup.h"

struct WrappedText {
    size_t lines;
    Font font;
    bool complete;
    bool wordsKept;
};
// In the first font if it fits so, else in the second; if need be without its own line breaks, and
// at last through the words.
WrappedText text_WrapLines(const char* text, Font first, Font second, int width,
                           std::span<char[POPUP_LINE_SIZE]> lines);

// As much of its beginning as there is room for: only a word that is longer than a line is cut.
WrappedText text_WrapStart(const char* text, Font font, int width,
                           std::span<char[POPUP_LINE_SIZE]> lines);
