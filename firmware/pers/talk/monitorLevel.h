// Monitor and squelch override (chanLevel_): how much the user hears: only what is meant for him,
// more, or with the monitor everything. And the profile of the channel that is selected. In the
// task PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "storage/config/channelNumbers.h"

// --- The selected profile

void chanSel_Reset();
void chanSel_Select(ChannelEntry entry, uint32_t flag);
void chanSel_Invalidate();
void chanSel_OnChanged(const ProfileChanged& event);
bool pers_GetSelectedItem(uint16_t* profile);  // false, with 0: none

// --- The monitor. Open for a time, it hears more; held, everything.

enum MonitorEvent : uint8_t {
    MONITOR_TOGGLE_TIMED,
    MONITOR_TIMED,
    MONITOR_END_TIMED,
    MONITOR_TOGGLE_HELD,
    MONITOR_HELD,
    MONITOR_END_HELD,
    MONITOR_PROFILE_OPENS,  // the selected profile hears more by itself
    MONITOR_PROFILE_CLOSES,
    MONITOR_EVENTS,
};
// The user hears of a new state; with always, of the old one as well. With indicate it was his
// wish.
void chanLevel_Step(MonitorEvent event, bool always = false, bool indicate = false);

// Some want it open for a time, and give it back when nobody else wants it.
enum MonitorUser : uint8_t { MONITOR_FOR_TONES = 1, MONITOR_FOR_CALL = 2 };
void chanLevel_Open(MonitorUser user);
void chanLevel_OpenForHelp(uint16_t profile);  // speech of or for somebody in need will follow
void chanLevel_CloseForHelp();                 // on another channel strangers would be heard
void chanLevel_Close(MonitorUser user, bool indicate = false);
bool chanLevel_IsOpenFor(MonitorUser user);
bool chanLevel_IsOpenForHelp();   // for a call that comes from somebody in need
bool chanLevel_OpenForTalkKey();  // false: it was open already

void chanLevel_Init();
void chanLevel_StaysOpen();                          // over a restart that follows
void chanLevel_AfterStart(bool goesOn, bool scans);  // on the channel where the radio was before
void chanLevel_OnScanBegins();
uint32_t chanLevel_GetLevel();  // 0 to CHANNEL_LEVEL_MONITOR
bool chanLevel_IsTimed();
bool chanLevel_IsHeld();
bool chanLevel_IsBlocked();       // its time doesn't run: something is heard
uint64_t chanLevel_HeardMs();     // since then, or then for the last time
uint64_t chanLevel_QuietForMs();  // for so long nobody has been
void chanLevel_Report();
void chanLevel_Refresh();
void chanLevel_EndModes();
void chanLevel_Suspend();  // the radio transmits
void chanLevel_Resume();
void chanLevel_OnData();  // what is heard or sent isn't speech
void chanLevel_OnChannelEntered();
