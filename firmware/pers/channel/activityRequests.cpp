#include "pers/channel/activityRequests.h"

#include <utility>

#include "cp/scan/scanRouting.h"
#include "cp/task/cpMessages.h"
#include "pers/calls/callSessions.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/scrambler.h"
#include "pers/talk/transmitting.h"
#include "platform/BaseLibrary/boundedList.h"
#include "settings/channels.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t PRIORITY_USER = 3;
constexpr uint32_t PRIORITY_SHOWN_CALL = 5;  // the call must first vanish from the screen

constexpr uint32_t SYSTEM_BEARER = 0;

struct PendingSelection {
    SelectionCallback callback;
    ChannelEntry channel;
};
using Selections = BoundedList<PendingSelection, 4>;  // talk keys, transmitters, services, places

constinit struct {
    PendingRelease releases[ACT_SLOTS];

    Selections selections;  // in turn

    ChannelEntry lastUserTarget = ENTRY_NONE;
    void (*profileHook)();
} self{};

bool isFreeScan(const ChannelActivity& activity) {
    return activity.activityKind == ACT_KIND_SCAN && !persScan_IsListHeld(activity.target);
}

ChannelEntry channelOf(const ChannelActivity& activity) {
    if (activity.activityKind != ACT_KIND_SCAN) return ChannelEntry{activity.target};
    return isFreeScan(activity) ? ENTRY_NONE : activity.alternative;
}

SubmitResult submit(const ActivityRequest& request, uint8_t* slot) {
    uint8_t unused;
    return actList_Submit(request, slot ? slot : &unused);
}

ActivityRequest backgroundRequest(ActivityKind activityKind, const BackgroundActivity& activity) {
    return {
        .activityKind = activityKind,
        .priority = activity.priority,
        .mandatory = activity.mandatory,
        .requester = activity.requester,
        .ops = activity.ops,
    };
}

// --- A user's channel

bool isWithinScan(const UserChannelActivity& activity) {
    return activity.viaScan && persScan_RoutesChannels();
}

ActivityRequest foregroundRequest(const UserChannelActivity& activity) {
    return {
        .activityKind = ACT_KIND_CHANNEL,
        .priority = PRIORITY_USER,
        .target = activity.entry,
        .mandatory = activity.mandatory,
        .foreground = true,
        .announced = activity.announced,
        .requester = activity.requester,
        .ops = activity.ops ? activity.ops : &userChan_ops,
    };
}

bool refuses(const UserChannelActivity& activity) {
    if (!pers_IsChannelIndexValid(activity.entry) || persScan_IsChannelRequested()) return true;
    if (!isWithinScan(activity)) return actList_Refuses(foregroundRequest(activity));
    if (actList_HeadSlot() == ACT_NO_SLOT || pers_IsChannelHeld()) return true;
    return activity.mandatory && actList_Head().activityKind != ACT_KIND_SCAN;
}

// --- Release

void runRelease(uint8_t slot) {
    if (!self.releases[slot].pending) return;
    if (slot == actList_HeadSlot() && pers_IsChannelBusy()) return;
    if (actList_At(slot).priority == PRIORITY_SHOWN_CALL && pers_IsRequestLockTaken()) {
        return pers_SetLockReleaseCallback([](uint8_t) { pers_RunPendingRelease(); });
    }
    activity_Cancel(slot);
}

// --- Selection

ChannelSelection waitForSelection(ChannelEntry channel, SelectionCallback callback) {
    return self.selections.add({callback, channel}) ? SELECTION_PENDING : SELECTION_REFUSED;
}

// How the user hears of a refusal.
ChannelRefusalClass pers_TypeClass(uint32_t reason) {
    if (reason == 0) return REFUSAL_NONE;
    return reason == 2 || reason == 6 || reason == 13 ? REFUSAL_FOR_NOW : REFUSAL_LASTS;
}

}  // namespace

SubmitResult pers_SubmitChannelActivity(const BackgroundActivity& activity, ChannelEntry entry,
                                        uint8_t* slot) {
    if (slot) *slot = ACT_NO_SLOT;
    if (entry != ACT_NO_TARGET && !pers_IsChannelIndexValid(entry)) return SUBMIT_REFUSED;
    ActivityRequest request = backgroundRequest(ACT_KIND_CHANNEL, activity);
    request.target = entry;
    return submit(request, slot);
}

