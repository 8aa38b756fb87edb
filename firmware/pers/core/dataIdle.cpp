#include "pers/core/dataIdle.h"

#include <utility>

#include "cp/task/radioEvents.h"
#include "pers/core/persEvents.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "platform/osTimer.h"
#include "settings/ports.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr uint32_t OFF_MS = 70'000, COMES_BACK_MS = 180'000;
constexpr int ERROR_NO_LISTENER = 90;

constinit struct {
    uint32_t idleMs;
    bool flag;
    bool isWatching;  // the link isn't up
    bool isIdle;
    bool hasSwitchedOff;
    SoftTimer* idle;
    SoftTimer* off;
} self{};

void setOutput(bool on) {
    pers_PostRequest1c9c(OutputRequest{.function = OUTPUT_FN_DATA_TERMINAL, .active = on});
}

void tell(RadioState state) { pers_Post(RadioStateNotice{.state = state, .value = self.flag}); }

bool dataIdle_StartIdle(uint32_t ms) {
    if (osTimer_IsRunning(self.off) || osTimer_IsRunning(self.idle)) return false;
    self.isWatching = true;
    osTimer_Start(self.idle, ms);
    return true;
}

void dataIdle_Rearm() {
    if (dataIdle_StartIdle(COMES_BACK_MS)) setOutput(true);
}

void onOffOver() {
    if (self.isWatching) dataIdle_Rearm();
}

void dataIdle_OnIdleExpired() {
    if (!self.isWatching) return;  // the link has overtaken the timer
    if (!std::exchange(self.isIdle, true)) tell(RADIO_DATA_IDLE);
    if (std::exchange(self.hasSwitchedOff, true))
        return osMsg_SendEvent(TASK_ID_PERS, PERS_DATA_IDLE);
    osTimer_Start(self.off, OFF_MS);
    setOutput(false);
}

void onLinkUp() {
    osTimer_Stop(self.idle);
    osTimer_Stop(self.off);
    if (self.isIdle) tell(RADIO_DATA_BUSY);
    self.isWatching = self.isIdle = self.hasSwitchedOff = false;
    setOutput(true);
}

void dataIdle_OnEvent(RadioEvent event) {
    if (event == RADIO_EVENT_LINK_LOST) dataIdle_StartIdle(self.idleMs);
    if (event == RADIO_EVENT_LINK_WAITS) dataIdle_Rearm();
    if (event == RADIO_EVENT_LINK_SET_UP) onLinkUp();
}

}  // namespace

void dataIdle_Init() {
    self.idleMs = paramDb_ReadOr(dataPort_idleSeconds, 0) * 1000;
    self.flag = paramDb_ReadOr(dataPort_idleFlag, 0) == 1;
    if (self.idleMs == 0) return;
    self.idle = osTimer_CreateFunction([] { osMsg_Call<dataIdle_OnIdleExpired>(TASK_ID_PERS); });
    self.off = osTimer_CreateFunction([] { osMsg_Call<onOffOver>(TASK_ID_PERS); });
    if (!radioSvc_AddEventListener(
            [](RadioEvent event) { osMsg_Call<dataIdle_OnEvent>(TASK_ID_PERS, event); })) {
        sysErr_Record(ERROR_NO_LISTENER);
    }
}
