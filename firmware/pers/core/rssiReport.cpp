#include "pers/core/rssiReport.h"

#include "cp/speaker/rxUnmute.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/interface/networkMessages.h"
#include "platform/osTimer.h"
#include "rf/receiver/rxLevel.h"
#include "rf/transmitter/txSupervision.h"

namespace {

constexpr uint32_t PERIOD_MS = 500;
constexpr uint32_t SOON_MS = 50;
constexpr int16_t NO_LEVEL = -1300;  // 0.1 dBm

enum SignalFlags : uint8_t { SIGNAL_BUSY = 1, SIGNAL_HEARD = 2 };

constinit struct {
    int16_t level = NO_LEVEL;  // of the DMR channel in use, if valid
    bool valid;
    uint8_t flags;
    SoftTimer* period;
    SoftTimer* soon;
} self{};

void report() {
    const bool given = self.valid && self.level != NO_LEVEL;
    const int16_t level = given ? self.level : rx_GetLastLevel();
    RadioStatus status{.mode = 1,
                       .rssiValid = 1,
                       .rssi = static_cast<int16_t>(level / 10),
                       .quality = txSup_GetPowerValue(),
                       .flags = self.flags};
    status.label.set("RSSI");
    pers_PostRequest1c83(status);
}
void postReport() { osMsg_Call<report>(TASK_ID_PERS); }

void setFlag(SignalFlags flag, bool on) {
    self.flags = on ? self.flags | flag : self.flags & ~flag;
    if (!self.soon || osTimer_IsRunning(self.soon)) return;
    osTimer_Start(self.soon, SOON_MS);
    osTimer_StartPeriodic(self.period, PERIOD_MS);
}

void setLevel(int16_t level, bool valid) {
    self.level = level;
    self.valid = valid;
}
void postLevel(int16_t level, bool valid) { osMsg_Call<setLevel>(TASK_ID_PERS, level, valid); }

void setHeard(bool heard) { setFlag(SIGNAL_HEARD, heard); }
void postHeard(bool heard) { osMsg_Call<setHeard>(TASK_ID_PERS, heard); }

}  // namespace

void rssiRep_Start() {
    if (!self.period) {
        self.period = osTimer_CreateFunction(postReport);
        self.soon = osTimer_CreateFunction(postReport);
    }
    rxUnmute_AddListener(postHeard);
    dmrConv_SetSignalListener(postLevel);
    osTimer_StartPeriodic(self.period, PERIOD_MS);
}

void rssiRep_SetBusy(bool busy) { setFlag(SIGNAL_BUSY, busy); }
