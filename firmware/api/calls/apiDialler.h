// voice/v0/dialler: whom the radio can call now, and an application's call.
#pragma once
#include "api/core/apiHandler.h"
#include "storage/config/channelNumbers.h"

extern const ApiFamily api_Dialler;

constexpr std::string_view API_VOICE_PATH = "voice/v0";

// Asks PERS to dial; its DialAnswer comes for the host, with the tag. The ways to dial have the
// numbers of the channels' classes.
void api_PostDialRequest(ApiHost host, ChannelEntry channel, ChannelClass method, uint8_t tag,
                         const char* text);
