#include "platform/osTask.h"

#include <cstddef>
#include <utility>

#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "platform/osTaskHandler.h"
#include "platform/sysErr.h"

// One for each row of the task table. A task's thread has its block as argument: so the running
// thread tells which task it is.
struct TaskControlBlock {
    KernelThread thread;
    TaskTableRow row;
    bool registered;
    KernelSemaphore startGate;
    Mailbox mailbox;  // not of a task with a loop of its own
    uintptr_t currentWork;
};

namespace {

constexpr uint16_t FIRST_SEQUENCE_NUMBER = 0x1000;  // after start-up, and after the last one
constexpr uint8_t IDLE_PRIORITY = 31;
constexpr KernelTick MOST_TICKS_IN_LOCKS = 100;

constinit struct {
    TaskControlBlock tasks[TASK_COUNT];
    KernelSemaphore started;  // posted by each task after its init hook, and again at its end
    TaskId pseudoTask = TASK_ID_NONE;
    uint16_t sequenceNumber = 1;
} self{};

TaskControlBlock& blockOf(TaskId task) {
    if (task >= TASK_COUNT) sysErr_FatalStop(task, TASK_COUNT);
    return self.tasks[task];
}

// Null: the running thread is no task.
TaskControlBlock* runningTask() {
    const uintptr_t argument = cyg_thread_self()->argument;
    const auto first = reinterpret_cast<uintptr_t>(self.tasks);
    if (argument - first >= sizeof self.tasks) return nullptr;
    auto* block = reinterpret_cast<TaskControlBlock*>(argument);
    if (block != &blockOf(block->row.id)) sysErr_FatalStop(0, 0);
    return block;
}

TaskControlBlock& runningMessageTask() {
    TaskControlBlock* block = runningTask();
    if (!block || block->row.loop) sysErr_FatalStop(0, 0);
    return *block;
}

void waitForStart(TaskControlBlock& task) {
    cyg_semaphore_post(&self.started);
    cyg_semaphore_wait(&task.startGate);
}

void handle(const TaskTableRow& row, const TaskMessageBody& body) {
    if (body.id == OS_MSG_CALL) {
        osMsg_RunCall(body);
    } else if (body.id != OS_MSG_STOP_REQUEST) {
        if (row.handler) row.handler(body);
    } else if (row.stop) {
        row.stop(body);
    } else {
        osMsg_SendEvent(row.id, OS_MSG_END_TASK);  // behind what is already waiting
    }
}

void messageLoop(uintptr_t argument) {
    TaskControlBlock& task = *reinterpret_cast<TaskControlBlock*>(argument);
    if (task.row.init) {
        const RawTime started = osClock_RawNow();
        osTask_NextSequenceNumber();
        task.row.init();
        osMsg_RecordInitRun(&task.mailbox, started, task.row.init);
    }
    waitForStart(task);
    for (;;) {
        TaskMessageBody* body = osMsg_ReceiveBody(&task.mailbox);
        const bool end = body->id == OS_MSG_END_TASK;
        if (!end) {
            task.currentWork = osMsg_CurrentId(&task.mailbox);
            handle(task.row, *body);
            task.currentWork = 0;
        }
        osMsg_Release(&task.mailbox, body);
        if (end) break;
    }
    osMsg_MailboxClose(&task.mailbox);
    cyg_semaphore_post(&self.started);
}

void ownLoop(uintptr_t argument) {
    TaskControlBlock& task = *reinterpret_cast<TaskControlBlock*>(argument);
    if (task.row.init) task.row.init();
    waitForStart(task);
    task.row.loop();
    cyg_semaphore_post(&self.started);
}

void callWithArgument(uintptr_t (*function)(uintptr_t), uintptr_t argument) { function(argument); }

bool othersHoldLocks() {
    KernelThread* thread = nullptr;
    while ((thread = cyg_thread_next(thread)) != nullptr) {
        if (thread != cyg_thread_self() && !thread->exited && thread->holds) return true;
    }
    return false;
}

// In BUSY_BEE, which runs when the more urgent tasks have nothing to do.
void postWhenDrained(TaskId task, uintptr_t (*function)(uintptr_t), uintptr_t argument) {
    osTask_WaitDrained(cyg_current_time() + 1);
    osMsg_Call<callWithArgument>(task, function, argument);
}

// True: only the caller's own message is pending. Else BUSY_BEE has the call.
bool isIdleElseDefer(uintptr_t (*function)(uintptr_t), uintptr_t argument) {
    const SchedulerLock lock;
    if (osTask_PendingTotal() <= 1) return true;
    osMsg_Call<postWhenDrained>(TASK_ID_BUSY_BEE, osTask_CurrentId(), function, argument);
    return false;
}

}  // namespace

TaskMessageHandler osTask_ExchangeHandler(TaskId task, TaskMessageHandler handler) {
    return std::exchange(blockOf(task).row.handler, handler);
}

Mailbox* osTask_Mailbox(TaskId task) { return &blockOf(task).mailbox; }
bool osTask_HasMailbox(TaskId task) { return osTask_Entry(task)->ringUnits != 0; }

TaskId osTask_CurrentId() {
    if (self.pseudoTask != TASK_ID_NONE && cyg_scheduler_read_lock() > 0) return self.pseudoTask;
    const TaskControlBlock* block = runningTask();
    return block ? block->row.id : TASK_ID_FOREIGN;
}

