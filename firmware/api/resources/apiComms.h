// comms/v0: the channels of the radio's zone, or its talk groups, to read in blocks and to select.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Comms;
