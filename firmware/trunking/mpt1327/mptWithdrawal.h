// The end of this radio's call for help to a group. While others talk on the call's channel, the
// site is told on the control channel (RQX), as it is where it goes on to call everybody in this
// radio's name. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptCall.h"

void mpt_InitWithdrawal();
void mpt_NoteHelpOver(MptParty group, bool isSiteTold);
void mpt_ForgetHelp(MptParty group);  // the radio calls it again

void mpt_OnWithdrawalSlot();  // while no call is set up
void mpt_EndWithdrawal();

// False: the site invites to a call for help that is over.
bool mpt_IsInvitationValid(MptParty group, bool isInOwnName);
