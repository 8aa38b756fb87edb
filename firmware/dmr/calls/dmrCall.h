// The calls of trunked DMR (tier III, ETSI TS 102 361-4): in which phase the radio is, and the
// router that hands each received message to that phase's handler. In the CP task.
#pragma once
#include "dmr/formats/dmrCodes.h"
#include "dmr/formats/dmrCsbk.h"
#include "dmr/formats/dmrUdt.h"
#include "trunking/system/signallingOps.h"
#include "trunking/system/terminalEvents.h"

void dmrCall_Start(const SignallingStartParams& params);
void dmrCall_Stop(SignallingStop reason, void (*done)());
void dmrCall_OnNewSite();    // it knows nothing of a call that the former one was setting up
void dmrCall_OnSiteAgain();  // this one, or one that shares its registrations, may know of it
void dmrCall_OnFadeOver();   // this one has it still

// --- What is received

void dmrCall_Route(uint16_t channelWord, const DmrMsg& message);
void dmrCall_DeliverLc(const DmrMsg& linkControl);
void dmrCall_DeliverRcCommand(uint8_t command);      // of the reverse channel
void dmrCall_DeliverToSlot1(const DmrGrant& grant);  // as a voice grant that means this radio

// --- Phases

enum DmrCallPhase : uint32_t {
    DMR_CALL_INACTIVE,
    DMR_CALL_OUTGOING,
    DMR_CALL_INCOMING,
    DMR_CALL_PAYLOAD,
    DMR_CALL_TX_INTERRUPT,  // back on the control channel, to ask that the talker be stopped
    DMR_CALL_STOPPED,
};
DmrCallPhase dmrCall_GetPhase();
bool dmrCall_IsStopped();  // any task
void dmrCall_SetPhase(DmrCallPhase phase);
// False: the call manager has been asked to try again later.
[[nodiscard]] bool dmrCall_CanStartProcedure();

enum DmrPhaseEvent : uint32_t {
    DMR_PHASE_VOICE_REQUEST,  // these two with the C_AHOY that dmrCall_LastRequest has
    DMR_PHASE_DATA_REQUEST,
    DMR_PHASE_FAILED,  // no call has come of it
    DMR_PHASE_VOICE_GRANT,
    DMR_PHASE_DATA_GRANT,
    DMR_PHASE_DONE,
    DMR_PHASE_LEFT_FOR_OFFER,  // the radio stays in a call, for another one follows
    DMR_PHASE_GROUP_TALKS,     // the wanted group has a call already
    DMR_PHASE_JOINED,
    DMR_PHASE_INTERRUPTS,
    DMR_PHASE_NOT_STARTED,  // only for the listeners
};
// Grants come with their grant; the end of a call may name a control channel to return to.
void dmrCall_Event(DmrPhaseEvent event, const DmrGrant* grant = nullptr, uint16_t nextChannel = 0);

// Ends what hasn't ended by itself within 3 s.
void dmrCall_StartGuard();
void dmrCall_StopGuard();

// --- What the phases share

bool dmrCall_IsDuplicate(const DmrAck& ack);  // of the last one, within 90 ms

void dmrCall_SetLastRequest(const DmrAhoy& request);
const DmrAhoy& dmrCall_LastRequest();
void dmrCall_SetPendingCall(const DmrGrant& grant);  // offered, and not yet taken
const DmrGrant& dmrCall_PendingCall();

// A call that the user has missed, unless he takes part in it.
void dmrCall_SetPendingIndication(TrunkAddress caller, uint16_t callFlags);
void dmrCall_ClearPendingIndication();
bool dmrCall_SendPendingIndication();  // false: there is none

// For the call manager.
void dmrCall_SendMissedCall(TrunkAddress caller, uint16_t callFlags);
void dmrCall_SendNoMissedCall();  // nobody is to be called back
void dmrCall_SendCleared(TermClearReason reason);

void dmrCall_SetOptionByte(uint8_t options);  // of the radio's own voice request
bool dmrCall_OptionBit6();                    // the call is to stay silent

TrunkAddress dmrCall_Address(uint32_t value);  // in the system's numbering
uint32_t dmrCall_OwnUnit();
