// The glyphs of the four typefaces of the display. All have cells of one size, and a character
// that a typeface lacks is an empty square.
#pragma once
#include <cstdint>
#include <span>

enum Typeface : uint8_t { TYPEFACE_5X8, TYPEFACE_6X10, TYPEFACE_9X15, TYPEFACE_10X20 };
constexpr Typeface TYPEFACES[] = {TYPEFACE_5X8, TYPEFACE_6X10, TYPEFACE_9X15, TYPEFACE_10X20};

constexpr int GLYPH_MOST_ROWS = 20;
constexpr uint32_t GLYPH_LEFTMOST = 0x80000000;
struct PwGlyph {
    uint8_t width;
    uint8_t height;
    uint8_t advance;
    uint32_t rows[GLYPH_MOST_ROWS];  // from the top
};

PwGlyph font_Glyph(Typeface typeface, char32_t code);
std::span<const char16_t> font_Codes();  // that all of them have, rising
