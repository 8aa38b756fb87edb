// Requests that the relay serves whatever the mode: what hardware and software the radio consists
// of, a text to send, how alerts sound. In the task PERS.
#pragma once
#include "pers/interface/audioMessages.h"
#include "pers/interface/serviceMessages.h"
#include "pers/interface/textMessages.h"

void avail_OnInventoryQuery(const InventoryQuery& query);
void avail_OnSendRequest(const TextRequest& request);
void avail_On1c6e(const AlertSettings& settings);  // also whether the microphone is on its hook
