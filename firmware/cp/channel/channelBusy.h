// Carrier detect, squelch (chanStat_): whether somebody transmits on the channel. In the CP task.
#pragma once
#include "platform/osMsg.h"
#include "storage/config/channelNumbers.h"

enum BusyState : uint32_t { BUSY_UNKNOWN, BUSY_BUSY, BUSY_FREE };

enum BusyDetection : uint32_t {
    BUSY_BY_SQUELCH,  // by the noise in the receiver
    BUSY_BY_LEVEL,
    BUSY_BY_FIXED_SQUELCH,  // at a threshold that no channel chooses
    BUSY_BY_DIGITAL,        // what the channel's kind of context reports
};

// What a scanner wants instead of the channel's own settings.
struct ChannelActivityRecord {
    bool threshold;
    bool forced;  // until something else is detected
    bool fixed;
    BusyState forcedValue;
    BusyState fixedValue;
    bool altMode;
    bool altKind;
    uint32_t altKindValue;
};

struct ChannelCallConfig {
    BusyDetection mode;
    uint32_t squelchPreset;  // 0 to 2; 3: the scanner's
    ChannelActivityRecord activity;
    bool detector;
    bool pulse;  // opens audio channel 4 for a moment
    bool sync;
};

void chanStat_Init();
void chanStat_ConfigFromDb(RadioChannel channel, uint16_t profile, ChannelCallConfig* config,
                           bool keepActivity);
void chanStat_Start(const ChannelCallConfig& config, uint32_t frequency, uint32_t channelType);
void chanStat_Restart(uint32_t frequency, uint32_t channelType);
void chanStat_Activate();
void chanStat_Stop(bool withLevels);
void chanStat_PostExternalDetector(bool on);  // any task

void chanStat_ForceBusy(BusyState state);
void chanStat_SetKind(uint32_t squelchPreset);
void chanStat_SetMode(BusyDetection mode);
void chanStat_SetAltKind(uint32_t value);

BusyState chanStat_BusyState();
BusyState chanStat_BusyBySource();
bool chanStat_IsRunning();
bool chanStat_IsBusy();
bool chanStat_IsEnding();       // nothing is detected any more, but its hang time isn't over
uint64_t chanStat_BusyForMs();  // if it is busy
BusyDetection chanStat_Mode();
uint32_t chanStat_Kind();
bool chanStat_Latched();
void chanStat_LatchBusy();  // keeps the present state

void chanStat_AddListener(void (*listener)(BusyState state), uint8_t rank);  // 0 to 2
void chanStat_RemoveListener(void (*listener)(BusyState state));
void chanStat_SetHook(void (*started)());  // the first time that the state is known
void chanStat_ClearHook(void (*started)());

int16_t chanStat_Threshold(uint32_t squelchPreset);  // 0.1 dBm
int16_t chanStat_ThresholdForChannel(RadioChannel channel);
bool chanStat_NoThresholds();

// While signalling is received on a busy channel its audio is kept back.
void busyHold_Take();  // only if the channel has become busy just now
void busyHold_SetInhibit();
void busyHold_ClearInhibit();

void eventTimer_Start(uint32_t ms);  // ends in CP_MSG_SELCALL_EVENT_TIMER
void eventTimer_Stop();
