// voice/v0/talk: an application holds the radio's PTT key, and learns whether it is on the air.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Talk;

// Of the call under way. On a trunked system talking needs one.
void api_VoiceTalkCallConnected();
void api_VoiceTalkCallReleased();
