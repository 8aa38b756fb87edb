// Two scanners share the conventional channels. This gives each message to the one that works, and
// tells channels what a scanner wants of them. In the CP task.
#pragma once
#include "cp/channel/channelBusy.h"
#include "hal/dsp/ctcssDcs.h"

// How a scanner uses a channel.
enum ChannelUsage : uint32_t {
    CHANNEL_IS_NOT_SCANNED,
    CHANNEL_IS_SELECTED,
    CHANNEL_IS_SAMPLED,
    CHANNEL_IS_LANDED_ON,
};
struct ChannelUsageRecord {
    bool scanning;
    bool checked;  // the scan remembers it as examined
    ChannelUsage usage;
    bool needsSignal;  // counts only with its sub-audible signal
    bool digital;
    bool noSignalNeeded;
};
// For the next channel, and only for that one; all 0 without a scanner.
ChannelUsageRecord convUsage_Take();
ChannelActivityRecord convActivity_Take();
SubSigForce convForce_Take();
bool convPass_Take();  // its tone burst has been heard

void convAdapt_Init();
bool convAdapt_ScanInUse();
bool convAdapt_TakesChannels();  // hears what becomes of a channel, in the place of PERS
bool convAdapt_OnChannel();
bool convAdapt_Halted();
bool convAdapt_HandleMessage(const TaskMessageBody& body);
void convAdapt_PostSelect(
    uint16_t channel);                      // any task: the scan stops there, or anywhere (0xFFFF)
void convAdapt_PostGoTo(uint16_t channel);  // any task
void convAdapt_OnDigitalCallOver();
