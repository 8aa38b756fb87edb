// What happens to a trunked DMR call on its payload channel (dmrTch_): the site's grants, clears
// and protections, the user's PTT, and his wish to interrupt the talker. In the CP task.
#pragma once
#include "dmr/formats/dmrCsbk.h"
#include "trunking/system/huntCallEvents.h"

// --- From the site

void dmrTch_OnGrant(const DmrGrant& grant);
void dmrTch_OnClear(const DmrClear& clear);
void dmrTch_OnAhoy(const DmrAhoy& ahoy);
void dmrTch_OnProtect(const DmrProtect& protect);
void dmrTch_OnRcCommand(uint8_t command);
void dmrTch_OnInterruptAck(const DmrAck& ack);

// --- From the user

enum DmrPtt : uint32_t { DMR_PTT_PRESS, DMR_PTT_RELEASE, DMR_PTT_DTMF_BEGINS, DMR_PTT_DTMF_ENDS };
constexpr bool dmrTch_IsPress(DmrPtt ptt) {
    return ptt == DMR_PTT_PRESS || ptt == DMR_PTT_DTMF_BEGINS;
}
bool dmrTch_PttRequest(DmrPtt ptt);  // false: refused, and the call manager has been told
bool dmrTch_IsPttDown();
bool dmrTch_CallEnds();  // a key that is pressed now begins the next one
bool dmrTch_NeedsPermitTone();

void dmrTch_InterruptRequest();
bool dmrTch_TxRequestPending();
// Any task: whether this radio may interrupt, and whether it gives way when it is only asked to.
void dmrTch_SetInterruptOptions(bool enabled, bool givesWay);

// --- For the machine

DmrRandRequest dmrTch_EndRequest();  // has the site end the call, present or latest
void dmrTch_KeepPtt();  // the call ends before he is heard: a held key begins the next one
void dmrTch_ResetPermission(CallActivity answerToPtt);  // if he still waits to talk
void dmrTch_OnJoined(bool again);
void dmrTch_OnChannelLeft();
void dmrTch_FinishTxRequest(InterruptNotice result);  // if one is pending

void dmrTch_StartInterruptCall();
void dmrTch_EndInterruptCall();
void dmrTch_WithdrawInterruptCall();  // back to the call without waiting for the site
