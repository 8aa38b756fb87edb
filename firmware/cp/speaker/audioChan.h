// Five audio channels, switched on and off one by one. Each change is told to the other units of
// the radio; some channels wait until all have answered. In the CP task.
#pragma once
#include "platform/osMsg.h"

constexpr uint32_t AUDIO_CHANNELS = 5;
void audioChan_Init();
void audioChan_Request(uint32_t channel);
void audioChan_Release(uint32_t channel);
void audioChan_RequestTimed(uint32_t channel, uint32_t holdMs);
void audioChan_RequestTimedIfReady(uint32_t channel);
bool audioChan_IsActive(uint32_t channel);
bool audioChan_AnyRequested();

void audioChan_AnnounceOwnUnit();
void audioChan_SendAck(uint8_t unit, uint32_t channel);

bool audioChan_HandleMessage(const TaskMessageBody& body);
