// Stun and kill (radioSvc_): a radio that was disabled from outside: stunned, it stays on but must
// not work for its user; killed, it waits to be revived. Both outlive every restart. Any task.
#pragma once
#include <cstdint>

enum StunKillState : uint32_t { RADIO_ENABLED, RADIO_STUNNED, RADIO_KILLED };
enum StunKillOrigin : uint32_t { STUNNED_BY_TRUNKED_SYSTEM, STUNNED_ON_CHANNEL };

bool radioSvc_ReadStunKillState(StunKillState* state);  // true: disabled
bool radioSvc_IsStunnedOrKilled();
bool radioSvc_IsKilled();
StunKillOrigin radioSvc_ReadStunKillOrigin();

// Gives the new state: a stun never takes a kill back.
StunKillState radioSvc_SetStunKillState(StunKillState requested, StunKillOrigin origin);
void radioSvc_AddStunKillListener(void (*listener)(StunKillState state));

void radioSvc_KillMarkAndRestart();  // killed at the lowest level, at once
