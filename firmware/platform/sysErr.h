// Errors. A survivable surprise is recorded with the place that noticed it, and the caller goes on
// with a neutral value; misuse stops the radio, which restarts and keeps a record of the stop.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

// Both record their caller. a and b identify the failure: a value and the limit it broke.
int sysErr_Record(int code, uintptr_t a = 0, uintptr_t b = 0);  // the code
[[noreturn]] void sysErr_FatalStop(uintptr_t a = 0, uintptr_t b = 0);

// For those who record the place that called them: never inlined, they pass their own
// __builtin_return_address(0).
int sysErr_RecordAt(const void* caller, int code, uintptr_t a, uintptr_t b);
[[noreturn]] void sysErr_FatalStopAt(const void* caller, uintptr_t a, uintptr_t b);

// From a frame on, the return addresses outside the given place.
size_t sysErr_WalkFrames(uintptr_t frame, uint32_t place, Be32* out, size_t most);

// A bounds check that failed.
[[noreturn]] void sysErr_Trap(unsigned number);

void sysErr_LogInit(void* region, uint32_t regionSize, bool regionNew);
void sysErr_LogText(const char* text);
void sysErr_LogSetClock(uint64_t us, uint32_t seconds);
void sysErr_LogFormat();
// Renders from a position on (0: the start); true when the end was reached, else call again.
bool sysErr_LogToJson(char* buffer, size_t size, uint32_t* position);
int32_t sysErr_LogRecordCount();  // negative: not formatted, or damaged
