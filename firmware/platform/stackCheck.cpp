#include "platform/stackCheck.h"

#include <algorithm>

#include "platform/osHeap.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t FIRST_STEP_MS = 8'000;
constexpr uint32_t STEP_MS = 1'000;

constinit struct {
    StackUse* records;  // by thread id, from 1
    uint16_t count;
    uint16_t lastId;  // of the thread that was measured last
    SoftTimer* timer;
} self{};

// Threads come and go between two steps, so the walk goes by their ids.
const KernelThread* nextThread() {
    const KernelThread* found = nullptr;
    for (KernelThread* thread = cyg_thread_next(nullptr); thread;
         thread = cyg_thread_next(thread)) {
        const bool due = thread->id > self.lastId && thread->id <= self.count;
        if (due && (!found || thread->id < found->id)) found = thread;
    }
    return found;
}

// A stack starts zeroed and grows downwards. It holds the variables of functions that still run,
// which the address checks guard.
[[gnu::no_sanitize_address, gnu::no_sanitize_undefined]] uint32_t usedBytes(
    const KernelThread& thread) {
    const auto* word = reinterpret_cast<const uint32_t*>(thread.stackBase);
    const auto* top = word + thread.stackSize / sizeof *word;
    // Most of it is never used, and each second of the radio looks through one.
    while (top - word >= 8 &&
           (word[0] | word[1] | word[2] | word[3] | word[4] | word[5] | word[6] | word[7]) == 0) {
        word += 8;
    }
    while (word < top && *word == 0) word++;
    return static_cast<uint32_t>((top - word) * sizeof *word);
}

}  // namespace

void osTask_StackCheckInit(uint16_t records, uint16_t eventId, TaskId task) {
    self.records = static_cast<StackUse*>(osHeap_Calloc(records, sizeof(StackUse)));
    self.count = records;
    if (!self.timer) self.timer = osTimer_CreateEventForTask(eventId, task);
    osTimer_Start(self.timer, FIRST_STEP_MS);
}

void osTask_StackCheckStep() {
    {
        const SchedulerLock lock;
        const KernelThread* thread = nextThread();
        self.lastId = thread ? thread->id : 0;
        if (thread) {
            StackUse& record = self.records[thread->id - 1];
            const uint32_t used = usedBytes(*thread);
            if (used > record.used) record = {used, thread->stackSize, thread->id, thread->name};
        }
    }
    osTimer_Start(self.timer, STEP_MS);
}

void osTask_StackCheckClear() { std::fill_n(self.records, self.count, StackUse{}); }

const StackUse* osTask_StackCheckTable(uint16_t* count) {
    *count = self.count;
    return self.records;
}
