#include "pers/channel/activityList.h"

#include <algorithm>
#include <utility>

#include "cp/channel/convChan.h"
#include "cp/channel/signallingMode.h"
#include "cp/scan/scanRouting.h"
#include "cp/task/cpMessages.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/core/persTask.h"
#include "pers/records/inbox.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/scrambler.h"
#include "pers/talk/talkKeys.h"
#include "platform/osTimer.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint8_t MOST_STARTS = 3;  // at once; then in steps of a second
constexpr uint32_t RETRY_MS = 1000;

// Hosts of requesters, as the owners of activities know them.
constexpr uint8_t HOST_COMES_BACK = 5;
constexpr uint8_t HOST_NOBODY = 8;

constexpr ChannelActivity noActivity{{.activityKind = ACT_KIND_NONE, .requester = {12, 8}}};

constinit struct {
    ChannelActivity slots[ACT_SLOTS];
    uint8_t order[ACT_SLOTS];  // of slots, the most important one first
    uint8_t count;
    uint8_t starting = ACT_NO_SLOT;     // whose start is under way or in force
    uint8_t lastStarted = ACT_NO_SLOT;  // whom the CP task's answers concern
    uint16_t entered = ACT_NO_TARGET;   // where the radio is, as far as known
    bool deselects;                     // the CP task still has to answer that
    bool followsScan;                   // somebody waits for the scan's channel
    bool hasBeenActive;
    SoftTimer* retry;
} self{};

void activity_Start(uint8_t slot);
void activity_ScheduleNext();

ChannelActivity& at(uint8_t slot) {
    if (slot >= ACT_SLOTS) sysErr_FatalStop(slot, ACT_SLOTS);
    return self.slots[slot];
}

bool hasFailed(ActivityState state) { return state == ACT_ABORTED || state == ACT_FAILED; }

bool isOccupied(uint8_t slot) { return slot < ACT_SLOTS && self.slots[slot].state != ACT_FREE; }

uint8_t insert(const ActivityRequest& request) {
    uint8_t slot = 0;
    while (self.slots[slot].state != ACT_FREE) slot++;
    self.slots[slot] = {request, ACT_QUEUED};
    self.slots[slot].successor = {request.requester.unit, HOST_NOBODY};

    uint8_t* end = self.order + self.count++;
    uint8_t* place = std::find_if(self.order, end, [&](uint8_t other) {
        return self.slots[other].priority <= request.priority;
    });
    std::copy_backward(place, end, end + 1);
    *place = slot;
    return slot;
}

void remove(uint8_t slot) {
    std::remove(self.order, self.order + self.count--, slot);
    self.slots[slot] = {};
    if (self.starting == slot) self.starting = ACT_NO_SLOT;
    if (self.lastStarted == slot) self.lastStarted = ACT_NO_SLOT;
}

void giveUpStart(uint8_t slot) {
    if (self.starting == slot) self.starting = ACT_NO_SLOT;
}

// The radio must not stay without a channel.
void startNext() {
    if (self.count != 0) return activity_ScheduleNext();
    osMsg_Call<pers_SelectOtherChannel>(TASK_ID_PERS);
    pers_ResolvePendingSelection(SELECTION_REFUSED, ACT_NO_TARGET);
}

// --- The end of an activity

// Whoever asked for the end hears of it; else the owner.
void activity_Finish(uint8_t slot) {
    const ChannelActivity ended = at(slot);
    const PendingRelease release = pers_TakePendingRelease(slot);
    remove(slot);
    startNext();
    if (release.pending) return pers_TellReleased(slot, release);
    if (!ended.ops || !ended.ops->finished) return;
    persScan_ClearChannelRequest();
    ended.ops->finished(slot, ended.requester, ended.successor);
}

// Runs after the message that has ended them, so that a new channel of the user's comes first.
void activity_ReleaseDeferred() {
    for (uint8_t slot = 0; slot < ACT_SLOTS; slot++) {
        ChannelActivity& activity = self.slots[slot];
        if (activity.state != ACT_RELEASING || activity.endSent) continue;
        if (activity.scans) {
            activity.endSent = true;
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_SCAN_END);
        } else {
            activity_Finish(slot);
        }
    }
}

