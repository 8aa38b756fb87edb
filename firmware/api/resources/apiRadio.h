// radio/v0: what the receiver hears, and whether the radio transmits.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Receiver;

constexpr std::string_view API_RADIO_PATH = "radio/v0";
