#include "gps/receiver/gpsLink.h"

#include <utility>

#include "gps/receiver/gpsAiding.h"
#include "gps/receiver/gpsTimer.h"
#include "gps/receiver/ubx.h"
#include "hal/board/boardPorts.h"
#include "hal/power/supply.h"
#include "platform/osClock.h"
#include "storage/config/paramDb.h"

namespace {

constexpr int ERROR_NO_PORT = 2;
constexpr uint32_t SWITCH_MS = 200, WAKE_MS = 500, SETUP_STEP_MS = 50;
constexpr uint32_t UNREADABLE_MS = 3000;  // then another receiver has been fitted
constexpr size_t BYTES_AT_ONCE = 128;     // what they cause must fit into the mailbox

enum WakeState : uint8_t { WAKE_ASLEEP, WAKE_CALLED, WAKE_AWAKE };

constinit struct {
    DeviceObject* device;
    bool isInternal;
    WakeState wakeState;
    bool firstDataAfterOpen;
    std::optional<uint64_t> unreadableSinceMs;
    size_t setupStep;
    GnssMode gnssMode;
    SoftTimer* wakeTimer;
    SoftTimer* setupTimer;
    void (*fixListener)(uint32_t word, const PositionFix& fix);
} self{};

// --- The set-up

bool isSecondGeneration() { return ubx_Generation() == UBX_GENERATION_2; }
bool isWanted() { return gps_IsReceiverConfigured() && gps_IsInternalReceiver(); }

void selectSystems() {
    if (!isSecondGeneration()) gps_AwaitGnssAck();
    ubx_ConfigureConstellations(self.device,
                                self.gnssMode == GNSS_MODE_GLONASS ? UBX_GLONASS : UBX_GPS);
}

void powerDownUnlessWanted() {
    if (isWanted()) return;
    gps_DeleteTimer(self.setupTimer);
    gps_StopAiding();  // each question would wake it
    ubx_RequestBackup(self.device, 0);
    if (!gps_IsReceiverConfigured()) return;
    dev_SetTxCallback(self.device, DEVICE_WHEN_ALL_SENT,
                      [](uintptr_t) { osMsg_Call<gps_RequestReceiverPort>(TASK_ID_PERS); });
}

constexpr void (*setupSteps[])() = {
    [] {
        ubx_ConfigurePort(self.device, {1, true, true, true, true});
    },
    powerDownUnlessWanted,
    [] {
        ubx_ConfigureNavigation(self.device,
                                {.fixMode = 3, .positionDop = 120, .positionAccuracyM = 60});
    },
    [] { ubx_ConfigureNavigationExpert(self.device, {.minimumCn0 = 15}); },
    [] { ubx_ConfigureSbas(self.device, ubx_SecondConfigFlag(), ubx_CorrectionsFlag()); },
    selectSystems,
    [] {
        if (isSecondGeneration()) ubx_EnableAidingAcknowledge(self.device);
    },
    [] { ubx_ConfigureAntenna(self.device); },
    // Its answer starts the upload of the aiding data.
    [] { (isSecondGeneration() ? ubx_PollRf : ubx_PollHardware)(self.device); },
};

bool canSetUp() {
    return self.device && self.isInternal && ubx_Generation() != UBX_GENERATION_UNKNOWN;
}

void gps_SetupStep() {
    if (!self.setupTimer || !canSetUp()) return;
    setupSteps[self.setupStep++]();
    if (self.setupStep == std::size(setupSteps)) gps_DeleteTimer(self.setupTimer);
    if (self.setupTimer) osTimer_Start(self.setupTimer, SETUP_STEP_MS);
}

void gps_StartSetup(UbxGeneration) {
    self.setupStep = 0;
    osTimer_Start(gps_Timer<gps_SetupStep>(self.setupTimer), SETUP_STEP_MS);
}

// --- What arrives

void greetReceiver() {
    if (ubx_Generation() != UBX_GENERATION_UNKNOWN) return gps_StartSetup(ubx_Generation());
    ubx_AddGenerationHandler(gps_StartSetup);
    ubx_DetectStart(self.device);
}

void watchReadability(bool isReadable) {
    if (isReadable) return self.unreadableSinceMs.reset();
    const uint64_t nowMs = osClock_Milliseconds();
    if (!self.unreadableSinceMs) self.unreadableSinceMs = nowMs;
    if (nowMs - *self.unreadableSinceMs < UNREADABLE_MS) return;
    self.unreadableSinceMs.reset();
    ubx_ForgetGeneration();
    greetReceiver();
}

void awaitData();

void gps_OnReceiverData() {
    if (!self.device ||
        !periph_ChannelOwner(SERIAL_OWNER_GNSS, periph_ChannelOfDevice(self.device))) {
        return;
    }
    if (self.isInternal && std::exchange(self.firstDataAfterOpen, false)) greetReceiver();
    uint8_t bytes[BYTES_AT_ONCE];
    const uint16_t count = dev_Read(self.device, bytes, sizeof bytes);
    const bool isReadable = gps_TakeReceiverBytes({bytes, count});
    const bool isLineEnd = count == 1 && bytes[0] == '\n';
    if (self.isInternal && !isLineEnd) watchReadability(isReadable);
    awaitData();
}

void awaitData() {
    dev_SetRxCallback(self.device, 1, 0,
                      [](uintptr_t) { osMsg_Call<gps_OnReceiverData>(TASK_ID_PERS); });
}

// --- Opening and closing

void startProcessing() {
    gps_StartFromSettings();
    gps_ResetReceiverInput();
    gps_StartAiding(self.device);
    dev_FlushRx(self.device);
    awaitData();
}

void writeWakeByte() {
    constexpr uint8_t WAKE = 0xFF;
    dev_Write(self.device, &WAKE, sizeof WAKE);
}

void onWakeTimer() {
    if (!self.wakeTimer) return;
    if (!portOut_IsGnssEnabled()) {
        portOut_GnssEnable();
        return osTimer_Start(self.wakeTimer, SWITCH_MS);
    }
    switch (self.wakeState) {
        case WAKE_ASLEEP:
            dev_FlushRx(self.device);
            writeWakeByte();
            self.wakeState = WAKE_CALLED;
            return osTimer_Start(self.wakeTimer, WAKE_MS);
        case WAKE_CALLED:
            startProcessing();
            self.wakeState = WAKE_AWAKE;
            return writeWakeByte();
        case WAKE_AWAKE:
            return startProcessing();
    }
}

void gps_OnReceiverPortOpen(DeviceObject* device) {
    if (!paramDb_IsLoaded(1)) return;  // the console also runs on a radio without settings
    self.device = device;
    self.isInternal = periph_ChannelOfDevice(device) == GPS_INTERNAL_CHANNEL;
    self.firstDataAfterOpen = true;
    self.unreadableSinceMs.reset();
    gps_ReadClockSetting();
    if (self.isInternal) {
        ubx_SetSpeedOfGeneration(device);
        supply_RequestGnss();
        portOut_GnssDisable();
        return osTimer_Start(gps_Timer<onWakeTimer>(self.wakeTimer), SWITCH_MS);
    }
    UartConfig config;
    dev_GetConfig(device, &config);
    config.speed = static_cast<SerialSpeed>(gps_ReadReceiverPortSetting());
    dev_SetConfig(device, config);
    startProcessing();
}

void gps_OnReceiverPortClose() {
    self.device = nullptr;
    gps_DeleteTimer(self.wakeTimer);
    gps_DeleteTimer(self.setupTimer);
    ubx_DetectStop();
    gps_StopAiding();
    gps_StopReceiverProcessing();
}

}  // namespace

