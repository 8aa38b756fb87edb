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

void otap_StartLog();  // in FS_CLIENT, both
void otap_StopLog();
OtapLogLevel otap_GetLogLevel();  // it outlasts restarts; at first nothing is logged
[[nodiscard]] bool otap_SetLogLevel(OtapLogLevel level);

// Further logs, each a file of its own. Null: it can't be opened.
struct OtapLog;
OtapLog* otap_LogOpen(const char* name, OtapLogLevel level);
[[gnu::format(printf, 3, 4)]] void otap_LogPrintf(OtapLog* log, OtapLogLevel level,
                                                  const char* format, ...);
void otap_LogClose(OtapLog** log);
