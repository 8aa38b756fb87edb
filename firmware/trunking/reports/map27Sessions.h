// A MAP27 terminal's session with one of the radio's data-link ports (callMgr_Term...), which it
// names by its record of table dataLink. One at a time. In PERS.
#pragma once
#include "platform/osMsg.h"
#include "trunking/reports/map27Fields.h"

// Both take what follows the message's type: two bytes that name the session, and its data.
void callMgr_TermControlSession(TermBytes fields);
void callMgr_TermWriteSession(TermBytes fields);

// Its terminal has gone. A slotted port would go on taking the radio off its control channel.
void callMgr_TermAbandonSession();

// What has become of the modem that such a port borrows from MPT1327.
void callMgr_TermOnModemEvent(const TaskEvent& event);
