// What the modules of PERS ask of the list of those who hold the channel: to get it, to give it
// back, and which one it is. In the task PERS.
#pragma once
#include "pers/channel/activityList.h"
#include "storage/config/channelNumbers.h"

// --- To get the channel. The slot is ACT_NO_SLOT when refused.

struct BackgroundActivity {  // a call, a transmission or the like, on top of the user's channel
    uint32_t priority;
    Requester requester;
    bool mandatory;
    const ActivityOps* ops;
};
SubmitResult pers_SubmitChannelActivity(const BackgroundActivity& activity, ChannelEntry entry,
                                        uint8_t* slot);
SubmitResult pers_SubmitFollowActivity(const BackgroundActivity& activity, uint8_t* slot);

struct ScanActivity {
    Requester requester;
    uint16_t list;
    ChannelEntry channel;
    uint32_t listKind;
    uint32_t listMode;
    const ActivityOps* ops;
};
SubmitResult pers_SubmitScanActivity(const ScanActivity& activity, uint8_t* slot);

struct UserChannelActivity {
    Requester requester;
    ChannelEntry entry;
    bool announced;  // the user hears of the channel
    bool mandatory;
    const ActivityOps* ops;  // null: those of a user's channel
    bool viaScan;            // a running scan may take it
};
// Calls, and what waits, but for what the user has asked for on the next channel.
void pers_EndForOtherChannel(ChannelEntry next = ENTRY_NONE);
SubmitResult pers_SubmitUserChannel(const UserChannelActivity& activity, uint8_t* slot);
ChannelEntry pers_GetLastUserTarget();
void pers_SetLastUserTarget(ChannelEntry entry);

// --- To give it back, once the radio has stopped transmitting

struct ReleaseCallback {
    void (*released)(uint8_t slot, Requester requester, uintptr_t argument);  // null: none
    uintptr_t argument;
};
// False: there is no such activity, or it is the user's own.
bool pers_EndChannelActivity(uint8_t slot, Requester requester, ReleaseCallback callback = {});
void pers_RunPendingRelease();

// For activityList, which has ended the slot's activity.
struct PendingRelease {
    bool pending;
    Requester requester;
    ReleaseCallback callback;
};
PendingRelease pers_TakePendingRelease(uint8_t slot);
void pers_TellReleased(uint8_t slot, const PendingRelease& release);

// --- To be on a channel that no scan takes away: on a certain one, or on any (0xFFFF)

enum ChannelSelection : uint8_t {
    SELECTION_SAME,
    SELECTION_OTHER,
    SELECTION_PENDING,  // the callback tells
    SELECTION_REFUSED,
};
using SelectionCallback = void (*)(ChannelSelection result);
ChannelSelection pers_RequestChannelSelection(ChannelEntry channel, SelectionCallback callback);
ChannelSelection pers_RequestAnyChannelSelection(SelectionCallback callback);
// Whoever has asked, or null, no longer needs it: a scan goes on, unless others wait for it.
void pers_CancelPendingSelection(SelectionCallback callback);
void pers_ResolvePendingSelection(ChannelSelection result, ChannelEntry channel);
bool pers_IsSelectionPending(ChannelEntry* channel);  // of the first who waits
void pers_RetryAbortedActivity();

// --- Who has it

enum ChannelState : uint8_t { CHANNEL_STATE_KNOWN, CHANNEL_STATE_NONE, CHANNEL_STATE_SCANNING };
struct CurrentActivityInfo {
    bool isScan;
    ChannelState channelState;
    ChannelEntry channel;
    uint16_t scanList;
    Requester requester;
    uint8_t priority;
};
bool pers_FillCurrentEntry(CurrentActivityInfo* info);  // false: nobody
bool pers_IsHeadActiveOnTarget();
bool pers_IsBackgroundChannelInUse();
bool pers_IsChannelBusy();  // the radio transmits, or is about to
bool pers_IsChannelHeld();  // the same, but on DMR channels only if PERS wants it
bool pers_IsProfileType6(ChannelEntry channel);  // a DMR channel
// Whom PTT calls first on this channel, and its target: false without one.
enum ChannelCallKind : uint8_t {
    CHANNEL_CALLS_AS_KEY_SAYS,
    CHANNEL_CALLS_NOBODY,
    CHANNEL_CALLS_AS_USUAL,  // as the key says
    CHANNEL_CALLS_TARGET,
};
ChannelCallKind pers_TalkKeyCallsChecked(ChannelEntry channel);
bool pers_TalkKeyTargetChecked(ChannelEntry channel, uint16_t* value);

void pers_SetProfileHook(void (*hook)());  // also called when he chooses a channel amid a scan
void pers_OnProfileInUse(uint16_t profile);

// --- What the user hears of a request for a channel

void pers_NoticeCallProgress(Requester requester, uint32_t reason, uint8_t slot);
void pers_NoticeProgress3(Requester requester, uint8_t slot);  // it is there
void pers_NoticeProgress4(Requester requester, uint8_t slot);  // it comes later
void pers_NoticeProgress2Flagged(uint8_t slot,
                                 Requester requester);  // an API client's hold is over
void pers_NoticeProgress4Flagged(Requester requester, uint8_t slot);  // an API client's hold waits
void userChan_OnAborted(uint8_t slot, uint32_t reason, Requester requester);
void userChan_OnServiceResult(SubmitResult result, uint8_t slot, Requester requester, uint32_t);

void pers_SendChannelQuery(Requester requester, ChannelEntry entry, bool flag);
void pers_OnChannelQueryReply(const SubAudibleState& reply);
void pers_SendNotice2c03(uint32_t reason, Requester requester,
                         ChannelEntry channel);  // the channel is lost
