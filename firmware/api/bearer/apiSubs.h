// Talk groups and call diversion. subscriptions/v0 shows the groups that the radio follows; a
// bearer tells which of them it serves, may have a list of its own, and diverts calls. The
// operations post to PERS, where the hooks are set and called.
#pragma once
#include "api/bearer/apiBearer.h"
#include "platform/BaseLibrary/boundedList.h"

extern const ApiFamily api_GroupSubscriptions;

// The radio's groups: from osHeap_, and the family's from now on.
void apiSubs_SetList(uint8_t count, ApiAddress* addresses);

// --- Those that a bearer serves

using BearerAffiliations = BoundedList<ApiAddress, 50>;
void apiSubs_SetAffiliationHook(void (*hook)(const BearerAffiliations& groups));
void apiSubs_SetAffiliation(uint32_t bearer, bool on);

// --- The bearer's own list

struct BearerGroupList {
    uint32_t version;
    BoundedList<AddressRecord, 16> groups;
    bool overflow;  // it has more
    uint8_t selected;
};
using BearerListHook = void (*)(const BearerGroupList& list, uint32_t bearer);
void apiSubs_SetListHook(BearerListHook hook, uint32_t bearer);  // null: no longer followed
void apiSubs_SetFlagForItem(uint32_t bearer, uint32_t version, bool isTaken);

// --- Diversion: one request at a time, and only the last one has a result

enum DiversionResult : uint32_t { DIVERSION_DONE, DIVERSION_FAILED, DIVERSION_NOT_FOUND };
void apiSubs_SetResultHook(void (*hook)(DiversionResult result));
void apiSubs_RequestOwn(const ApiAddress& target, uint32_t bearer);
void apiSubs_CancelOwn(uint32_t bearer);
void apiSubs_CancelIncoming(uint32_t bearer);  // what others divert to this radio
