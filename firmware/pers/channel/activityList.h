// Who holds the channel (actList_, activity_): at most five activities by their priority. The head
// of the list has the channel, the others wait for it. activityRequests has what the modules ask of
// it. In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/interface/persMessage.h"

constexpr uint8_t ACT_SLOTS = 5;
constexpr uint8_t ACT_NO_SLOT = 5;
constexpr uint16_t ACT_NO_TARGET = 0xFFFF;

enum ActivityKind : uint8_t {
    ACT_KIND_CHANNEL,  // its target is a channel entry
    ACT_KIND_SCAN,     // a scan list
    ACT_KIND_FOLLOW,   // the channel that is there already
    ACT_KIND_NONE,
};

enum ActivityState : uint8_t {
    ACT_FREE,
    ACT_QUEUED,
    ACT_STARTING,
    ACT_START_CANCELLED,
    ACT_START_PREEMPTED,
    ACT_ACTIVE,
    ACT_LEAVING,
    ACT_LEFT,
    ACT_RELEASING,
    ACT_ABORTED,  // refused, and about to be started again
    ACT_FAILED,   // refused; the user's own one stays in the list, without a channel
};

enum ActivityFailure : uint32_t {  // besides these: the ScanRefusals
    ACT_FAILED_UNUSABLE = 1,
    ACT_FAILED_BUSY = 2,      // the radio transmits
    ACT_FAILED_CHANGING = 4,  // to another channel, just now
    ACT_FAILED_NO_SCAN = 7,   // there is nothing to follow
};

struct ActivityOps {                                    // each may be null
    void (*active)(uint8_t slot, Requester requester);  // the first time only
    void (*aborted)(uint8_t slot, uint32_t reason, Requester requester);
    void (*leaving)(uint8_t slot, Requester requester);  // something more important comes
    void (*activeAgain)(uint8_t slot, Requester requester);
    void (*finished)(uint8_t slot, Requester requester, Requester successor);
};

struct ActivityRequest {
    ActivityKind activityKind;
    uint32_t priority;
    uint16_t target = ACT_NO_TARGET;
    ChannelEntry alternative = ENTRY_NONE;  // of a scan: the channel to which the radio returns
    uint32_t listKind;                      // of a scan
    uint32_t listMode;
    bool mandatory;   // at once or never
    bool foreground;  // in the user's name: a channel or a scan, and never two of them
    bool announced;   // the user hears of the channel
    Requester requester;
    const ActivityOps* ops;  // may be null
};

struct ChannelActivity : ActivityRequest {
    ActivityState state;
    uint8_t starts;  // since it was last active
    bool wasActive;  // its owner has heard of it
    bool hasLeft;    // and that it had to leave
    bool scans;      // the CP task has its list
    bool endSent;
    Requester successor;
};

void actList_Init();
const ChannelActivity& actList_At(uint8_t slot);  // of a free slot: nothing, no target
const ChannelActivity& actList_Head();
uint8_t actList_HeadSlot();  // ACT_NO_SLOT: nobody has the channel
bool actList_IsAlone();
const ChannelActivity* actList_Releasing();  // null: none is ending

enum SubmitResult : uint8_t {
    SUBMIT_AT_HEAD,
    SUBMIT_QUEUED,
    SUBMIT_REFUSED,
    SUBMIT_REFUSED_BY_SCAN,
};
// Whoever ends something for a request asks this first.
bool actList_Refuses(const ActivityRequest& request);
// The slot is ACT_NO_SLOT when refused.
SubmitResult actList_Submit(const ActivityRequest& request, uint8_t* slot);
void actList_RaisePriority(uint8_t slot, uint32_t priority);

void activity_Cancel(uint8_t slot);
void activity_RetryHead();  // if it has been refused

void activity_OnEvent0c10();                             // the channel is entered
void activity_OnEvent0c12(const ChannelRefused& event);  // it is refused
void activity_OnEvent0c17(const ScanStarted& event);     // the scan runs
void activity_OnEvent0c18(const ScanRefused& event);     // it is refused
void activity_OnEvent0c19(const ScanEnded& event);       // it is over
void activity_OnEvent0c1a(const ScanSuspended& event);   // it pauses
void activity_OnEvent0c1b(const ScanResumed& event);     // it goes on
void activity_OnScanChannel();                           // the scan has settled on one
