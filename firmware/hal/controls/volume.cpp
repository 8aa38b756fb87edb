#include "hal/controls/volume.h"

#include <cstdlib>

#include "hal/board/adc.h"
#include "hal/controls/halMessages.h"
#include "hal/power/watchdog.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t TICK_MS = 100;
constexpr int KNOB_HYSTERESIS = 7;

// Outlasts a restart, with the crash record.
struct KeptVolume {
    uint8_t level;
    uint8_t knobAtOverride;
    uint8_t threshold;  // the override ends when the knob moves as far
    uint8_t overridden;
};
static_assert(sizeof(KeptVolume) == sizeof(PersistRecord::volume));

constinit struct {
    SoftTimer* tick;
    uint8_t knob;
    uint8_t minimum;
    VolumeListener listener;

    uint8_t accepted;  // reading of the knob
    bool hasAccepted;
    bool callbackOff;
    void (*callback)(uint8_t position);
} self{};

KeptVolume& kept() { return *reinterpret_cast<KeptVolume*>(osTask_PersistRecord().volume); }

// --- Volume

void tell(uint8_t level, VolumeSource source) {
    const int output = self.minimum + (255 - self.minimum) * level / 255;
    if (self.listener != nullptr) self.listener(static_cast<uint8_t>(output), source);
}

void apply(uint8_t level) {
    kept().level = level;
    tell(level, VOLUME_CHANGED);
}

void endOverrideIfKnobMoved() {
    KeptVolume& volume = kept();
    if (abs(self.knob - volume.knobAtOverride) >= volume.threshold) volume.overridden = 0;
}

void onKnob(uint8_t position) {  // in PERIODIC_INDICATOR
    self.knob = position;
    endOverrideIfKnobMoved();
    if (!kept().overridden) apply(position);
}

void onConfig(const HalVolumeConfig& message) {
    self.minimum = message.minimum;
    self.knob = knob_Position();
    endOverrideIfKnobMoved();
    if (kept().overridden) {
        apply(kept().level);
    } else {
        kept() = {.level = self.knob};
        tell(self.knob, VOLUME_CONFIGURED);
    }
    self.callback = onKnob;
}

void setOverride(uint8_t level, uint8_t thresholdPercent) {
    kept().threshold = static_cast<uint8_t>(thresholdPercent * 255 / 100);
    kept().knobAtOverride = self.knob;
    kept().overridden = 1;
    apply(level);
}

void clearOverride() {
    if (!kept().overridden) return;
    apply(self.knob);
    kept().overridden = 0;
}

// --- The task's messages

void onTick() {
    wdog_ReloadHardwareWatchdog();
    osTimer_Start(self.tick, TICK_MS);
}

constexpr MsgRow messages[] = {
    on<HAL_TICK, onTick>,
    on<HalVolumeConfig::ID, onConfig>,
};

}  // namespace

void hal_TaskInit() {
    self.tick = osTimer_CreateEventForTask(HAL_TICK, TASK_ID_HAL);
    osTimer_Start(self.tick, TICK_MS);
}

void hal_HandleMessage(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<messages>(body)) sysErr_Record(178, body.id);
}

void hal_PostVolumeConfig(uint8_t minimum, uint8_t second, VolumeListener listener) {
    self.listener = listener;
    osMsg_Send(TASK_ID_HAL, HalVolumeConfig{.minimum = minimum, .second = second});
}

void vol_PostOverride(uint8_t level, uint8_t thresholdPercent) {
    osMsg_Call<setOverride>(TASK_ID_HAL, level, thresholdPercent);
}
void vol_PostClearOverride() { osMsg_Call<clearOverride>(TASK_ID_HAL); }
uint8_t vol_Level() { return kept().level; }

uint8_t knob_Position() {
    if (self.hasAccepted) return self.accepted;
    uint8_t position;
    adc_ReadKnob(&position);
    return position;
}

void knob_Sample() {
    uint8_t reading;
    if (!adc_ReadKnob(&reading)) return;
    const bool moved = abs(reading - self.accepted) > KNOB_HYSTERESIS;
    const bool turnedOff = reading == 0 && self.accepted != 0;
    if (self.hasAccepted && !moved && !turnedOff) return;
    self.accepted = reading;
    self.hasAccepted = true;
    if (self.callback != nullptr && !self.callbackOff) self.callback(reading);
}

void knob_DisableCallback() { self.callbackOff = true; }
