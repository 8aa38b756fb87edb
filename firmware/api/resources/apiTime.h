// time/v0: applications read and set the radio's clock.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Clock;
