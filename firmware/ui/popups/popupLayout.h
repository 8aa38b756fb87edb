// How a popup's lines and symbol are laid out and painted.
#pragma once
#include <span>

#include "ui/popups/popup.h"

// In a line, what follows the first stands at the right end; small, if the second comes next.
constexpr char POPUP_RIGHT_PART = 0x12;
constexpr char POPUP_SMALL_PART = 0x13;

PwColour popup_StyleColour(PopupStyle style);
int popup_GetTextIndent(PwWindow* popup);
int popup_Layout(PwWindow* popup);  // the width of its text
// With the first one, where that goes into the title bar.
size_t popup_VisibleLines(PwWindow* popup);

// A list longer than the popup. An item writes its line, and is left out when that is empty; null
// stands for the screen's title. True: the step has moved it.
using PopupItem = void (*)(char* line, size_t size);
using PopupItems = std::span<const PopupItem>;
bool popup_SetItems(PwWindow* popup, int step, bool keepsStyle, PopupItems items, bool restarts);
bool popup_SetItemsFromWindow(PwWindow* popup, int step, bool restarts);
bool popup_SetItemsFromMessage(PwWindow* popup, int step, bool restarts);
bool popup_IsScrolled(PwWindow* popup);
bool popup_HasMoreBelow(PwWindow* popup, PopupItems items);

PwWindow* popup_CreateBody(PwWindow* popup, const PwRect& rect);
void popup_SyncBody(PwWindow* popup);
void popup_ShowProgress(PwWindow* body);
void popup_ShowBars(PwWindow* popup);
void popup_AnimateIcon(PwWindow* popup);
void popup_Paint(PwGc& gc);
