// Who holds the channel: a list of at most five activities, the most important one first. Its head
// has the channel, the others wait for it. Belongs to PERS; activityRequests has what others ask.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/core/persMessages.h"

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
    ACT_FREE = 0,
    ACT_QUEUED = 1,
    ACT_STARTING = 2,
    ACT_START_CANCELLED = 4,
    ACT_START_PREEMPTED = 5,
    ACT_ACTIVE = 6,
    ACT_LEAVING = 7,
    ACT_LEFT = 8,
    ACT_RELEASING = 9,
    ACT_FINISHED = 10,
    ACT_ABORTED = 11,
};

enum ActivityFailure : uint32_t {  // besides these: the ScanRefusals
    ACT_FAILED_UNUSABLE = 1,
    ACT_FAILED_BUSY = 2,      // somebody transmits
    ACT_FAILED_CHANGING = 4,  // tried up to three times
    ACT_FAILED_NO_SCAN = 7,   // nothing to follow
};

struct ActivityOps {                                    // each may be null
    void (*active)(uint8_t slot, Requester requester);  // the first time only
    void (*aborted)(uint8_t slot, uint32_t reason, Requester requester);
    void (*leaving)(uint8_t slot, Requester requester);  // something more important comes
    void (*activeAgain)(uint8_t slot, Requester requester);
    void (*finished)(uint8_t slot, Requester requester, Requester successor);
};

struct ChannelActivity {
    ActivityKind activityKind;
    ActivityState state;
    uint32_t priority;
    uint16_t target;
    uint16_t alternative;  // of a scan: the channel to which the radio returns
    uint32_t listKind;     // of a scan: 1 votes
    uint32_t listMode;
    bool mandatory;   // at once or never
    bool foreground;  // in the user's name
    bool announced;   // the user hears of the channel
    bool talkAround;
    bool noticed;  // its owner has been told that it leaves
    bool activeNotified;
    uint8_t starts;  // since it was last active
    uint8_t next;
    uint8_t preemptedBy;
    Requester requester;
    const ActivityOps* ops;  // may be null
};

void actList_Init();
const ChannelActivity& actList_At(uint8_t slot);  // of a free slot: nothing, no target
const ChannelActivity& actList_Head();
uint8_t actList_HeadSlot();
bool actList_IsValid(uint8_t slot);

enum SubmitResult : uint8_t {
    SUBMIT_AT_HEAD,
    SUBMIT_QUEUED,
    SUBMIT_REFUSED,
    SUBMIT_REFUSED_BY_SCAN,
};
// What the caller has filled in of the activity; the slot is ACT_NO_SLOT when refused.
SubmitResult actList_Submit(const ChannelActivity& activity, uint8_t* slot);

void activity_Cancel(uint8_t slot);
void activity_StartHead();

// What a waiting caller wants to know of a change of channel.
enum ChannelSelection : uint8_t {
    SELECTION_SAME,
    SELECTION_OTHER,
    SELECTION_PENDING,
    SELECTION_REFUSED,
    SELECTION_CANCELLED,
};

void activity_OnEvent0c10();
void activity_OnEvent0c12(const ChannelRefused& event);
void activity_OnEvent0c17(const ScanStarted& event);
void activity_OnEvent0c18(const ScanRefused& event);
void activity_OnEvent0c19(const ScanEnded& event);
void activity_OnEvent0c1a(const ScanSuspended& event);
void activity_OnEvent0c1b(const ScanResumed& event);
void activity_OnScanChannel();  // the scan has settled on one
