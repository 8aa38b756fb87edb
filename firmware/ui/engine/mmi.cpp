#include "ui/engine/mmi.h"

#include "hal/controls/backlight.h"
#include "hal/controls/boardInputs.h"
#include "hal/controls/leds.h"
#include "hal/controls/volume.h"
#include "pers/core/relay.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramFields.h"

namespace {

constexpr uint32_t LED_RADIO_ON = 7;
constexpr uint8_t CLIENT_KEYS = 2;  // marks what the user interface makes of a talk key

constinit struct {
    ModeStatus mode = MODE_STATUS_OTHER;
    bool refreshed;
} self{};

// Nobody has to read the news of a crash before the radio goes on.
void onStartNotice(const StartNotice& notice) {
    if (notice.code == 0) osMsg_Call<osTask_FsClientStartStep2>(TASK_ID_FS_CLIENT);
}

void onPowerDown() {
    led_Off(LED_RADIO_ON);
    dispHal_ClearFrame();
    PowerDownReady ready{};
    ready.confirmed = 1;
    pers_Post(ready);
}

bool isInOperation() {
    return self.mode == MODE_STATUS_CONVENTIONAL || self.mode == MODE_STATUS_TRUNKED;
}

void onMode(const ModeNotice& notice) { self.mode = notice.mode; }

// What needs the radio in operation begins: updates over the air, zones, Bluetooth.
void onModeEntered(const ModeEntered& entered) {
    if (entered.status != MODE_READY || !isInOperation() || self.refreshed) return;
    self.refreshed = true;
    osMsg_SendEvent(TASK_ID_PERS, PERS_REQUEST_REFRESH);
    if (paramDb_RecordCount(table_bluetooth) != 0) pers_Post(BluetoothRequest{.operation = 1});
}

void onTalkKey(const TalkRequest& key) {
    if (key.senderHost == CLIENT_KEYS || !isInOperation()) return;
    pers_PostFor({baseLib_OwnUnitAddress(), CLIENT_KEYS},
                 TransmitKey{.pressed = key.released == 0, .source = key.source});
}

void onChannelDial(const ChannelDial& dial) {
    pers_Post(ChannelDialAnswer{.zone = dial.zone, .channel = dial.channel});
}

// The user would be asked whether an update may start. It may.
void onHandsOver(const HandsOver& notice) {
    if (notice.asks != 1 || notice.updateReady != 1) return;
    osMsg_Send(TASK_ID_FS_CLIENT, OtapOperation{});
}

constexpr MsgRow messages[] = {
    on<StartNotice::ID, onStartNotice>,  on<PowerDownRequest::ID, onPowerDown>,
    on<RestartRequest::ID, onPowerDown>, on<ModeNotice::ID, onMode>,
    on<ModeEntered::ID, onModeEntered>,  on<HandsOver::ID, onHandsOver>,
    on<ChannelDial::ID, onChannelDial>,  on<TalkRequest::ID, onTalkKey>,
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
    dispHal_Resume(DISPLAY_CONTRAST_DEFAULT);
    pers_Post(UserInterfaceStarted{});
    hal_PostVolumeConfig(0, 0, onVolume);
    inp_SetListener(onInput);
}

}  // namespace

void mmi_UiLowTaskStart() {}
void mmi_UiLowHandleMessage(const TaskMessageBody& body) {
    switch (body.id & 0xFC00) {
        case 0x1C00:
            return avail_ForwardUiRequest(body);
        case 0x2400:
            return avail_RouteTaps(body);
    }
}

void mmi_TaskInit() { dispHal_Start(); }
// It gets a copy of everything that PERS tells: most is for a user interface with a display.
void mmi_TaskHandleMessage(const TaskMessageBody& body) { osMsg_Dispatch<messages>(body); }
void mmi_PostUiStart() { osMsg_Call<start>(TASK_ID_UIMMI_ENGINE); }
