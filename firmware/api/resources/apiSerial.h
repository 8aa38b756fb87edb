// serial/v0: applications set up the radio's serial ports and talk through them over TCP.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Ports;
