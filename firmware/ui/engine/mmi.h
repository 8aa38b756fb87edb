// The user interface's two tasks, and the engine that decides what kind of screen the radio shows.
#pragma once
#include "platform/osMsg.h"

void mmi_UiLowTaskStart();
void mmi_UiLowHandleMessage(const TaskMessageBody& body);

void mmi_TaskInit();
void mmi_TaskHandleMessage(const TaskMessageBody& body);
void mmi_PostUiStart();  // any task

enum MmiState : uint32_t {
    MMI_OFF = 0,
    MMI_WELCOME = 4,  // until the radio has chosen its mode
    MMI_SWITCHING_OFF = 5,
    MMI_OPERATING = 6,
    MMI_RESTRICTED = 7,
    MMI_FAULT = 8,
    MMI_DISABLED = 9,  // stunned or killed
    MMI_BETWEEN = 10,  // two states: the screen layer is down
    MMI_SERVICE = 11,  // the display belongs to the test console
};
MmiState mmi_GetState();  // any task
void mmi_SetState(MmiState state);
bool mmi_IsInOperation();  // conventional or trunked, whatever the screen shows

// Something new is to be read: the time until the home screen is back begins again.
void mmi_RestartIdleTimer(bool lightsUp = true);
void mmi_RestartIdleTimerDefault();
// Between the two, the screen doesn't time out.
void uiState_HoldProgress();
void uiState_ReleaseProgress();

void mmi_OnPositionTick();  // refreshes the screen, at most every 100 ms
