// Texts and data that come as IP datagrams on DMR channels (dmrRx_), and whether the call log has
// room for what comes there. In the task PERS.
#pragma once
#include <span>

#include "pers/core/persEvents.h"

void dmrRx_EnableReception();

// Gets what comes to the port for positions; the bytes are gone after the call. Null: nobody.
using DmrDataListener = void (*)(std::span<const uint8_t> bytes, uint32_t source);
void dmrRx_SetDataListener(DmrDataListener listener);

void dmrRx_OnInboxState(const InboxState& state);
void dmrRx_SetController(bool takesTexts);  // one is there, and gets them in the user's place
bool dmrRx_ControllerTakesTexts();
