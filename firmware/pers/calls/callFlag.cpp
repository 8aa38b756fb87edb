#include "pers/calls/callFlag.h"

#include <utility>

#include "pers/calls/receivedCall.h"
#include "pers/channel/scanControl.h"
#include "pers/interface/callMessages.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/talkKeys.h"

namespace {

constinit struct {
    bool active;
    bool opensMonitor;
} self{};

void callFlag_End(bool closesMonitor, bool byUser, bool evenIfRinging) {
    const bool wasActive = std::exchange(self.active, false);
    linkCall_ClearActive();
    sendJob_OnNormalTimer();
    linkSlot_SetModeBits(KEY_MODE_WITHOUT_CALL);
    if (closesMonitor) chanLevel_Close(MONITOR_FOR_CALL, byUser);
    if (!wasActive) return;
    persScan_LetGo(HELD_BY_CONVERSATION);
    if (evenIfRinging || !rxCall_IsInCall()) {
        pers_PostResultNotice({.result = {JOB_CLEARED, JOB_CALL_OVER, !byUser}});
    }
    // Whoever has waited for that may already show the next call.
    if (!self.active) pers_RaiseIndication(INDICATION_CALL_ENDED);
}

}  // namespace

void callFlag_Set(bool opensMonitor) {
    self.active = true;
    self.opensMonitor = opensMonitor;
    linkSlot_ClearModeBits(KEY_MODE_WITHOUT_CALL);
    if (!opensMonitor) return;
    chanLevel_Open(MONITOR_FOR_CALL);
    // Else a scan would leave whoever pauses for longer than between overs.
    persScan_Hold(HELD_BY_CONVERSATION);
}
bool callFlag_IsActive() { return self.active; }
bool pers_IsInAnyCall() { return self.active || rxCall_IsInCall() || sendJob_IsInCall(); }
bool callFlag_OpensMonitor() { return self.active && self.opensMonitor; }

void callFlag_EndWithValue(bool byUser) { callFlag_End(true, byUser, true); }
void callFlag_EndNow(bool evenIfRinging) { callFlag_End(true, false, evenIfRinging); }
void callFlag_EndIfSet() { callFlag_End(self.active, false, true); }
