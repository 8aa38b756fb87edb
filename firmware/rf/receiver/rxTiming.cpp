#include "rf/receiver/rxTiming.h"

#include <iterator>

namespace {

constinit struct { TimeMeter* meter; } self{};

constexpr const char* names[] = {
    "RX_ON",          "RSSI",         "SQUELCH", "SUB_SIG", "DIG_SYNC_INVALID",
    "DIG_SYNC_VALID", "DIG_PREAMBLE", "UNMUTE",
};
static_assert(std::size(names) == RX_MILESTONE_COUNT);

}  // namespace

void rxTiming_Mark(uint16_t milestone) { timeMeter_Checkpoint(self.meter, milestone); }

constexpr TimingGroupOps rxTiming_ops = {
    .create = [] { timeMeter_Create(&self.meter, RX_MILESTONE_COUNT); },
    .destroy = [] { timeMeter_Destroy(&self.meter); },
    .entryCount = [] { return timeMeter_Count(self.meter); },
    .enable = [] { timeMeter_Enable(self.meter); },
    .reset = [] { timeMeter_ResetEnable(self.meter); },
    .disable = [] { timeMeter_Disable(self.meter); },
    .mark = rxTiming_Mark,
    .getEntry = [](uint16_t entry) { return timeMeter_Entry(self.meter, entry); },
    .getAll = [] { return timeMeter_Entries(self.meter); },
    .names = []() -> const char* const* { return names; },
};
