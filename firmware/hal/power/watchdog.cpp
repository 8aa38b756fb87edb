#include "hal/power/watchdog.h"

#include "platform/hw.h"
#include "platform/mutexLock.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t WATCHDOG = 0x8000004C;
constexpr uint32_t RELOAD = 0x190000;  // 1.6 s
constexpr uint32_t PERIOD_MS = 500;
constexpr uint64_t UNSUPERVISED_MS = 10'000;  // since power-on
constexpr uint8_t MOST_PERIODS = 59;          // that a task may take to answer

constinit struct {
    SoftTimer* startTimer;  // reloads the watchdog until the loop does
    KernelMutex mutex;      // for outstanding
    TaskId task;            // the last one that was asked
    uint8_t outstanding;    // periods since then, and one; 0: it has answered
    uint8_t longestWait = 1;
} self{};

void wdog_Answer() {
    const MutexLock lock(self.mutex);
    self.outstanding = 0;
}

// The three storage tasks may be busy for long.
bool isSupervised(TaskId task) {
    return osTask_HasMailbox(task) && (task < TASK_ID_DATABASE || task > TASK_ID_FS_CLIENT);
}

TaskId nextTask() {
    TaskId task = self.task;
    do {
        task = static_cast<TaskId>((task + 1) % TASK_COUNT);
        if (task == self.task && !isSupervised(task)) sysErr_Record(124, 0, 0);
    } while (!isSupervised(task));
    return task;
}

void checkWaiting() {
    const uintptr_t work = osTask_CurrentMessageId(self.task);
    if (self.outstanding > MOST_PERIODS) sysErr_FatalStop(self.task, work);
    if (self.outstanding > self.longestWait && self.task != TASK_ID_BLUETOOTH_MAIN) {
        sysErr_Record(168, self.task, work);
        self.longestWait = self.outstanding;
    }
}

void checkTasks() {
    const MutexLock lock(self.mutex);
    if (self.outstanding == 0) {
        self.task = nextTask();
        osMsg_Call<wdog_Answer>(self.task);
    } else {
        checkWaiting();
    }
    self.outstanding++;
}

}  // namespace

void wdog_ReloadHardwareWatchdog() { hw_Write32(WATCHDOG, RELOAD); }

void wdog_Init() {
    if (self.startTimer != nullptr) sysErr_FatalStop(0, 0);
    wdog_ReloadHardwareWatchdog();
    self.startTimer = osTimer_CreateFunction(wdog_ReloadHardwareWatchdog);
    osTimer_StartPeriodic(self.startTimer, PERIOD_MS);
}

void wdog_Loop() {
    osTimer_Delete(&self.startTimer);
    cyg_mutex_init(&self.mutex);
    for (;;) {
        wdog_ReloadHardwareWatchdog();
        if (osClock_Milliseconds() >= UNSUPERVISED_MS) checkTasks();
        osTask_SleepMs(PERIOD_MS);
    }
}
