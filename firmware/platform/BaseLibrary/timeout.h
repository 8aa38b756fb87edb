// A time-out that belongs to one task and calls back in it. Once it is armed anew or cancelled, the
// call of the former one no longer comes, not even when it was on its way.
#pragma once
#include <cstdint>

struct TimeoutRecord;

struct TimeoutHolder {
    TimeoutRecord* record;
    void (*callback)(TimeoutHolder* holder);
};

void baseLib_TimeoutInit(TimeoutHolder* holder, void (*callback)(TimeoutHolder* holder));
void baseLib_TimeoutArm(TimeoutHolder* holder, uint32_t ms);  // 0 cancels
void baseLib_TimeoutDisable(TimeoutHolder* holder);           // keeps its memory for the next time
void baseLib_TimeoutCancel(TimeoutHolder* holder);
void baseLib_TimeoutCheck(const TimeoutHolder* holder);
