// Diversions (svcReq_), the party that the radio's own calls were last diverted to (lastCall_), and
// which options of the outside alert a call needs (callKind_). In PERS.
#pragma once
#include "trunking/calls/callRecord.h"
#include "trunking/system/huntCallEvents.h"

enum LastCallFlags : uint32_t {  // what is diverted
    LAST_CALL_SPEECH = 1,
    LAST_CALL_DATA = 2,
    LAST_CALL_TEXTS = 4,
    LAST_CALL_STATUSES = 8,
};
void lastCall_Fill(const TrunkCallRecord& diversion);  // counts once it has been saved
void lastCall_Save();
void lastCall_End(uint8_t options);  // DiversionOptions: what, and whose, is diverted no longer
void lastCall_Show();
// Such a call has come, so it isn't diverted. To whom they are diverted still gets through.
void lastCall_ClearIfFlagged(uint32_t flags, const TrunkAddressParts& caller);

void svcReq_Open();
void svcReq_Close();
TrunkOutcome svcReq_Request(const TrunkCallRecord& record);
// The system has answered that the called party has diverted: the request goes there.
void svcReq_OnRedirect(const RedirectRecord& redirect);

// Which options of the outside alert (AlertOption) have to be on.
uint32_t callKind_BlockAlertBits(ReceivedBlockKind kind, uint16_t callFlags);
uint32_t callKind_IncomingAlertBits(bool isDataCall, uint16_t callFlags);
// Sounds it if they are, or the call has an alert level.
void callKind_Alert(uint32_t options, uint16_t callFlags, bool urgent);