SubmitResult pers_SubmitFollowActivity(const BackgroundActivity& activity, uint8_t* slot) {
    if (slot) *slot = ACT_NO_SLOT;
    if (actList_HeadSlot() == ACT_NO_SLOT) return SUBMIT_REFUSED;
    const ChannelActivity* releasing = actList_Releasing();
    ActivityRequest request = backgroundRequest(ACT_KIND_FOLLOW, activity);
    request.target = channelOf(releasing ? *releasing : actList_Head());
    return submit(request, slot);
}

SubmitResult pers_SubmitScanActivity(const ScanActivity& activity, uint8_t* slot) {
    const ActivityRequest request{
        .activityKind = ACT_KIND_SCAN,
        .priority = PRIORITY_USER,
        .target = activity.list,
        .alternative = activity.channel,
        .listKind = activity.listKind,
        .listMode = activity.listMode,
        .foreground = true,
        .requester = activity.requester,
        .ops = activity.ops,
    };
    if (!actList_Refuses(request)) {
        sendJob_LeaveUndialled();
        callSess_StopAll();
    }
    return submit(request, slot);
}

void pers_EndForOtherChannel(ChannelEntry next) {
    sendJob_LeaveUndialled();
    pers_EndDisplaceableServices(next);
    callSess_EndAll(true);
    sendJob_StopAll();
}

SubmitResult pers_SubmitUserChannel(const UserChannelActivity& activity, uint8_t* slot) {
    if (slot) *slot = ACT_NO_SLOT;
    if (refuses(activity)) return SUBMIT_REFUSED;
    pers_EndForOtherChannel(activity.entry);
    const bool scanGoesOn = isWithinScan(activity);
    SubmitResult result = SUBMIT_AT_HEAD;
    if (!scanGoesOn) {
        result = submit(foregroundRequest(activity), slot);
    } else if (!persScan_OnChannelRequest(activity.requester, activity.entry)) {
        result = SUBMIT_REFUSED_BY_SCAN;
    }
    if (result > SUBMIT_QUEUED) return result;
    self.lastUserTarget = activity.entry;
    // The scan itself uses no profile until it stands somewhere.
    if (scanGoesOn && self.profileHook) self.profileHook();
    return result;
}

ChannelEntry pers_GetLastUserTarget() { return self.lastUserTarget; }
void pers_SetLastUserTarget(ChannelEntry entry) { self.lastUserTarget = entry; }

bool pers_EndChannelActivity(uint8_t slot, Requester requester, ReleaseCallback callback) {
    if (slot == ACT_NO_SLOT) return false;
    const ChannelActivity& activity = actList_At(slot);
    if (activity.state == ACT_FREE || activity.foreground) return false;
    self.releases[slot] = {true, requester, callback};
    osMsg_Call<pers_RunPendingRelease>(TASK_ID_PERS);
    return true;
}

void pers_RunPendingRelease() {
    for (uint8_t slot = 0; slot < ACT_SLOTS; slot++) runRelease(slot);
}

PendingRelease pers_TakePendingRelease(uint8_t slot) {
    return std::exchange(self.releases[slot], {});
}
void pers_TellReleased(uint8_t slot, const PendingRelease& release) {
    const ReleaseCallback& callback = release.callback;
    if (callback.released) callback.released(slot, release.requester, callback.argument);
}