void activity_Release(uint8_t slot) {
    ChannelActivity& activity = at(slot);
    activity.state = ACT_RELEASING;
    if (!activity.scans) giveUpStart(slot);
    if (activity.scans || activity.foreground) {
        osMsg_Call<activity_ReleaseDeferred>(TASK_ID_PERS);
    } else {
        activity_Finish(slot);
    }
}

// --- An activity makes way for a more important one

void activity_OnLeft(uint8_t slot) {
    at(slot).state = ACT_LEFT;
    giveUpStart(slot);
    activity_ScheduleNext();
}

void activity_OnLeaveConfirmed(uint8_t slot) {
    const ActivityState state = at(slot).state;
    if (state == ACT_LEAVING) return activity_OnLeft(slot);
    if (state == ACT_RELEASING) return;  // it was cancelled meanwhile
    sysErr_Record(2057, slot, state);
}

void activity_Leave(uint8_t slot) {
    ChannelActivity& activity = at(slot);
    activity.state = ACT_LEAVING;
    activity.hasLeft = true;
    if (activity.ops && activity.ops->leaving) activity.ops->leaving(slot, activity.requester);
    if (activity.scans) {
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_SCAN_SUSPEND);
    } else {
        activity_OnLeaveConfirmed(slot);
    }
}

// Its start has failed, and now it has to wait.
void postpone(uint8_t slot) {
    ChannelActivity& activity = at(slot);
    activity.state = activity.hasLeft ? ACT_LEFT : ACT_QUEUED;
    activity.starts = 0;
    giveUpStart(slot);
    activity_ScheduleNext();
}

// --- Start

// Unless it is a scan.
ChannelEntry channelOf(const ChannelActivity& activity) { return ChannelEntry{activity.target}; }

// The user's choice enters the channel in any case: its settings may be new, and talk-around ends.
void selectChannel(const ChannelActivity& activity, ChannelEntry entry) {
    self.entered = ACT_NO_TARGET;
    const bool isChosen = activity.foreground && !activity.hasLeft;
    const ChannelSelect select{
        .channel = dbGet_ChannelOfEntry(entry),
        .endPowerHold = activity.requester.host == 0,
        .talkAround = !isChosen && persRxOverride_IsOnFor(entry),
    };
    if (!isChosen) return convChan_PostUse(select);
    osMsg_Send(TASK_ID_CP, select);
}

void leaveChannel() {
    self.entered = ACT_NO_TARGET;
    self.deselects = true;
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_CHANNEL_DESELECT);
}

void startScan(uint16_t list, ChannelEntry channel) {
    if (chanLevel_GetLevel() == CHANNEL_LEVEL_MONITOR) chanLevel_Step(MONITOR_END_HELD);
    const ChannelEntry talksOn = persScan_GivenMember();
    if (paramDb_ReadField(scanList_startsAtOnce, list) == 0 && !linkSlot_IsModeFlagSet()) {
        return osMsg_Send(TASK_ID_CP,
                          ScanStartHold{.list = list, .channel = channel, .talksOn = talksOn});
    }
    osMsg_Send(TASK_ID_CP, ScanStart{.list = list, .channel = channel, .talksOn = talksOn});
}

void activity_OnStartConfirmed();
void activity_AbortCurrent(uint32_t reason);

void startScanning(const ChannelActivity& activity) {
    self.followsScan = false;
    if (activity.scans) return osMsg_SendEvent(TASK_ID_CP, CP_MSG_SCAN_RESUME);
    if (!persScan_IsListHeld(activity.target)) {
        return startScan(activity.target, activity.alternative);
    }
    if (activity.hasLeft) return selectChannel(activity, activity.alternative);
    activity_OnStartConfirmed();
}

void startFollowing(const ChannelActivity& activity) {
    const uint16_t target = activity.target;
    const bool isThere = target != ACT_NO_TARGET && target == self.entered;
    const bool knowsChannel = self.followsScan && persScan_CurrentChannel() != ACT_NO_TARGET;
    if (isThere || (target == ACT_NO_TARGET && knowsChannel)) return activity_OnStartConfirmed();
    if (target != ACT_NO_TARGET)
        return selectChannel(activity, channelOf(activity));  // it had to wait
    if (!persScan_IsActive()) return activity_AbortCurrent(ACT_FAILED_NO_SCAN);
    self.followsScan = true;
    if (!persScan_IsListMember(persScan_ActiveList()) || !persScan_OccupiesChannel()) {
        convAdapt_PostSelect(ACT_NO_TARGET);
    }
}

