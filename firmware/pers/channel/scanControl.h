// Scanning and voting from the user's side: which list runs, and what he hears of it. The CP task
// does the scanning. An entry is a record of table channelEntry. In the task PERS.
#pragma once
#include "pers/channel/activityList.h"
#include "storage/config/channelNumbers.h"

void persScan_Init();

// --- Requests; each is a service

// Null: persScan_ops. Again: also if it runs already, since its members have changed. Of a list
// that is refused the operations never hear, only its own callback does. Until it hears somebody, a
// scan may talk on a member that it is given.
void persScan_RequestStart(Requester requester, uint16_t list, const ActivityOps* ops, bool again,
                           void (*refused)() = nullptr, ChannelEntry talksOn = ENTRY_NONE);
// The scan key: ends the list if it runs. Unless as given, the list may be that of the user's zone.
void persScan_RequestStartLinked(Requester requester, uint16_t list, bool asGiven);
void persScan_RequestChannelReturn(Requester requester);

// Nuisance delete. While the scan stands nowhere: the user's channel joins the list, or leaves it.
void persScan_Command(Requester requester);

extern const ActivityOps persScan_ops;

// --- The scan

bool persScan_IsActive();
uint16_t persScan_ActiveList();
bool persScan_IsStopped();               // on a channel where somebody is heard, or PTT has gone
ChannelEntry persScan_CurrentChannel();  // that channel; 0xFFFF: none
ChannelEntry persScan_TalkChannel();     // where PTT goes otherwise
ChannelEntry persScan_AnswerChannel();   // and where now; also for the user interface
ChannelEntry persScan_GivenMember();     // of a scan that is about to begin; 0xFFFF: none
// Where PTT went before a restart, unless new settings have come: 0xFFFF then.
ChannelEntry persScan_TalkChannelBefore();
void persScan_ForgetTalkChannel();

bool persScan_IsListHeld(uint16_t list);    // the list has no channel of its own
bool persScan_IsListMember(uint16_t list);  // the selected channel stands on it
bool persScan_OccupiesChannel();            // nobody may ask for another one

// A call keeps it on its channel, until none of these does.
enum ScanHolder : uint8_t {
    HELD_BY_RING = 1,
    HELD_BY_CONVERSATION = 2,
    HELD_BY_ALARM = 4,
    HELD_BY_TELEPHONE = 8,
};
void persScan_Hold(ScanHolder holder);
void persScan_LetGo(ScanHolder holder);

// --- For the list of those who hold the channel

bool persScan_RoutesChannels();  // the user chooses channels within the scan
// Where his reports go meanwhile. None: he has chosen the list like a channel, and left his own.
ChannelEntry persScan_UsersChannel();
// False: refused, and the user has heard why.
bool persScan_OnChannelRequest(Requester requester, ChannelEntry entry);
bool persScan_IsChannelRequested();  // the radio is on its way back to the user's channel
void persScan_ClearChannelRequest();
void persScan_SetCurrentChannel(ChannelEntry entry);            // where PTT goes
void persScan_SetScanChannel(ChannelEntry entry, bool stored);  // the user's, within the scan
void persScan_SetInactive();
void persScan_StoreActiveFlag(bool active);
void persScan_AnnounceReset();

// --- The microphone

void persScan_OnHook(bool on);  // off its hook it holds some scans
void persScan_OnTalkOver();     // and so does talking, until the scan key is pressed
void persScan_OnTransmitterFree();

// --- What the CP task tells

void persScan_OnChannelChange(const ScanMemberTaken& event);
void persScan_OnCallProgress(const ScanCallProgress& event);
void persScan_OnHold();  // the channel is deleted
void persScan_OnResult(const ScanDeleteRefused& event);
void persScan_OnActivity(const ScanStands& event);
void persScan_OnReportOver(const ScanHeardBefore& event);  // nobody answers a report
void persScan_OnResume();
void persScan_OnPriorityChannel(const VoteChannel& event);
void persScan_OnRefresh();
