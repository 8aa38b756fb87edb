// Sets of screens in tables, where they go by number as in the personality: {2, 3, {7, 9}}.
// screenIds.h has their names.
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
