// From a dialled string to its request, or to the local function that it names (callMgr_). In PERS.
#pragma once
#include "trunking/calls/callRecord.h"

enum TrunkDialMode : uint32_t {
    TRUNK_DIAL_NORMAL = 0,
    TRUNK_DIAL_PARSE_ONLY = 1,
    TRUNK_DIAL_URGENT = 3,
    TRUNK_DIAL_ALTERNATE = 4,  // of the data terminal
};

struct DialOrder {
    bool privileged;  // the personality's permissions don't hold
    TrunkDialMode mode;
    TrunkChoice choice;
    uint8_t selectionD;
    Requester requester;
};
TrunkOutcome callMgr_Dial(const char* text, const DialOrder& order, bool alternateSubmit);
TrunkOutcome callMgr_DialForRequester(const char* text, const DialOrder& order);
// Looks among the stored numbers first, unless `listed` says that it is one. Those, urgent calls
// and what was chosen from a list are privileged.
TrunkOutcome callMgr_DialFromUser(const char* text, bool listed, const DialOrder& order);

TrunkOutcome callMgr_SubmitRecord(const TrunkCallRecord& record);
TrunkOutcome callMgr_SubmitTemplateAlternate();
void callMgr_CancelOrEnd();
