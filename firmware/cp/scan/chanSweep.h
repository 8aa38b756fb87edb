// Measures a list of channels in turn, RSSI and noise squelch, without making any of them the
// radio's channel: nothing is heard or sent meanwhile. In the CP task.
#pragma once
#include <cstdint>
#include <span>

constexpr int16_t SWEEP_NO_LEVEL = -2000;  // 0.1 dBm

struct ScanChannelDescriptor {
    uint32_t channelType;
    uint32_t frequency;
    bool onRaster;
    bool switchOne;        // of the receiver
    bool explicitSquelch;  // its setting is one of 8 to 20, not a preset
    uint32_t squelchSetting;
    bool enabled;
    // Of a DMR channel, whose signals needn't open the squelch: what is stronger is one.
    int16_t signalLevel = SWEEP_NO_LEVEL;
};

enum SweepResult : uint8_t { SWEEP_UNKNOWN, SWEEP_YES, SWEEP_NO };
struct ScanMeasurement {
    bool valid;
    int16_t level = SWEEP_NO_LEVEL;
    SweepResult squelchOpen;
    SweepResult signal;
    bool again;     // at the end of the pass
    bool repeated;  // and only once
};

struct SweepParams {
    uint16_t passes;  // 0: until it is ended
    bool useLevel;
    bool useSquelch;
    int16_t enoughDbm = SWEEP_NO_LEVEL / 10;  // a channel above it ends the sweep
    bool relative;                            // instead: above the level at which it counts as busy
    uint16_t startIndex;
};

struct SweepCallbacks {  // each may be null
    void (*found)(uint16_t index,
                  int16_t level);     // with it the sweep stops where there is a signal
    void (*ended)();                  // by itself
    bool (*decided)(uint16_t index);  // true: it is to be measured again
};

enum SweepRefusal : uint32_t {  // added up
    SWEEP_RUNS_ALREADY = 1,
    SWEEP_WITHOUT_CHANNELS = 2,
    SWEEP_WHILE_CHANGING = 16,
    SWEEP_WHILE_TRANSMITTING = 32,
};
// The channels are copied; the measurements stay the caller's, one for each. 0: it has started.
[[nodiscard]] uint32_t chanSweep_Start(const SweepParams& params,
                                       std::span<const ScanChannelDescriptor> channels,
                                       ScanMeasurement* measurements,
                                       const SweepCallbacks& callbacks);

enum SweepStart : uint8_t { SWEEP_AT_FIRST, SWEEP_HERE, SWEEP_AT_NEXT, SWEEP_AT_START_INDEX };
struct SweepRestart {
    const SweepParams* params;        // null: as before
    const SweepCallbacks* callbacks;  // the same
    bool forgets;                     // what it has measured
    SweepStart start;                 // behind the channel that it has stopped on
};
[[nodiscard]] bool chanSweep_Restart(const SweepRestart& restart);  // false: it hasn't stopped

void chanSweep_FinishWith(void (*finished)());

bool chanSweep_IsRunning();
bool chanSweep_IsStopped();  // on a channel
