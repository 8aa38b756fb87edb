// The words that the console takes for a number, in lists by name.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

struct Keyword {
    std::string_view text;
    int32_t value;
};

std::span<const Keyword> cmdText_Keywords(std::string_view list);  // empty: no such list
