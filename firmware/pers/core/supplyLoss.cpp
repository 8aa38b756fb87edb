#include "pers/core/supplyLoss.h"

#include "hal/board/rtc.h"
#include "platform/osBoot.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t NOTED_EVERY_MS = 60'000;
constexpr int64_t LONGEST_SECONDS = 75;  // with the minute before it

constinit struct {
    uint8_t users;
    SoftTimer* minute;
} self{};

void note() {
    const Be32 seconds = self.users != 0 ? static_cast<uint32_t>(rtc_Now()) : 0;
    persStore_SaveItem(PERS_ITEM_LAST_MINUTE_ON, &seconds, sizeof seconds);
}

}  // namespace

void supplyLoss_Init() {
    self.minute = osTimer_CreateFunction([] { osMsg_Call<note>(TASK_ID_PERS); });
    Be32 last;
    persStore_ReadItem(PERS_ITEM_LAST_MINUTE_ON, &last, sizeof last);
    const int64_t lostFor = rtc_Now() - last;
    const bool wasShort = last != 0 && lostFor >= 0 && lostFor < LONGEST_SECONDS;
    if (!osTask_PersistentAreaKept() && wasShort) osTask_NoteRestart();
}

void supplyLoss_Outlast(SupplyLossUser user, bool isWanted) {
    const uint8_t before = self.users;
    self.users = isWanted ? before | user : before & ~user;
    if ((self.users != 0) == (before != 0)) return;
    note();
    if (self.users == 0) {
        osTimer_Stop(self.minute);
    } else if (rtc_Now() >= 0) {
        osTimer_StartPeriodic(self.minute, NOTED_EVERY_MS);
    }
}

void supplyLoss_OnSwitchOff() {
    supplyLoss_Outlast(SUPPLY_LOSS_EMERGENCY, false);
    supplyLoss_Outlast(SUPPLY_LOSS_ALARM, false);
}
