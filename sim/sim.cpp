#include "sim/sim.h"

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "hal/power/boardStart.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osHiRes.h"
#include "platform/osTimer.h"
#include "sim/board/board.h"
#include "sim/board/stateFiles.h"
#include "sim/board/watchdogTimer.h"
#include "sim/boot/bootLoader.h"
#include "sim/boot/factory.h"
#include "sim/cpu/runEnd.h"
#include "sim/kernel/scheduler.h"
#include "storage/config/paramEdit.h"
#include "storage/flash/clientRegion.h"
#include "storage/flash/flash.h"

namespace {

constinit struct {
    KernelThread begun;
    void (*body)();
    bool (*handlers[TASK_COUNT])(const TaskMessageBody& body);
} self{};

void handle(const TaskMessageBody& body) {
    auto* handler = self.handlers[osTask_CurrentId()];
    if (handler == nullptr || !handler(body)) osTask_RejectMessage(body);
}

void start(const TaskTableRow& row) {
    osTask_RegisterTask(row);
    osTask_Resume(row.id);
    osTask_WaitStarted();
    osTask_ReleaseStart(row.id);
}

// A thread without a name starts the tasks.
bool isStarting() {
    for (auto* thread = cyg_thread_next(nullptr); thread; thread = cyg_thread_next(thread)) {
        if (thread->name[0] == 0 && !thread->exited) return true;
    }
    return false;
}

void boot(const BootStart& start) {
    if (!bootLoader_Prepare(start)) runEnd_Leave(RUN_END_WATCHDOG);
    watchdogTimer_Start();
    hal_BoardEarlyInit();
    cyg_user_start();
    while (isStarting()) cyg_thread_delay(1);
}

}  // namespace

void sim_Begin(void (*body)()) {
    board_PowerOn();
    osHeap_InitStatistics();
    osClock_Init();
    osTimer_Init();
    osHiRes_Init();
    self.body = body;
    cyg_thread_create(
        30, [](uintptr_t) { self.body(); }, 0, "test", nullptr, 0, &self.begun);
    cyg_thread_resume(&self.begun);
    scheduler_Start();
}

void sim_RunFor(uint32_t ms) { cyg_thread_delay((ms + 9) / 10 + 1); }

void sim_RunUntil(uint32_t ms) {
    const uint64_t now = osClock_Milliseconds();
    if (now < ms) sim_RunFor(static_cast<uint32_t>(ms - now));
}

void sim_StartTask(TaskId task) { start(*osTask_Entry(task)); }

void sim_StartTask(TaskId task, bool (*handler)(const TaskMessageBody& body)) {
    self.handlers[task] = handler;
    TaskTableRow row = *osTask_Entry(task);
    row.init = nullptr;
    row.handler = handle;
    start(row);
}

void sim_MakeRadio() { sim_MakeRadio(pages_Default()); }

void sim_MakeRadio(const Personality& radio) {
    for (uint32_t i = 0; i < STATE_FILES; i++) stateFiles_Map(static_cast<StateFile>(i));
    const DatabaseImages databases = factory_MakeDatabases(radio);
    const pid_t factory = runEnd_Fork();
    if (factory == 0) {
        factory_Store(databases);
        _exit(0);
    }
    int status;
    if (factory < 0 || waitpid(factory, &status, 0) != factory || status != 0) abort();
}

void sim_StartRadio(char command, const char* failingImage) {
    boot({.cause = BOOT_POWER_ON, .command = command, .failingImage = failingImage});
}

void sim_RestartRadio() { boot({.cause = BOOT_RESTART}); }

void sim_StartErrorLog() {
    flash_Init();
    osTask_KeepOrClearPersistentArea(false);
    clientRegion_InitDefault(osTask_PersistentAreaKept());
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    uint32_t size;
    bool isNew;
    void* journal = clientRegion_Get("eventJournal", &size, &isNew);
    sysErr_LogInit(journal, size, isNew);
    sim_RunFor(10);
}

void sim_StartDatabases(const Personality& radio) {
    factory_Store(factory_MakeDatabases(radio));
    paramDb_Init(false);
}

SimStop sim_StopOf(const std::function<void()>& misuse) {
    // The kept RAM, which both processes share.
    PersistRecord& record = osTask_PersistRecord();
    record.pending = 0;
    const pid_t child = runEnd_Fork();
    if (child == 0) {
        runEnd_Watch(nullptr);  // the stop is what the test wants
        misuse();
        _exit(0);
    }
    int status;
    if (child < 0 || waitpid(child, &status, 0) != child || !WIFEXITED(status)) return {};
    const bool stopped = WEXITSTATUS(status) == RUN_END_FATAL_STOP && record.pending != 0;
    return {stopped, record.pc, record.info1, record.info2};
}
