// How long receiving takes from the switching on to the speech, as the serial commands show it.
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/timeMeter.h"

enum RxMilestone : uint16_t {
    RX_MILESTONE_ON,
    RX_MILESTONE_RSSI,
    RX_MILESTONE_SQUELCH,
    RX_MILESTONE_SUB_SIG,
    RX_MILESTONE_DIG_SYNC_INVALID,
    RX_MILESTONE_DIG_SYNC_VALID,
    RX_MILESTONE_DIG_PREAMBLE,
    RX_MILESTONE_UNMUTE,
    RX_MILESTONE_COUNT,
};
void rxTiming_Mark(uint16_t milestone);

// How the serial commands reach a group of times.
struct TimingGroupOps {
    void (*create)();
    void (*destroy)();
    uint8_t (*entryCount)();
    void (*enable)();
    void (*reset)();
    void (*disable)();
    void (*mark)(uint16_t entry);
    const TimeMeterEntry* (*getEntry)(uint16_t entry);
    const TimeMeterEntry* (*getAll)();
    const char* const* (*names)();
};
extern const TimingGroupOps rxTiming_ops;
