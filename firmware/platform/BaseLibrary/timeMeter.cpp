#include "platform/BaseLibrary/timeMeter.h"

#include <algorithm>
#include <utility>

#include "platform/osClock.h"
#include "platform/osHeap.h"

struct TimeMeter {
    uint64_t roundStartMs;  // 0: no round has ever started
    TimeMeterEntry* entries;
    uint16_t count;
    bool idle;  // no round is running
    bool enabled;
};

namespace {

bool has(const TimeMeter* meter, uint16_t index) {
    return meter && meter->entries && index < meter->count;
}

void record(TimeMeter* meter, uint16_t index) {
    TimeMeterEntry& entry = meter->entries[index];
    if (entry.thisRound != 0 || meter->roundStartMs == 0) return;
    const auto interval = static_cast<uint32_t>(osClock_Milliseconds() - meter->roundStartMs);
    entry.thisRound = interval;
    if (entry.samples == UINT32_MAX || entry.sum > UINT64_MAX - interval) {
        entry.samples = 0;  // the average starts anew
        entry.sum = 0;
    } else {
        entry.samples++;
        entry.sum += interval;
    }
    entry.minimum = std::min(entry.minimum, interval);
    entry.maximum = std::max(entry.maximum, interval);
}

void prepareForReading(TimeMeterEntry* entry) {
    if (entry->samples) entry->average = static_cast<uint32_t>(entry->sum / entry->samples);
    entry->thisRound = 0;
}

}  // namespace

void timeMeter_Create(TimeMeter** meter, uint16_t count) {
    if (!meter || *meter) return;
    *meter = osHeap_New<TimeMeter>();
    (*meter)->entries = static_cast<TimeMeterEntry*>(osHeap_Calloc(count, sizeof(TimeMeterEntry)));
    (*meter)->count = count;
    timeMeter_Reset(*meter);
}

// The handle first: a more urgent task may come to a checkpoint meanwhile.
void timeMeter_Destroy(TimeMeter** meter) {
    if (!meter || !*meter) return;
    TimeMeter* const destroyed = std::exchange(*meter, nullptr);
    osHeap_Free(destroyed->entries);
    osHeap_Free(destroyed);
}

uint8_t timeMeter_Count(const TimeMeter* meter) {
    return has(meter, 0) ? static_cast<uint8_t>(meter->count) : 0;
}

void timeMeter_Reset(TimeMeter* meter) {
    if (!has(meter, 0)) return;
    std::fill_n(meter->entries, meter->count, TimeMeterEntry{.minimum = UINT32_MAX});
    meter->roundStartMs = 0;
    meter->idle = true;
    meter->enabled = false;
}

void timeMeter_Enable(TimeMeter* meter) {
    if (!has(meter, 0)) return;
    meter->idle = true;
    meter->enabled = true;
}

void timeMeter_Disable(TimeMeter* meter) {
    if (has(meter, 0)) meter->enabled = false;
}

void timeMeter_ResetEnable(TimeMeter* meter) {
    timeMeter_Reset(meter);
    timeMeter_Enable(meter);
}

void timeMeter_Checkpoint(TimeMeter* meter, uint16_t index) {
    if (!has(meter, index) || !meter->enabled) return;
    if (index != 0) {
        record(meter, index);
        return;
    }
    if (!meter->idle) record(meter, 0);
    for (uint16_t i = 0; i < meter->count; i++) meter->entries[i].thisRound = 0;
    meter->roundStartMs = osClock_Milliseconds();
    meter->idle = false;
}

const TimeMeterEntry* timeMeter_Entry(TimeMeter* meter, uint16_t index) {
    if (!has(meter, index)) return nullptr;
    prepareForReading(&meter->entries[index]);
    return &meter->entries[index];
}

const TimeMeterEntry* timeMeter_Entries(TimeMeter* meter) {
    if (!has(meter, 0)) return nullptr;
    std::for_each_n(meter->entries, meter->count,
                    [](TimeMeterEntry& entry) { prepareForReading(&entry); });
    return meter->entries;
}
