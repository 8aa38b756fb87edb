// The accessory lines (GPIO; ioFn_), with the functions that table ioLine gives them. The radio
// calls them by their system ids, 18 to 39. In the task PERS.
#pragma once
#include "pers/interface/lineMessages.h"

constexpr Requester REQUESTER_LINES = {6, 1};

void ioFn_Init();
// Once the radio has its channel: each input is looked at, and followed from then on.
void ioFn_StartInputs();
void ioFn_StartEmergencyInputs();  // these alone, while an update or a tool has the radio
void ioFn_OnPersMessage(const TaskMessageBody& body);

struct InputLine {
    uint32_t id;  // 0: no line has the function
    uint16_t parameter;
    bool isActive;
};
InputLine ioFn_FindLineByFunction(InputFunction function);  // of several an active one, if any is
bool ioFn_IsInputActive(uint32_t id);                       // false also of what is no input
uint32_t ioFn_CountActive(uint32_t function);               // lines that have told it that they are

// What the first parameter of an emergency button says.
enum EmergencyLineKind : uint16_t { LINE_STARTS, LINE_STARTS_SILENT, LINE_CANCELS };
// An emergency button that is down for help. One that latches calls once, whatever restarts or
// wakes the radio afterwards.
InputLine ioFn_FindCallForHelp();
void ioFn_SetCallsAnswered(bool areAnswered);  // those of all buttons that are down now

// How often each line has changed. The hook runs with every change.
void ioFn_NoteChange(uint32_t id);
uint32_t ioFn_ChangeCount(uint32_t id);
void ioFn_PostSetChangeHook(void (*hook)());  // any task

// The board's lines 14 and 20 switch an outside speaker's amplifier together.
void outPair_Sync(bool isWanted, bool argument);
