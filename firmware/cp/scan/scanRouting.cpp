#include "cp/scan/scanRouting.h"

#include <utility>

#include "cp/channel/contextSwitch.h"
#include "cp/channel/convChan.h"
#include "cp/scan/convScan.h"
#include "cp/scan/scanCheck.h"
#include "cp/scan/scanStep.h"
#include "cp/scan/scanTimers.h"
#include "cp/scan/scanTrace.h"
#include "cp/scan/scanVote.h"
#include "cp/scan/voteList.h"
#include "cp/speaker/rxUnmute.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t RETRY_MS = 20;

constexpr ChannelUsageRecord SAMPLED = {
    .scanning = true, .checked = true, .usage = CHANNEL_IS_SAMPLED, .needsSignal = true};

struct Wishes {
    ChannelUsageRecord usage = SAMPLED;
    ChannelActivityRecord activity;
    SubSigForce force;
    bool pass;
};

enum Freeing : uint8_t {
    FREEING_NONE,
    FREEING_AFTER_REFUSAL,
    FREEING_BY_PERS,
    FREEING_AFTER_REPORT,
};

constinit struct {
    Wishes wishes;

    // What has to wait until the radio neither transmits nor changes its channel.
    TimeoutHolder retry;
    ChannelEntry channel = SCAN_NO_CHANNEL;
    Wishes wishesOfChannel;
    bool isRefused;
    Freeing freeing;
    bool asksAgain;
} self{};

bool votes() { return scanVote_IsEngaged(); }

// Gives an event to the scanner that works. Scan and vote only notes it, and has to be run.
template <auto ForVote, auto ForScan, class... Arguments>
void route(Arguments... arguments) {
    if (!votes()) return ForScan(arguments...);
    ForVote(arguments...);
    scanVote_RunEvents();
}

template <auto ForVote>
void ifVotes() {
    route<ForVote, [] {}>();
}

void onAudio(bool heard) { route<scanHold_OnAudio, convScan_OnAudio>(heard); }
void convAdapt_OnUnmuteChange(bool heard) {
    if (convAdapt_ScanInUse()) osMsg_Call<onAudio>(TASK_ID_CP, heard);
}

// --- What waits

void retryLater() { baseLib_TimeoutArm(&self.retry, RETRY_MS); }

void select() {
    self.isRefused = false;
    self.wishes = self.wishesOfChannel;
    convChan_Select(dbGet_ChannelOfEntry(self.channel), false);
}

void freeChannel(Freeing why) {
    if (!convAdapt_ScanInUse()) return;
    if (ctxKind_IsBusy()) {
        self.freeing = why;
        return retryLater();
    }
    self.freeing = FREEING_NONE;
    if (why == FREEING_AFTER_REPORT) route<scanHold_ForgetReport, convScan_ForgetReport>();
    route<scanHold_CallEnded, convScan_FreeChannel>(why != FREEING_AFTER_REFUSAL);
}

void onRetry(TimeoutHolder*) {
    if (ctxKind_IsBusy()) return retryLater();
    if (self.isRefused) select();
    if (self.freeing != FREEING_NONE) freeChannel(std::exchange(self.freeing, FREEING_NONE));
    if (std::exchange(self.asksAgain, false) && rxUnmute_IsMuted()) onAudio(false);
}

void onTransmitRefused(const TransmitRequest&, uint32_t) {
    if (convAdapt_ScanInUse()) osMsg_Call<freeChannel>(TASK_ID_CP, FREEING_AFTER_REFUSAL);
}

// --- The channel

void onChangeRefused(const ChannelChangeRefused& refusal) {
    if (self.channel == SCAN_NO_CHANNEL) return;
    if (refusal.reason == CHANNEL_UNUSABLE) {
        convAdapt_CancelTune();
        return route<scanVote_OnChannelUnusable, convScan_OnChannelUnusable>();
    }
    self.isRefused = true;
    retryLater();
}

void onEntered() {
    if (self.isRefused) return select();
    if (ctxSw_IsChanging()) return;  // to another one since
    self.channel = SCAN_NO_CHANNEL;
    route<scanVote_OnChannelEntered, convScan_OnChannelEntered>();
}

