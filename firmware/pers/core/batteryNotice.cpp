#include "pers/core/batteryNotice.h"

#include <algorithm>

#include "hal/power/battery.h"
#include "pers/interface/modeMessages.h"

namespace {

constinit struct {
    BattStatus status;
    bool isKnown;
    bool reports;
} self{};

uint8_t barsOf(const BattStatus& status) {
    constexpr uint8_t most[][5] = {{4, 20, 40, 60, 80}, {9, 24, 39, 64, 84}};  // percent
    const auto& limits = most[status.kind == 1];
    return static_cast<uint8_t>(std::ranges::lower_bound(limits, status.percentage) - limits);
}

void pers_SendSignalRecord() {
    if (!self.reports || !self.isKnown) return;
    const BattStatus& status = self.status;
    pers_PostFor(REQUESTER_UI, BatteryNotice{
                                   .batteryKind = status.kind <= 3 ? status.kind : 0,
                                   .batteryType = std::min(status.typeIndex, 6u),
                                   .reservedValue = status.reservedValue,
                                   .reservedFlag = status.reservedFlag,
                                   .percentage = status.percentage,
                                   .present = status.present,
                                   .one = status.one,
                                   .bars = barsOf(status),
                               });
}

void pers_UpdateSignalRecord(BattStatus status) {
    self.status = status;
    self.isKnown = true;
    pers_SendSignalRecord();
}

}  // namespace

void sysman_InstallSignalHook() {
    batt_SetListener([](const BattStatus& status) {
        osMsg_Call<pers_UpdateSignalRecord>(TASK_ID_PERS, status);
    });
}

void pers_EnableSignalReport() {
    self.reports = true;
    pers_SendSignalRecord();
}
