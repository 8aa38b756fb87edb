#include "pers/core/supplyLoss.h"

#include "hal/board/rtc.h"
#include "hal/power/standby.h"
#include "platform/osBoot.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t LOOKS_EVERY_MS = 1000;
constexpr int64_t NOTED_EVERY_SECONDS = 59;
constexpr int64_t LONGEST_SECONDS = 75;  // with the minute before it
constexpr int64_t LONGEST_DIP_SECONDS = STANDBY_PASS_MS * STANDBY_LONGEST_DIP_PASSES / 1000;

constexpr int64_t CHIP_BEGINS = 946'684'800;  // 2000

constinit struct {
    bool hasFailed;
    uint8_t users;
    int64_t noted;
    SoftTimer* timer;
} self{};

void save(int64_t lastOn) {
    self.noted = lastOn;
    const Be32 seconds = static_cast<uint32_t>(lastOn);
    persStore_SaveItem(PERS_ITEM_LAST_MINUTE_ON, &seconds, sizeof seconds);
}

// Somebody may have set the clock.
void look() {
    if (self.users == 0) return;
    const int64_t now = rtc_ChipSeconds();
    if (now < self.noted || now >= self.noted + NOTED_EVERY_SECONDS) save(now);
}

}  // namespace

void supplyLoss_Init() {
    self.timer = osTimer_CreateFunction([] { osMsg_Call<look>(TASK_ID_PERS); });
    Be32 last;
    persStore_ReadItem(PERS_ITEM_LAST_MINUTE_ON, &last, sizeof last);
    if (last == 0 || osTask_PersistentAreaKept()) return;
    const int64_t lostFor = rtc_ChipSeconds() - last;
    if (lostFor < 0 || lostFor >= LONGEST_SECONDS) return;
    osTask_NoteRestart();
    self.hasFailed = lostFor < LONGEST_SECONDS - LONGEST_DIP_SECONDS;
}

bool supplyLoss_HasFailed() { return self.hasFailed; }

void supplyLoss_Outlast(SupplyLossUser user, bool isWanted) {
    const uint8_t before = self.users;
    self.users = isWanted ? before | user : before & ~user;
    if ((self.users != 0) == (before != 0)) return;
    save(self.users != 0 ? rtc_ChipSeconds() : 0);
    if (self.users == 0) {
        osTimer_Stop(self.timer);
    } else {
        osTimer_StartPeriodic(self.timer, LOOKS_EVERY_MS);
    }
}

// An engine that starts may take the ignition first, and then the supply. A clock chip that was
// without power, too, begins anew, and must not seem to be a moment later.
void supplyLoss_OnSwitchOff() {
    if (self.users == 0) return;
    self.users = 0;
    osTimer_Stop(self.timer);
    const int64_t lastOn = rtc_ChipSeconds() + LONGEST_DIP_SECONDS - LONGEST_SECONDS;
    save(lastOn >= CHIP_BEGINS ? lastOn : 0);
}
