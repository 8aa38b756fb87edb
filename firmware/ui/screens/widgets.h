// What all screens share (widget_): the three bars, the level bar, and the time after which the
// home screen is back. A screen tells the bars what to say while it is painted, and shows or hides
// them when it gets the focus.
#pragma once
#include "ui/screens/screen.h"

// The constructors of the bars' kinds, over the base window.
PwWindow* dispElem_Create(PwWindow* parent, ScreenId screen);
PwWindow* widget_CreateTitleBar(PwWindow* parent, ScreenId screen);
PwWindow* widget_CreateSoftKeyBar(PwWindow* parent, ScreenId screen);

// --- At the top, the status bar or the title bar

int widget_StatusBarHeight();
int widget_TitleBarHeight();
void statusBanner_Show();           // the status bar
void statusBanner_ShowAlternate();  // the title bar
void statusBanner_Hide();

// While it runs, the status bar shows the highlighted text in place of its symbols.
void statusBanner_RestartTimer();
bool statusBanner_StopTimer();
void statusBanner_DeleteTimer();
bool statusBanner_TimerPending();
void widget_SetHighlightText(const char* text);

void element_RefreshAll();  // the status bar and the LEDs follow the radio's state

void widget_SetTitleBar(const char* title, bool busy = false);  // and clears the next two
void widget_SetTitleMarkText(const char* text);                 // at its right end
void widget_DrawStatus(const char* text);                       // the same

// --- At the bottom, the soft keys

int widget_SoftKeyBarHeight();
void widget_ShowSoftKeyBar();
void widget_HideSoftKeyBar();
void widget_SetSoftKeyBar(const ScreenLabel& left, const ScreenLabel& right, bool up = false,
                          bool down = false);
// True: the function keys beside the scroll keys work the middle one.
bool widget_SetThreeLabelBar(const ScreenLabel& left, const ScreenLabel& right,
                             const ScreenLabel& middle);

// --- Between them

PwRect widget_RowArea(const PwWindow* window);  // in its coordinates

// A line of a menu or list, from y down. What follows a character 0x12 stands at the right end.
constexpr char WIDGET_RIGHT_PART = 0x12;
constexpr char WIDGET_SYMBOL_PART = 0x13;  // right behind it: that part is symbols
void widget_DrawListLine(PwGc& gc, int y, const char* text, bool chosen, char32_t mark = 0);
// As much of it as fits, with dots for the rest.
void widget_DrawFitted(const PwGc& gc, int x, int y, int width, const char* text);
void widget_DrawCentred(const PwGc& gc, int y, const char* text);

// A part of a popup that shows a caption over a bar between two short texts.
PwWindow* widget_CreateListBody(PwWindow* popup, const PwRect& rect);
void widget_DrawLevelBar(PwWindow* body, const char* caption, const char* low, const char* high,
                         uint32_t value, uint32_t most);
// The volume's popup.
void widget_FillListPopup(PwWindow* popup);
void widget_DrawLevelPopup(PwWindow* body);
void widget_OnLevelNotice(PwWindow* popup, const TaskMessageBody& notice);
void widget_SetLevel(uint8_t level);
void widget_LevelUp();
void widget_LevelDown();

// --- The screen's timeout: SIGNAL_SCREEN_TIMEOUT

enum TimeoutChoice : uint32_t { TIMEOUT_CONFIGURED, TIMEOUT_5_S, TIMEOUT_10_S, TIMEOUT_60_S };
void widget_StartTimeout(TimeoutChoice choice = TIMEOUT_CONFIGURED);
void widget_StopTimeout();
uint32_t widget_GetConfiguredTimeout();  // ms; 0: none
bool widget_ListWrapSetting();
void widget_WelcomeDone();