template <class Verdict>
void onVerdict(const Verdict& verdict) {
    constexpr bool qualified = Verdict::ID == ChannelQualified::ID;
    if (!votes()) return convScan_OnVerdict(qualified);
    scanVote_OnVerdict(qualified, static_cast<BusyState>(verdict.busy));
}

// --- Requests

template <class Start>
void onStart(const Start& start) {
    constexpr bool held = Start::ID == ScanStartHold::ID;
    const auto refuse = [&](ScanRefusal reason) {
        osMsg_Send(TASK_ID_PERS, ScanRefused{.list = start.list, .reason = reason});
    };
    if (convScan_IsBusy()) return refuse(SCAN_REFUSED_BUSY);
    if (convAdapt_ScanInUse()) {
        sysErr_Record(799, start.list);
        return refuse(SCAN_REFUSED_RUNNING);
    }
    uint16_t listKind;
    if (dbGet_FindScanListKind(start.list, &listKind) && listKind == SCAN_LIST_KIND_VOTE) {
        scanVote_Start(start.list, held, start.talksOn);
    } else {
        convScan_Start(held, start.list, start.channel, start.talksOn);
    }
}

// A vote has no channel of the user's, but the scan that it runs within has.
void onTakeMember(const ScanTakeMember& request) {
    if (!votes() || convScan_IsNotIdle()) convScan_TakeMember(request.channel);
}

void goTo(ChannelEntry channel) {
    const bool hasReported = std::exchange(self.freeing, FREEING_NONE) == FREEING_AFTER_REPORT;
    if (hasReported && !votes()) convScan_ForgetReport();
    route<scanVote_GoTo, convScan_GoTo>(channel);
}

template <bool AtOnce>
void onRelease() {
    route<[](bool) { scanHold_Release(); }, convScan_Release>(AtOnce);
}
template <bool Begins>
void onCall() {
    route<scanHold_OnCall, convScan_OnCall>(Begins);
}

constexpr MsgRow messages[] = {
    on<ChannelQualified::ID, onVerdict<ChannelQualified>>,
    on<ChannelNotQualified::ID, onVerdict<ChannelNotQualified>>,
    on<CP_MSG_SCAN_RESUME_TIMER, route<scanHold_OnResumeTimer, convScan_OnResumeTimer>>,
    on<CP_MSG_SCAN_PRIORITY_TIMER, convScan_OnPriorityTimer>,
    on<CP_MSG_VOTE_CHECK_TIMER_A, ifVotes<scanCheck_OnDwellTimer>>,
    on<CP_MSG_VOTE_HOLD_TIMER, ifVotes<scanHold_OnHoldTimer>>,
    on<CP_MSG_VOTE_STEP_TIMER, ifVotes<scanStep_OnTimer>>,
    on<CP_MSG_VOTE_CHECK_TIMER_B, ifVotes<scanCheck_OnTimer>>,
    on<CP_MSG_SCAN_UNUSED, [] {}>,
    on<CP_MSG_VOTE_DECAY_TIMER, ifVotes<scanVote_DecayDetectSettings>>,
    on<CP_MSG_VOTE_FORGET, ifVotes<scanVote_ForgetLevels>>,
    on<CP_MSG_SCAN_TRACE_TIMER, scanTrace_OnPeriod>,
    on<ChannelChangeRefused::ID, onChangeRefused>,
    on<CP_MSG_CHANNEL_ENTERED, onEntered>,
    on<PrioritySample::ID, convScan_OnPrioritySample>,
    on<CP_MSG_SCAN_CALL_BEGINS, onCall<true>>,
    on<CP_MSG_SCAN_CALL_ENDS, onCall<false>>,
    on<ScanStart::ID, onStart<ScanStart>>,
    on<ScanStartHold::ID, onStart<ScanStartHold>>,
    on<CP_MSG_SCAN_END, [] { convAdapt_End(nullptr); }>,
    on<ScanTakeMember::ID, onTakeMember>,
    on<CP_MSG_SCAN_DELETE, route<scanVote_DeleteChannel, convScan_DeleteChannel>>,
    on<CP_MSG_SCAN_HOLD, route<scanHold_HoldNow, convScan_Hold>>,
    on<CP_MSG_SCAN_RELEASE, onRelease<false>>,
    on<CP_MSG_SCAN_RELEASE_NOW, onRelease<true>>,
    on<CP_MSG_SCAN_SUSPEND, route<scanVote_Suspend, convScan_Suspend>>,
    on<CP_MSG_SCAN_RESUME, route<scanVote_Resume, convScan_Resume>>,
    on<CP_MSG_SCAN_FREE_CHANNEL, [] { freeChannel(FREEING_BY_PERS); }>,
    on<ScanTrace::ID, scanTrace_OnOptions>,
};

