#include "pers/channel/scanControl.h"

#include <utility>

#include "cp/channel/presentChannel.h"
#include "cp/scan/convScan.h"
#include "cp/scan/scanVote.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/receivedCall.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/channelSettings.h"
#include "pers/channel/scanListRequests.h"
#include "pers/channel/userChannel.h"
#include "pers/core/persTask.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/scrambler.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osHeap.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint16_t NONE = ACT_NO_TARGET;

enum Refusal : uint32_t {  // besides the ScanRefusals of the CP task
    REFUSED_WITHOUT_CHANNEL = 5,
    REFUSED_AS_SERVICE = 6,
    REFUSED_OTHERWISE = 8,
    REFUSED_AS_HELD = 10,
};

struct ScanStartRequest {
    Requester requester;
    uint16_t list;
    ChannelEntry channel;  // the user's
    bool again;
    const ActivityOps* ops;
    void (*refused)();
    bool toggles;
    ChannelEntry talksOn = ENTRY_NONE;
};

constinit struct {
    uint8_t pendingSlot = ACT_NO_SLOT;
    uint16_t pendingList;
    ChannelEntry pendingTalksOn = NONE;
    uint16_t deferredList = NONE;  // starts when the present scan has ended
    const ActivityOps* deferredOps;
    void (*deferredRefused)();

    uint8_t activeSlot = ACT_NO_SLOT;
    bool active;
    uint16_t list;
    Requester requester;
    bool leaving;  // for somebody more important

    ChannelEntry stopChannel = NONE;
    ChannelEntry talkChannel = NONE;
    ChannelEntry scanChannel = NONE;
    bool stopped;
    bool stopAnnounced;
    bool stopsToReport;  // its position: the user talks where he did before
    bool stopPending;    // the user has talked there: the scan stays
    bool channelRequested;
    uint8_t holders;  // ScanHolder
} self{};

// The channel where PTT goes in a scan, counted from 1 on; 0: none.
Be16& keptTalkChannel() { return osTask_PersistRecord().scanTalksOn; }
ChannelEntry talkChannelBefore() {
    if (keptTalkChannel() == 0) return ENTRY_NONE;
    return ChannelEntry{static_cast<uint16_t>(keptTalkChannel() - 1)};
}

// --- Lists

bool exists(uint16_t list) { return list < paramDb_RecordCount(table_scanList); }
bool scans(uint16_t list) { return paramDb_ReadField(scanList_kind, list) == SCAN_LIST_KIND_SCAN; }
ParamScanListMode persScan_ListMode(uint16_t list) {
    return static_cast<ParamScanListMode>(paramDb_ReadField(scanList_mode, list));
}
bool followsUser(uint16_t list) { return persScan_ListMode(list) != SCAN_LIST_MODE_BY_NOBODY; }
bool goesWithZone(uint16_t list) {
    return exists(list) && persScan_ListMode(list) == SCAN_LIST_MODE_WITH_CHANNEL_LIST;
}
bool talksOn(ParamScanListTalkOn choice) {
    return scans(self.list) && paramDb_ReadField(scanList_talkOn, self.list) == choice;
}
bool goesByHook(uint16_t list) { return paramDb_ReadField(scanList_startsAtOnce, list) == 0; }

// --- What others hear

void tellCp(CpMessage request) {
    if (self.active && !persScan_IsListHeld(self.list)) osMsg_SendEvent(TASK_ID_CP, request);
}

void tellRefusal(Requester requester, bool ofStart, uint32_t reason) {
    pers_NoticeScanResult(
        requester,
        {.started = ofStart, .outcome = SCAN_OUTCOME_REFUSED, .reason = reason, .final = true});
}

// What ends the service. Always false.
bool refuse(Requester requester, bool ofStart, uint32_t reason) {
    tellRefusal(requester, ofStart, pers_IsChannelHeld() ? ACT_FAILED_BUSY : reason);
    pers_RaiseIndication(INDICATION_SCAN_DONE);
    return false;
}

