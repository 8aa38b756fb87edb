// Browsing on the home screen (homeList_): the scroll keys and the selector step through channels,
// zones or groups, and what is shown is taken half a second after the last step.
#pragma once
#include "pers/interface/listMessages.h"

constexpr uint32_t HOME_LIST_OF_CURRENT = 0x100;  // option: groups of the zone, zones of the group

void homeList_Init();
void homeList_Step(ListType list, int16_t step, uint32_t option = 0);
void homeList_PostSteps(int16_t steps);  // of the selector: on any screen, in the list of the keys
bool homeList_SendPending();
bool homeList_HandleMessage(const TaskMessageBody& message);

void homeList_Close();
void homeList_CloseAfterStatus();  // and the group that is shown is taken
void homeList_Cancel();
void homeList_Finish();

void homeList_StartTimer();
void homeList_DeleteTimer();
bool homeList_TimerRunning();
bool homeList_IsChoosing();  // what has been stepped to isn't taken yet

// Another key ends it.
void homeList_OnBackKey();   // what is shown is taken
void homeList_OnClearKey();  // it isn't
