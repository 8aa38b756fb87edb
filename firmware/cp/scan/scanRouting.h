// Two scanners share the conventional channels. This gives each message to the one that works, and
// tells channels what a scanner wants of them. In the CP task.
#pragma once
#include "platform/osMsg.h"

// How a channel is used.
enum ChannelUsage : uint32_t { CHANNEL_IS_SELECTED = 1, CHANNEL_IS_SAMPLED, CHANNEL_IS_LANDED_ON };
struct ChannelUsageRecord {
    bool scanning;
    bool checked;  // the scan remembers it as examined
    ChannelUsage usage;
    bool needsSignal;  // counts only with its sub-audible signal
    bool digital;
    bool noSignalNeeded;
};

void convAdapt_Init();
bool convAdapt_ScanInUse();
bool convAdapt_OnChannel();
bool convAdapt_Halted();
bool convAdapt_HandleMessage(const TaskMessageBody& body);
void convAdapt_PostSelect(
    uint16_t channel);                      // any task: the scan stops there, or anywhere (0xFFFF)
void convAdapt_PostGoTo(uint16_t channel);  // any task