// Amid a conversation a vote goes on, for its other repeaters carry that, too.
void tellWhetherCallHolds() {
    constexpr uint8_t CONVERSATIONS = HELD_BY_CONVERSATION | HELD_BY_TELEPHONE;
    const bool holds = self.holders != 0 && (scans(self.list) || !(self.holders & CONVERSATIONS));
    osMsg_SendEvent(TASK_ID_CP, holds ? CP_MSG_SCAN_CALL_BEGINS : CP_MSG_SCAN_CALL_ENDS);
}

void forgetCalls() {
    callSess_ResetAlerts();
    sendJob_Refresh();
}

// A scan may leave its channel for one where a call has begun.
bool isCalledElsewhere() {
    const CallSession* session = callSess_Current(SESSION_RECEIVED);
    return session && self.stopped && session->received.channel != self.stopChannel;
}

void applyChannel(ChannelEntry entry) {
    if (pers_IsChannelIndexValid(entry)) pers_ApplyUserChannel(entry, self.talkChannel, true);
}

void store(PersItem item, const void* value, size_t size, int errorCode) {
    if (!persStore_BeginWrite()) {
        sysErr_Record(errorCode);
        return;
    }
    persStore_WriteItem(item, value, size);
    persStore_EndWrite();
}

void storeScanChannel() {
    const bool isUsers = self.active && scans(self.list) && followsUser(self.list);
    if (isUsers && pers_IsChannelIndexValid(self.scanChannel)) {
        pers_StoreUserChannel(self.scanChannel);
    }
}

// --- Start and end. False: refused.

bool persScan_SelectChannel(Requester requester, ChannelEntry entry) {
    if (entry == NONE) return refuse(requester, false, REFUSED_WITHOUT_CHANNEL);
    const SubmitResult result = pers_SubmitUserChannel(
        {.requester = requester, .entry = entry, .announced = self.deferredList == NONE}, nullptr);
    if (result > SUBMIT_QUEUED) return refuse(requester, false, REFUSED_AS_HELD);
    self.channelRequested = self.active || result == SUBMIT_AT_HEAD;
    if (result == SUBMIT_QUEUED) pers_RaiseIndication(INDICATION_SCAN_DONE);
    return true;
}

bool submit(const ScanStartRequest& request) {
    const uint16_t list = request.list;
    self.pendingList = list;
    // A vehicle stands overnight where it was; whom a scan has heard by then is gone.
    self.pendingTalksOn = scans(list) ? request.talksOn : talkChannelBefore();
    const SubmitResult result =
        pers_SubmitScanActivity({.requester = request.requester,
                                 .list = list,
                                 .channel = request.channel,
                                 .listKind = paramDb_ReadField(scanList_kind, list),
                                 .listMode = persScan_ListMode(list),
                                 .ops = request.ops},
                                &self.pendingSlot);
    if (result > SUBMIT_QUEUED) return refuse(request.requester, true, REFUSED_OTHERWISE);
    const bool waits = result == SUBMIT_QUEUED;
    pers_NoticeScanResult(request.requester,
                          {.list = list,
                           .started = true,
                           .outcome = waits ? SCAN_OUTCOME_QUEUED : SCAN_OUTCOME_DONE,
                           .final = true});
    if (waits) pers_RaiseIndication(INDICATION_SCAN_DONE);
    return true;
}

// True: asking for the list is enough, for it runs or is about to.
bool runsAlready(uint16_t list) {
    if (list == self.deferredList) return true;
    if (!self.active || list != self.list) return false;
    if (std::exchange(self.stopPending, false)) tellCp(CP_MSG_SCAN_RELEASE);
    return followsUser(list);
}

bool isTooShort(uint16_t list) {
    if (!scans(list) || persScan_IsListHeld(list)) return false;
    return dbGet_MemberCount(list) < (paramDb_ReadField(scanList_withSelected, list) ? 1 : 2);
}

bool checkList(uint16_t list) {
    if (exists(list) && paramDb_ReadField(scanList_kind, list) <= SCAN_LIST_KIND_VOTE) return true;
    sysErr_Record(2538, list);
    return false;
}

