// network/v0: on which network the radio works, and how that is. Bearer 0 is the radio itself, 1 to
// 3 are applications that carry calls for it; the one in use is told.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Network;

constexpr std::string_view API_NETWORK_PATH = "network/v0";

// What is known of a bearer's network now.
void apiNet_FillStatus(api_RadioNetworkStatus* out, uint32_t bearer, bool withConfiguredName);
