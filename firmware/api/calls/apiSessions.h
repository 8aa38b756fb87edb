// voice/v0/sessions: each call, and each over on a channel without calls, is a session that
// applications follow, answer and leave. The four before the current one can still be read.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Sessions;

enum SessionProgress : uint32_t {  // as the responses of SIP (RFC 3261)
    SESSION_NO_NEWS = 0,
    SESSION_TRYING = 100,
    SESSION_RINGING = 180,
    SESSION_FORWARDED = 181,
    SESSION_QUEUED = 182,
    SESSION_IN_PROGRESS = 183,
    SESSION_CONNECTED = 200,
    SESSION_NOT_FOUND = 404,
    SESSION_NOT_ALLOWED = 405,
    SESSION_UNAVAILABLE = 480,
    SESSION_BUSY = 486,
    SESSION_TERMINATED = 487,
    SESSION_FAILED = 500,
    SESSION_NO_SERVICE = 503,
    SESSION_BUSY_EVERYWHERE = 600,
};