bool persScan_Execute(const ScanStartRequest& request) {
    const uint16_t list = request.list;
    const auto refuseStart = [&](uint32_t reason) {
        return refuse(request.requester, true, reason);
    };
    if (!checkList(list)) return refuseStart(REFUSED_OTHERWISE);
    if (scans(list) && !request.again && runsAlready(list)) {
        pers_RaiseIndication(INDICATION_SCAN_DONE);
        return true;
    }
    const bool isHeld = scans(list) && persScan_IsListHeld(list);
    if (self.active && (isHeld || persScan_IsListHeld(self.list))) {
        self.deferredList = list;
        self.deferredOps = request.ops;
        self.deferredRefused = request.refused;
        if (persScan_SelectChannel(request.requester, request.channel)) return true;
        self.deferredList = NONE;
        return false;
    }
    if (isHeld) return refuseStart(REFUSED_AS_HELD);
    if (isTooShort(list)) return refuseStart(SCAN_REFUSED_TOO_SHORT);
    if (self.pendingSlot != ACT_NO_SLOT) return refuseStart(REFUSED_OTHERWISE);
    return submit(request);
}

void persScan_ExecuteOrToggle(const ScanStartRequest& request) {
    const bool isSame =
        request.list == self.list || (goesWithZone(self.list) && goesWithZone(request.list));
    if (!self.active || !isSame) {
        persScan_Execute(request);
    } else if (self.stopPending) {
        tellCp(CP_MSG_SCAN_RELEASE_NOW);
        pers_RaiseIndication(INDICATION_SCAN_DONE);
    } else {
        persScan_SelectChannel(request.requester, request.channel);
    }
    self.stopPending = false;
}

void execute(const ScanStartRequest& request) {
    if (!persScan_Execute(request) && request.refused) request.refused();
}

void startDeferred(Requester requester, uint16_t list) {
    execute({.requester = requester,
             .list = list,
             .channel = pers_GetLastUserTarget(),
             .ops = self.deferredOps,
             .refused = self.deferredRefused});
}

// --- The services

const ScanStartRequest& requestOf(void* data) { return *static_cast<ScanStartRequest*>(data); }

// The user may have chosen a channel while the service waited.
void startScan(void* data) {
    ScanStartRequest request = requestOf(data);
    request.channel = pers_GetLastUserTarget();
    if (request.toggles) return persScan_ExecuteOrToggle(request);
    execute(request);
}

void onStartDropped(Requester requester, void* data) {
    const ActivityOps& ops = *requestOf(data).ops;
    if (ops.aborted) ops.aborted(ACT_NO_SLOT, REFUSED_AS_SERVICE, requester);
}

IndicationAnswer filterIndication(Indication indication, void*) {
    const bool ofChannel =
        indication >= INDICATION_ON_CHANNEL && indication <= INDICATION_SCAN_DONE;
    return ofChannel ? INDICATION_ACCEPTED : INDICATION_IGNORED;
}

bool queryUserChannel(void*, ChannelEntry* channel) {
    *channel = pers_GetLastUserTarget();
    return false;
}

bool queryTalkChannel(void* data, ChannelEntry* channel) {
    const uint16_t list = requestOf(data).list;
    if (*channel != ENTRY_NONE || !exists(list)) return false;
    dbGet_FindTalkEntry(list, channel);
    return true;
}

// Before the service, for which calls make way.
bool refusesList(const ScanStartRequest& request) {
    uint32_t reason = REFUSED_OTHERWISE;
    if (checkList(request.list)) {
        if (self.active || !isTooShort(request.list)) return false;
        reason = SCAN_REFUSED_TOO_SHORT;
    }
    tellRefusal(request.requester, true, reason);
    if (request.refused) request.refused();
    return true;
}

void persScan_StartService(const ScanStartRequest& request, bool mayEnd) {
    if (refusesList(request)) return;
    auto* data = osHeap_New<ScanStartRequest>();
    *data = request;
    pers_StartService(
        NONE, SERVICE_SCAN, request.requester, data,
        {.start = startScan,
         .end = [](Requester requester, void* own, uint32_t) { onStartDropped(requester, own); },
         .filter = filterIndication,
         .rejected = onStartDropped,
         .onIndication = [](void* own) { persLoc_NoteChange(true, requestOf(own).list); },
         .query = mayEnd ? queryUserChannel : queryTalkChannel});
}

