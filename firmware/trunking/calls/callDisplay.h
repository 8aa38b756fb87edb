// The notices of a trunked call as user interface and API know calls: one record of its parties,
// then how it goes. In PERS.
#pragma once
#include "pers/interface/trunkNotices.h"

// The JobResult::code of a trunked call. Those of conventional channels are JobCode.
enum TrunkJobCode : uint32_t {
    TRUNK_JOB_WILL_CALL_BACK = 1,
    TRUNK_JOB_QUEUED = 2,
    TRUNK_JOB_DIVERTED = 3,
    TRUNK_JOB_CANCELLED = 4,
    TRUNK_JOB_OVER = 5,
    TRUNK_JOB_REPLACED = 6,
    TRUNK_JOB_TIME_OVER = 7,
    TRUNK_JOB_DATA_SENT = 9,
    TRUNK_JOB_STATUS_SENT = 10,
    TRUNK_JOB_DIVERSION_SET = 12,
    TRUNK_JOB_INCOMING_DIVERSIONS_CANCELLED = 13,
    TRUNK_JOB_DIVERSION_CANCELLED = 14,
    TRUNK_JOB_CLEARED = 15,
    TRUNK_JOB_CANCELLING = 16,
    TRUNK_JOB_ABORTED = 20,
    TRUNK_JOB_FAILED = 21,
    TRUNK_JOB_SYSTEM_BUSY = 22,
    TRUNK_JOB_PARTY_BUSY = 23,
    TRUNK_JOB_NO_SERVICE = 24,
    TRUNK_JOB_NOT_SUPPORTED = 25,
    TRUNK_JOB_UNOBTAINABLE = 26,
};

void callDisplay_Register();  // how the user answers a call, and ends it

void callDisplay_Notify(const TrunkOutgoingNotice& notice);
void callDisplay_NotifyEnd(const TrunkIncomingNotice& notice);
void callDisplay_NotifyOther(const TrunkConnectedNotice& notice);

// Tells the signalling the two options that a call with this party has in the directory.
void callMgr_ShowShortIncoming(TrunkAddressParts address, TrunkChoice choice,
                               uint16_t displayFlags);
