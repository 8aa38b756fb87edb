// error-reporting/v0: applications fetch the crash record and the error log, and clear both.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_ErrorReports;