void onReturnDropped(Requester requester, void*) { tellRefusal(requester, false, REFUSED_AS_HELD); }

constexpr ServiceHandlers returnHandlers = {
    .start =
        [](void* data) {
            persScan_SelectChannel(*static_cast<Requester*>(data), pers_GetLastUserTarget());
        },
    .end = [](Requester requester, void* data, uint32_t) { onReturnDropped(requester, data); },
    .filter =
        [](Indication indication, void* data) {
            const IndicationAnswer answer = filterIndication(indication, data);
            const bool isBack =
                answer == INDICATION_ACCEPTED && indication <= INDICATION_START_FAILED;
            if (isBack && pers_AreBothFlagsSet())
                osMsg_Call<emergencyChannel_RetryFromHold>(TASK_ID_PERS);
            return answer;
        },
    .rejected = onReturnDropped,
    .query = queryUserChannel,
};

// --- The scan's place in the list of those who hold the channel

// What it has checked last is where it stands.
bool answersWhereItStands() {
    return self.active && self.stopped && !self.stopsToReport && scans(self.list) &&
           !convScan_StandsUnheard() &&
           (paramDb_ReadField(scanList_leavesLanding, self.list) == 0 ||
            talksOn(SCAN_LIST_TALK_ON_LAST_CHECKED));
}

ChannelEntry lastCheckedChannel() {
    return answersWhereItStands() ? self.stopChannel : convScan_LastChecked();
}

void persScan_OnActive(uint8_t slot, Requester requester) {
    self.active = true;
    self.pendingSlot = ACT_NO_SLOT;
    self.activeSlot = slot;
    self.list = self.pendingList;
    self.pendingTalksOn = NONE;
    self.requester = requester;
    self.leaving = self.stopped = self.stopPending = false;
    self.holders = 0;
    storeScanChannel();
    chanLevel_OnScanBegins();
    chanSel_Invalidate();
    applyChannel(self.talkChannel);
    profSet_OnScanBegins(self.talkChannel);
    if (talksOn(SCAN_LIST_TALK_ON_LAST_CHECKED)) radioSvc_SetGetterHook(lastCheckedChannel);
    forgetCalls();
    const Be16 list = self.list;
    store(PERS_ITEM_SCAN_LIST, &list, sizeof list, 3690);
    persScan_StoreActiveFlag(true);
    pers_PostFor(
        requester,
        ScanBegins{.list = self.list, .entry = self.talkChannel, .scanEntry = self.scanChannel});
    pers_RaiseIndication(INDICATION_SCAN_DONE);
}

void persScan_OnAborted(uint8_t slot, uint32_t reason, Requester requester) {
    if (slot == self.pendingSlot) self.pendingSlot = ACT_NO_SLOT;
    tellRefusal(requester, true, reason);
}

void persScan_OnActiveAgain(uint8_t slot, Requester requester) {
    self.leaving = false;
    if (!self.stopped) chanSel_Invalidate();
    pers_NoticeProgress3(requester, slot);
}

void persScan_OnFinished(uint8_t slot, Requester requester, Requester successor) {
    constexpr uint8_t HOST_SERIAL_PORT = 1;
    if (slot == self.pendingSlot) self.pendingSlot = ACT_NO_SLOT;
    if (slot != self.activeSlot) return;
    self.activeSlot = ACT_NO_SLOT;
    self.active = self.stopped = self.stopAnnounced = false;
    radioSvc_ClearGetterHook();
    // A call for help only interrupts it, and a restart meanwhile doesn't end it either.
    if (!emergencyChannel_IsSought()) persScan_StoreActiveFlag(false);
    pers_PostFor(requester, ScanEnds{.list = self.list});
    pers_NoticeScanResult(requester,
                          {.list = self.list, .final = successor.host != HOST_SERIAL_PORT});
    if (const uint16_t list = std::exchange(self.deferredList, NONE); list != NONE) {
        osMsg_Call<startDeferred>(TASK_ID_PERS, requester, list);
    }
}

