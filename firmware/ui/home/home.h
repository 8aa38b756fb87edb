// The home screen: what the radio shows when nothing else is open. One window serves both kinds of
// operation: homeComposer and homeAlt are its conventional half, homeContent, homeKeys, homeCalls,
// homeStatus and homeNames its trunked one. They run while that window stands.
#pragma once
#include "ui/pages/listQuery.h"
#include "ui/screens/screen.h"

struct HomeRecord : ScreenDescriptor {
    bool emphasis;  // an emergency
    bool scrollUp;
    bool scrollDown;
    ListQuery query;  // of what the scroll keys browse
};

PwWindow* home_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
PwWindow* home_Window();  // null: the radio shows no home screen
HomeRecord& home_Record();
void home_ShowRestart(PwWindow* window, bool restarts);  // from now on nothing but that

void home_Update();    // in either kind of operation: chooses anew what it shows
void home_DrawRows();  // what its rows and labels hold now
void uiState_SetScroll(bool up, bool down);
void home_CollectDigit(UiKey key);  // in a call: *# ends it, # answers it

// For timers: the step runs in UIMMI_ENGINE, if there is a home screen then.
void home_RunStep(void (*step)());
template <void (*Step)()>
void home_PostStep() {
    osMsg_Call<home_RunStep>(TASK_ID_UIMMI_ENGINE, Step);
}

// --- Trunked operation

bool home_HandleEvent(const PwEvent& event);
void home_CallGroup(uint32_t source);  // by the talk key of somebody who doesn't see the display
void home_InitOnFirstMessage();
void home_SetOneShotCallback(void (*callback)());  // for when the call has ended
void home_Scroll(UiKey key);
bool home_MayRetry();  // the last call has failed

// While it runs, the radio's own name and number are shown.
void home_StartIdleTimer();
void home_StopIdleTimer();
bool home_IdleTimerRunning();

// When the user has stopped scrolling, PERS is to make a pair of zone and group that exists.
void home_DeferRequestB(uint32_t delay);
void home_FlushRequest();
bool home_SeekZoneNow();  // false: his zone has the group, or nothing waits
bool home_RequestWaits();
