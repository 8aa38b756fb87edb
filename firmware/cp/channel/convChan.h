// Conventional channels: the change from one to another, and the one in use. In the CP task.
#pragma once
#include "cp/channel/signallingMode.h"
#include "cp/task/cpMessages.h"
#include "storage/config/channelNumbers.h"

void convChan_Init();
void convChan_Select(RadioChannel channel, bool talkAround);  // none: leaves the present one

void convChan_PostUse(const ChannelSelect& select);  // any task; leaves it as it is, if possible

RadioChannel convChan_CurrentFreqRecord();
SignallingMode convChan_CurrentKind();

// Talk-around: transmits where the radio receives, with the tone that it waits for.
void convChan_PostTalkAround(bool off, void (*done)(bool refused));  // any task; done in CP

void convChan_EmptyCache();  // the personality has changed

// CP_MSG_RF_STEP_DONE, which waits for others while a scan steps from channel to channel.
void convChan_OnPauseMsg(uint8_t step);

bool convChan_HandleMessage(const TaskMessageBody& body);
