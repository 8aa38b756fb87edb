// How much of its stack each thread has used: one thread a second.
#pragma once
#include <cstdint>

#include "platform/osTask.h"

struct StackUse {
    uint32_t used;  // bytes, the largest seen
    uint32_t size;
    uint32_t threadId;
    const char* name;
};

void osTask_StackCheckInit(uint16_t records, uint16_t eventId, TaskId task);
void osTask_StackCheckStep();  // the task's answer to the event
void osTask_StackCheckClear();
const StackUse* osTask_StackCheckTable(uint16_t* count);
