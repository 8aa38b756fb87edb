#include "pers/core/activityReport.h"

#include "pers/core/persEvents.h"
#include "pers/interface/keyMessages.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t PERIOD_MS = 750;

constinit struct {
    SoftTimer* period;
    uint32_t waits;  // 0: none
} self{};

}  // namespace

void actRep_Start() {
    if (!self.period) self.period = osTimer_CreateEvent(PERS_ACTIVITY_REPORT);
}

void actRep_Report(uint32_t value) {
    if (self.period && osTimer_IsRunning(self.period)) {
        self.waits = value;
        return;
    }
    self.waits = 0;
    pers_Post(ActivityNotice{.value = value});
    if (self.period) osTimer_Start(self.period, PERIOD_MS);
}
void actRep_ReportActivity() { actRep_Report(1); }

void actRep_OnPeriodOver() {
    if (self.waits != 0) actRep_Report(self.waits);
}
