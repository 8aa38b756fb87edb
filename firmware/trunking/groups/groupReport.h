// Group attachment (GAS): the radio tells the trunked system which talk groups it follows, answers
// when it is asked for them, and takes those that the system gives it. In the task PERS; the Post
// operations in any.
#pragma once
#include "trunking/groups/selList.h"
#include "trunking/system/huntCallEvents.h"

void gas_OnBindingStart();
void gas_SetSuspended(bool suspended);

// Before an MPT1327 radio stops, it takes its groups back. True: that is under way, and the call
// manager's stop sequence runs once the system has answered, at the latest after 3 s.
bool gas_DeregisterAndStop();
void gas_Release();

// --- The selection list has changed

void gas_OnListRebuilt();
void gas_OnListCommitted();
void gas_OnAllEntriesActive();
void gas_OnRevived();

// --- From the signalling

void gas_PostReset();
void gas_PostRegistration(uint8_t carriedGroups);
void gas_PostNetworkReply(const TrunkAddressBlock& requester, const TrunkDataBlock& reply);
void gas_PostChannelRecord(const GasChannelRecord& record);
void gas_PostResultNotice(uint32_t bearer, bool failed);

// --- For a data terminal, once it has the radio. False: nothing went out.

bool gas_SubmitRequest(const TrunkAddressBlock& requester, const GasRequest& request);
bool gas_SendFromAlternate(const TrunkAddressBlock& requester);  // the groups that are followed

// --- For the selection list; true: a group has changed

bool gas_MergeGroupValues(const GasResultRecord& record, GasGroups groups);
bool gas_MergeNamedGroup(const GasResultRecord& record, GasGroups groups);
