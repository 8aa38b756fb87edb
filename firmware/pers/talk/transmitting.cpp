#include "pers/talk/transmitting.h"

#include <utility>

#include "cp/scan/scanList.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/lowPower.h"
#include "pers/channel/scanControl.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/talkKeys.h"
#include "platform/osTimer.h"
#include "storage/config/dbGet.h"
#include "storage/files/smlogRecords.h"

namespace {

constexpr uint32_t HOLD_MS = 50;
constexpr uint32_t LOCK_SETTLES_MS = 50;
constexpr uint32_t EDIT_GUARD_MS = 100;

constinit struct {
    bool transmits;
    bool pending;  // it is about to
    uint8_t value;
    SoftTimer* hold;

    bool locked = true;
    SoftTimer* lockReport;

    struct {
        bool pending;  // its guard runs
        bool waits;    // for the CP task
        ScanMembersRequest request;
        uint32_t result;
        SoftTimer* guard;
    } edit;
} self{};

void tellTransmit(TransmitState state, uint8_t profile) {
    pers_PostRequest1c72(REQUESTER_UI,
                         TransmitNotice{.profile = profile, .on = state, .value = self.value});
}

// --- The end of a transmission, which many wait for

void endEmergencyTransmission() {
    emergencyChannel_OnHostReady();
    emergency_OnNoTransmitter();
}

void persAct_OnActivityEnded() {
    self.value = 0;
    chanLevel_Resume();
    if (pers_AreBothFlagsSet()) endEmergencyTransmission();
    persRxOverride_Resend();
    pers_RunPendingRelease();
    pers_RetryAbortedActivity();
    persScan_OnTransmitterFree();
    pers_RaiseIndication(INDICATION_TX_OFF);
    tellTransmit(TRANSMIT_OFF, limitMode_IsOn());
}

// --- About to transmit

void persAct_OnHoldTimer() {
    if (!std::exchange(self.pending, false)) return;
    osTimer_Delete(&self.hold);
    if (!self.transmits) persAct_OnActivityEnded();
}
void postHoldTimer() { osMsg_Call<persAct_OnHoldTimer>(TASK_ID_PERS); }

void persAct_OnRequestPending(uint8_t profile) {
    if (self.transmits) return;
    if (!self.hold) self.hold = osTimer_CreateFunction(postHoldTimer);
    osTimer_Start(self.hold, HOLD_MS);
    self.value = 0;
    self.pending = true;
    tellTransmit(TRANSMIT_ON, profile);
}

// --- The synthesizer's lock

void diag_ReportCondition() {
    if (!self.lockReport) return;
    osTimer_Delete(&self.lockReport);
    diag_Report(self.locked);
}
void diag_PostConditionReport() { osMsg_Call<diag_ReportCondition>(TASK_ID_PERS); }

// --- Changes of scan lists

bool isEditable(uint16_t list) {
    return list < paramDb_RecordCount(table_scanList) &&
           paramDb_ReadField(scanList_editable, list) != 0;
}

void answerEdit(const ScanMembersRequest& request, uint32_t result) {
    pers_NoticeScanState(pers_RequesterOf(request), request.list, result, request.operation);
}

void onEdited(uint32_t result) {
    if (!std::exchange(self.edit.waits, false)) {
        sysErr_Record(247, result);
        return;
    }
    self.edit.result = result;
    answerEdit(self.edit.request, result);
}

// A running scan begins anew with the changed list.
void onEditGuard() {
    if (!std::exchange(self.edit.pending, false)) return;
    osTimer_Delete(&self.edit.guard);
    const ScanMembersRequest& request = self.edit.request;
    if (persScan_IsActive() && persScan_ActiveList() == request.list &&
        scanEdit_HasChanged(self.edit.result)) {
        persScan_RequestStart(pers_RequesterOf(request), request.list, nullptr, true);
    }
}
void postEditGuard() { osMsg_Call<onEditGuard>(TASK_ID_PERS); }

}  // namespace

void persAct_Reset() {
    self.transmits = self.pending = false;
    self.value = 0;
}
bool pers_IsChannelActivityOn() { return self.transmits || self.pending; }
void persAct_PostRequestPending(uint8_t profile) {
    osMsg_Call<persAct_OnRequestPending>(TASK_ID_PERS, profile);
}

