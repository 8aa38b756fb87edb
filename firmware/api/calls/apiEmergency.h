// emergency/v0: whether the radio is in an emergency, and an application's wish to start or end
// one.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Emergency;
