#include "sim/board/screenImage.h"

#include "sim/board/headChip.h"

namespace {

bool isDark(unsigned column, unsigned row) {
    return headChip_ScreenOn() && headChip_Pixel(column, row);
}

}  // namespace

std::string screenImage_Dots() {
    constexpr const char* halves[] = {" ", "\u2580", "\u2584", "\u2588"};
    std::string text;
    for (unsigned row = 0; row < SCREEN_ROWS; row += 2) {
        for (unsigned column = 0; column < SCREEN_COLUMNS; column++) {
            text += halves[isDark(column, row) + 2 * isDark(column, row + 1)];
        }
        text += '\n';
    }
    return text;
}

std::string screenImage_Hex() {
    std::string digits;
    for (unsigned row = 0; row < SCREEN_ROWS; row++) {
        for (unsigned column = 0; column < SCREEN_COLUMNS; column += 4) {
            unsigned value = 0;
            for (unsigned i = 0; i < 4; i++) value = value << 1 | isDark(column + i, row);
            digits += "0123456789abcdef"[value];
        }
    }
    return digits;
}