void activity_Start(uint8_t slot) {
    if (self.starting != ACT_NO_SLOT) sysErr_FatalStop(slot, self.starting);
    ChannelActivity& activity = at(slot);
    activity.state = ACT_STARTING;
    activity.starts++;
    self.starting = self.lastStarted = slot;
    switch (activity.activityKind) {
        case ACT_KIND_SCAN:
            return startScanning(activity);
        case ACT_KIND_CHANNEL:
            if (activity.target != ACT_NO_TARGET)
                return selectChannel(activity, channelOf(activity));
            leaveChannel();
            return activity_OnStartConfirmed();
        case ACT_KIND_FOLLOW:
            return startFollowing(activity);
        case ACT_KIND_NONE:
            sysErr_FatalStop(slot, activity.activityKind);
    }
}

void activity_ScheduleNext() {
    if (self.starting != ACT_NO_SLOT || self.count == 0) return;
    const uint8_t slot = self.order[0];
    const ChannelActivity& head = self.slots[slot];
    if (head.foreground && actList_Releasing()) return;
    const ActivityState state = head.state;
    if (state == ACT_QUEUED || state == ACT_LEFT || hasFailed(state)) activity_Start(slot);
}

// --- The start succeeds

// Talk-around is of no use where the radio sends and receives on one frequency.
TalkAroundBlock talkAroundBlockOf(const ChannelActivity& activity) {
    if (activity.activityKind == ACT_KIND_SCAN) return TALK_AROUND_SCANS;
    const bool sameFrequency =
        activity.target == ACT_NO_TARGET || dbGet_IsSimplex(channelOf(activity));
    return sameFrequency ? TALK_AROUND_USELESS : TALK_AROUND_POSSIBLE;
}

void tellInbox(const ChannelActivity& activity) {
    const bool isVote = activity.listKind == SCAN_LIST_KIND_VOTE;
    switch (activity.activityKind) {
        case ACT_KIND_CHANNEL:
            return recQueue_PostAutoClearValue(channelOf(activity), 0);
        case ACT_KIND_SCAN:
            if (isVote || activity.listMode == SCAN_LIST_MODE_BY_NOBODY) {
                recQueue_PostAutoClearValue(0, activity.alternative);
            }
            return;
        case ACT_KIND_FOLLOW:
        case ACT_KIND_NONE:
            return;
    }
}

void tellOwner(uint8_t slot, bool comesBack) {
    ChannelActivity& activity = self.slots[slot];
    if (!activity.ops) return;
    const ActivityOps& ops = *activity.ops;
    const Requester requester = activity.requester;
    if (!std::exchange(activity.wasActive, true)) {
        persScan_ClearChannelRequest();
        if (ops.active) ops.active(slot, requester);
    }
    if (comesBack && ops.activeAgain) ops.activeAgain(slot, {requester.unit, HOST_COMES_BACK});
}

// Another service may run on top of the one that has asked for the channel.
void tellServices(Indication indication) {
    if (pers_CurrentServiceKind() != SERVICE_USER_CHANNEL)
        pers_TellService(SERVICE_USER_CHANNEL, indication);
    pers_RaiseIndication(indication);
}

void tellNeighbours(const ChannelActivity& activity, bool comesBack) {
    const bool isChannel = activity.activityKind == ACT_KIND_CHANNEL;
    if (activity.foreground && !comesBack) {
        persRxOverride_OnBlockChange(talkAroundBlockOf(activity));
    } else if (activity.foreground && isChannel) {
        persRxOverride_Reapply();
    }
    if (isChannel) {
        cpSvcLink_OnActivityChange(channelOf(activity), !activity.foreground);
        const ChannelEntry channel = pers_CurrentServiceTarget();
        if (persRxOverride_IsOnFor(channel)) persRxOverride_Start(TALK_AROUND_HERE, channel);
    }
    tellInbox(activity);
    if (!std::exchange(self.hasBeenActive, true)) persScan_AnnounceReset();
    if (activity.foreground) tellServices(INDICATION_ON_CHANNEL);
}

