// The log of over-the-air programming: a line an event, from a level on. Any task.
#pragma once
#include <cstdint>

struct OtapPacket;

enum OtapLogLevel : uint32_t {
    OTAP_LOG_ALL,
    OTAP_LOG_NORMAL,
    OTAP_LOG_CRITICAL,
    OTAP_LOG_NONE,
};
[[gnu::format(printf, 2, 3)]] void otap_Log(OtapLogLevel level, const char* format, ...);
void otap_LogPacket(OtapLogLevel level, const char* prefix, const OtapPacket& packet);
