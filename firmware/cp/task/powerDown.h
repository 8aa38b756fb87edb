// Everybody finishes his work before the power goes: modules that have asked for it, then the
// channel, the stored settings and the files. After 5 s the radio goes off or restarts in any case.
// In PERS, unless said.
#pragma once
#include "pers/interface/modeMessages.h"

enum PowerDownKind : uint32_t {
    POWER_DOWN_TO_STANDBY,   // off until a line or the ignition wakes the radio
    POWER_DOWN_TO_RESTART,   // it starts again at once
    POWER_DOWN_UNATTENDED,   // as standby: nobody has used the radio for long
    POWER_DOWN_AT_ONCE,      // as standby: the supply fails, so the modules aren't asked
    POWER_DOWN_BY_IGNITION,  // off until the ignition wakes the radio
    POWER_DOWN_HELD,         // under way for all who ask, but it waits for another start
};

void powerDown_Start(PowerDownKind kind);
void powerDown_OnIgnition();    // it is on again: the user wants his radio back at once
bool powerDown_IsUnderway();    // any task
bool powerDown_IsByIgnition();  // which may be back in a moment, as when an engine starts

// A client gets the function to call when it has finished, in any task.
using PowerDownClient = void (*)(void (*done)());
[[nodiscard]] bool powerDown_RegisterClient(PowerDownClient client);  // false: it is too late

void powerDown_SendRequest(RestartReason reason);  // any task: asks PERS for it
void powerDown_RequestOnce();                      // a restart; further requests are the same one
void powerDown_SetInhibit(bool on);

void powerDown_OnShutdownMessage(const TaskMessageBody& body);  // PERS's last mode