// Somebody may have waited for a channel that no scan takes away.
void answerSelection(const ChannelActivity& activity) {
    ChannelEntry wanted;
    if (!pers_IsSelectionPending(&wanted)) return;
    const bool isScan = activity.activityKind == ACT_KIND_SCAN;
    if (isScan && !persScan_IsListHeld(activity.target)) return convAdapt_PostGoTo(wanted);
    const bool isThere = !isScan && activity.target != ACT_NO_TARGET;
    pers_ResolvePendingSelection(isThere ? SELECTION_SAME : SELECTION_REFUSED, channelOf(activity));
}

void activity_OnActive(uint8_t slot) {
    ChannelActivity& activity = self.slots[slot];
    activity.state = ACT_ACTIVE;
    activity.starts = 0;
    const bool comesBack = std::exchange(activity.hasLeft, false);
    const ChannelActivity now = activity;  // its owner may end it at once
    tellOwner(slot, comesBack);
    tellNeighbours(now, comesBack);
    answerSelection(now);
}

void restart(uint8_t slot) {
    giveUpStart(slot);
    activity_ScheduleNext();
}

void activity_OnStartConfirmed() {
    const uint8_t slot = self.lastStarted;
    if (!isOccupied(slot)) return;
    const ActivityState state = self.slots[slot].state;
    if (state == ACT_STARTING) return activity_OnActive(slot);
    if (state == ACT_START_CANCELLED) return activity_Release(slot);
    if (state == ACT_START_PREEMPTED) return activity_Leave(slot);
    if (hasFailed(state)) return restart(slot);  // what was in its way is over
    if (state != ACT_ACTIVE) sysErr_Record(1633, slot, state);
}

// --- The start fails

void postRetry() { osMsg_Call<activity_RetryHead>(TASK_ID_PERS); }
void retryLater() {
    if (!self.retry) self.retry = osTimer_CreateFunction(postRetry);
    osTimer_Start(self.retry, RETRY_MS);
}

bool passes(uint32_t reason) {
    return reason == ACT_FAILED_BUSY || reason == ACT_FAILED_CHANGING ||
           reason == SCAN_REFUSED_RUNNING;
}

// The user's own activity stays until the radio has another channel.
void failForeground(uint8_t slot, uint32_t reason) {
    ChannelActivity& activity = at(slot);
    if (passes(reason)) {
        retryLater();
    } else {
        activity.state = ACT_FAILED;
        if (activity.activityKind == ACT_KIND_SCAN) persScan_StoreActiveFlag(false);
        osMsg_Call<pers_SelectOtherChannel>(TASK_ID_PERS);
        persScan_ClearChannelRequest();
        if (activity.ops && activity.ops->aborted) {
            activity.ops->aborted(slot, reason, activity.requester);
        }
    }
    pers_ResolvePendingSelection(SELECTION_REFUSED, ACT_NO_TARGET);
    tellServices(INDICATION_START_FAILED);
}

void failBackground(uint8_t slot, uint32_t reason) {
    const ChannelActivity failed = at(slot);
    const PendingRelease release = pers_TakePendingRelease(slot);
    remove(slot);
    if (release.pending) {
        pers_TellReleased(slot, release);
    } else if (failed.ops && failed.ops->aborted) {
        failed.ops->aborted(slot, reason, failed.requester);
    }
    startNext();
    pers_RaiseIndication(INDICATION_START_FAILED);
}

void activity_Abort(uint8_t slot, uint32_t reason) {
    ChannelActivity& activity = at(slot);
    activity.state = ACT_ABORTED;
    if (reason == ACT_FAILED_CHANGING && activity.starts < MOST_STARTS) return retryLater();
    giveUpStart(slot);
    if (activity.foreground) return failForeground(slot, reason);
    failBackground(slot, reason);
}

void activity_AbortCurrent(uint32_t reason) {
    const uint8_t slot = self.lastStarted;
    if (!isOccupied(slot)) return;
    const ActivityState state = self.slots[slot].state;
    if (state == ACT_STARTING) return activity_Abort(slot, reason);
    if (state == ACT_START_CANCELLED) return activity_Release(slot);
    if (state == ACT_START_PREEMPTED) return postpone(slot);
    sysErr_Record(2118, slot, state);
}

