// What is told of statuses that have come and of bearers (status_, notice_), and progress bars.
#pragma once
#include "pers/interface/networkMessages.h"
#include "pers/interface/textMessages.h"
#include "ui/popups/popup.h"
#include "ui/popups/textWrap.h"

void status_OnTextMessage(const StatusReceived& status);
// The text; for an empty one the default, which takes the number.
void text_OrDefault(const char* text, uint32_t number, UiText format, char* buffer, size_t size);
void text_OrDefaultIfShown(const char* name, uint32_t number, char* buffer, size_t size);

// The reminder of an unread message or status.
void notice_Take(const StatusReceived& status);
bool notice_CountFor(uint32_t kind);  // true: it is to be repeated
bool notice_IsOff();
uint32_t notice_RepeatInterval(uint32_t kind);  // ms
void notice_StartRepeat();
void notice_StopRepeat();
void notice_OnRepeat();
void notice_Clear();

// Of the timer that runs out, uiState_ProgressValue().
void progress_DrawBar(PwGc gc, int width, int top, int bottom);
int progress_TitleHeight();

void status_OnOutcome(const BearerNotice& notice);
void status_CloseOutcomePopups();
void status_SetOutcomeCallback(void (*closed)());  // of the popup about a change of bearer
void status_ClearOutcomeCallback();
bool status_AnyTextSet();
PwWindow* status_OpenTextMenu(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
void status_ShowText(UiText text);  // which takes the bearer's name
bool menu_ItemAllowed(uint16_t menuRow);
