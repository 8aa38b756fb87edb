// Calendar time for everybody, and where it comes from.
#pragma once
#include <cstdint>
#include <ctime>

struct TestCommandBlock;
struct TestCommandResult;

int64_t sysTime_Get(tm* calendar = nullptr);  // seconds since 1970; -1: no valid time
[[nodiscard]] bool sysTime_Set(const tm& calendar);
void sysTime_SyncRtc();
bool sysTime_IsValidDate(const tm& calendar);  // 2000 to 2099

enum TimeSource : uint32_t { TIME_SOURCE_OFF, TIME_SOURCE_MANUAL, TIME_SOURCE_AUTOMATIC };
TimeSource sysTime_SourceState();
void sysTime_SetEnabled(bool automatic);
void sysTime_SetSource(bool automatic);

using TimeListener = void (*)(const tm& calendar, TimeSource source, bool valid);
void sysTime_SetListener(TimeListener listener);  // only while automatic time is enabled
void sysTime_StartPeriodic(uint32_t seconds, TimeListener listener);  // called in PERS

void sysTime_TestCommand(const TestCommandBlock& command, TestCommandResult& result);