int osTask_CheckCurrent(TaskId expected) {
    const TaskId current = osTask_CurrentId();
    if (current == expected) return expected;
    return sysErr_RecordAt(__builtin_return_address(0), 214, current, expected);
}

void osTask_AssertCurrent(TaskId expected) {
    const TaskId current = osTask_CurrentId();
    if (current != expected) sysErr_FatalStopAt(__builtin_return_address(0), current, expected);
}

uintptr_t osTask_CurrentMessageId(TaskId task) { return osMsg_CurrentId(osTask_Mailbox(task)); }
const uintptr_t* osTask_CurrentWork(TaskId task) { return &blockOf(task).currentWork; }
uint16_t osTask_PendingTotal() { return osMsg_PendingTotal(); }

void osTask_WaitDrained(KernelTick deadline) {
    osMsg_WaitOthersDrained(&runningMessageTask().mailbox, deadline);
}

TaskMessageBody* osTask_ReceiveOwn() { return osMsg_ReceiveBody(&runningMessageTask().mailbox); }
void osTask_ReleaseOwn(TaskMessageBody* body) {
    osMsg_Release(&runningMessageTask().mailbox, body);
}

void osTask_KillOthers() {
    const SchedulerLock lock;
    // Whoever ended inside a lock would leave it locked for ever.
    const KernelTick latest = cyg_current_time() + MOST_TICKS_IN_LOCKS;
    while (othersHoldLocks() && cyg_current_time() < latest) cyg_thread_delay(1);
    for (const TaskControlBlock& task : self.tasks) {
        if (task.registered && &task != &blockOf(task.row.id)) sysErr_FatalStop(0, 0);
    }
    // Not only the tasks: the Bluetooth kit has threads of its own.
    KernelThread* next;
    for (KernelThread* thread = cyg_thread_next(nullptr); thread; thread = next) {
        next = cyg_thread_next(thread);
        if (thread == cyg_thread_self() || thread->ownPriority == IDLE_PRIORITY) continue;
        cyg_thread_kill(thread);
    }
}

void osTask_SleepMs(uint32_t ms) { cyg_thread_delay(osClock_MsToTicksNearest(ms)); }

void osTask_WakeThread(KernelThread* thread) {
    if (!thread->exited) cyg_thread_resume(thread);
}

PseudoTask::PseudoTask(TaskId id) : former(self.pseudoTask) {
    self.pseudoTask = id;
    osTask_NextSequenceNumber();
}
PseudoTask::~PseudoTask() { self.pseudoTask = former; }

uint16_t osTask_SequenceNumber() { return self.sequenceNumber; }

uint16_t osTask_NextSequenceNumber() {
    const SchedulerLock lock;
    const bool last = self.sequenceNumber == UINT16_MAX;
    self.sequenceNumber = last ? FIRST_SEQUENCE_NUMBER : self.sequenceNumber + 1;
    return self.sequenceNumber;
}

bool osTask_DeferUntilIdle(uintptr_t (*function)(uintptr_t), uintptr_t argument) {
    return !isIdleElseDefer(function, argument);
}

uintptr_t osTask_RunWhenIdle(uintptr_t (*function)(uintptr_t), uintptr_t argument) {
    return isIdleElseDefer(function, argument) ? function(argument) : 0;
}

void osTask_PostWhenIdle(uintptr_t (*function)(uintptr_t), uintptr_t argument) {
    if (!isIdleElseDefer(function, argument)) return;
    osMsg_Call<callWithArgument>(osTask_CurrentId(), function, argument);
}

void osTask_RegisterTask(const TaskTableRow& row) {
    TaskControlBlock& task = blockOf(row.id);
    if (task.registered || (!row.loop && row.ringUnits == 0)) sysErr_FatalStop(0, 0);
    task.registered = true;
    task.row = row;
    cyg_semaphore_init(&task.startGate, 0);
    const TaskMemory memory = osTask_MemoryFor(row.id);
    if (!row.loop) {
        uint32_t limitsRaw[3];
        for (int i = 0; i < 3; i++) {
            limitsRaw[i] = static_cast<uint32_t>(osClock_MsToRaw(row.limitsMs[i]));
        }
        osMsg_MailboxInit(&task.mailbox, memory.ring, memory.ringUnits, limitsRaw);
    }
    cyg_thread_create(row.priority, row.loop ? ownLoop : messageLoop,
                      reinterpret_cast<uintptr_t>(&task), row.name, memory.stack, row.stackSize,
                      &task.thread);
}

void osTask_Resume(TaskId task) { cyg_thread_resume(&blockOf(task).thread); }
void osTask_WaitStarted() { cyg_semaphore_wait(&self.started); }
void osTask_ReleaseStart(TaskId task) { cyg_semaphore_post(&blockOf(task).startGate); }

void osTask_ReleaseAll(void (*lastStep)()) {
    const SchedulerLock lock;
    {
        const PseudoTask identity(TASK_ID_STARTUP);
        lastStep();
    }
    self.sequenceNumber = FIRST_SEQUENCE_NUMBER;
    for (TaskControlBlock& task : self.tasks) cyg_semaphore_post(&task.startGate);
}

uint32_t osTask_SemaphorePostCount(KernelSemaphore* semaphore) {
    const SchedulerLock lock;
    const uint32_t before = cyg_semaphore_peek(semaphore);
    cyg_semaphore_post(semaphore);
    return before;
}

KernelThread* osTask_MutexOwner(const KernelMutex* mutex) { return mutex->owner; }
