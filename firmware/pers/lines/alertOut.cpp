#include "pers/lines/alertOut.h"

#include <span>

#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/trunkNotices.h"
#include "pers/lines/functionSwitch.h"
#include "platform/osTimer.h"
#include "settings/radio.h"
#include "settings/trunkOptions.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t CADENCE_STEADY = 0, CADENCE_SHORT = 1;
constexpr uint16_t longCadenceMs[] = {400, 200, 400, 2000};  // on first
constexpr uint16_t shortCadenceMs[] = {300, 300};

constexpr struct OutputRow {
    uint32_t function;
    ParamField seconds, cadence, delaySeconds;
    TrunkTimer durationTimer, cadenceTimer;
} rows[] = {
    {OUTPUT_FN_HORN, alertOptions_seconds, alertOptions_cadence, alertOptions_delay,
     TRUNK_TIMER_ALERT_0_DURATION, TRUNK_TIMER_ALERT_0_CADENCE},
    {OUTPUT_FN_LIGHTS, alertOptions_otherSeconds, alertOptions_otherCadence,
     alertOptions_otherDelay, TRUNK_TIMER_ALERT_1_DURATION, TRUNK_TIMER_ALERT_1_CADENCE},
};

enum OutputPhase : uint8_t { OUTPUT_STOPPED, OUTPUT_WAITS, OUTPUT_SOUNDS };
struct Output {
    OutputPhase phase;
    std::span<const uint16_t> cadenceMs;  // empty: steady
    uint8_t step;
    SoftTimer* durationTimer;
    SoftTimer* cadenceTimer;
};

constinit struct {
    Output outputs[std::size(rows)];
    bool available;
    bool enabled;
    bool urgent;
    bool isCallOver;
    bool driverPresent;
} self{};

SoftTimer* createTimer(TrunkTimer timer) {
    return osTimer_CreateCallbackArg(
        [](const uintptr_t* which) {
            osMsg_Send(TASK_ID_PERS, TrunkTimerEvent{.timer = static_cast<TrunkTimer>(*which)});
        },
        timer);
}

void switchOutput(uint8_t output, bool on) {
    pers_PostRequest1c9c(OutputRequest{.function = rows[output].function, .active = on});
}
bool isHeld() { return self.driverPresent && paramDb_ReadField(radio_quietWhenPresent); }

void runStep(uint8_t output, uint8_t step) {
    Output& state = self.outputs[output];
    state.step = step;
    switchOutput(output, step % 2 == 0);
    if (!state.cadenceMs.empty()) osTimer_Start(state.cadenceTimer, state.cadenceMs[step]);
}

void alertOut_Stop(uint8_t output) {
    Output& state = self.outputs[output];
    if (state.phase == OUTPUT_STOPPED) return;
    state.phase = OUTPUT_STOPPED;
    osTimer_Stop(state.durationTimer);
    osTimer_Stop(state.cadenceTimer);
    switchOutput(output, false);
}

void alertOut_Start(uint8_t output) {
    if (isHeld()) return alertOut_Stop(output);
    Output& state = self.outputs[output];
    const uint32_t seconds = paramDb_ReadField(rows[output].seconds);
    const uint32_t cadence = self.urgent ? CADENCE_SHORT : paramDb_ReadField(rows[output].cadence);
    state.phase = OUTPUT_SOUNDS;
    state.cadenceMs = {};
    if (cadence == CADENCE_SHORT) state.cadenceMs = shortCadenceMs;
    if (cadence != CADENCE_SHORT && cadence != CADENCE_STEADY) state.cadenceMs = longCadenceMs;
    osTimer_Stop(state.cadenceTimer);
    if (seconds != 0) osTimer_Start(state.durationTimer, seconds * 1000);
    runStep(output, 0);
}

void alertOut_Arm(uint8_t output) {
    const uint32_t delaySeconds = paramDb_ReadField(rows[output].delaySeconds);
    self.outputs[output].phase = OUTPUT_WAITS;
    if (delaySeconds == 0) return alertOut_Start(output);
    osTimer_Start(self.outputs[output].durationTimer, delaySeconds * 1000);
}

void setEnabled(bool on) {
    alertOut_StopAll();
    self.enabled = on;
    dbGet_StoreAlertIsOn(on);
    pers_PostIndicationEvent(FUNCTION_OUTSIDE_ALERT, on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 0, 1);
}

}  // namespace

void alertOut_Init() {
    for (uint8_t i = 0; i < std::size(rows); i++) {
        self.outputs[i] = {.durationTimer = createTimer(rows[i].durationTimer),
                           .cadenceTimer = createTimer(rows[i].cadenceTimer)};
    }
    self.available = true;
    self.enabled = dbGet_AlertIsOn();
}

void alertOut_Trigger(bool urgent, uint32_t level) {
    if (!self.available || !self.enabled) return;
    if (!urgent && self.urgent && alertOut_AnyRunning()) return;
    self.urgent = urgent;
    self.isCallOver = false;
    if (level != 2) alertOut_Arm(0);
    if (level != 1) alertOut_Arm(1);
}

void alertOut_StopAll() {
    for (uint8_t i = 0; i < std::size(rows); i++) alertOut_Stop(i);
}

void alertOut_OnCallOver(bool isNoted) {
    self.isCallOver = true;
    if (isNoted && !self.urgent) alertOut_StopAll();
}

void alertOut_OnRead() {
    if (!self.urgent || self.isCallOver) alertOut_StopAll();
}

void alertOut_OnActivity() {
    if (self.isCallOver) alertOut_StopAll();
}

bool alertOut_AnyRunning() {
    return self.outputs[0].phase != OUTPUT_STOPPED || self.outputs[1].phase != OUTPUT_STOPPED;
}

void alertOut_SetHold(bool driverPresent) {
    self.driverPresent = driverPresent;
    if (isHeld()) alertOut_StopAll();
}

void alertOut_Enable() { setEnabled(self.available); }
void alertOut_Disable() { setEnabled(false); }
void alertOut_Toggle() { setEnabled(self.available && !self.enabled); }
void alertOut_SetUnavailable() { self.available = false; }
bool alertOut_IsEnabled() { return self.enabled; }

// An expiry may have been on its way when its timer was stopped or started anew.

void alertOut_OnDuration(uint8_t output) {
    const Output& state = self.outputs[output];
    if (state.phase == OUTPUT_STOPPED || osTimer_IsRunning(state.durationTimer)) return;
    if (state.phase == OUTPUT_WAITS) return alertOut_Start(output);
    alertOut_Stop(output);
}

void alertOut_OnCadence(uint8_t output) {
    const Output& state = self.outputs[output];
    if (state.phase == OUTPUT_STOPPED || state.cadenceMs.empty() ||
        osTimer_IsRunning(state.cadenceTimer))
        return;
    runStep(output, (state.step + 1) % state.cadenceMs.size());
}