// Also where that is one of its priority channels.
bool talksOnChosen() {
    const auto isChosen = [](ParamField priority) {
        return paramDb_ReadField(priority, self.list) == SCAN_LIST_PRIORITY1_SELECTED;
    };
    return talksOn(SCAN_LIST_TALK_ON_SELECTED) ||
           (talksOn(SCAN_LIST_TALK_ON_PRIORITY1) && isChosen(scanList_priority1)) ||
           (talksOn(SCAN_LIST_TALK_ON_PRIORITY2) && isChosen(scanList_priority2));
}

void takeMember(ChannelEntry entry) {
    osMsg_Send(TASK_ID_CP, ScanTakeMember{.channel = entry});
    if (talksOnChosen()) persScan_SetCurrentChannel(entry);
}

void announceStop(const ScanStands& event) {
    chanSel_Select(event.channel, 1);
    if (!scans(self.list)) profSet_OnVote(event.channel);
    applyChannel(event.channel);
    cpSvcLink_OnActivityChange(event.channel, false);
    pers_PostFor(REQUESTER_UI, ScanOnChannel{.entry = event.channel,
                                             .words = {event.memberClass, event.changed},
                                             .flag = event.value});
}

}  // namespace

constexpr ActivityOps persScan_ops = {
    .active = persScan_OnActive,
    .aborted = persScan_OnAborted,
    .leaving = [](uint8_t, Requester) { self.leaving = true; },
    .activeAgain = persScan_OnActiveAgain,
    .finished = persScan_OnFinished,
};

void persScan_Init() { self = {}; }

void persScan_RequestStart(Requester requester, uint16_t list, const ActivityOps* ops, bool again,
                           void (*refused)(), ChannelEntry talksOn) {
    persScan_StartService({.requester = requester,
                           .list = list,
                           .again = again,
                           .ops = ops ? ops : &persScan_ops,
                           .refused = refused,
                           .talksOn = talksOn},
                          false);
}

void persScan_RequestStartLinked(Requester requester, uint16_t list, bool asGiven) {
    const ChannelEntry entry = pers_GetLastUserTarget();
    uint16_t ofZone;
    if (!asGiven && goesWithZone(list) && entry != NONE &&
        dbGet_FindScanListOfEntry(entry, &ofZone)) {
        list = ofZone;
    }
    persScan_StartService(
        {.requester = requester, .list = list, .ops = &persScan_ops, .toggles = true}, self.active);
}

void persScan_RequestChannelReturn(Requester requester) {
    auto* data = osHeap_New<Requester>();
    *data = requester;
    pers_StartService(NONE, SERVICE_SCAN_END, requester, data, returnHandlers);
}

void persScan_Command(Requester requester) {
    const auto refuseAs = [requester](ScanDeleteRefusal reason) {
        pers_NoticeScanList(requester, SCAN_STATE_DELETE_REFUSED, reason);
    };
    if (!self.active) return refuseAs(SCAN_KEEPS_AS_INACTIVE);
    if (pers_IsChannelBusy()) return refuseAs(SCAN_KEEPS_AS_BUSY);
    self.requester = requester;
    if (!scans(self.list) || self.stopped) return tellCp(CP_MSG_SCAN_DELETE);
    if (!followsUser(self.list)) return refuseAs(SCAN_KEEPS_AS_SEARCHING);
    ScanMembersRequest edit{
        .list = self.list, .channel = self.scanChannel, .operation = SCAN_EDIT_TOGGLE};
    edit.senderUnit = requester.unit;
    edit.senderHost = requester.host;
    recQuery_Start(edit);
}

