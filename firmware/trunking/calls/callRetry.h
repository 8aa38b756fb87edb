// One activity of the call manager (callMgr_) has the radio at a time. A module registers as a
// client, asks with a priority, is started when its turn comes, tried again as often as it has
// asked, and told how it went. In PERS.
#pragma once
#include "trunking/system/signallingOps.h"

enum TrunkActivityResult : uint32_t {
    TRUNK_ACTIVITY_DONE,
    TRUNK_ACTIVITY_FAILED,     // may go better later
    TRUNK_ACTIVITY_CANCELLED,  // also: gave way to a more urgent one
    TRUNK_ACTIVITY_REFUSED,    // by the system, or in limited service
    TRUNK_ACTIVITY_NO_TURN,    // a more urgent one has the radio
};

// A stunned or killed radio keeps its place in the system and tells where it is, and does nothing
// for those who use it.
enum ActivityPurpose : uint8_t { ACTIVITY_FOR_USERS, ACTIVITY_OF_RADIO };

struct ActivityClient;

ActivityClient* callMgr_RegisterClient(void (*notify)(TrunkActivityResult result),
                                       ActivityPurpose purpose = ACTIVITY_FOR_USERS);
void callMgr_UnregisterClient(ActivityClient** client);
bool callMgr_IsClientValid(const ActivityClient* client);
bool callMgr_HasRequest(const ActivityClient* client);
bool callMgr_MayWork(const ActivityClient* client);  // false: in a disabled radio, for its users

// `start` makes an attempt; false: it didn't go out. With an interval of 0 there is only one.
// False: the client has a request already, isn't one, or may not work in a disabled radio.
[[nodiscard]] bool callMgr_RequestActivity(TrunkPriority priority, ActivityClient* client,
                                           bool (*start)(), uint16_t extraAttempts,
                                           uint16_t retryIntervalSeconds, bool allowWhenBarred);
bool callMgr_ReleaseActivity(ActivityClient* client);  // true: it had the radio
void callMgr_WithdrawAwaited();                        // which the user has been told to wait for
// For a client that is told how it went: whether the signalling has taken notice of its request. It
// may have had another one from the air just then.
bool callMgr_IsActivityAnswered();
bool callMgr_HasGivenWay();  // the last request that had the radio, to a more urgent one
// The system has diverted its request. False: that doesn't go out again, as its user has ended it
// or diversions lead it in a circle; whoever waits for it is told.
[[nodiscard]] bool callMgr_FollowDiversion();

TrunkPriority callMgr_HeldPriority();  // of whoever has the radio
bool callMgr_IsUnseenActivity();       // 1 to TRUNK_PRIORITY_LAST_UNSEEN

void callMgr_InitActivity();
void callMgr_StopActivity();
void callMgr_ReleaseAllActivities();
// The signalling changes: what users have asked for, and nobody has answered, goes on in the next.
void callMgr_MoveActivities();
void callMgr_ResumeActivity();  // once the next one has started
bool callMgr_IsActivityMoving();
bool callMgr_EndMovingActivity();  // by its user; false: none moves
void callMgr_OnCallEventForRetry(TrunkEvent event);
