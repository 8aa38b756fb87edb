// Who builds which screens. Each module puts its handlers into the screen table whenever that is
// filled (menu_InstallHandlers).
#pragma once
#include "ui/screens/screenTable.h"

void selPage_InstallHandlers();   // lists to choose from
void infoPage_InstallHandlers();  // contacts
void statusPages_InstallHandlers();
void devPage_InstallHandlers();  // Bluetooth devices
void msgPage_InstallHandlers();  // zones and groups of a trunked system
void callLog_InstallHandlers();
void contactScreens_InstallHandlers();  // what can be done with a contact
void scanScreens_InstallHandlers();     // and with a scan list
void dlg_InstallHandlers();             // questions, contrast, the menu of bearers
void valuePopup_InstallHandlers();      // live values, tests, the firmware's version
void digitEntry_InstallHandlers();
void msgEntry_InstallHandlers();

// The constructor of SCREEN_KIND_CLOCK.
PwWindow* clockScreen_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);

// What only they know of a screen's availability.
bool scanScreens_Offers(ScreenId screen);     // the list that is edited allows it
bool contactScreens_Offers(ScreenId screen);  // the contact that is shown does