bool persScan_IsActive() { return self.active; }
uint16_t persScan_ActiveList() { return self.list; }
bool persScan_IsStopped() { return self.stopped; }
ChannelEntry persScan_CurrentChannel() { return self.stopped ? self.stopChannel : ENTRY_NONE; }
ChannelEntry persScan_TalkChannel() { return self.talkChannel; }
ChannelEntry persScan_TalkChannelBefore() {
    return osTask_HasRestarted() ? talkChannelBefore() : ENTRY_NONE;
}
void persScan_ForgetTalkChannel() { keptTalkChannel() = 0; }
ChannelEntry persScan_AnswerChannel() {
    return answersWhereItStands() ? self.stopChannel : self.talkChannel;
}

ChannelEntry persScan_GivenMember() { return self.pendingTalksOn; }

bool persScan_IsListHeld(uint16_t list) {
    return exists(list) &&
           (persScan_ListMode(list) == SCAN_LIST_MODE_HELD || persScan_IsListMember(list));
}
bool persScan_IsListMember(uint16_t list) {
    return exists(list) && scans(list) && dbGet_StubOut0(list, nullptr);
}
bool persScan_OccupiesChannel() { return self.active && persScan_IsListHeld(self.list); }

bool persScan_RoutesChannels() {
    return self.active && !self.leaving && scans(self.list) && followsUser(self.list);
}
ChannelEntry persScan_UsersChannel() {
    return persScan_RoutesChannels() ? pers_GetLastUserTarget() : ENTRY_NONE;
}

bool persScan_OnChannelRequest(Requester requester, ChannelEntry entry) {
    self.requester = requester;
    uint16_t list = self.list;
    switch (persScan_ListMode(self.list)) {
        case SCAN_LIST_MODE_WITH_CHANNEL_LIST:
            // The user may have taken all members off the list of the channel's zone.
            if (!dbGet_FindScanListOfEntry(entry, &list) ||
                (list != self.list && isTooShort(list))) {
                return persScan_SelectChannel(requester, entry);
            }
            if (list != self.list) {
                return persScan_Execute(
                    {.requester = requester, .list = list, .channel = entry, .ops = &persScan_ops});
            }
            [[fallthrough]];
        case SCAN_LIST_MODE_SCAN:
            takeMember(entry);
            return true;
        case SCAN_LIST_MODE_BY_NOBODY:
        case SCAN_LIST_MODE_HELD:
            return false;
    }
    sysErr_Record(3240, self.list);
    return false;
}

bool persScan_IsChannelRequested() { return self.channelRequested; }
void persScan_ClearChannelRequest() { self.channelRequested = false; }

void persScan_SetCurrentChannel(ChannelEntry entry) {
    if (!pers_IsChannelIndexValid(entry)) return;
    const uint16_t profile = dbGet_ProfileOfEntry(entry);
    if (profile == PARAM_NO_RECORD) return;
    radioSvc_SetDefaultValue16(entry);
    keptTalkChannel() = static_cast<uint16_t>(entry + 1);
    if (std::exchange(self.talkChannel, entry) != entry) {
        pers_PostFor(REQUESTER_UI, ScanCurrentChannel{.entry = entry});
    }
    pers_OnProfileInUse(profile);
}

void persScan_SetScanChannel(ChannelEntry entry, bool stored) {
    self.scanChannel = entry;
    if (stored) storeScanChannel();
}

void persScan_SetInactive() { self.active = false; }

void persScan_StoreActiveFlag(bool active) {
    const uint8_t flag = active;
    store(PERS_ITEM_SCANNING, &flag, sizeof flag, 3671);
}

void persScan_AnnounceReset() { pers_PostFor(REQUESTER_UI, ScanReset{.entry = NONE}); }

void persScan_Hold(ScanHolder holder) {
    if (!self.active) return;
    self.holders |= holder;
    tellWhetherCallHolds();
}

void persScan_LetGo(ScanHolder holder) {
    self.holders &= ~holder;
    if (self.active) tellWhetherCallHolds();
}

void persScan_OnHook(bool on) {
    // One that begins has been told of the hook as it was then.
    const bool begins = !self.active && self.pendingSlot != ACT_NO_SLOT;
    const uint16_t list = begins ? self.pendingList : self.list;
    if (!(self.active || begins) || persScan_IsListHeld(list) || !goesByHook(list)) return;
    osMsg_SendEvent(TASK_ID_CP, on ? CP_MSG_SCAN_RELEASE : CP_MSG_SCAN_HOLD);
}