void persAct_OnEvent0c00() {
    if (linkSlot_AnyBusy()) tellTransmit(TRANSMIT_TIME_NEARLY_OVER, 0);
}
void persAct_OnEvent0c02() {
    linkSlot_BlockClasses(KEY_CLASS_TIMEOUT);
    linkSlot_UnblockClasses(KEY_CLASS_TIMEOUT);
}
void persAct_OnEvent0c03(const TxLockout& event) {
    switch (event.phase) {
        case TX_LOCKOUT_BEGINS:
            return linkSlot_BlockClasses(KEY_CLASS_LOCKOUT);
        case TX_LOCKOUT_ENDS:
            return linkSlot_UnblockClasses(KEY_CLASS_LOCKOUT);
    }
    sysErr_FatalStop(event.phase);
}

void persAct_OnActivityStarted(const TxOn& event) {
    const uint8_t profile = limitMode_IsOn() ? 1 : event.atConfiguredPower;
    self.transmits = true;
    self.value = event.value;
    persAct_OnHoldTimer();
    chanLevel_Suspend();
    emergRepeat_Pause();
    tellTransmit(TRANSMIT_ON, profile);
}
void persAct_OnActivityStopped() {
    self.transmits = false;
    if (!self.pending) persAct_OnActivityEnded();
}

void diag_Report(bool locked) {
    pers_PostRequest1c86(
        NetworkState{.state = locked ? NETWORK_SYNTH_LOCKED : NETWORK_SYNTH_OUT_OF_LOCK});
    smlog_WriteDiagnostics(locked ? DIAGNOSTICS_LOCKED : DIAGNOSTICS_OUT_OF_LOCK);
}

void diag_OnConditionEvent(bool locked) {
    if (std::exchange(self.locked, locked) == locked) return;
    if (self.lockReport) return osTimer_Delete(&self.lockReport);  // it didn't last
    self.lockReport = osTimer_CreateFunction(diag_PostConditionReport);
    osTimer_Start(self.lockReport, LOCK_SETTLES_MS);
}

void recQuery_Start(const ScanMembersRequest& request) {
    if (!isEditable(request.list)) return answerEdit(request, SCAN_EDIT_NOT_ALLOWED);
    if (self.edit.pending && request.list != self.edit.request.list) {
        return answerEdit(request, SCAN_EDIT_BUSY);
    }
    self.edit.pending = true;
    self.edit.request = request;
    if (std::exchange(self.edit.waits, true)) {
        sysErr_Record(247, request.list);
    } else {
        convScanList_PostEdit({
            .list = request.list,
            .channel = request.channel,
            .operation = request.operation,
            .done = [](uint32_t result) { osMsg_Call<onEdited>(TASK_ID_PERS, result); },
        });
    }
    if (!self.edit.guard) self.edit.guard = osTimer_CreateFunction(postEditGuard);
    osTimer_Start(self.edit.guard, EDIT_GUARD_MS);
}

void recQuery_AnswerRecordInfo(const ScanListQuery& query) {
    const uint16_t list = query.list;
    ScanListInfo info{.list = list, .value = query.value};
    if (isEditable(list)) {
        const uint32_t mode = paramDb_ReadField(scanList_mode, list);
        const bool needsOne =
            mode != SCAN_LIST_MODE_BY_NOBODY && paramDb_ReadField(scanList_withSelected, list) != 0;
        const uint16_t members = dbGet_Field1019Pair(list);
        info.editable = true;
        info.ownMembers = mode != SCAN_LIST_MODE_WITH_CHANNEL_LIST;
        info.hasRoom = members < paramDb_ReadField(scanList_regionSize, list);
        info.canSpareOne = members > (needsOne ? 1 : 2);
        info.choosesPriority1 =
            paramDb_ReadField(scanList_priority1, list) == SCAN_LIST_PRIORITY1_OTHER_FIXED;
        info.choosesPriority2 =
            paramDb_ReadField(scanList_priority2, list) == SCAN_LIST_PRIORITY2_OTHER_FIXED;
        info.choosesTalkChannel =
            paramDb_ReadField(scanList_talkOn, list) == SCAN_LIST_TALK_ON_TALK_CHANNEL;
    }
    pers_PostFor(pers_RequesterOf(query), info);
}
