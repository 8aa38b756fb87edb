#include "platform/BaseLibrary/stateTable.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/sysErr.h"
#include "sim/sim.h"

namespace {

enum State : uint8_t { IDLE, BUSY, CLOSED, LOCKED };
enum Event : uint8_t { BEGIN, PASS_ON, LOCK, BREAK };

Machine machine;
std::string entered;

void enterBusy() {
    entered += 'B';
    if (machine.formerState == IDLE) machine_Step(machine, PASS_ON);
}

constexpr uint8_t next[4][4] = {
    {BUSY, MACHINE_ERROR, LOCKED, MACHINE_FATAL},
    {BUSY, CLOSED, MACHINE_IGNORE, MACHINE_FATAL},
    {BUSY, MACHINE_ERROR, LOCKED, MACHINE_FATAL},
    {IDLE, IDLE, IDLE, IDLE},
};
constexpr MachineAction actions[] = {
    [] { entered += 'I'; },
    enterBusy,
    [] { entered += 'C'; },
    nullptr,
};
constexpr MachineTable table = machine_Table(next, actions, 192);

}  // namespace

TEST(StateTable, StepsThroughItsTable) {
    sim_StartErrorLog();
    machine_Step(machine, BEGIN);  // not started yet
    EXPECT_EQ(entered, "");
    machine_Start(machine, table);
    const struct {
        Event event;
        const char* entered;
        State state;
        State formerState;
        int errors;
    } steps[] = {
        {PASS_ON, "", IDLE, IDLE, 1},  {BEGIN, "BC", CLOSED, BUSY, 0},  // the action itself goes on
        {LOCK, "", CLOSED, BUSY, 0},                                    // a state without an action
        {BEGIN, "B", BUSY, CLOSED, 0}, {BEGIN, "B", BUSY, BUSY, 0},    {LOCK, "", BUSY, BUSY, 0},
    };
    EXPECT_EQ(entered, "I");
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        entered.clear();
        const int32_t records = sysErr_LogRecordCount();
        machine_Step(machine, step.event);
        EXPECT_EQ(entered, step.entered);
        EXPECT_EQ(machine.state, step.state);
        EXPECT_EQ(machine.formerState, step.formerState);
        EXPECT_EQ(machine.event, MACHINE_EVENT_NONE);
        EXPECT_EQ(sysErr_LogRecordCount() - records, step.errors);
    }
    const SimStop stop = sim_StopOf([] { machine_Step(machine, BREAK); });
    EXPECT_TRUE(stop.stopped);
    EXPECT_EQ(stop.a, BUSY);
    EXPECT_EQ(stop.b, BREAK);
}
