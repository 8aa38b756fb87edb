// identity/v0: how others call this radio, and what its user is called.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_OwnAddress;
