// What a site may tell a radio in any phase: go to a channel (GTC, MOVE), register, are you there,
// give your serial number, stop working. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptCall.h"

struct MptGrant {  // of the call
    uint8_t gtcPfix;
    uint8_t callPfix;  // of the calling side
    uint16_t gtcIdent1;
    uint16_t gtcIdent2;
    uint16_t gtcChan;
    bool gtcData;
    uint8_t gtcMatch;    // MptAddrMatch
    uint16_t site;       // that has given it
    bool isReturn;       // its user has just been in this call
    bool mayBeAnothers;  // its channel by now: the radio has been in another call since
};
const MptGrant& mpt_Grant();
void mpt_AnnounceGrant();  // to the user, of a call that nobody has announced

void mpt_InitControl();
void mpt_OnControlMessage();  // the one that has just been received
void mpt_OnRegistrationAloha();
void mpt_OnGtcAmidRegistration();
bool mpt_AsksSerialNumber(const MptFields& ahyc);

// At each slot's end. A group's call may have begun while the radio had a text, a status or another
// call to attend to.
bool mpt_FollowLateGrant();
bool mpt_HasLateGrant();       // of another party than the own request is for
void mpt_ReturnToLateGrant();  // behind a message, unless that is for the same group
void mpt_LookElsewhere();      // behind a silent call, which may go on: then the radio comes back
void mpt_LookForPartner();     // likewise, behind a call between two: he may still talk there
void mpt_ForgetLateGrant();

// The user has left a group's call: its repeated grants don't bring the radio back. One that he has
// begun himself only goes on where somebody talks.
void mpt_RememberGtc(bool goesOn);
void mpt_OnGroupChosen(TrunkAddress group);  // whose call may go on
void mpt_ForgetGtc();
void mpt_ForgetCall();      // the one of this channel is over
void mpt_NoteSilentCall();  // the radio leaves it, and the site perhaps not yet
void mpt_ForgetKeptCall();  // the one that a restart would lead back to
