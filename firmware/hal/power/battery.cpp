#include "hal/power/battery.h"

#include <algorithm>
#include <iterator>

#include "hal/board/adc.h"
#include "platform/BaseLibrary/lerpTable.h"
#include "platform/kernel.h"
#include "platform/mutexLock.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t LEAST_LEVEL_MV = 3000;  // below: there is no battery
constexpr uint16_t LOW_MV = 6000;
constexpr uint16_t LOW_IN_THE_COLD_MV = 5750;
constexpr uint16_t HIGH_MV = 9000;
constexpr int16_t COLD_BELOW_DEGREES = -9;
constexpr uint32_t BATTERY_TYPE = 4;
constexpr uint32_t CALLS_PER_EVALUATION = 200;

// Charge in percent by the voltage.
constexpr uint32_t curveMv[] = {0, 6700, 7000, 7400, 7500, 7700, 8300, 20'000};
constexpr uint32_t warmCurve[] = {0, 0, 5, 15, 30, 60, 100, 100};
constexpr uint32_t coldCurve[] = {0, 0, 0, 5, 30, 60, 100, 100};
constexpr size_t POINTS = std::size(curveMv);

struct ChargeCap {
    uint16_t belowMv;
    uint8_t mostPercent;
};
constexpr ChargeCap caps[] = {{10'000, 100}, {7600, 80}, {7300, 30}, {6700, 20}, {6200, 4}};

constinit struct {
    bool initialised;
    BatteryHooks hooks;
    bool hold;
    uint32_t calls;
    LerpRow warm[POINTS];
    LerpRow cold[POINTS];

    KernelMutex mutex;  // for the two below
    bool valid;
    BattStatus status;
    void (*changed)(const BattStatus& status);
} self{};

bool isCold() {
    int16_t degrees;
    adc_Temperature(&degrees);
    return degrees < COLD_BELOW_DEGREES;
}

bool hasExternalSupply() {
    return self.hooks.externalSupply != nullptr && self.hooks.externalSupply(0);
}

uint8_t chargePercent() {
    const uint32_t millivolts = adc_ReadChannel(ADC_SUPPLY, ADC_INPUT_MV, false);
    const uint32_t percent =
        baseLib_LerpTableEval(millivolts, POINTS, isCold() ? self.cold : self.warm);
    if (percent > 100) sysErr_Record(145, percent);
    return static_cast<uint8_t>(std::min(percent, 100u));
}

uint8_t capped(uint8_t percent, uint16_t level) {
    for (const ChargeCap& cap : caps) {
        if (level < cap.belowMv) percent = std::min(percent, cap.mostPercent);
    }
    return percent;
}

}  // namespace

void batt_Init(const BatteryHooks& hooks) {
    self.hooks = hooks;
    if (self.initialised) return;
    if (!baseLib_LerpTableInit(POINTS, curveMv, warmCurve, self.warm) ||
        !baseLib_LerpTableInit(POINTS, curveMv, coldCurve, self.cold)) {
        sysErr_FatalStop();
    }
    cyg_mutex_init(&self.mutex);
    self.initialised = true;
}

uint16_t batt_ReadLevel() {
    if (self.hooks.preRead != nullptr && hasExternalSupply()) self.hooks.preRead(0);
    const uint16_t level = adc_ReadChannel(ADC_SUPPLY, ADC_INPUT_MV, false);
    return level < LEAST_LEVEL_MV ? uint16_t{0} : level;
}

void batt_SetHold(bool hold) { self.hold = hold; }
void batt_SetListener(void (*changed)(const BattStatus& status)) { self.changed = changed; }

void batt_Evaluate() {
    if (!self.initialised || self.hold || hasExternalSupply()) return;
    if (self.calls++ % CALLS_PER_EVALUATION != 0) return;
    const uint8_t percent = chargePercent();
    const uint16_t level = batt_ReadLevel();
    // Without somebody who knows where the supply comes from, the voltage says nothing of a charge.
    const bool fresh = self.hooks.externalSupply != nullptr;
    if (!cyg_mutex_trylock(&self.mutex)) return;
    const BattStatus status = {
        .kind = 0,
        .typeIndex = BATTERY_TYPE,
        .reservedValue = 0,
        .reservedFlag = 0,
        .percentage = fresh ? capped(percent, level) : self.status.percentage,
        .present = level != 0,
        .one = 1,
    };
    const bool isNew = !self.valid || status != self.status;
    self.status = status;
    self.valid = true;
    cyg_mutex_unlock(&self.mutex);
    if (isNew && self.changed) self.changed(status);
}

bool batt_InRange() {
    const uint16_t low = isCold() && hasExternalSupply() ? LOW_IN_THE_COLD_MV : LOW_MV;
    const uint16_t level = batt_ReadLevel();
    return low < level && level < HIGH_MV;
}

bool batt_GetStatus(BattStatus* status) {
    const MutexLock lock(self.mutex);
    *status = self.status;
    return self.valid;
}

void idleCell_Init(IdleCell* cell, void (*function)(IdleCell* cell)) { *cell = {0, function}; }
void idleCell_Set(IdleCell* cell, uint32_t value) { cell->value = value; }

void idleCell_Post(IdleCell* cell) {
    osTask_PostWhenIdle(
        [](uintptr_t argument) -> uintptr_t {
            auto* posted = reinterpret_cast<IdleCell*>(argument);
            posted->function(posted);
            return 0;
        },
        reinterpret_cast<uintptr_t>(cell));
}
