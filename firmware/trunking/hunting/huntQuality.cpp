#include "trunking/hunting/huntQuality.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

#include "cp/speaker/rxUnmute.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "rf/receiver/rxLevel.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramDb.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint32_t LEVEL_LIFE_MS = 1500;
constexpr uint32_t FRAME_DUE_MS = 120, NEXT_FRAME_DUE_MS = 60;
constexpr uint8_t FRAMES = 32;
constexpr uint16_t BEST_FIGURE = 10'000;
constexpr uint8_t MOST_INVALID_SAMPLES = 16;
constexpr uint64_t RECENT_MS = 1000;
constexpr uint16_t CONTROL_LIMIT = 7000, PAYLOAD_LIMIT = 9500;

template <class Sample, uint8_t Size>
struct SampleRing {
    Sample samples[Size];
    uint8_t next;
    uint8_t count;

    void add(Sample sample) {
        samples[next] = sample;
        next = (next + 1) % Size;
        if (count < Size) count++;
    }
    Sample mean(Sample withoutSamples) const {
        if (count == 0) return withoutSamples;
        return std::accumulate(samples, samples + count, 0) / count;
    }
};

void hunt_OnFrameTimeout(TimeoutHolder*);

constinit struct {
    SampleRing<int16_t, 20> levels;  // with the next two under the scheduler lock
    uint16_t levelChannel;
    SoftTimer* levelLife;
    struct {
        bool taken;
        int16_t level;
        uint16_t key;
        uint64_t atMs;
    } traffic;

    bool countsFrames;
    uint32_t badFrames;  // a bit each, the last one lowest
    uint8_t frames;
    TimeoutHolder frameDue{.callback = hunt_OnFrameTimeout};

    SampleRing<uint16_t, 32> ringA;
    uint8_t invalidA;
    SampleRing<uint16_t, 32> ringB;
    uint64_t lastBMs;
    uint16_t latchedB = HUNT_NO_FIGURE;

    bool controlIsPoor;
    bool payloadIsPoor;
} self{};

void followChannel() {
    if (self.levelChannel != hunt_GetCurrentChannelNumber()) hunt_ResetSignalAverage();
}

// The weakest sample of a frame is taken for a fade. 0: none was measured.
int16_t levelOfFrame(std::span<const int16_t> samples) {
    int sum = 0, count = 0, weakest = INT16_MAX;
    for (const int sample : samples) {
        if (sample == 0) continue;
        sum += sample;
        count++;
        weakest = std::min(weakest, sample);
    }
    return count > 1 ? (sum - weakest) / (count - 1) : sum;
}

void renewLevelLife() {
    if (!self.levelLife) {
        self.levelLife =
            osTimer_CreateCall([] { osMsg_Call<hunt_ResetSignalAverage>(TASK_ID_CP); });
    }
    osTimer_Start(self.levelLife, LEVEL_LIFE_MS);
}

void countFrame(bool ok, uint32_t nextDueMs) {
    if (!self.countsFrames) return;
    self.badFrames = self.badFrames << 1 | !ok;
    if (self.frames < FRAMES) self.frames++;
    baseLib_TimeoutArm(&self.frameDue, nextDueMs);
}

void hunt_OnFrameTimeout(TimeoutHolder*) { countFrame(false, NEXT_FRAME_DUE_MS); }

void expectFrameIn(uint32_t ms) {
    if (self.countsFrames) baseLib_TimeoutArm(&self.frameDue, ms);
}

uint64_t ageOfBMs() { return osClock_Milliseconds() - self.lastBMs; }

bool hasCrossed(bool* isPoor, bool poorNow) { return std::exchange(*isPoor, poorNow) != poorNow; }

}  // namespace

// --- The level

void hunt_ResetSignalAverage() {
    {
        const SchedulerLock lock;
        self.levels = {};
        self.levelChannel = hunt_GetCurrentChannelNumber();
        if (self.levelLife) osTimer_Stop(self.levelLife);
    }
    rx_PostClearLevelOutput();
}

void hunt_AddSignalSamples(std::span<const int16_t> samples) {
    followChannel();
    if (samples.empty()) {
        sysErr_Record(308);
        return hunt_ResetSignalAverage();
    }
    const SchedulerLock lock;
    if (const int16_t level = levelOfFrame(samples)) {
        self.levels.add(level);
        renewLevelLife();
    }
    if (!hunt_IsOnControlChannel()) {
        self.traffic = {.taken = true,
                        .level = self.levels.mean(HUNT_NO_SIGNAL),
                        .key = hunt_GetCurrentChannel(),
                        .atMs = osClock_Milliseconds()};
    }
}

void hunt_AddSignalSample(int16_t level) { hunt_AddSignalSamples({&level, 1}); }

void hunt_AddFrameLevel(int16_t level, uint32_t frameType) {
    constexpr uint32_t withLevel[] = {2, 5, 6, 7, 8, 9, 11, 12};
    if (level > HUNT_NO_SIGNAL && std::ranges::count(withLevel, frameType)) {
        hunt_AddSignalSample(level);
    }
}

