// Positions in the embedded link control of DMR speech, both ways. In the CP task.
#pragma once
#include "dmr/formats/dmrLc.h"
#include "dmr/mac/dmrMacRx.h"
#include "storage/config/channelNumbers.h"

struct PositionFix;

void dmrPos_SetActive(bool active, RadioChannel channel);
void dmrPos_Deactivate();

void dmrPos_StartVoicePosition(uint32_t mode, bool emergency, uint32_t format,
                               const PositionFix& fix, bool force);
void dmrPos_StopAndClear();

void dmrPos_AddLevelSample(uint16_t level);
void dmrPos_AddSampleB(uint16_t quality);

void dmrPos_SetLcTextSink(void (*sink)(const char* text));  // null: none
void dmrPos_ForwardLcText(std::span<const uint8_t, DMR_LC_SIZE> linkControl);
void dmrPos_OnSpeech(const DmrSpeechSignal& signal);  // whose the next position is
