#include "ui/engine/mmi.h"

#include "hal/controls/boardInputs.h"
#include "hal/controls/leds.h"
#include "hal/controls/volume.h"
#include "pers/core/persMessages.h"

namespace {

constexpr uint32_t LED_RADIO_ON = 7;

// Nobody has to read the news of a crash before the radio goes on.
void onStartNotice(const StartNotice& notice) {
    if (notice.code == 0) osMsg_Call<osTask_FsClientStartStep2>(TASK_ID_FS_CLIENT);
}

void onPowerDown() {
    led_Off(LED_RADIO_ON);
    PowerDownReady ready{};
    ready.confirmed = 1;
    pers_Post(ready);
}

constexpr MsgRow messages[] = {
    on<StartNotice::ID, onStartNotice>,
    on<PowerDownRequest::ID, onPowerDown>,
    on<RestartRequest::ID, onPowerDown>,
};

void onVolume(uint8_t level, VolumeSource) {  // in HAL or PERIODIC_INDICATOR
    VolumeRequest request{};
    request.unit = baseLib_OwnUnitAddress();
    request.level = level;
    pers_Post(request);
    VolumeNotice notice{};
    notice.level = level;
    pers_Post(notice);
}

void onInput(uint32_t input, bool active) {
    if (input != INPUT_IGNITION || active) return;
    PowerDownRequest request{};
    request.reason = POWER_DOWN_IGNITION_OFF;
    pers_Post(request);
}

void start() {
    led_On(LED_RADIO_ON);
    pers_Post(UserInterfaceStarted{});
    hal_PostVolumeConfig(0, 0, onVolume);
    inp_SetListener(onInput);
}

}  // namespace

void mmi_UiLowTaskStart() {}
void mmi_UiLowHandleMessage(const TaskMessageBody&) {}

void mmi_TaskInit() {}
// It gets a copy of everything that PERS tells: most is for a user interface with a display.
void mmi_TaskHandleMessage(const TaskMessageBody& body) { osMsg_Dispatch<messages>(body); }
void mmi_PostUiStart() { osMsg_Call<start>(TASK_ID_UIMMI_ENGINE); }
