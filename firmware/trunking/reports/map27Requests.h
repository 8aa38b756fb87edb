// The messages of a MAP27 data terminal: each is checked against the table of their types, and
// becomes a request of the call manager, an answer or a setting. In PERS.
#pragma once
#include "data/map27Messages.h"

void callMgr_TermOnMessage(const Map27Received& message);

// The terminal has gone: nobody holds its talk key any more.
void callMgr_TermReleaseTalkKey();

// Tells the terminal, if there is one, where the user is in the selection list.
void callMgr_TermListPosition();
