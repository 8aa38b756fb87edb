// location/v0: applications read the radio's position, and have it reported over the air.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Location;

struct PositionBlock;
void apiLocation_Fill(api_LocationInfo* out, const PositionBlock& at, uint64_t ageMs);
