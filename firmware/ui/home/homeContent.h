// What the trunked home screen shows (home_): the first rule that holds chooses a content, which
// fills rows, soft keys and scroll marks. During a call, homeCalls has the rows.
#pragma once
#include "pers/interface/callMessages.h"
#include "pers/interface/networkMessages.h"

enum HomeContentCode : uint32_t {
    HOME_NOTHING = 0,
    HOME_DO_NOT_DISTURB = 1,
    HOME_LAST_CALL = 2,
    HOME_LAST_CALLER = 3,
    HOME_UNREAD = 4,
    HOME_LAST_CALL_AS_STYLE = 5,
    HOME_OWN_NUMBER = 6,
    HOME_OWN_NAME_AS_STYLE = 7,
    HOME_SEARCHING = 8,
    HOME_OWN_NAME = 9,  // for a while after the start
    HOME_DIVERTED = 10,
    HOME_EMPTY = 11,
    HOME_SERVICE_NOTE = 12,
    HOME_GROUP = 13,
    HOME_ZONE_AND_GROUP = 14,
    HOME_GROUP_AND_ZONE = 15,
    HOME_ZONE = 16,
    HOME_STORED_NUMBER = 17,
    HOME_PREEMPTED = 19,
    HOME_NOTICE = 20,
    HOME_DISABLED = 21,
    HOME_EMERGENCY_NOTICE = 22,  // somebody else's
    HOME_EMERGENCY = 23,
    HOME_POSITION = 26,
};

enum HomeStyle : uint32_t {  // what it shows when there is nothing else, and whom the talk key
                             // calls
    HOME_STYLE_OWN_NAME,
    HOME_STYLE_OWN_NUMBER,
    HOME_STYLE_LAST_CALL,
    HOME_STYLE_EMPTY,
    HOME_STYLE_ADDRESS,
    HOME_STYLE_ZONE_AND_GROUP,
    HOME_STYLE_ZONE,
    HOME_STYLE_GROUP_AND_ZONE,
    HOME_STYLE_STORED_NUMBER,
    HOME_STYLE_GROUP,
};

void home_Refresh();
HomeContentCode home_GetContentCode();
void home_SetScrollFromMode();
void home_PrepareCall();  // the scroll marks during a call

// "Do not disturb": bit 0 for speech, bit 1 for data.
void home_SetPendingFlags(uint32_t mask, bool on, uint32_t value);
bool home_PendingA();  // it is on for speech
bool home_PendingB();  // for data

// These hold also while there is no home screen, as in a disabled radio.
void home_FollowFunctions();
void home_OnScanStatus(const GroupScanStatus& status);  // calls are diverted
void home_OnPreempt(const PreemptNotice& notice);

void home_SetFlagE(bool preempted);
void home_SetMarker(bool on);  // the left soft key resets an alarm timer
void home_AckMarker();
void home_ResetServiceLatch();  // "No service" has to wait again
void home_StopPartyTimer();
bool home_PartyTimerExists();

void home_ShowExtra();  // the radio's name and number, in a dialog
void home_GetUnitName(char* buffer, size_t size);
void home_GetUnitNameLines(char* buffer, size_t size);