// --- A new activity

bool waitsForHead(const ActivityRequest& request) {
    return self.count != 0 && request.priority < actList_Head().priority;
}

// There is one activity in the user's name: the former one goes, wherever it stands.
void replaceForeground(uint8_t by) {
    for (uint8_t slot = 0; slot < ACT_SLOTS; slot++) {
        ChannelActivity& former = self.slots[slot];
        if (slot == by || former.state == ACT_FREE || !former.foreground) continue;
        former.successor = self.slots[by].requester;
        activity_Cancel(slot);
    }
}

// The one that has the channel, or is about to get it, makes way for the new head.
void preempt(uint8_t by) {
    const uint8_t slot = self.starting;
    if (slot == ACT_NO_SLOT || slot == by) return;
    ChannelActivity& former = self.slots[slot];
    if (former.mandatory && !former.foreground) {
        former.successor = self.slots[by].requester;
        return activity_Cancel(slot);
    }
    if (former.state == ACT_STARTING) {
        former.state = ACT_START_PREEMPTED;
        former.starts = 0;
    } else if (former.state == ACT_ACTIVE) {
        activity_Leave(slot);
    } else if (former.state == ACT_ABORTED) {
        postpone(slot);
    }
}

bool followerAwaitsScan() {
    if (self.starting == ACT_NO_SLOT) return false;
    const ChannelActivity& activity = self.slots[self.starting];
    return activity.activityKind == ACT_KIND_FOLLOW && activity.target == ACT_NO_TARGET &&
           activity.state != ACT_ACTIVE;
}

// Events about a scan are for whoever has the CP task scan.
uint8_t scanSlot() {
    const ChannelActivity* found = std::ranges::find(self.slots, true, &ChannelActivity::scans);
    return static_cast<uint8_t>(found - self.slots);
}

}  // namespace

void actList_Init() {
    if (self.retry) osTimer_Delete(&self.retry);
    self = {.starting = ACT_NO_SLOT, .lastStarted = ACT_NO_SLOT, .entered = ACT_NO_TARGET};
}

const ChannelActivity& actList_At(uint8_t slot) {
    const ChannelActivity& activity = at(slot);
    return activity.state == ACT_FREE ? noActivity : activity;
}
uint8_t actList_HeadSlot() { return self.count == 0 ? ACT_NO_SLOT : self.order[0]; }
const ChannelActivity& actList_Head() {
    return self.count == 0 ? noActivity : self.slots[self.order[0]];
}
bool actList_IsAlone() { return self.count == 1; }
const ChannelActivity* actList_Releasing() {
    const ChannelActivity* end = std::end(self.slots);
    const ChannelActivity* found =
        std::ranges::find(self.slots, ACT_RELEASING, &ChannelActivity::state);
    return found == end ? nullptr : found;
}

bool actList_Refuses(const ActivityRequest& request) {
    if (self.count == ACT_SLOTS) return true;
    return waitsForHead(request) ? request.mandatory : pers_IsChannelHeld();
}

void actList_RaisePriority(uint8_t slot, uint32_t priority) {
    if (slot != ACT_NO_SLOT) at(slot).priority = std::max(at(slot).priority, priority);
}

SubmitResult actList_Submit(const ActivityRequest& request, uint8_t* slot) {
    *slot = ACT_NO_SLOT;
    if (actList_Refuses(request)) return SUBMIT_REFUSED;
    const bool waits = waitsForHead(request);
    const uint8_t taken = *slot = insert(request);
    if (request.foreground) replaceForeground(taken);
    if (waits) return SUBMIT_QUEUED;
    preempt(taken);
    activity_ScheduleNext();
    return SUBMIT_AT_HEAD;
}

void activity_Cancel(uint8_t slot) {
    switch (at(slot).state) {
        case ACT_QUEUED:
            return activity_Finish(slot);
        case ACT_STARTING:
        case ACT_START_PREEMPTED:
            self.slots[slot].state = ACT_START_CANCELLED;
            return;
        case ACT_ACTIVE:
        case ACT_LEAVING:
        case ACT_LEFT:
        case ACT_ABORTED:
        case ACT_FAILED:
            return activity_Release(slot);
        case ACT_FREE:
        case ACT_START_CANCELLED:
        case ACT_RELEASING:
            return;
    }
}

