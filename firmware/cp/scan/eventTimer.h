// A scanner's timer. Its message counts only if it hasn't been stopped or started anew since.
#pragma once
#include <utility>

#include "cp/task/cpMessages.h"
#include "platform/osTimer.h"

template <CpMessage Message>
struct ScanTimer {
    SoftTimer* timer;
    bool armed;
};

template <CpMessage Message>
void scanTimer_Start(ScanTimer<Message>& timer, uint32_t ms) {
    if (!timer.timer) timer.timer = osTimer_CreateEventForTask(Message, TASK_ID_CP);
    timer.armed = true;
    osTimer_Start(timer.timer, ms);
}

template <CpMessage Message>
void scanTimer_Stop(ScanTimer<Message>& timer) {
    if (std::exchange(timer.armed, false)) osTimer_Stop(timer.timer);
}

// For the handler of its message; true once.
template <CpMessage Message>
[[nodiscard]] bool scanTimer_TakeExpiry(ScanTimer<Message>& timer) {
    return timer.armed && !osTimer_IsRunning(timer.timer) && std::exchange(timer.armed, false);
}