void persScan_OnTalkOver() {
    if (!self.active || !self.stopped || !scans(self.list) || goesByHook(self.list)) return;
    if (paramDb_ReadField(scanList_holdsAfterTalk, self.list)) self.stopPending = true;
}

void persScan_OnTransmitterFree() {
    if (self.stopPending) tellCp(CP_MSG_SCAN_HOLD);
}

void persScan_OnChannelChange(const ScanMemberTaken& event) {
    persScan_SetScanChannel(event.channel, true);
    pers_SendChannelQuery(self.requester, event.channel, false);
    pers_PostFor(self.requester, ScanChannelChosen{.list = self.list, .entry = event.channel});
    profSet_OnUserChannel(event.channel);
    applyChannel(event.channel);
    pers_RaiseIndication(INDICATION_CHANNEL_TAKEN);
}

void persScan_OnCallProgress(const ScanCallProgress& event) {
    pers_NoticeCallProgress(self.requester, event.reason, CHANNEL_REQUEST_NO_SLOT);
    pers_RaiseIndication(INDICATION_CHANNEL_TAKEN);
}

void persScan_OnHold() {
    self.stopped = false;
    pers_NoticeScanList(self.requester, SCAN_STATE_DELETED);
}

void persScan_OnResult(const ScanDeleteRefused& event) {
    pers_NoticeScanList(self.requester, SCAN_STATE_DELETE_REFUSED, event.reason);
}

void persScan_OnActivity(const ScanStands& event) {
    const bool isKnown = self.stopped && self.stopAnnounced && event.channel == self.stopChannel;
    self.stopChannel = event.channel;
    self.stopped = self.stopAnnounced = true;
    // Where the radio reports its position the user needn't want to talk.
    const bool isForReport = !event.changed && pers_IsReportUnderWay();
    if (!isKnown) {
        self.stopsToReport = isForReport;
        announceStop(event);
    }
    if (talksOn(SCAN_LIST_TALK_ON_LAST_ACTIVE) && event.channel != self.talkChannel &&
        !isForReport && !convScan_StandsUnheard()) {
        persScan_SetCurrentChannel(event.channel);
    }
    if (!event.changed) activity_OnScanChannel();
    uint16_t profile;
    if (pers_GetSwitch() && pers_GetSelectedItem(&profile) && !dbGet_IsDmrProfile(profile)) {
        pers_SetSwitchOn(false);
    }
}

void persScan_OnReportOver(const ScanHeardBefore& event) {
    if (self.active && talksOn(SCAN_LIST_TALK_ON_LAST_ACTIVE)) {
        persScan_SetCurrentChannel(event.channel);
    }
}

void persScan_OnResume() {
    const bool votesAgain = scanVote_IsEngaged();  // perhaps within a scan; it stays with a caller
    if (self.active && !self.leaving) {
        chanSel_Invalidate();
        if (scans(self.list) && !votesAgain) {
            if (!isCalledElsewhere()) {
                forgetCalls();
                rxCall_EndRing();
            }
            applyChannel(followsUser(self.list) ? self.scanChannel : self.talkChannel);
        }
    }
    self.stopped = self.stopAnnounced = false;
    if (!votesAgain) self.holders = 0;
    if (self.active && pers_GetSwitch()) pers_SetSwitchOff(false);
    pers_NoticeScanList(self.requester, SCAN_STATE_GOES_ON);
    pers_PostFor(REQUESTER_UI, ScanGoesOn{});
}

void persScan_OnPriorityChannel(const VoteChannel& event) {
    if (!scans(self.list)) {
        persScan_SetCurrentChannel(event.channel);
        self.scanChannel = event.channel;
    }
    pers_PostFor(REQUESTER_UI, ScanPriorityChannel{.entry = event.channel});
    sysman_SetDmrChannel(event.channel);
}

// Nobody is heard on the repeaters of a vote. Behind the user's words that ends no call.
void persScan_OnRefresh() {
    if (!self.holders) forgetCalls();
}
