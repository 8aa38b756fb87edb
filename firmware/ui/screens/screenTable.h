// The table of all screens (menu_): how each is built, its labels and title, the items of the fixed
// menus, and which screens exist just now.
#pragma once
#include <span>

#include "ui/screens/screen.h"

enum UiStartMode : uint32_t {
    UI_START_BARE,
    UI_START_TRUNKED,
    UI_START_CONVENTIONAL,
    UI_START_FAULT,
    UI_START_DISABLED,
    UI_START_RESTRICTED,
};

// Builds a screen in place of its kind's constructor. Null: it has opened nothing, or has mapped
// and focused its window itself.
using ScreenHandler = PwWindow* (*)(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                    uint32_t unit);
struct ScreenHandlerRow {
    ScreenId screen;
    ScreenHandler handler;
};

void menu_InitTable(UiStartMode mode);
void menu_InitHomeEntry(UiStartMode mode);
bool menu_IsTableReady();
bool menu_HasScreen(ScreenId screen);  // something opens it
void menu_InstallHandlers(std::span<const ScreenHandlerRow> rows);
// False: the screen has no handler.
bool menu_CallEntryHandler(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit,
                           PwWindow** opened);
ScreenKind menu_GetEntryKind(ScreenId screen);
// True: the tone of a used key is played when it opens. False: it has tones of its own.
bool menu_EntrySuppressesEvent5(ScreenId screen);
ScreenId menu_GetDefaultEscapeScreen();
// What the left soft key does on the conventional home screen: sets its target.
LabelText menu_LeftKeyDefault267(ScreenDescriptor& home);

void screen_SetLabelAByScreen(ScreenDescriptor& descriptor, ScreenId screen);
void screen_SetLabelBByScreen(ScreenDescriptor& descriptor, ScreenId screen);
void screen_GetMenuLabel(ScreenId screen, char* buffer, size_t size);  // of the row that opens it
void menu_GetItemText(uint32_t itemId, char* buffer, size_t size);

// The screen becomes that menu until the table is filled again.
void menu_WriteEntryAndOpen(ScreenId screen, bool defer, const MenuParams& menu, uintptr_t argument,
                            void* record);

bool menu_IsScreenAvailable(ScreenId screen, uint16_t menuRow = 0, bool fromMenu = false);
bool menu_Screen93Available();  // the stored texts
bool menu_PagesAvailable();
