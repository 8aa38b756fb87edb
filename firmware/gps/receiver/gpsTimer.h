// Timers whose function runs in the task PERS. Each is made by its first start.
#pragma once
#include "platform/osMsg.h"
#include "platform/osTimer.h"

template <void (*Function)()>
SoftTimer* gps_Timer(SoftTimer*& timer) {
    if (!timer) timer = osTimer_CreateFunction([] { osMsg_Call<Function>(TASK_ID_PERS); });
    return timer;
}

inline bool gps_TimerRuns(const SoftTimer* timer) { return timer && osTimer_IsRunning(timer); }

// An expiry that is already on its way still arrives, and finds the timer null.
inline void gps_DeleteTimer(SoftTimer*& timer) {
    if (timer) osTimer_Delete(&timer);
}