ChannelSelection pers_RequestChannelSelection(ChannelEntry channel, SelectionCallback callback) {
    ChannelEntry wanted;
    dbGet_IsChannel(channel, &wanted);
    const ChannelActivity& head = actList_Head();
    if (persScan_IsChannelRequested()) return SELECTION_REFUSED;
    if (head.target == ACT_NO_TARGET) return SELECTION_REFUSED;
    switch (head.state) {
        case ACT_QUEUED:
        case ACT_STARTING:
        case ACT_START_CANCELLED:
        case ACT_START_PREEMPTED:
        case ACT_LEAVING:
        case ACT_LEFT:
        case ACT_RELEASING:
        case ACT_ABORTED:
            if (persScan_OccupiesChannel()) return SELECTION_REFUSED;
            return waitForSelection(wanted, callback);
        case ACT_ACTIVE:
            if (head.activityKind == ACT_KIND_SCAN) {
                if (self.selections.empty()) convAdapt_PostGoTo(wanted);
                return waitForSelection(wanted, callback);
            }
            if (wanted == ACT_NO_TARGET || wanted == head.target) return SELECTION_SAME;
            return SELECTION_OTHER;
        case ACT_FAILED:  // the caller may have more luck with his own channel
            return wanted == ACT_NO_TARGET ? SELECTION_REFUSED : SELECTION_OTHER;
        case ACT_FREE:
            break;
    }
    return SELECTION_REFUSED;
}
ChannelSelection pers_RequestAnyChannelSelection(SelectionCallback callback) {
    return pers_RequestChannelSelection(ACT_NO_TARGET, callback);
}

void pers_ResolvePendingSelection(ChannelSelection result, ChannelEntry channel) {
    for (const PendingSelection& selection : std::exchange(self.selections, {})) {
        const bool isMeant = selection.channel == ACT_NO_TARGET || selection.channel == channel;
        selection.callback(isMeant ? result : SELECTION_OTHER);
    }
}

void pers_CancelPendingSelection(SelectionCallback callback) {
    const Selections former = std::exchange(self.selections, {});
    for (const PendingSelection& selection : former) {
        if (selection.callback != callback) self.selections.add(selection);
    }
    if (!self.selections.empty() || !isFreeScan(actList_Head())) return;
    if (pers_ChanHasOnlyReported()) return convAdapt_PostFreeAfterReport();
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_SCAN_FREE_CHANNEL);
}

bool pers_IsSelectionPending(ChannelEntry* channel) {
    if (self.selections.empty()) return false;
    *channel = self.selections[0].channel;
    return true;
}

void pers_RetryAbortedActivity() {
    if (actList_IsAlone() && actList_Head().foreground) activity_RetryHead();
}

bool pers_FillCurrentEntry(CurrentActivityInfo* info) {
    const ChannelActivity& head = actList_Head();
    if (head.state == ACT_FREE) return false;
    const bool isScan = head.activityKind == ACT_KIND_SCAN;
    const ChannelEntry channel = isScan ? persScan_CurrentChannel() : ChannelEntry{head.target};
    const ChannelState none = isScan ? CHANNEL_STATE_SCANNING : CHANNEL_STATE_NONE;
    *info = {
        .isScan = isScan,
        .channelState = channel == ACT_NO_TARGET ? none : CHANNEL_STATE_KNOWN,
        .channel = channel,
        .scanList = isScan ? head.target : uint16_t{0},
        .requester = head.requester,
        .priority = static_cast<uint8_t>(head.priority),
    };
    return true;
}

bool pers_IsHeadActiveOnTarget() {
    const ChannelActivity& head = actList_Head();
    return head.state == ACT_ACTIVE && head.target != ACT_NO_TARGET;
}
bool pers_IsBackgroundChannelInUse() {
    const ChannelActivity& head = actList_Head();
    return !head.foreground && head.activityKind <= ACT_KIND_SCAN;
}
bool pers_IsChannelBusy() { return pers_ChanUserAnyActive() || pers_IsChannelActivityOn(); }
bool pers_IsChannelHeld() {
    if (pers_ChanUserAnyActive()) return true;
    uint16_t profile;
    return pers_IsChannelActivityOn() &&
           (!pers_GetSelectedItem(&profile) || !dbGet_IsDmrProfile(profile));
}
bool pers_IsProfileType6(ChannelEntry channel) { return dbGet_IsDmrChannel(channel); }

ChannelCallKind pers_TalkKeyCallsChecked(ChannelEntry channel) {
    ChannelEntry valid;
    if (!dbGet_IsChannel(channel, &valid)) return CHANNEL_CALLS_AS_USUAL;
    return static_cast<ChannelCallKind>(
        paramDb_ReadField(channel_talkKeyCalls, dbGet_ChannelOfEntry(valid)));
}
bool pers_TalkKeyTargetChecked(ChannelEntry channel, uint16_t* value) {
    ChannelEntry valid;
    *value = PARAM_NO_RECORD;
    if (dbGet_IsChannel(channel, &valid)) {
        *value = paramDb_ReadField(channel_talkKeyTarget, dbGet_ChannelOfEntry(valid));
    }
    return *value != PARAM_NO_RECORD;
}

