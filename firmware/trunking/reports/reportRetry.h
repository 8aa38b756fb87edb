// When a status or position that its receiver hasn't got is sent again. He may be away for long.
#pragma once
#include <cstdint>

constexpr uint8_t REPORT_MOST_TRIES = 24;  // in ten minutes or more

// Ever more rarely: while the site looks for the receiver, this radio misses group calls.
constexpr uint32_t reportRetry_PauseMs(uint32_t tries, bool wasRefused = false) {
    constexpr uint32_t PAUSE_MS = 2000, AFTER_REFUSAL_MS = 10'000;
    return (wasRefused ? AFTER_REFUSAL_MS : PAUSE_MS) + tries * PAUSE_MS;
}
