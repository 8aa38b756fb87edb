// Calls that somebody else than the user asks for, one item of signalling each. In the task PERS.
#pragma once
#include "pers/interface/persMessage.h"

enum CallOutcome : uint32_t { CALL_DONE, CALL_FAILED };
enum CallFailure : uint32_t { CALL_NONE_TO_MAKE = 5, CALL_REFUSED = 9 };
using CallCompletion = void (*)(uint32_t outcome, uint32_t result);

// Calls an item of the channel's call ring.
void callReq_Kind22Default(CallCompletion done, Requester requester, uint16_t channel,
                           uint16_t item);
