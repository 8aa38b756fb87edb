#include "hal/power/ioHi.h"

#include "hal/board/boardPorts.h"
#include "hal/board/fpga.h"
#include "hal/board/gpio.h"
#include "hal/board/rtc.h"
#include "hal/board/sysTime.h"
#include "hal/controls/halMessages.h"
#include "hal/controls/motion.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dsp.h"
#include "hal/dsp/dspBoot.h"
#include "hal/dsp/dspCommands.h"
#include "hal/power/standby.h"
#include "platform/BaseLibrary/numbers.h"
#include "storage/files/smlog.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t DSP_START_MS = 21;

constinit struct { IoHiHooks hooks; } self{};

void run(void (*step)()) {
    if (step != nullptr) step();
}

void onArmSupplyCheck() { run(self.hooks.armSupplyCheck); }

constexpr MsgRow messages[] = {
    on<IO_HI_ARM_SUPPLY_CHECK, onArmSupplyCheck>,
    on<IoHiMotionConfig::ID, tilt_Configure>,
};

void startDsp() {
    if (!dsp_BootLoad()) sysErr_FatalStop();
    osTask_SleepMs(DSP_START_MS);
    dsp_LinkInit();
    const uint16_t answer = dsp_Cmd0();
    if ((answer & 0xFF) != 1) sysErr_FatalStop(answer, 1);
    dsp_Cmd36(0);
}

void seedRandomNumbers() {
    const uint64_t chip = flash_UniqueId();
    baseLib_RandomSeed(static_cast<uint32_t>(chip >> 32) ^ static_cast<uint32_t>(chip));
}

bool readClockForRecords(tm* calendar, bool* automatic) {
    *automatic = sysTime_SourceState() == TIME_SOURCE_AUTOMATIC;
    return sysTime_Get(calendar) != -1;
}

}  // namespace

void ioHi_SetHooks(const IoHiHooks& hooks) { self.hooks = hooks; }

void ioHi_Init() {
    standby_Init();
    gpio_Init();
    fpga_ControlBitsClear();
    ctrlPort_SetBits(CONTROL_PORT_8);
    startDsp();
    run(self.hooks.startPathState);
    seedRandomNumbers();
    audioRoute_Init();
    boardInput_Start();
    portOut_AudioSwitchStart();
    run(self.hooks.selectInitialRoute);
    rtc_Init();
    smlog_SetClock(readClockForRecords);
}

void ioHi_HandleMessage(const TaskMessageBody& body) { osMsg_Dispatch<messages>(body); }

void accLink_Resend() {}
void accLink_SetValue(uint32_t) {}
void accLink_Configure(uint32_t, uint16_t, uint16_t) {}
