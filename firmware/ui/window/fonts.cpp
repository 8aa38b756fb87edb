#include "ui/window/fonts.h"

#include <algorithm>

#include "ui/window/fontTables.h"

namespace {

struct Face {
    uint8_t width;
    uint8_t height;
    const char* (*digits)(size_t index);
};
constexpr Face faces[] = {
    {5, 8, [](size_t index) { return FONT_5X8[index]; }},
    {6, 10, [](size_t index) { return FONT_6X10[index]; }},
    {9, 15, [](size_t index) { return FONT_9X15[index]; }},
    {10, 20, [](size_t index) { return FONT_10X20[index]; }},
};

constexpr size_t EMPTY_SQUARE = std::size(FONT_CODES) - 1;
static_assert(FONT_CODES[EMPTY_SQUARE] == 0x25A1);

// Of two lines that have to share one, the second stands behind a space.
size_t indexOf(char32_t code) {
    if (code == U'\n') code = U' ';
    const char16_t* found = std::ranges::lower_bound(FONT_CODES, code);
    if (found == std::end(FONT_CODES) || *found != code) return EMPTY_SQUARE;
    return static_cast<size_t>(found - FONT_CODES);
}

}  // namespace

PwGlyph font_Glyph(Typeface typeface, char32_t code) {
    const Face& face = faces[typeface];
    PwGlyph glyph{.width = face.width, .height = face.height, .advance = face.width};
    const char* digit = face.digits(indexOf(code));
    for (int row = 0; row < face.height; row++) {
        for (int column = 0; column < face.width; column += 4, digit++) {
            const uint32_t value = *digit <= '9' ? *digit - '0' : *digit - 'A' + 10;
            glyph.rows[row] |= value << (28 - column);
        }
    }
    return glyph;
}

std::span<const char16_t> font_Codes() { return FONT_CODES; }
