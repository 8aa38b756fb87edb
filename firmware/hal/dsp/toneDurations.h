// The DSP's sequences of tones name their durations by their place in a short list.
#pragma once
#include <algorithm>
#include <optional>

#include "platform/BaseLibrary/bigEndian.h"

constexpr uint8_t TONE_DURATIONS = 8;

struct ToneDurations {
    Be16 (&listMs)[TONE_DURATIONS];
    uint8_t count;

    // A new one takes the next place; none when the list is full.
    std::optional<uint8_t> placeOf(uint16_t ms) {
        const auto place = static_cast<uint8_t>(std::find(listMs, listMs + count, ms) - listMs);
        if (place == TONE_DURATIONS) return {};
        if (place == count) listMs[count++] = ms;
        return place;
    }
};
