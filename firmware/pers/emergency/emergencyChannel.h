// The channel of an emergency: it ends whatever transmits, interrupts a scan, and holds the channel
// as a service. And the teardown (emergencyTeardown_), which brings channel, calls and cycles to
// rest before an emergency and after it. In the task PERS.
#pragma once
#include "pers/channel/channelJobs.h"
#include "pers/core/persEvents.h"
#include "storage/config/channelNumbers.h"

void emergencyChannel_Reset();
bool emergency_FindChannel(ChannelEntry* channel);  // false: it allows no emergency
bool emergency_IsAllowed();  // where PTT goes, or on the user's own channel, which a scan may leave

void emergencyChannel_Resume();  // behind a restart the next one begins where it was
void emergencyChannel_Forget();  // it is over: a restart no longer interrupts it
void emergencyChannel_Begin();
bool emergencyChannel_IsSought();       // the emergency has begun, and doesn't have it yet
void emergencyChannel_OnHostReady();    // nobody transmits any more
void emergencyChannel_RetryFromHold();  // the scan has ended
void emergencyChannel_OnGranted(const EmergencyGranted& granted);
void emergencyChannel_OnLost();
void emergencyChannel_GiveBack();
// Another channel or a scan, which so mustn't break off the call for help either.
bool emergencyChannel_Refuses(ServiceKind newcomer);

enum TeardownEvent : uint8_t {
    TEARDOWN_BEGIN,
    TEARDOWN_CHANNEL_RESTS,
    TEARDOWN_CALLS_REST,
    TEARDOWN_CYCLES_REST,
    TEARDOWN_EVENTS,
};
void emergencyTeardown_Init();
void emergencyTeardown_Step(TeardownEvent event);