template <class Wish>
Wish take(Wish& wish, const Wish& thereafter) {
    const Wish taken = std::exchange(wish, thereafter);
    return convAdapt_ScanInUse() ? taken : Wish{};
}

}  // namespace

void convUsage_Reset() { self.wishes = {.activity = {.threshold = true}}; }
void convUsage_ResetIdle() { self.wishes = {}; }
void convUsage_Set(const ChannelUsageRecord& usage) { self.wishes.usage = usage; }
void convActivity_Put(const ChannelActivityRecord& activity) { self.wishes.activity = activity; }
void convActivity_SetKind(bool withThreshold) { self.wishes.activity.threshold = withThreshold; }
void convActivity_SetMark(BusyState state) {
    self.wishes.activity.forced = true;
    self.wishes.activity.forcedValue = state;
}
void convActivity_ClearMark() { self.wishes.activity.forced = false; }
void convForce_SetOnce(SubSigResult result) {
    self.wishes.force.once = true;
    self.wishes.force.onceValue = result;
}
void convForce_ClearOnce() { self.wishes.force.once = false; }
void convForce_SetAlways(SubSigResult result) {
    self.wishes.force.always = true;
    self.wishes.force.alwaysValue = result;
}
void convForce_ClearAlways() { self.wishes.force.always = false; }
void convPass_Set() { self.wishes.pass = true; }

ChannelUsageRecord convUsage_Take() { return take(self.wishes.usage, SAMPLED); }
ChannelActivityRecord convActivity_Take() {
    return take(self.wishes.activity, {.threshold = true});
}
SubSigForce convForce_Take() { return take(self.wishes.force, {}); }
bool convPass_Take() { return take(self.wishes.pass, false); }

void convAdapt_Tune(ChannelEntry channel) {
    self.channel = channel;
    self.wishesOfChannel = self.wishes;
    select();
}
void convAdapt_CancelTune() {
    self.channel = SCAN_NO_CHANNEL;
    self.isRefused = false;
}
void convAdapt_AskAgainAfterTransmission() {
    self.asksAgain = true;
    retryLater();
}

void convAdapt_Init() {
    if (!self.retry.callback) baseLib_TimeoutInit(&self.retry, onRetry);
    convScan_Init();
    rxUnmute_AddListener(convAdapt_OnUnmuteChange);
    cp_SetTransmitResultObserver(onTransmitRefused);
}

bool convAdapt_ScanInUse() { return convScan_IsNotIdle() || votes(); }
bool convAdapt_TakesChannels() { return convScan_IsEngaged() || scanVote_WantsEnteredEvents(); }
bool convAdapt_OnChannel() { return votes() ? scanVote_IsOnChannel() : convScan_HasLanding(); }
bool convAdapt_Halted() { return votes() ? scanVote_IsSuspended() : convScan_IsHalted(); }

void convAdapt_End(void (*ended)()) { route<scanVote_End, convScan_End>(ended); }

void convAdapt_OnDigitalCallOver() {
    route<scanHold_ResumeCheck, [] { convScan_OnAudio(false); }>();
}

bool convAdapt_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }

void convAdapt_PostGoTo(ChannelEntry channel) { osMsg_Call<goTo>(TASK_ID_CP, channel); }
void convAdapt_PostFreeAfterReport() { osMsg_Call<freeChannel>(TASK_ID_CP, FREEING_AFTER_REPORT); }
void convAdapt_PostSelect(ChannelEntry channel) {
    osMsg_Call<route<scanVote_Select, convScan_Select, ChannelEntry>>(TASK_ID_CP, channel);
}
