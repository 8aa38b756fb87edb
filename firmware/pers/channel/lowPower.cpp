#include "pers/channel/lowPower.h"

#include <utility>

#include "cp/channel/channelParams.h"
#include "pers/core/persNotices.h"
#include "pers/lines/functionSwitch.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"

namespace {

constinit struct { bool on; } self{};

enum KeptLimit : uint8_t { NEVER_CHOSEN, WAS_OFF, WAS_ON };
uint8_t& kept() { return osTask_PersistRecord().lowPower; }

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
    if (!osTask_HasRestarted()) kept() = NEVER_CHOSEN;
    if (kept() != NEVER_CHOSEN) on = kept() == WAS_ON;  // before the engine's start
    apply(on);
    if (on) osMsg_SendEvent(TASK_ID_PERS, NOTICE_POWER_LIMITED);
}

void limitMode_Set(bool on) {
    pers_PostIndicationEvent(FUNCTION_LOW_POWER, on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 0, 1);
    apply(on);
    kept() = on ? WAS_ON : WAS_OFF;
}
void limitMode_Toggle() { limitMode_Set(!self.on); }

void limitMode_OnCpEvent(bool isToBeShown) {
    if (!std::exchange(self.on, false)) return;
    kept() = WAS_OFF;
    pers_PostIndicationEvent(FUNCTION_LOW_POWER, FUNCTION_IS_OFF, 0, isToBeShown);
}

bool limitMode_IsOn() { return self.on; }
