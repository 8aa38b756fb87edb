// A callback that runs once: when a fed level reaches a threshold, or when its time is up. The
// software ends of byte streams build their callbacks on it.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

struct SoftTimer;

constexpr uint16_t TIMED_CALL_WHEN_INITIAL = 0xFFFF;  // threshold: the value is the first one again

struct TimedCallback {
    uint16_t tag;
    uint16_t holdMs;
    uint16_t threshold;
    uint16_t value;
    uint16_t initialValue;
    DeviceCallback callback;  // null: nothing is armed
    uintptr_t argument;
    SoftTimer* timer;
};

void dev_TimedCallbackInit(TimedCallback* call, uint16_t initialValue);
void dev_TimedCallbackArm(TimedCallback* call, DeviceCallback callback, uint16_t holdMs,
                          uint16_t threshold, uintptr_t argument);  // holdMs 0: no time limit
void dev_TimedCallbackUpdate(TimedCallback* call, uint16_t value);
void dev_TimedCallbackCancel(TimedCallback* call);
// What a device does that is asked for a callback: from its present level on, and at once for a
// threshold of 0.
void dev_TimedCallbackRestart(TimedCallback* call, uint16_t value, DeviceCallback callback,
                              uint16_t holdMs, uint16_t threshold, uintptr_t argument);
void dev_TimedCallbackDelete(TimedCallback* call);
