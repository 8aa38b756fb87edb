// The zone that a trunked radio is given from outside, by its location or a data terminal: it goes
// into the home entry, or leads to another system or mode. In the task PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "trunking/groups/groupMessages.h"

void homeAssign_Open();
void homeAssign_MarkStarted();  // until then assignments are only kept
void homeAssign_Close();

bool homeAssign_OnNotice(const ChannelActionRequest& notice);  // false: not taken
void homeAssign_OnNumber(const ChannelActionEntry& notice);
bool homeAssign_Waits();  // for the end of a call

struct HomeAssignment {
    uint16_t zone;
    HomeMode mode;
    uint16_t group;  // of HOME_MODE_FIXED_GROUP
};
bool homeAssign_GetPending(uint8_t system, HomeAssignment* assignment);  // for the start

// For a data terminal: zone and group as their places, from 1 on. False: the zone isn't known.
bool homeAssign_IsActive();
bool homeAssign_GetReport(bool* isTrunked, uint16_t* zone, uint16_t* group);
