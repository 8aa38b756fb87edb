// How long after the start of a recurring sequence its checkpoints are reached. Checkpoint 0 ends
// one round and starts the next; each other one counts once a round. A meter belongs to one task;
// without one, and for an index that it hasn't, the operations do nothing.
#pragma once
#include <cstdint>

struct TimeMeterEntry {  // in ms; of checkpoint 0: whole rounds
    uint64_t sum;
    uint32_t samples;
    uint32_t average;  // as of the last reading
    uint32_t maximum;
    uint32_t minimum;  // all ones: no sample
    uint32_t thisRound;
};
struct TimeMeter;

void timeMeter_Create(TimeMeter** meter, uint16_t count);  // unless there is one
void timeMeter_Destroy(TimeMeter** meter);
uint8_t timeMeter_Count(const TimeMeter* meter);

void timeMeter_Reset(TimeMeter* meter);  // also disables it
void timeMeter_Enable(TimeMeter* meter);
void timeMeter_Disable(TimeMeter* meter);
void timeMeter_ResetEnable(TimeMeter* meter);
void timeMeter_Checkpoint(TimeMeter* meter, uint16_t index);

// A checkpoint that was read counts once more in the same round.
const TimeMeterEntry* timeMeter_Entry(TimeMeter* meter, uint16_t index);
const TimeMeterEntry* timeMeter_Entries(TimeMeter* meter);
