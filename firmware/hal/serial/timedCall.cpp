#include "hal/serial/timedCall.h"

#include "platform/kernel.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t TAG = 0x5327;
constexpr uint16_t DELETED_TAG = 0xACD8;

void check(const TimedCallback& call, const void* caller) {
    if (call.tag != TAG) sysErr_FatalStopAt(caller, call.tag, TAG);
}

bool isMet(const TimedCallback& call) {
    if (call.threshold == TIMED_CALL_WHEN_INITIAL) return call.value == call.initialValue;
    return call.value >= call.threshold;
}

// With the scheduler locked. Whoever takes the callback calls it, after the lock.
DeviceCallback take(TimedCallback& call) {
    const DeviceCallback callback = call.callback;
    call.callback = nullptr;
    if (call.timer != nullptr) osTimer_Stop(call.timer);
    return callback;
}

void dev_TimedCallbackFire(const uintptr_t* argument) {
    auto& call = *reinterpret_cast<TimedCallback*>(*argument);
    if (const DeviceCallback callback = take(call)) callback(call.argument);
}

}  // namespace

void dev_TimedCallbackInit(TimedCallback* call, uint16_t initialValue) {
    *call = {.tag = TAG, .value = initialValue, .initialValue = initialValue};
}

void dev_TimedCallbackArm(TimedCallback* call, DeviceCallback callback, uint16_t holdMs,
                          uint16_t threshold, uintptr_t argument) {
    const void* caller = __builtin_return_address(0);
    check(*call, caller);
    if (threshold == 0) sysErr_FatalStopAt(caller, 0, 0);
    {
        const SchedulerLock lock;
        take(*call);
        call->holdMs = holdMs;
        call->threshold = threshold;
        call->argument = argument;
        if (callback == nullptr || !isMet(*call)) {
            call->callback = callback;
            if (holdMs == 0) return;
            if (call->timer == nullptr) {
                call->timer = osTimer_CreateCallbackArg(dev_TimedCallbackFire,
                                                        reinterpret_cast<uintptr_t>(call));
            }
            osTimer_Start(call->timer, holdMs);
            return;
        }
    }
    callback(argument);
}

void dev_TimedCallbackUpdate(TimedCallback* call, uint16_t value) {
    check(*call, __builtin_return_address(0));
    DeviceCallback callback = nullptr;
    uintptr_t argument;
    {
        const SchedulerLock lock;
        call->value = value;
        argument = call->argument;
        if (isMet(*call)) callback = take(*call);
    }
    if (callback != nullptr) callback(argument);
}

void dev_TimedCallbackCancel(TimedCallback* call) {
    check(*call, __builtin_return_address(0));
    const SchedulerLock lock;
    take(*call);
}

void dev_TimedCallbackRestart(TimedCallback* call, uint16_t value, DeviceCallback callback,
                              uint16_t holdMs, uint16_t threshold, uintptr_t argument) {
    const void* caller = __builtin_return_address(0);
    if (callback == nullptr) sysErr_FatalStopAt(caller, 0, 0);
    dev_TimedCallbackCancel(call);
    dev_TimedCallbackUpdate(call, value);
    if (threshold == 0) {
        sysErr_RecordAt(caller, 153, value, 0);
        callback(argument);
    } else {
        dev_TimedCallbackArm(call, callback, holdMs, threshold, argument);
    }
}

void dev_TimedCallbackDelete(TimedCallback* call) {
    check(*call, __builtin_return_address(0));
    const SchedulerLock lock;
    if (call->timer != nullptr) osTimer_Delete(&call->timer);
    call->tag = DELETED_TAG;
}
