// The menu window. It shows a menu of the screen table, one that code has put together, or a user
// menu, whose rows stand in the personality; rows that lead nowhere just now are left out.
#pragma once
#include "ui/screens/screen.h"

constexpr size_t MENU_MOST_ROWS = 20;

struct MenuLine {
    ScreenId target;  // of a user menu's row
    uint32_t itemId;  // the item, or the row of table menuRow
    char text[UI_TITLE_SIZE];
};
struct MenuRecord : ScreenDescriptor {
    uint8_t count;
    uint8_t selected;
    uint8_t first;    // that is shown
    uint32_t wanted;  // the item that its user has gone to, which may be away for a while
    MenuLine lines[MENU_MOST_ROWS];
};

PwWindow* menu_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
PwWindow* menu_CreateUserMenu(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit,
                              uint16_t menuRow);

// --- Menus of code: begin one, add its items, open it

void menu_InitMenuDescriptor(MenuParams& menu, ScreenId screen, ShortText title,
                             MenuCallback callback);
void menu_AddEntry(MenuParams& menu, uint32_t itemId, UiText text);
void menu_AddTextEntry(MenuParams& menu, uint32_t itemId, const char* text);  // outlives the menu
void menu_SetTitleCallback(MenuParams& menu, void (*getTitle)(char* buffer, size_t size));
void menu_SetSecondCallback(MenuParams& menu, void (*onFocus)());
void menu_Preselect(MenuParams& menu, uint32_t itemId);
void menu_SetMenuEntry(const MenuParams& menu, uintptr_t argument = 0);

// --- The personality's rows, from 1 on; 0: none

bool menu_IsUserMenuId(ScreenId screen);
uint16_t menu_GetUserMenu(ScreenId screen);   // its head
uint16_t menu_GetScreenRow(ScreenId screen);  // the first that opens it
MenuKind menu_ItemKind(uint16_t menuRow);
ScreenId menu_ItemScreen(uint16_t menuRow);
