// The user's text or status that still waits for the site as he starts his engine: the radio
// restarts, and sends it then (callMgr_). In PERS.
#pragma once
#include "trunking/calls/callRecord.h"

void callMgr_KeepWaitingMessage();  // before the radio gives up what is under way
void callMgr_SendKeptMessage(bool isNewSystem);
