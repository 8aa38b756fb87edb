// What user interface and API hear of channels and scans, and their questions about them. Also a
// change of channel (chanAction_) that waits until nobody uses the present one. In the task PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/scanMessages.h"

constexpr auto pers_NoticeScanResult = pers_PostFor<ScanResult>;
// What has become of a change to a list.
void pers_NoticeScanState(Requester requester, uint16_t list, uint32_t result, uint32_t operation);
void pers_NoticeScanList(Requester requester, ScanStateKind stateKind, uint16_t value = 0);
void pers_NoticeListLookup(Requester requester, uint16_t list);

void pers_OnScanRequest(const ScanRequest& request);
void pers_OnListLookup(const ListLookup& lookup);
void pers_OnStatusQuery(const ChannelStatusQuery& query);

// The names of a channel and of its zone: of the user's, or of one that an application holds.
void pers_PublishEntryTexts(const ChannelChosen& notice);
void pers_PublishEntryTextsPlain(const ChannelLost& notice);

void chanAction_OnRequest(const ChannelActionRequest& request);
void chanAction_OnEntryRequest(const ChannelActionEntry& request);
void chanAction_Cancel();
bool chanAction_IsPending();
