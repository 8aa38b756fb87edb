// The end of this radio's call while another one talks on its channel, where the site hears no
// disconnect: it is told on the control channel (RQX). So it is where it goes on to call a group
// for help in this radio's name. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptCall.h"

void mpt_InitWithdrawal();
void mpt_NoteHelpOver(MptParty group, bool isSiteTold);
void mpt_ForgetHelp(MptParty group);  // the radio calls it again

void mpt_WithdrawFromCallTo(MptParty called);
void mpt_WithdrawAnswer();  // from the call of another one

void mpt_OnWithdrawalSlot();  // while no call is set up

// False: the site invites to a call for help that is over.
bool mpt_IsInvitationValid(MptParty group, bool isInOwnName);
