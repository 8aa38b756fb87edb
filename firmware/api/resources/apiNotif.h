// notifications/v0: an application puts a note on the radio's screen, and learns what the user did.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Notifications;
