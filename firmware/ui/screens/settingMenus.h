// What the fixed menus of the screen table show and send.
#pragma once
#include "ui/screens/screen.h"

// Before such a menu opens: gives it its callback, and the present setting as its marked item.
void settingMenu_Prepare(MenuParams& menu);
void settingMenu_RestoreTones();  // as the user has chosen them before the radio started
