// Two scanners share the conventional channels. This gives each message to the one that works, and
// tells channels what a scanner wants of them (convAdapt_). In the CP task.
#pragma once
#include "cp/channel/channelBusy.h"
#include "hal/dsp/ctcssDcs.h"
#include "storage/config/channelNumbers.h"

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

// --- What a scanner wants of the next channel, and only of that one

void convUsage_Reset();      // it is sampled
void convUsage_ResetIdle();  // the same, without the threshold of its RSSI
void convUsage_Set(const ChannelUsageRecord& usage);
void convActivity_Put(const ChannelActivityRecord& activity);
void convActivity_SetKind(bool withThreshold);
void convActivity_SetMark(BusyState state);  // until something is detected
void convActivity_ClearMark();
void convForce_SetOnce(SubSigResult result);
void convForce_ClearOnce();
void convForce_SetAlways(SubSigResult result);
void convForce_ClearAlways();
void convPass_Set();  // its tone burst has been heard

// All 0 without a scanner.
ChannelUsageRecord convUsage_Take();
ChannelActivityRecord convActivity_Take();
SubSigForce convForce_Take();
bool convPass_Take();

// --- For the scanners. A channel is a record of table channelEntry.

// While the radio transmits or changes its channel already, the change waits.
void convAdapt_Tune(ChannelEntry channel);
void convAdapt_CancelTune();                 // one that waits
void convAdapt_AskAgainAfterTransmission();  // whether the channel may be left

// --- For the others

void convAdapt_Init();
bool convAdapt_ScanInUse();
bool convAdapt_TakesChannels();  // hears what becomes of a channel, in the place of PERS
bool convAdapt_OnChannel();
bool convAdapt_Halted();
void convAdapt_End(void (*ended)());  // at once, when there is nothing to end
void convAdapt_OnDigitalCallOver();
bool convAdapt_HandleMessage(const TaskMessageBody& body);

// Any task. The scan stops on the channel, or with 0xFFFF where it thinks best.
void convAdapt_PostGoTo(ChannelEntry channel);    // to transmit; until CP_MSG_SCAN_FREE_CHANNEL
void convAdapt_PostFreeAfterReport();             // or this, where nobody is to answer
void convAdapt_PostSelect(ChannelEntry channel);  // while it is suspended