const SerialOwnerOps gps_portOps = {
    .open =
        [](DeviceObject* device, SerialOwner) {
            osMsg_Call<gps_OnReceiverPortOpen>(TASK_ID_PERS, device);
            return 0;
        },
    .close = [](DeviceObject*) { osMsg_Call<gps_OnReceiverPortClose>(TASK_ID_PERS); },
    .refused = [] {},
};

void gps_RequestReceiverPort() {
    const uint32_t channel = periph_MapType(gps_ReadReceiverKind());
    if (channel == SERIAL_CHANNEL_NONE) {
        sysErr_Record(ERROR_NO_PORT, gps_ReadReceiverKind());
        return;
    }
    if (periph_ChannelBusy(channel)) return;
    periph_PostRelease(GPS_INTERNAL_CHANNEL);
    periph_PostToLowLatency(channel, SERIAL_OWNER_GNSS, &gps_portOps);
}

void gps_SetGnssMode(GnssMode mode) {
    if (mode != GNSS_MODE_GPS && mode != GNSS_MODE_GLONASS) sysErr_FatalStop(mode);
    if (!isWanted()) return;
    gps_SetTalkerRewrite(mode);
    const bool wasGlonass = std::exchange(self.gnssMode, mode) == GNSS_MODE_GLONASS;
    const bool isSetUp = canSetUp() && self.setupStep > 0;
    if (isSetUp && wasGlonass != (mode == GNSS_MODE_GLONASS)) selectSystems();
}

void gps_OnReceiverSilent() {
    self.firstDataAfterOpen = true;
    self.unreadableSinceMs.reset();
    gps_CallFixListener({});
}

void gps_ReportCurrentFixTo(const PositionFixWanted& request) {
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    request.deliver(request.slot, fix);
}

void gps_SetFixListener(void (*listener)(uint32_t word, const PositionFix& fix)) {
    self.fixListener = listener;
}

void gps_CallFixListener(const PositionFrames& request) {
    if (!self.fixListener) return;
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    self.fixListener(request.frameKind, fix);
}