int16_t hunt_GetSignalLevel() {
    followChannel();
    {
        const SchedulerLock lock;
        if (self.levels.count != 0) return self.levels.mean(HUNT_NO_SIGNAL);
    }
    return hunt_GetRawLevel();
}

int16_t hunt_GetRawLevel() {
    if (paramDb_ReadField(airOptions_externalModem)) return hunt_GetReferenceLevel();
    const int16_t level = rx_ReadDspLevel();
    return level != 0 ? level : rx_GetLastLevel();
}

uint16_t hunt_GetTrafficSnapshot(int16_t* level, uint16_t* key) {
    const SchedulerLock lock;
    *level = self.traffic.level;
    *key = self.traffic.key;
    if (!self.traffic.taken) return UINT16_MAX;
    return std::min<uint64_t>((osClock_Milliseconds() - self.traffic.atMs) / 1000, UINT16_MAX);
}

bool hunt_IsAboveThreshold(int16_t level, HuntThreshold which) {
    if (which != HUNT_THRESHOLD_L0 && which != HUNT_THRESHOLD_L2) sysErr_FatalStop(which);
    const int16_t threshold = which == HUNT_THRESHOLD_L0 ? hunt_LowestLevel() : hunt_GoodLevel();
    const bool isAbove = level != 0 && level >= threshold;
    hunt_TraceHuntEvent(HUNT_TRACE_SIGNAL, isAbove, which);
    return isAbove;
}

// --- The last 32 frames

void hunt_StartErrorRate() { self.countsFrames = true; }

void hunt_StopErrorRate() {
    self.countsFrames = false;
    self.badFrames = 0;
    self.frames = 0;
    baseLib_TimeoutCancel(&self.frameDue);
}

void hunt_RecordFrame(bool ok) { hunt_RunInCp<countFrame>(ok, FRAME_DUE_MS); }
void hunt_RestartFrameTimer() { hunt_RunInCp<expectFrameIn>(0); }
void hunt_StartFrameTimer() { hunt_RunInCp<expectFrameIn>(FRAME_DUE_MS); }

// The first of them is missed only as the second one is due.
bool hunt_HasJustFaded() { return (self.badFrames & 3) == 3; }

uint16_t hunt_GetErrorRate() {
    if (self.frames < FRAMES) return HUNT_NO_FIGURE;
    return BEST_FIGURE * (FRAMES - std::popcount(self.badFrames)) / FRAMES;
}

// --- The figures of DMR

void hunt_AddSampleA(uint16_t sample) {
    if (sample <= BEST_FIGURE) return self.ringA.add(sample);
    if (++self.invalidA < MOST_INVALID_SAMPLES) return;
    self.ringA = {};
    self.invalidA = 0;
}
uint16_t hunt_AverageA() { return self.ringA.mean(HUNT_NO_SAMPLES); }

void hunt_AddSampleB(uint16_t sample) {
    if (self.ringB.count != 0 && ageOfBMs() >= RECENT_MS) {
        self.latchedB = hunt_AverageB();
        self.ringB = {};
    }
    if (sample > BEST_FIGURE) return;
    self.ringB.add(sample);
    self.lastBMs = osClock_Milliseconds();
}
uint16_t hunt_AverageB() { return self.ringB.mean(HUNT_NO_FIGURE); }
uint16_t hunt_GetRecentB() { return ageOfBMs() < RECENT_MS ? hunt_AverageB() : HUNT_NO_FIGURE; }

uint16_t hunt_GetAverageB(uint32_t oldestSeconds) {
    if (oldestSeconds != 0 && ageOfBMs() > uint64_t{oldestSeconds} * 1000) return HUNT_NO_FIGURE;
    return self.ringB.mean(self.latchedB);
}

bool hunt_WatchControlQuality(uint16_t figure) {
    return hasCrossed(&self.controlIsPoor, figure < CONTROL_LIMIT);
}
bool hunt_WatchPayloadQuality(uint16_t figure) {
    return hasCrossed(&self.payloadIsPoor, figure < PAYLOAD_LIMIT);
}

// --- For the protocols

void hunt_ResetPersistProtocol() {
    constexpr uint32_t REFUSED = 2;
    hunt_SetPersistRecord8({.area = HUNT_AREA_PROVISIONAL,
                            .spare = hunt_GetPersistRecord8().spare,
                            .result = REFUSED});
    hunt_SetPersistWord16(HUNT_NO_NETWORK);
}

void hunt_PostServiceIndication(HuntSpeakerMode mode) {
    if (mode == HUNT_SPEAKER_FREE) return rxUnmute_PostHuntHold(HUNT_HOLD_NONE);
    rxUnmute_PostHuntHold(mode == HUNT_SPEAKER_MUTED_IN_CALL ? HUNT_HOLD_IN_CALL : HUNT_HOLD_IDLE);
}
