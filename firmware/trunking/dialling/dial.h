// From a dialled string to its request, or to the local function that it names (callMgr_). In PERS.
#pragma once
#include "pers/core/persEvents.h"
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
void callMgr_OnDialRequest(const TrunkDialText& request);

TrunkOutcome callMgr_SubmitRecord(const TrunkCallRecord& record);
TrunkOutcome callMgr_SubmitTemplateAlternate();
void callMgr_CancelOrEnd();

// Shows a stored number to the user.
enum NumberOccasion : uint32_t { NUMBER_OF_KEY = 1, NUMBER_DIALLED = 3, NUMBER_CHOSEN = 4 };
void callMgr_AnnounceNumber(NumberOccasion occasion, const char* text, const char* name,
                            uint16_t index);
