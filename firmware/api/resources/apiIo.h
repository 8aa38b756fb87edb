// io/v0: the lines of the accessory connectors. Applications watch inputs and drive outputs.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_IoLines;
