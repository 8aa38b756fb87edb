// The pages that show a position (posPage_, position_).
#pragma once
#include "pers/interface/positionMessages.h"
#include "ui/screens/screen.h"

void position_Refresh();
void position_Update(const OwnPosition& position);
// For the home screen: how far and which way; false: only the first is known.
bool position_FormatA(const UnitPosition& position, char* buffer, size_t size);
bool position_FormatB(const UnitPosition& position, char* buffer, size_t size);

// For the popups that show the pages.
void posPage_SetUpdates(bool on);
void posPage_Paint(PwGc& gc);  // their body, and the title bar
void posPage_Previous(PwWindow* popup);
void posPage_Next(PwWindow* popup);
bool posPage_HasPrevious();
bool posPage_HasNext();
void posPage_OnTimer();
void posPage_ResetSource3();  // they are to show another radio's position
void posPage_StoreRecord(const UnitPosition& position);
void posPage_StoreConverted(const TaskMessageBody& converted);  // SIGNAL_GRID_CONVERTED
void posPage_ClearPending();
void uiState_FormatPosition(int row, char* buffer, size_t size);
void uiMenu_Options383(uint8_t flags, uint8_t selection);  // of a tracked unit