void activity_RetryHead() {
    const ChannelActivity& head = actList_Head();
    if (hasFailed(head.state)) return restart(self.order[0]);
    const bool isChannel = head.activityKind == ACT_KIND_CHANNEL;
    if (head.state == ACT_ACTIVE && isChannel && head.target == ACT_NO_TARGET) leaveChannel();
}

// --- What the CP task tells

void activity_OnEvent0c10() {
    const uint8_t slot = self.lastStarted;
    const bool isDeselected = std::exchange(self.deselects, false);
    if (!isOccupied(slot)) return;
    const ChannelActivity& activity = self.slots[slot];
    if (isDeselected && activity.state == ACT_STARTING) return;  // its own channel comes later
    if (!hasFailed(activity.state)) {
        const bool isScan = activity.activityKind == ACT_KIND_SCAN;
        self.entered = isScan ? activity.alternative : channelOf(activity);
    }
    if (activity.activityKind == ACT_KIND_CHANNEL && self.entered != ACT_NO_TARGET) {
        pers_ApplyUserChannel(channelOf(activity), channelOf(activity), activity.foreground);
    }
    activity_OnStartConfirmed();
}

void activity_OnEvent0c12(const ChannelRefused& event) {
    const bool isDeselected = std::exchange(self.deselects, false);
    if (isDeselected && actList_Head().state == ACT_ACTIVE) return retryLater();
    switch (event.reason) {
        case CHANNEL_BUSY_CHANGING:
            return activity_AbortCurrent(ACT_FAILED_CHANGING);
        case CHANNEL_TRANSMITS:
            return activity_AbortCurrent(ACT_FAILED_BUSY);
        case CHANNEL_UNUSABLE:
            break;
    }
    activity_AbortCurrent(ACT_FAILED_UNUSABLE);
}

void activity_OnEvent0c17(const ScanStarted& event) {
    uint16_t listKind;
    const bool isKnown = dbGet_FindScanListKind(event.list, &listKind);
    if (isOccupied(self.lastStarted)) {
        ChannelActivity& activity = self.slots[self.lastStarted];
        activity.scans = activity.activityKind == ACT_KIND_SCAN;
    }
    self.entered = ACT_NO_TARGET;
    persScan_SetCurrentChannel(event.channel);
    sysman_SetDmrChannel(event.channel);
    persScan_SetScanChannel(event.startValue, isKnown && listKind != SCAN_LIST_KIND_VOTE);
    activity_OnStartConfirmed();
    if (pers_GetSwitch()) pers_SetSwitchOff(false);
    if (!persScan_IsListHeld(event.list)) chanLevel_Refresh();
}

void activity_OnEvent0c18(const ScanRefused& event) { activity_AbortCurrent(event.reason); }

void activity_OnEvent0c19(const ScanEnded&) {
    const uint8_t slot = scanSlot();
    if (slot == ACT_NO_SLOT) {
        sysErr_Record(1488);
    } else {
        ChannelActivity& activity = self.slots[slot];
        activity.scans = false;
        persScan_SetInactive();
        // Without a request for it, there was nothing left to scan.
        if (activity.state == ACT_RELEASING) {
            activity_Finish(slot);
        } else {
            activity_Release(slot);
        }
        if (followerAwaitsScan()) activity_AbortCurrent(ACT_FAILED_NO_SCAN);
    }
    chanLevel_EndModes();
}

void activity_OnEvent0c1a(const ScanSuspended&) {
    const uint8_t slot = scanSlot();
    if (slot == ACT_NO_SLOT) {
        sysErr_Record(1447);
        return;
    }
    activity_OnLeaveConfirmed(slot);
}

void activity_OnEvent0c1b(const ScanResumed&) {
    if (self.lastStarted == scanSlot()) activity_OnStartConfirmed();
}

void activity_OnScanChannel() {
    const ChannelEntry channel = persScan_CurrentChannel();
    if (followerAwaitsScan()) {
        self.slots[self.starting].target = self.entered = channel;
        activity_OnStartConfirmed();
    }
    pers_ResolvePendingSelection(SELECTION_SAME, channel);
}
