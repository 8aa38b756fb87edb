// The calls for help of an emergency (emergRepeat_): the same call again and again, each with a
// position behind it, until somebody answers. In the task PERS.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

bool emergRepeat_HasCall(ChannelEntry channel);

void emergRepeat_Clear();
void emergRepeat_Start();
void emergRepeat_End(bool answered);
void emergRepeat_OnTimerMessage();

// The time between two calls stands still while the radio transmits.
void emergRepeat_Pause();
void emergRepeat_Resume();
void emergRepeat_OnChannelBusy();
void emergRepeat_OnChannelFree();                   // those who have talked over a call have ended
void emergRepeat_OnSpeechEnded(bool isPause);       // though a DMR repeater goes on
void emergRepeat_OnTalkKey();                       // its user wants to talk,
void emergRepeat_OnSpeechSent();                    // and has: who talks behind him answers
void emergRepeat_OnAlarmAnswered(uint32_t caller);  // on a DMR channel; perhaps his own

bool emergRepeat_IsRunning();     // another call will follow
bool emergRepeat_AwaitsAnswer();  // its call has been on air
// Who calls as it goes out has heard nothing of it. But whoever is called alone may reply at once.
bool emergRepeat_IsAnsweredByCall();
