// A radio that was disabled from outside: for a while, or for good.
#pragma once
#include <cstdint>

enum StunKillState : uint32_t { RADIO_ENABLED, RADIO_STUNNED, RADIO_KILLED };
bool radioSvc_ReadStunKillState(StunKillState* state);  // true: disabled
bool radioSvc_IsKilled();
uint32_t radioSvc_ReadStunKillOrigin();  // 0: a trunked system
