// The pages that show a position (posPage_, position_): the radio's own or another one's, in the
// forms that the personality lists. Popups show them; the scroll keys turn them.
#pragma once
#include "pers/interface/positionMessages.h"
#include "ui/screens/screen.h"

void posPage_SetUpdates(bool on);  // of the own position
void position_Update(const OwnPosition& position);
void position_Refresh();      // there is none: says so
void posPage_ResetSource3();  // they are to show another radio's position
void posPage_StoreRecord(const UnitPosition& position);
void posPage_StoreConverted(const TaskMessageBody& converted);  // SIGNAL_GRID_CONVERTED
void posPage_ClearPending();

void posPage_Paint(PwGc& gc);  // a popup's body, and the title bar
void posPage_Previous(PwWindow* popup);
void posPage_Next(PwWindow* popup);
bool posPage_HasPrevious();
bool posPage_HasNext();
void posPage_SetSubPages(uint8_t titles);  // so many take turns with the page's own
void posPage_OnTimer();
void posPage_Stop();  // their popup has closed

void posPage_Text(char* buffer, size_t size);  // of the shown page, with \r between the lines
// How far and which way. False: that isn't known.
bool position_FormatA(const UnitPosition& position, char* buffer, size_t size);
bool position_FormatB(const UnitPosition& position, char* buffer, size_t size);

void uiMenu_Options383(uint32_t unitId);  // what can be done with a tracked unit
