// The zone and the group of a trunked system on the home screen (names_): side A is the zone, side
// B the group. While the user scrolls, the names that he has reached stand in their place.
#pragma once
#include "pers/interface/listMessages.h"
#include "pers/interface/trunkMessages.h"
#include "ui/screens/screen.h"

void names_OnRecord(const TrunkStatus& status, PwWindow* home);  // without a home screen: only kept
bool names_Announce(bool zone, bool group);                      // true: with a popup
void names_SetOverride(ListType list, const TrunkPairChosen& pair);
void names_EndOverride();  // that pair is selected

bool names_Present();             // the system has a directory
bool names_SideAOffered();        // the user may choose a zone
bool names_SideBOffered();        // and a group
const char* names_ActiveTextA();  // the zone's name
const char* names_ActiveTextB();  // the group's
bool names_PairIsMissing();       // the zone hasn't the group
bool names_AnnounceMask();        // there are several zones

// Of the home group.
TrunkZoneKind names_Word();
bool names_FlagF();        // and selected
bool names_HasAltText2();  // its group has a name
void names_ClearAltTexts();
bool names_FlagG();  // kept over the radio's start
bool names_FlagH();  // and without one: groups can be chosen in any zone

// The talk key. False: there is nobody to call.
bool names_CallSideA();
bool names_CallActive();

// Rows and scroll marks.
void names_ShowSideA();
void names_ShowSideB();
void names_ShowBoth();
void names_ShowBothSwapped();
// Whoever belongs to one of several zones has its name in the line before his own.
const char* names_WithoutZone(const char* name);
void names_ShowCaption(const char* name);  // in one row, with the zone if there is room for it
void names_ScrollA();
void names_ScrollB();

struct HomeRequest {
    uint8_t entry;
    uint16_t zone;
    uint16_t group;
    uint32_t delay;
    bool byChoice;
    uint32_t commit = 1;
};
void home_SendRequest(TrunkOperation operation, const HomeRequest& request = {});
void home_RequestPage8();  // back to the home group
// Chosen in a menu, the home group's row does that and opens nothing.
PwWindow* home_OnScreen107(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
