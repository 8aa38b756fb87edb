// Sets of screens in tables; a pair in braces is a range: {SCREEN_HOME, {SCREEN_CLOCK, 285}}.
// Screens that only such a table knows have no name.
#pragma once
#include <algorithm>
#include <initializer_list>

#include "ui/screens/screenIds.h"

struct Screens {
    constexpr Screens(uint16_t only) : first(only), last(only) {}
    constexpr Screens(uint16_t from, uint16_t to) : first(from), last(to) {}
    uint16_t first;
    uint16_t last;
};

constexpr bool screens_Have(std::initializer_list<Screens> set, ScreenId screen) {
    return std::ranges::any_of(set,
                               [=](Screens s) { return screen >= s.first && screen <= s.last; });
}
