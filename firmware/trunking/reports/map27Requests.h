// The messages of a MAP27 data terminal: each is checked against the table of their types, and
// becomes a request of the call manager, an answer or a setting. In PERS.
#pragma once
#include "data/map27Messages.h"

void callMgr_TermOnMessage(const Map27Received& message);
