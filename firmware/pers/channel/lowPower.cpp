#include "pers/channel/lowPower.h"

#include <utility>

#include "cp/channel/channelParams.h"
#include "pers/core/persNotices.h"
#include "pers/lines/functionSwitch.h"

namespace {

constinit struct { bool on; } self{};

void apply(bool on) {
    self.on = on;
    if (on) {
        txPower_LimitOn();
    } else {
        txPower_LimitOff();
    }
}

}  // namespace

void limitMode_Init(bool on) {
    apply(on);
    if (on) osMsg_SendEvent(TASK_ID_PERS, NOTICE_POWER_LIMITED);
}

void limitMode_Set(bool on) {
    pers_PostIndicationEvent(FUNCTION_LOW_POWER, on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 0, 1);
    apply(on);
}
void limitMode_Toggle() { limitMode_Set(!self.on); }

void limitMode_OnCpEvent(bool isToBeShown) {
    if (!std::exchange(self.on, false)) return;
    pers_PostIndicationEvent(FUNCTION_LOW_POWER, FUNCTION_IS_OFF, 0, isToBeShown);
}

bool limitMode_IsOn() { return self.on; }
