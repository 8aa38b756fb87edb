#include "api/resources/apiRadio.h"

#include "pers/interface/networkMessages.h"
#include "pers/records/radioStatus.h"
#include "platform/osTimer.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxProfile.h"
#include "rf/transmitter/txSupervision.h"

namespace {

constexpr uint32_t PERIOD_MS = 1000;

struct Readings {
    uint32_t bearer;  // 0: the radio itself
    uint32_t frequency;
    RxDetectorState detector;
    bool transmitting;
    int16_t rssi;   // dBm
    uint8_t level;  // percent
    bool hasPercent;
    uint16_t percent;  // of the rssi
    bool hasName;
    bool operator==(const Readings&) const = default;
};
struct Status {
    Readings readings;
    char name[11];  // another one alone is nothing new
};

constinit struct {
    Status current;
    Status told;
    SoftTimer* period;
} self{};

uint16_t percentOf(int16_t rssi) {
    constexpr int LOWEST = -119, HIGHEST = -85;
    if (rssi < LOWEST) return 0;
    if (rssi >= HIGHEST) return 100;
    return static_cast<uint16_t>((rssi - LOWEST + 1) * 97 / 35 + 1);
}

void tellChanges() {
    Readings& now = self.current.readings;
    now.level = pers_StatusLevel();
    if (now.bearer == 0) {
        now.transmitting = txSup_WasTransmitting();
        now.hasPercent = true;
        now.percent = percentOf(now.rssi);
    }
    if (now == self.told.readings) return;
    self.told = self.current;
    coap_ResourceChanged(API_RADIO_PATH);
}

// With the first report it begins to look each second.
void onReceiver(RxDetectorState detector, uint32_t frequency) {
    self.current.readings.detector = detector;
    self.current.readings.frequency = frequency;
    if (osTimer_IsRunning(self.period)) return;
    tellChanges();
    osTimer_StartPeriodic(self.period, PERIOD_MS);
}
void postReceiver(int16_t, uint32_t, RxDetector, RxDetectorState state) {  // in IO_HI
    osMsg_Call<onReceiver>(TASK_ID_PERS, state, rx_GetProfileFrequency(nullptr));
}

void onRadioStatus(const RadioStatus& status) {
    if (!status.rssiValid) return;
    Readings& now = self.current.readings;
    now.bearer = status.bearer;
    now.rssi = status.rssi;
    now.hasName = status.label.length > 0;
    now.hasPercent = status.qualityValid;
    now.percent = status.quality;
    now.transmitting = status.lastOption;
    baseLib_StrlcpyUtf8(self.current.name, status.label.text, sizeof self.current.name);
}

ApiResult getStatus(const ApiQuery&, api_RadioStatus& out) {
    const Readings& told = self.told.readings;
    const bool own = told.bearer == 0;
    out = {.has_receive_hz = own,
           .receive_hz = told.frequency,
           .has_detector = own,
           .detector = told.detector,
           .has_transmitting = true,
           .transmitting = told.transmitting,
           .has_rssi = told.rssi != SIGNAL_VALUE_NONE,
           .rssi = told.rssi,
           .has_level = told.level != STATUS_LEVEL_NONE,
           .level = told.level,
           .has_percent = told.hasPercent,
           .percent = told.percent,
           .has_name = told.hasName};
    baseLib_StrlcpyUtf8(out.name, self.told.name, sizeof out.name);
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = API_RADIO_PATH, .observable = true, .get = answers<getStatus>},
};

constexpr MsgRow notices[] = {
    on<RadioStatus::ID, onRadioStatus>,
};

void start() {
    rx_AddLevelListener(postReceiver, 0, RX_DETECTOR_CHANNEL_TOO, true);
    self.current.readings.rssi = pers_GetSignalValue();
    self.current.readings.level = pers_StatusLevel();
    self.told = self.current;
    self.period = osTimer_CreateCall([] { osMsg_Call<tellChanges>(TASK_ID_PERS); });
}

}  // namespace

constexpr ApiFamily api_Receiver = {resources, notices, start};
