#include "trunking/calls/txHold.h"

#include "cp/task/stunKill.h"
#include "pers/core/everyMode.h"
#include "platform/osTimer.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

enum HoldState : uint32_t { HOLD_IDLE, HOLD_ARMED, HOLD_KEYED, HOLD_ENDED, HOLD_CLEARED };

constinit struct {
    HoldState state;
    SoftTimer* timer;
} self{};

void tell(bool begins) {
    const UnitChange change = begins ? UNIT_BEGINS : UNIT_ENDS;
    sysman_SendUnitNotice(pers_OwnRequester(),
                          {.subject = UNIT_LISTENED_TO, .value = change, .secondValue = change});
}

void txHold_End() {
    self.state = HOLD_ENDED;
    osTimer_Stop(self.timer);
    // The user may hold another key, and talk on, unless the radio is disabled.
    txKey_End(radioSvc_IsStunnedOrKilled() ? TALK_KEY_NONE : TALK_KEY_MICROPHONE);
}

void txHold_OnTimer() {
    if (self.state != HOLD_KEYED || osTimer_IsRunning(self.timer)) return;
    txHold_End();
    tell(false);
}

void key() {
    self.state = HOLD_KEYED;
    txKey_Request(TALK_KEY_MICROPHONE, TX_KEY_OF_RADIO);
    if (!self.timer) {
        self.timer = osTimer_CreateFunction([] { osMsg_Call<txHold_OnTimer>(TASK_ID_PERS); });
    }
    osTimer_Start(self.timer, tcfg_GetHoldTimeMs());
}

bool endsCall(TrunkEvent event) {
    return event == TRUNK_EVENT_SETUP ||
           (event >= TRUNK_EVENT_FAILED && event != TRUNK_EVENT_DIVERTED &&
            event != TRUNK_EVENT_EMERGENCY_OVER);
}

}  // namespace

void txHold_Arm() {
    self.state = HOLD_ARMED;
    tell(true);
}

void txHold_OnEvent(TrunkEvent event) {
    if (endsCall(event)) {
        if (self.state == HOLD_KEYED) txHold_End();
        self.state = HOLD_IDLE;
    }
    const bool isOnChannel = event == TRUNK_EVENT_ON_CHANNEL || event == TRUNK_EVENT_MAY_TALK;
    if (isOnChannel && self.state == HOLD_ARMED) key();
}

void txHold_OnHoldChange(CallActivity transmitting) {
    if (transmitting != CALL_ACTIVITY_OFF && transmitting != CALL_ACTIVITY_REFUSED) return;
    if (self.state == HOLD_KEYED) txHold_End();
    if (self.state != HOLD_ENDED) return;
    self.state = HOLD_CLEARED;
    callMgr_OpClear();
}
