// status-msg/v0 (statusMsg_): an application sends a numbered status, and reads those that have
// come.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_StatusMessages;
