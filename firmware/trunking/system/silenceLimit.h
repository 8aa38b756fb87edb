// A site or bearer ends each call in which nobody talks for some seconds, also one for help.
// Whoever has been answered has been heard; else his call for help goes on.
#pragma once
#include <optional>

#include "platform/osClock.h"

constexpr uint32_t SHORTEST_SILENCE_LIMIT_MS = 4000;  // hardly any waits for less

// From the end of the radio's own words on; none: somebody has answered them.
inline bool silenceLimit_MayBeOver(std::optional<uint64_t> unansweredFromMs) {
    return unansweredFromMs &&
           osClock_Milliseconds() - *unansweredFromMs >= SHORTEST_SILENCE_LIMIT_MS;
}
