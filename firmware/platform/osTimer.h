// Timers on the kernel tick: a message to a task or a function after a delay, once or again and
// again. Never early, at most 20 ms late. Functions run with the scheduler locked: don't wait.
#pragma once
#include <cstdint>

#include "platform/osTask.h"

struct SoftTimer;

void osTimer_Init();

SoftTimer* osTimer_CreateEventForTask(uint16_t eventId, TaskId task);
SoftTimer* osTimer_CreateEvent(uint16_t eventId);  // to the calling task
SoftTimer* osTimer_CreateFunction(void (*function)());
SoftTimer* osTimer_CreateCall(void (*function)());
SoftTimer* osTimer_CreateWithSelf(void (*function)(SoftTimer* timer));
SoftTimer* osTimer_CreateCallbackArg(void (*function)(const uintptr_t* argument),
                                     uintptr_t argument);
SoftTimer* osTimer_CreateCallbackArgRaw(void (*function)(const uintptr_t* argument),
                                        uintptr_t argument);

void osTimer_Start(SoftTimer* timer, uint32_t ms);
void osTimer_StartPeriodic(SoftTimer* timer, uint32_t ms);
bool osTimer_Stop(SoftTimer* timer);                 // true: it was running
void osTimer_Delete(SoftTimer** timer);              // also inside its own function
uint32_t osTimer_Remaining(const SoftTimer* timer);  // ms
bool osTimer_IsValid(const SoftTimer* timer);
bool osTimer_IsRunning(const SoftTimer* timer);

struct TimerStatistics {
    uint32_t running;
    uint32_t mostRunning;
    uint32_t timers;
    uint32_t deleted;  // and not yet purged
};
extern const TimerStatistics& osTimer_statistics;

void osTimer_StopAll();
void osTimer_PurgeDeleted();
void osTimer_Housekeeping();  // before a restart: stops and frees all
uint32_t osTimer_MsToTicks(uint32_t ms);
