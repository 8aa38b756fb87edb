// system/v0/versions: what the radio is made of.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Versions;
