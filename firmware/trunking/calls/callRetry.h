// One activity of the call manager (callMgr_) has the radio at a time. A module registers as a
// client, asks with a priority, is started when its turn comes, tried again as often as it has
// asked, and told how it went. In PERS.
#pragma once
#include "trunking/system/signallingOps.h"

enum TrunkPriority : uint32_t {  // the larger is more urgent
    TRUNK_PRIORITY_NONE = 0,
    TRUNK_PRIORITY_TERMINAL_DMR_CALL = 2,
    TRUNK_PRIORITY_BLOCK = 5,
    TRUNK_PRIORITY_ALARM_REPORT = 6,
    TRUNK_PRIORITY_TERMINAL_SERVICE = 7,
    TRUNK_PRIORITY_TERMINAL_POLL = 8,
    TRUNK_PRIORITY_TERMINAL_DATA = 9,
    TRUNK_PRIORITY_TERMINAL_GAS = 10,
    TRUNK_PRIORITY_TERMINAL_STATUS = 11,
    TRUNK_PRIORITY_AUTO_STATUS = 12,
    TRUNK_PRIORITY_POSITION = 13,
    TRUNK_PRIORITY_GROUP_LIST = 14,
    TRUNK_PRIORITY_OWN_RANGE_STATUS = 15,
    TRUNK_PRIORITY_API_MESSAGE = 16,
    TRUNK_PRIORITY_LAST_UNSEEN = 17,  // up to here the user is told nothing of the request
    TRUNK_PRIORITY_TERMINAL_CALL = 18,
    TRUNK_PRIORITY_INCOMING_DATA_CALL = 19,
    TRUNK_PRIORITY_HOME_ASSIGNMENT = 20,
    TRUNK_PRIORITY_IDLE_BEARER_SWITCH = 21,
    TRUNK_PRIORITY_LABEL = 22,
    TRUNK_PRIORITY_CALL_BACK = 23,
    TRUNK_PRIORITY_STATUS = 24,
    TRUNK_PRIORITY_DIVERSION = 25,
    TRUNK_PRIORITY_REQUESTED_REPORT = 26,
    TRUNK_PRIORITY_TEXT = 27,
    TRUNK_PRIORITY_TWO_PARTY = 28,
    TRUNK_PRIORITY_CALL = 29,
    TRUNK_PRIORITY_INCOMING_CALL = 30,
    TRUNK_PRIORITY_URGENT_CALL = 32,
    TRUNK_PRIORITY_EMERGENCY_CALL = 33,
    TRUNK_PRIORITY_EMERGENCY_STATUS = 34,
    TRUNK_PRIORITY_BEARER_SWITCH = 35,
    TRUNK_PRIORITY_ARRIVING_CALL = 36,
};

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
