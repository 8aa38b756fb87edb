#include "hal/controls/ioLoHp.h"

#include "hal/board/adc.h"
#include "hal/board/boardPorts.h"
#include "hal/board/rtc.h"
#include "hal/controls/accessory.h"
#include "hal/controls/boardInputs.h"
#include "hal/controls/motion.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspHealth.h"
#include "hal/power/boardStart.h"
#include "hal/power/standby.h"
#include "hal/power/watchdog.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/serviceMessages.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t PASSES_TO_WAKE = 10;
constexpr uint32_t PASS_MS = 50;
constexpr uint32_t PASSES_BETWEEN_DSP_CHECKS = 20;

// Marks of a key that comes from the board.
constexpr uint8_t KEY_SENDER_UNIT = 3;
constexpr uint8_t KEY_SENDER_HOST = 1;

constinit struct { bool (*startReceiverControl)(); } self{};

void setClockOfErrorLog() {
    const int64_t seconds = rtc_Now();
    if (seconds < 0) return;
    sysErr_LogSetClock(osClock_Microseconds(), static_cast<uint32_t>(seconds));
}

void onTalkInput(uint32_t active) {
    TalkRequest request{};
    request.released = active == 0;
    request.source = TALK_KEY_ACCESSORY;
    pers_Post(request);
    if (active == 0) dsp_Cmd89();
}

void startAnew() {
    osTask_SetBootArgument(0);
    osTask_RestartToBootLoader();
}
// An emergency button wakes it as it does a radio that has been switched off.
void wakeByLine() {
    osTask_SetWokenByLine(true);
    startAnew();
}
// What was to go on behind a moment without power is over.
void countAsSwitchedOff() {
    osTask_NoteSwitchedOff();
    startAnew();
}

void waitForPower() {
    uint32_t activePasses = 0;
    for (uint32_t pass = 0; !hal_MayStart(); pass++) {
        if (pass == STANDBY_LONGEST_DIP_PASSES && osTask_HasRestarted()) countAsSwitchedOff();
        hal_PowerHoldOff();
        wdog_ReloadHardwareWatchdog();
        inp_Poll();
        osTask_SleepMs(STANDBY_PASS_MS);
        adc_ScanCached(false);
        activePasses = standby_IsEmergencyLineActive() ? activePasses + 1 : 0;
        if (activePasses > PASSES_TO_WAKE && hal_SupplyNormalStrict()) wakeByLine();
    }
    hal_PowerHoldOn();
}

void checkDsp(uint32_t pass) {
    const uint32_t phase = pass % PASSES_BETWEEN_DSP_CHECKS;
    if (phase == 0 && pass != 0) dsp_PostLoadCheck();
    if (phase == PASSES_BETWEEN_DSP_CHECKS / 2) dsp_PostStackCheck();
}

}  // namespace

void ioLoHp_SetStartHook(bool (*startReceiverControl)()) {
    self.startReceiverControl = startReceiverControl;
}

void ioLoHp_Init() {
    setClockOfErrorLog();
    adc_Init();
    adc_ScanCached(false);
    if (self.startReceiverControl != nullptr && !self.startReceiverControl()) sysErr_Record(126);
    acc_Init();
    onTalkInput(acc_SetSlotCallback(ACCESSORY_TALK, onTalkInput));
    inp_Init();
    sel_Init();
    btPower_Init();
}

void ioLoHp_Loop() {
    waitForPower();
    for (uint32_t pass = 0;; pass++) {
        osTask_SleepMs(PASS_MS);
        osTimer_PurgeDeleted();
        // The transmitter's supervision measures more often, where there is one.
        if (self.startReceiverControl == nullptr) adc_ScanCached(false);
        acc_Poll();
        checkDsp(pass);
        inp_Poll();
        tilt_Step();
        rtc_Keeper();
    }
}

void ioLoHp_PostAvailabilityNotice(uint32_t available, uint32_t firstWord) {
    AvailabilityNotice notice{};
    notice.firstWord = firstWord;
    notice.available = available;
    const uint32_t mode = paramDb_IsLoaded(1) ? paramDb_ReadField(bluetooth_defaultMode) : 0;
    if (mode == 1 || mode == 2) notice.defaultMode = mode;
    pers_Post(notice);
}

void ioLoHp_ReportAvailability(uint32_t available) { ioLoHp_PostAvailabilityNotice(available, 0); }

void ioLoHp_PostKey(bool pressed, uint32_t keyCode) {
    KeyPress key{};
    key.senderUnit = KEY_SENDER_UNIT;
    key.senderHost = KEY_SENDER_HOST;
    key.receiverUnit = baseLib_OwnUnitAddress();
    key.receiverHost = baseLib_HostUnitAddress();
    key.key = keyCode;
    key.pressed = pressed;
    osMsg_Send(TASK_ID_PERS, key);
}