void pers_SetProfileHook(void (*hook)()) {
    self.profileHook = hook;
    CurrentActivityInfo info;
    if (!pers_FillCurrentEntry(&info) || info.channelState != CHANNEL_STATE_KNOWN) return;
    const uint16_t profile = dbGet_ProfileOfEntry(info.channel);
    if (profile != PARAM_NO_RECORD) pers_OnProfileInUse(profile);
}

void pers_OnProfileInUse(uint16_t profile) {
    if (!dbGet_IsDmrProfile(profile) && pers_GetSwitch() && !persScan_IsActive()) {
        pers_SetSwitchOn(false);
    }
    if (self.profileHook) self.profileHook();
}

void pers_NoticeCallProgress(Requester requester, uint32_t reason, uint8_t slot) {
    pers_PostRequest1c80(requester, CallProgress{.progressClass = pers_TypeClass(reason),
                                                 .slot = slot,
                                                 .progress = CHANNEL_REQUEST_REFUSED});
}
void pers_NoticeProgress3(Requester requester, uint8_t slot) {
    pers_PostRequest1c80(requester, CallProgress{.slot = slot, .progress = CHANNEL_REQUEST_SERVED});
    pers_PostRequest1c86(NetworkState{.bearer = SYSTEM_BEARER, .state = NETWORK_IN_SERVICE});
}
void pers_NoticeProgress4(Requester requester, uint8_t slot) {
    pers_PostRequest1c80(requester, CallProgress{.slot = slot, .progress = CHANNEL_REQUEST_WAITS});
}
void pers_NoticeProgress2Flagged(uint8_t slot, Requester requester) {
    pers_PostRequest1c80(
        requester, CallProgress{.slot = slot, .progress = CHANNEL_REQUEST_ENDED, .flagged = 1});
}
void pers_NoticeProgress4Flagged(Requester requester, uint8_t slot) {
    pers_PostRequest1c80(
        requester, CallProgress{.slot = slot, .progress = CHANNEL_REQUEST_WAITS, .flagged = 1});
}

void userChan_OnAborted(uint8_t slot, uint32_t reason, Requester requester) {
    pers_NoticeCallProgress(requester, reason, slot);
}
// Where a location zone has sent the radio while its channel was in use no longer counts once
// somebody has chosen a channel.
void userChan_OnServiceResult(SubmitResult result, uint8_t slot, Requester requester, uint32_t) {
    if (result <= SUBMIT_QUEUED) chanAction_Cancel();
    switch (result) {
        case SUBMIT_AT_HEAD:
            return pers_NoticeProgress3(requester, slot);
        case SUBMIT_QUEUED:
            return pers_NoticeProgress4(requester, slot);
        case SUBMIT_REFUSED:
            return pers_NoticeCallProgress(requester, ACT_FAILED_BUSY, slot);
        case SUBMIT_REFUSED_BY_SCAN:
            return;
    }
}

void pers_SendChannelQuery(Requester requester, ChannelEntry entry, bool flag) {
    osMsg_Send(TASK_ID_CP, SubAudibleQuery{
                               .senderUnit = requester.unit,
                               .senderHost = requester.host,
                               .entry = entry,
                               .flag = flag,
                           });
}

void pers_OnChannelQueryReply(const SubAudibleState& reply) {
    const bool isQuiet = reply.senderHost == 1 || reply.senderHost == 5;
    ChannelChosen notice{
        .entry = reply.entry,
        .flag = reply.flag,
        .overridden = reply.overridden,
        .announced = !isQuiet,
    };
    notice.senderUnit = static_cast<uint8_t>(reply.senderUnit);
    notice.senderHost = static_cast<uint8_t>(reply.senderHost);
    osMsg_Send(TASK_ID_PERS, notice);
}

void pers_SendNotice2c03(uint32_t reason, Requester requester, ChannelEntry channel) {
    ChannelLost notice{.channel = channel, .reason = reason};
    notice.senderUnit = requester.unit;
    notice.senderHost = requester.host;
    osMsg_Send(TASK_ID_PERS, notice);
}
