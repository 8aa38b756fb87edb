// text-msg/v0 (apiTextMsg_): an application sends a text, and reads those that have come.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_TextMessages;
