// The volume: how loud the radio plays, and the steps in which its speaker goes on and off
// (spkSeq_). In the CP task.
#pragma once
#include "platform/osMsg.h"

void levelCtl_Init(uint8_t level);
void levelCtl_ApplyChannelMask(uint16_t channels);
void levelCtl_Reapply();
uint8_t levelCtl_LevelForMask(uint16_t channels);
void levelCtl_SetUserLevel(uint8_t level);
void levelCtl_SetMinimumLevel(uint8_t level);  // of alerts
uint8_t levelCtl_ScaleLevel20(uint8_t level);

struct SpeakerDemand {  // of all units
    uint16_t channels;
    bool forceOff;
    bool forceOn;
};
enum SpeakerRequest : uint32_t { SPEAKER_OFF, SPEAKER_ON, SPEAKER_KEEP_ALIVE };
SpeakerRequest levelCtl_SpeakerDecision(const SpeakerDemand& demand);

void spkSeq_Init();
void spkSeq_PostEvent(SpeakerRequest request);  // any task

bool levelCtl_HandleMessage(const TaskMessageBody& body);
