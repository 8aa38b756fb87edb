#include "pers/core/supplyFault.h"

#include "cp/task/cpMessages.h"
#include "pers/interface/modeMessages.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t OFF_AFTER_MS = 3000;

constinit struct { SoftTimer* untilOff; } self{};

void postSwitchOff() { osMsg_Call<supplyFault_SwitchOff>(TASK_ID_PERS); }

}  // namespace

void supplyFault_Start() { self.untilOff = osTimer_CreateFunction(postSwitchOff); }

void supplyFault_OnLow() {
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
    if (osTimer_IsRunning(self.untilOff)) return;
    pers_Post(RadioStateNotice{.state = RADIO_SUPPLY_LOW});
    osTimer_Start(self.untilOff, OFF_AFTER_MS);
}

void supplyFault_SwitchOff() { pers_Post(PowerDownRequest{.reason = POWER_DOWN_SUPPLY}); }
