// A trunked DMR call on its payload (traffic) channel (dmrTch_): joins the channel, listens and
// transmits there within the time limits, leaves it, and reports the end. In the CP task.
#pragma once
#include "dmr/formats/dmrCsbk.h"
#include "trunking/system/terminalEvents.h"

enum DmrTchState : uint8_t {
    TCH_IDLE,
    TCH_JOINING,
    TCH_JOIN_WAIT,
    TCH_JOINED,
    TCH_LISTEN_FIRST,  // nothing has been heard of the call yet
    TCH_LISTEN,
    TCH_RECEIVE,
    TCH_TX_START,
    TCH_TX_ACCESS,
    TCH_TX_CONFIRM,  // the talk-permit tone sounds
    TCH_TX_ACTIVE,
    TCH_LEAVING,
    TCH_CLEANUP,
    TCH_LEFT,
    TCH_TX_END_LEAVE,
    TCH_TX_ABORT,  // waits for the start or the end that is under way
    TCH_STOPPED,
    TCH_TX_END,
    TCH_INTERRUPT_LEAVE,
    TCH_INTERRUPT,
    TCH_REJOIN,
    TCH_DISCONNECTED,  // and the site has yet to clear the channel
    TCH_STATES,
};

enum DmrTchEvent : uint8_t {
    TCH_ON_START,
    TCH_ON_MESSAGE_SENT,
    TCH_ON_JOIN_FAILED,
    TCH_ON_NO_SYNC,
    TCH_ON_SYNC,
    TCH_ON_LINK_CLOSED,
    TCH_ON_STOP,
    TCH_ON_TONE_OVER,
    TCH_ON_TX_STARTED,
    TCH_ON_TX_ENDED,
    TCH_ON_TX_FAILED,
    TCH_ON_RELEASE,  // of PTT
    TCH_ON_MAY_TRANSMIT,
    TCH_ON_INTERRUPT,
    TCH_ON_INTERRUPT_OVER,
    TCH_ON_SPEECH,
    TCH_ON_SPEECH_OVER,
    TCH_ON_END_CALL,
    TCH_ON_NEW_CHANNEL,
    TCH_ON_TX_CUT,
    TCH_ON_DONE,  // the state's own step
    TCH_ON_MUST_PROBE,
    TCH_ON_SETTLED,
    TCH_EVENTS,
};

void dmrTch_Start();
void dmrTch_Stop(void (*done)());
void dmrTch_Event(DmrTchEvent event);
DmrTchState dmrTch_State();

void dmrTch_StageCall(const DmrGrant& grant);  // goes to its channel
void dmrTch_OnSignal(int16_t level);           // of the payload channel, in 0.1 dBm
void dmrTch_OnOtherSlot(bool hasSync);
void dmrTch_StopReceiving();  // mutes, and forgets who talked

// --- The end

// By the site, which may name the control channel to return to.
void dmrTch_EndCall(TermClearReason reason, uint16_t nextChannel = 0);
void dmrTch_Release();                 // by this radio
bool dmrTch_EndsAtTimeLimit();         // then it is to be released, though not by the user
void dmrTch_SetOffered(bool offered);  // another call waits for this one's end
// Who is talked to: the call that the radio has come to may be over, and the channel another one's.
void dmrTch_OnPartyHeard(uint32_t party);

// --- The call

const DmrGrant& dmrTch_Call();
bool dmrTch_HasJoined();  // a channel of this call
uint32_t dmrTch_OtherParty();
bool dmrTch_IsOwnCall();
bool dmrTch_IsOwnHelp();     // this radio has called the group for help, perhaps with others
bool dmrTch_IsListenedTo();  // ambient listening: the caller hears this radio unnoticed
bool dmrTch_IsOwnTarget(uint32_t group);
bool dmrTch_IsOwnChannel(uint16_t channelWord);
bool dmrTch_TalksOver();  // PTT doesn't wait for the end of another's speech

bool dmrTch_IsTransmitAllowed();
void dmrTch_SetTransmitAllowed(bool allowed);  // never to those who hear a broadcast
bool dmrTch_LeavesByInterrupt();               // the radio hangs up by way of the control channel
void dmrTch_NoteSiteTold();                    // of that
