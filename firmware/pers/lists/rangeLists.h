// The lists that count through records of the personality: scan lists, their members and those
// that could be; and the stored calls of a channel, which are up to three lists in a row
// (listComp_). In the task PERS.
#pragma once
#include "pers/lists/list.h"
#include "storage/config/channelNumbers.h"

// --- Scan lists

ListProvider listProv_CreateTable10Range(uint16_t start);           // from this list on
bool listFlt_Table10NotKind1(const ListProviderState& state);       // no list to vote over
bool listFlt_Table10NotAllZero(const ListProviderState& state);     // none that nobody can start
bool listFlt_Table10Selectable(const ListProviderState& state);     // none bound to another zone
bool listFlt_Table10NotKind0Mode3(const ListProviderState& state);  // none that is held
void listProv_AskScanListInfo(const ListAction& action);
void listProv_SendTable10Detail(const ListAction& action);

// --- Their members

// The channels of the zone that listProv_GroupOfList() names.
ListProvider listProv_CreateNonMembers(bool wraps, uint32_t scanList);
bool listFlt_NotAMember(const ListProviderState& state);  // and may become one
void listProv_SendNonMemberDetail(const ListAction& action);

// It begins on the member that has the role; 0: on the first one.
ListProvider listProv_CreateMembers(bool wraps, uint32_t scanList, uint32_t role);
bool listFlt_MemberIsChannel(const ListProviderState& state);  // a list has no role in another one
bool listFlt_MemberEnabled(const ListProviderState& state);    // these four: it may be removed
bool listFlt_NotSpecial1(const ListProviderState& state);
bool listFlt_Special2Allowed(const ListProviderState& state);
bool listFlt_NotSpecial3(const ListProviderState& state);
void listProv_SendMemberDetail(const ListAction& action);

// --- Stored calls

ListProvider listProv_CreateComposite(ChannelEntry channel);
bool listFlt_CompositeFirstPart(const ListProviderState& state);
void listComp_SendDetail(const ListAction& action);
// The same for the stored call at this place of the list, from 1 on; false: there is none.
bool listComp_SendStoredCall(ChannelEntry channel, uint16_t number, Requester client);
