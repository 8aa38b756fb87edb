// Conventional channels: the change from one to another, and the one in use. A channel is a record
// of the personality's table "channel". In the CP task.
#pragma once
#include "cp/channel/signallingMode.h"

constexpr uint16_t CHANNEL_NONE = 0xFFFF;

void convChan_Init();
void convChan_Select(uint16_t channel, bool talkAround);  // CHANNEL_NONE: leaves the present one

uint16_t convChan_CurrentFreqRecord();
uint16_t convChan_CurrentProfile();
uint32_t convChan_CurrentTxFrequency();
SignallingMode convChan_CurrentKind();

// Talk-around: transmits where the radio receives, with the tone that it waits for.
void convChan_PostTalkAround(bool off, void (*done)(bool refused));  // any task; done in CP

void convChan_EmptyCache();  // the personality has changed

// CP_MSG_RF_STEP_DONE, which waits for others while a scan steps from channel to channel.
void convChan_OnPauseMsg(uint8_t step);

bool convChan_HandleMessage(const TaskMessageBody& body);
