#include "sim/sim.h"

namespace {

constinit struct {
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

}  // namespace

void sim_RunFor(uint32_t ms) { cyg_thread_delay((ms + 9) / 10 + 1); }

void sim_StartTask(TaskId task) { start(*osTask_Entry(task)); }

void sim_StartTask(TaskId task, bool (*handler)(const TaskMessageBody& body)) {
    self.handlers[task] = handler;
    TaskTableRow row = *osTask_Entry(task);
    row.init = nullptr;
    row.handler = handle;
    start(row);
}
