// The volume (vol_): the knob's position (knob_), or a level that was set from outside until the
// knob moves. The HAL task (hal_) owns it.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"

void hal_TaskInit();
void hal_HandleMessage(const TaskMessageBody& body);

enum VolumeSource : uint8_t { VOLUME_CONFIGURED, VOLUME_CHANGED };
using VolumeListener = void (*)(uint8_t level, VolumeSource source);
void hal_PostVolumeConfig(uint8_t minimum, uint8_t second, VolumeListener listener);  // any task
void vol_PostOverride(uint8_t level, uint8_t thresholdPercent);                       // any task
void vol_PostClearOverride();                                                         // any task
uint8_t vol_Level();

uint8_t knob_Position();
void knob_Sample();  // in PERIODIC_INDICATOR
void knob_DisableCallback();
