// What the programmable keys do in trunked operation (callMgr_). In PERS.
#pragma once
#include "pers/interface/functionKeyMessages.h"

// False: the action does what it does in every mode.
[[nodiscard]] bool callMgr_ApiRequest(Requester requester, uint16_t action, uint16_t parameter,
                                      uint32_t secondParameter, ActionResult* result);
