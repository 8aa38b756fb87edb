// Tells the user interface who calls, or whom the radio calls (callPres_): names from the tables
// and directories, and how the call is to be shown. In the task PERS.
#pragma once
#include "pers/calls/callRecords.h"
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"

void callPres_BuildCallRecord(const ReceivedCallRecord& call, CallType callType,
                              bool opensByItself);
void callPres_FromCallEvent(const ReceivedCallRecord& call);  // who talks, or is overheard
void callPres_ShowOutgoing(const SignallingItem& item);
void callPres_NameCalled(const SignallingItem& item, PartyRecord& called);
void callPres_PostSlotNotice(Requester requester, const CallAnswer& answer);

// What becomes of a received call.
void callPres_NotifyPresented();
void callPres_NotifyUserRequest();
void callPres_NotifyClosed();
void callPres_NotifyLost();
void callPres_NotifyOver(bool releasesLock);
void callPres_PostOver(bool releasesLock);

// --- Names. Each is empty where there is none.

CountedText<99> callPres_SlotAlias(uint16_t profile, uint8_t level);
CountedText<99> callPres_NameOfUnit(uint32_t unit, uint16_t profile);
CountedText<99> callPres_NameOfCaller(const ReceivedCallRecord& call);
CountedText<35> callPres_AddressText(const ReceivedCallRecord& call);  // the caller's
uint32_t callPres_NumberOf(const CallAddress& address);                // 0: it is no number

constexpr bool callPres_IsSpecialId(uint32_t unit) {  // a telephone, behind a DMR gateway
    return unit >= 0xFFFEE0 && unit <= 0xFFFEEF;
}
