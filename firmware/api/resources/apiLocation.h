// location/v0: applications read the radio's position, and have it reported over the air.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Location;
