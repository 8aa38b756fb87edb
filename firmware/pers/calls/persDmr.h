// Calls and alerts of DMR channels, as the user sees them. In the task PERS.
#pragma once
#include "pers/interface/persMessage.h"

void dmrCall_PostDmrResume();
void dmrCall_RegisterAlertReport();

void dmrCall_EndNotice(bool hadCall);
// False: it is no number, or no matter for DMR.
bool dmrCall_StartFromDigits(Requester requester, const char* text);
bool dmrCall_OnDigitsRequest(Requester requester, uint16_t channel, uint32_t requestType,
                             const char* text);

// While the user hasn't seen to an alert or an alarm, further ones are treated differently.
enum DmrCallShown : uint32_t { DMR_SHOWS_NOTHING, DMR_SHOWS_ALERT, DMR_SHOWS_EMERGENCY };
void dmr_PostCallStatus(uint32_t caller, DmrCallShown shown);
