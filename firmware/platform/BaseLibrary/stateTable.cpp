#include "platform/BaseLibrary/stateTable.h"

#include "platform/sysErr.h"

namespace {

void enter(Machine& machine, uint8_t state) {
    const MachineAction action = machine.table->entered[state];
    if (action == nullptr) return;
    machine.formerState = machine.state;
    machine.state = state;
    action();
}

}  // namespace

void machine_Start(Machine& machine, const MachineTable& table, uint8_t state) {
    machine = {.table = &table, .state = state, .formerState = state};
    if (const MachineAction action = table.entered[state]) action();
}

void machine_Step(Machine& machine, uint8_t event) {
    if (machine.table == nullptr) return;
    const MachineTable& table = *machine.table;
    if (event >= table.events) sysErr_FatalStopAt(__builtin_return_address(0), event, table.events);
    machine.event = event;
    const uint8_t cell = table.cells[machine.state * table.events + event];
    if (cell < table.states) {
        enter(machine, cell);
    } else if (cell == MACHINE_ERROR) {
        sysErr_RecordAt(__builtin_return_address(0), table.errorCode, machine.state, event);
    } else if (cell == MACHINE_FATAL) {
        sysErr_FatalStopAt(__builtin_return_address(0), machine.state, event);
    }
    machine.event = MACHINE_EVENT_NONE;
}

void machine_FatalStop(const Machine& machine) {
    const uintptr_t state = machine.table ? machine.state : ~uintptr_t{0};
    sysErr_FatalStopAt(__builtin_return_address(0), state, machine.event);
}
