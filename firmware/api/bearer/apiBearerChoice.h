// bearer/v0/preference: an application says which bearer shall carry the calls. Call control
// decides.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_BearerChoice;  // behind api_Bearers, whose members it would be among
