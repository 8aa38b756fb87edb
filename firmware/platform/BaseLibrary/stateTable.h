// State machines given as tables: a cell says to which state an event leads, or what else to do
// with it. Entering a state runs its action, which may step the same machine again.
//
//     enum DoorState : uint8_t { DOOR_SHUT, DOOR_OPEN, DOOR_STATES };
//     constexpr uint8_t next[DOOR_STATES][2] = {
//         {DOOR_OPEN, MACHINE_IGNORE},  // DOOR_SHUT: push, pull
//         {MACHINE_ERROR, DOOR_SHUT},   // DOOR_OPEN
//     };
//     constexpr MachineAction entered[] = {lock, unlock};
//     constexpr MachineTable door = machine_Table(next, entered, 192);
#pragma once
#include <cstddef>
#include <cstdint>

enum MachineCell : uint8_t {
    MACHINE_IGNORE = 0xF0,
    MACHINE_ERROR,  // recorded; the state stays
    MACHINE_FATAL,
};

using MachineAction = void (*)();  // null: its state can't be entered

struct MachineTable {
    const uint8_t* cells;
    const MachineAction* entered;
    uint8_t states;
    uint8_t events;
    int errorCode;
};

void machine_CellIsNoState();  // what the compiler shows for a wrong table
template <size_t States, size_t Events>
consteval MachineTable machine_Table(const uint8_t (&next)[States][Events],
                                     const MachineAction (&entered)[States], int errorCode) {
    for (const auto& row : next) {
        for (uint8_t cell : row) {
            if (cell >= States && (cell < MACHINE_IGNORE || cell > MACHINE_FATAL)) {
                machine_CellIsNoState();
            }
        }
    }
    return {&next[0][0], entered, States, Events, errorCode};
}

constexpr uint8_t MACHINE_EVENT_NONE = 0xFF;

struct Machine {
    const MachineTable* table;  // null: not started, every event is ignored
    uint8_t state;
    uint8_t formerState;
    uint8_t event = MACHINE_EVENT_NONE;  // being handled
};

void machine_Start(Machine& machine, const MachineTable& table, uint8_t state = 0);
void machine_Step(Machine& machine, uint8_t event);
[[noreturn]] void machine_FatalStop(const Machine& machine);
