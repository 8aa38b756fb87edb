// What a DMR control channel asks of a radio that has no call (dmrIdle_): calls, statuses and polls
// by C_AHOY, and the grants of its groups. In the CP task.
#pragma once
#include "dmr/calls/dmrCallListeners.h"

void dmrIdle_OnVoiceGrant(const DmrGrant& grant);
void dmrIdle_OnDataGrant(const DmrGrant& grant);
void dmrIdle_OnAhoy(const DmrAhoy& ahoy);
// A message, or a question that the radio answers by itself: they come beside its calls, too.
bool dmrIdle_NeedsNoCall(const DmrAhoy& ahoy);

// A call for a user who takes none, or none at once. Its caller is told so.
bool dmrIdle_TurnsAway(const DmrAhoy& ahoy);
// Amid a call or request of his own he only hears of somebody in need.
bool dmrIdle_IsUnwanted(const DmrGrant& grant);

bool dmrIdle_AcceptOffer(DmrOfferKind kind);
void dmrIdle_AnswerOffer(DmrOfferKind kind, DmrReason reason);
void dmrIdle_OnAck(const DmrAck& ack);
void dmrIdle_Leave();  // for a call
void dmrIdle_Stop();

// Where the site hasn't heard the end of an emergency, it goes on to call everybody in this radio's
// name, at the latest when nobody else needs help. It is told then, or before if the radio knows.
void dmrIdle_NoteOwnHelpOver(uint32_t group, bool isSiteTold);
void dmrIdle_ForgetOwnHelp();  // the radio calls for help again

// The radio has left its call where the site didn't hear it: the other one would be alone there.
void dmrIdle_EndLeftCall();

// The group that the radio has asked for talks already: it joins.
void dmrIdle_PostGrantCheck(const DmrGrant& grant);

// The user has left this call, and isn't drawn in again while the site repeats its grant.
void dmrIdle_RememberGroupCall(const DmrGrant& grant);
void dmrIdle_ForgetLeftCallOf(uint32_t group);
void dmrIdle_ForgetLeftHelp();  // he has talked to somebody since, maybe because of it
bool dmrIdle_StaysOutOf(const DmrGrant& grant);  // it is such a repeat

void dmrIdle_TellThatCallGoesOn(const DmrGrant& grant);  // of the chosen group
