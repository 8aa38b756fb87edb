// What a site says about itself on its control channel (CCSC, MARK, BCAST): whether it is still the
// one that the radio has chosen, and what the radio takes over from it. In the MPT task.
#pragma once
#include "trunking/codewords/mptTemplates.h"
#include "trunking/hunting/huntController.h"

void mpt_InitBroadcasts();

// Only on a channel that hunting has confirmed does the radio act on messages.
void mpt_SetChannelConfirmed(bool confirmed);
bool mpt_IsChannelConfirmed();

void mpt_SetExpectedIdentity(uint16_t identity);  // of a channel that hunting only looks at
bool mpt_IsForeignSystem();
bool mpt_IsSiteInDoubt();  // foreign, not for this radio, or heard on another channel's frequency
void mpt_ClearSiteStatus();

// For some slots the radio bears with a foreign identity, and acts on nothing.
bool mpt_IsSupervisingForeign();
void mpt_CountForeignSlot();

// Asks for a hunt. Until that has ended, only CCSCs are understood.
void mpt_ReportHuntResult(HuntKind hunt, uint16_t channel = 0, uint16_t identity = 0);

void mpt_CheckChan4(uint8_t chan4);  // the low bits of its channel that a site names
void mpt_OnCcsc(const MptFields& fields);
void mpt_OnMark(const MptFields& fields);
void mpt_OnBcastAnnounce(const MptFields& fields);
void mpt_OnBcastWithdraw(const MptFields& fields);
void mpt_OnBcastCallPars(const MptFields& fields);
void mpt_OnBcastRegPars(const MptFields& fields);
void mpt_OnBcastAdjSite(const MptFields& fields);
void mpt_OnBcastVoteNow(const MptFields& fields);
void mpt_OnBcastSys16(const MptFields& fields);
void mpt_OnBcastSys24(const MptFields& fields);
