// The radio's 18 tasks: who runs now, waiting for others, and work put off until all are idle.
#pragma once
#include <cstdint>

#include "platform/kernel.h"

struct TaskMessageBody;
struct Mailbox;

enum TaskId : uint8_t {
    TASK_ID_WDOG,
    TASK_ID_DATABASE,
    TASK_ID_FILESYSTEM,
    TASK_ID_FS_CLIENT,
    TASK_ID_IO_HI,
    TASK_ID_IO_LO_HP,
    TASK_ID_MPT,
    TASK_ID_CP,
    TASK_ID_UILOW,
    TASK_ID_UIMMI_ENGINE,
    TASK_ID_HAL,
    TASK_ID_MAP27,
    TASK_ID_SISCM_LOW_LATENCY,
    TASK_ID_PERS,
    TASK_ID_BLUETOOTH_MAIN,
    TASK_ID_PERIODIC_INDICATOR,
    TASK_ID_MPT_PAI,
    TASK_ID_BUSY_BEE,
    // Not tasks: they appear as senders and as the current task. From 20 on with the scheduler
    // locked.
    TASK_ID_FOREIGN = 18,
    TASK_ID_STARTUP = 20,
    TASK_ID_TIMER = 21,
    TASK_ID_HIRES_TIMER = 22,
    TASK_ID_IO_LINE_CHANGE = 23,
    TASK_ID_IO_LINE_DEBOUNCE_0 = 24,
    TASK_ID_IO_LINE_DEBOUNCE_1 = 25,
    TASK_ID_BOARD_INPUT = 26,
    TASK_ID_DSP_EVENT = 28,
    TASK_ID_UART_WRITE = 32,
    TASK_ID_UART_READ = 33,
    TASK_ID_RF = 35,
    TASK_ID_NONE = 255,
};
constexpr uint8_t TASK_COUNT = 18;

using TaskMessageHandler = void (*)(const TaskMessageBody& body);

struct TaskControlBlock;

struct TaskTableRow {
    TaskId id;
    const char* name;
    uint16_t stackSize;
    uint8_t priority;
    uint16_t limitsMs[3];
    uint16_t ringUnits;  // of 8 bytes; 0: a task with a loop of its own
    void (*init)();
    TaskMessageHandler handler;
    void (*loop)();
    TaskMessageHandler stop;
};

const TaskTableRow* osTask_Entry(TaskId task);
Mailbox* osTask_Mailbox(TaskId task);
bool osTask_HasMailbox(TaskId task);

TaskId osTask_CurrentId();
int osTask_CheckCurrent(TaskId expected);  // records error 214 when another task runs
void osTask_AssertCurrent(TaskId expected);
uintptr_t osTask_CurrentMessageId(TaskId task);  // a deferred call: its function; 0: none
// What the task is at, as osTask_CurrentMessageId tells it, without a check: for the crash record.
const uintptr_t* osTask_CurrentWork(TaskId task);
uint16_t osTask_PendingTotal();
void osTask_WaitDrained(KernelTick deadline);

// For a task that waits for answers before it has entered its loop.
TaskMessageBody* osTask_ReceiveOwn();
void osTask_ReleaseOwn(TaskMessageBody* body);

void osTask_KillOthers();
void osTask_SleepMs(uint32_t ms);
void osTask_WakeThread(KernelThread* thread);

// What runs with the scheduler locked on nobody's behalf says who it is: a new chain of messages
// starts, and the former identity is back afterwards.
struct PseudoTask {
    explicit PseudoTask(TaskId id);
    ~PseudoTask();
    PseudoTask(const PseudoTask&) = delete;
    PseudoTask& operator=(const PseudoTask&) = delete;
    TaskId former;
};
uint16_t osTask_SequenceNumber();
uint16_t osTask_NextSequenceNumber();

// Runs the function once no other message is pending, at the latest a tick after everybody more
// urgent than BUSY_BEE has finished. The result is the function's; 0 when it was put off.
uintptr_t osTask_RunWhenIdle(uintptr_t (*function)(uintptr_t), uintptr_t argument);
void osTask_PostWhenIdle(uintptr_t (*function)(uintptr_t), uintptr_t argument);
// For long work: false while no other message is pending; else the function goes on with it later.
[[nodiscard]] bool osTask_DeferUntilIdle(uintptr_t (*function)(uintptr_t), uintptr_t argument);

// The memory that the task table holds for a task's thread and mailbox.
struct TaskMemory {
    uint8_t* stack;
    uint8_t* ring;
    uint16_t ringUnits;
};
TaskMemory osTask_MemoryFor(TaskId task);

// Start-up.
void cyg_user_start();  // called by the kernel before any thread runs
// Runs each task's init hook alone and in the order of the rows, then lets all tasks go.
void osTask_StartAll(const TaskTableRow (&rows)[TASK_COUNT]);
void osTask_RegisterTask(const TaskTableRow& row);
void osTask_Resume(TaskId task);
void osTask_WaitStarted();
void osTask_ReleaseStart(TaskId task);
void osTask_ReleaseAll(void (*lastStep)());  // the step runs as TASK_ID_STARTUP
void osTask_FsClientStartStep2();            // in FS_CLIENT: the start's last part
void osTask_SendStartNotice(uint32_t code);
[[noreturn]] void osTask_RejectMessage(const TaskMessageBody& body);

uint32_t osTask_SemaphorePostCount(KernelSemaphore* semaphore);  // the count before
KernelThread* osTask_MutexOwner(const KernelMutex* mutex);
