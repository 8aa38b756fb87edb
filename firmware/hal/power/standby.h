// A radio that is off: everything has ended but one thread, which watches the ignition, a few lines
// and the supply, and starts the radio again. Whatever restarts the radio stops it the same way.
#pragma once
#include <cstdint>

// An engine that starts takes ignition or supply away for so long. Nobody has switched the radio
// off.
constexpr uint32_t STANDBY_PASS_MS = 10, STANDBY_LONGEST_DIP_PASSES = 500;

void standby_Init();  // from now on the radio can be switched off

// Lines that the configuration gave a function, by its number.
struct StandbyLineOps {
    bool (*isAssigned)(uint32_t function);
    bool (*isActive)(uint32_t function);
};
void standby_SetLineOps(const StandbyLineOps* ops);
bool standby_IsEmergencyLineActive();

void standby_Prepare();                  // ends everybody but the caller
[[noreturn]] void standby_EnterMode1();  // until a line wakes the radio
[[noreturn]] void standby_EnterMode2();  // until the ignition does
