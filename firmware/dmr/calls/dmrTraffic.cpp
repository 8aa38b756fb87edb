#include "dmr/calls/dmrTraffic.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "cp/audio/alertTones.h"
#include "cp/channel/channelBusy.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/rxUnmute.h"
#include "dmr/calls/dmrAppended.h"
#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrRejoin.h"
#include "dmr/calls/dmrTalker.h"
#include "dmr/calls/dmrTrafficEvents.h"
#include "dmr/calls/dmrTx.h"
#include "dmr/control/dmrLink.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/control/dmrUplink.h"
#include "dmr/conventional/dmrAccess.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "dmr/data/dmrPos.h"
#include "dmr/data/dmrShortData.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "rf/synth/rfDirection.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntReports.h"
#include "trunking/system/huntTrace.h"
#include "trunking/system/silenceLimit.h"
#include "trunking/system/terminalEvents.h"

namespace {

constexpr uint32_t TICK_MS = 1000;
constexpr uint32_t WARNING_S = 3;          // before the transmit time is up
constexpr uint32_t TALKER_HEARD_MS = 500;  // his next superframe begins within 0.36 s

enum Membership : uint8_t {
    CALL_NOT_JOINED,
    CALL_JOINED,
    CALL_REJOINS,  // after a visit to the control channel
};
enum TalkRight : uint8_t {
    TALK_ALLOWED,
    TALK_FORBIDDEN,  // until the site allows it again
    TALK_NEVER,      // a broadcast
};
enum SiteOfCall : uint8_t {
    SITE_HOLDS_CALL,
    SITE_ENDED_CALL,  // it needn't be told
    SITE_IS_LOST,
};
enum EndPlan : uint8_t {  // of two the higher one counts
    PLAN_NONE,
    PLAN_END,        // as soon as the radio is on the call's channel, like the next one
    PLAN_RELEASE,    // by the user
    PLAN_INTERRUPT,  // from the control channel, since somebody else talks on the call's
};

struct CallState {  // forgotten with the call
    Membership membership;
    TalkRight talkRight;
    bool offered;

    struct {
        SiteOfCall site;
        EndPlan plan;
        bool leftByUser;
        bool timeIsUp;
        bool isForSilence;  // by the site
        bool isUnheard;     // there: the radio was in a dead spot
        bool isForAll;      // the site has been asked for that
        std::optional<TermClearReason> reason;
        uint16_t nextChannel;
    } end;

    std::optional<uint64_t> unansweredFromMs;  // since the radio itself has talked
    bool talksUnanswered;                      // again: the site may have ended the call already
    bool hasSync;
    struct {  // seconds; 0: off
        uint32_t transmit;
        uint32_t withoutSync;
        uint32_t weakSignal;
    } left;
};

void onTalkerKnown(TimeoutHolder*);

constinit struct {
    Machine machine;
    DmrGrant grant;
    CallState call;
    bool holdsLink;
    SoftTimer* tick;
    TimeoutHolder talkerKnown{.callback = onTalkerKnown};
    void (*stopped)();  // null: no stop is wanted
} self{};

bool isIn(DmrTchState first, DmrTchState last) {
    return self.machine.state >= first && self.machine.state <= last;
}
bool cameFrom(DmrTchState state) { return self.machine.formerState == state; }
bool listens() { return isIn(TCH_LISTEN_FIRST, TCH_LISTEN); }
bool isLeaving() { return isIn(TCH_LEAVING, TCH_LEFT) || self.machine.state == TCH_IDLE; }

// --- The end of the call

void giveReason(TermClearReason reason) {
    if (!self.call.end.reason) self.call.end.reason = reason;
}

// A group's call goes on without a member who leaves it, or is called away. Whoever talks to him
// alone would then talk to nobody.
bool endsCallForAll() {
    if (self.call.end.site != SITE_HOLDS_CALL) return false;
    if (self.call.offered) return !self.grant.isGroupCall && !self.grant.isData;
    return !self.grant.isGroupCall || dmrTch_IsOwnCall() || dmrTch_IsOwnHelp();
}

void noteSiteEndedCall() { self.call.end.site = std::max(self.call.end.site, SITE_ENDED_CALL); }

// A telephone's or dispatcher's speech leaves the radios' frequency free.
bool isWithAnotherRadio() {
    return !self.grant.isGroupCall && !self.grant.isData && !dmrAddr_IsGateway(dmrTch_OtherParty());
}

// While another one talks the site can't hear a disconnect. On the control channel a new one takes
// the end of any call, and an old one that of a call for help or between two radios.
bool tellsOnControlChannel() {
    const bool isAwaited = self.call.offered;  // elsewhere, where somebody may need help
    if (self.machine.state != TCH_RECEIVE || isAwaited || !endsCallForAll()) return false;
    return dmrTch_IsOwnHelp() || isWithAnotherRadio() ||
           (dmrSys_ProtocolLevel() > 4 && !dmrTch_TalksOver());
}

void endCall() {
    if (tellsOnControlChannel()) {
        self.call.end.plan = PLAN_INTERRUPT;
        dmrTch_Event(TCH_ON_INTERRUPT);
    } else if (isIn(TCH_INTERRUPT_LEAVE, TCH_REJOIN)) {
        self.call.end.plan = std::max(self.call.end.plan, PLAN_END);
    } else if (self.machine.state == TCH_RECEIVE && self.grant.isGroupCall && endsCallForAll()) {
        // The talker may just have let go of PTT: then the site still hears the disconnect.
        self.call.end.plan = PLAN_END;
        rxUnmute_Evaluate(UNMUTE_DMR_OFF);
        baseLib_TimeoutArm(&self.talkerKnown, TALKER_HEARD_MS);
    } else {
        dmrTch_Event(TCH_ON_END_CALL);
    }
}

// True: the call was to end as soon as the radio is on its channel.
bool endsNow() {
    const EndPlan plan = std::exchange(self.call.end.plan, PLAN_NONE);
    if (plan == PLAN_RELEASE) {
        dmrTch_Release();
    } else if (plan == PLAN_END || self.call.end.site != SITE_HOLDS_CALL) {
        endCall();
    } else {
        return false;
    }
    return true;
}

// --- Time limits

enum Check : uint8_t { CHECK_CUT, CHECK_WARNING, CHECK_TOO_LONG, CHECK_INACTIVE };

// The group's call goes on. Outside it he would be deaf to the others.
void silenceMember() {
    (void)dmrTch_PttRequest(DMR_PTT_RELEASE);
    hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
}

void onCheck(Check check) {
    if (isLeaving()) return;
    switch (check) {
        case CHECK_CUT:
            return dmrTch_Event(TCH_ON_TX_CUT);
        case CHECK_WARNING:
            return hunt_SendCallActivity(CALL_ACTIVITY_ENDS_SOON);
        case CHECK_TOO_LONG:
            if (self.grant.isGroupCall && !endsCallForAll()) return silenceMember();
            self.call.end.reason = TERM_CLEAR_TOO_LONG;
            return endCall();
        case CHECK_INACTIVE:
            if (self.grant.mayBeOver) return dmrTch_EndCall(TERM_CLEAR_BY_OTHER);
            self.call.end.reason = TERM_CLEAR_BY_RADIO;
            self.call.end.site = SITE_IS_LOST;
            hunt_SetReturnToControl(true);
            hunt_LogQos(HUNT_QOS_CALL_LOST);
            return endCall();
    }
}
void queue(Check check) {
    dmrProc_Submit<onCheck>(DMR_PROC_TRAFFIC_CHECK, hunt_GetCurrentChannel(), check);
}

bool runsOut(uint32_t* secondsLeft) { return *secondsLeft != 0 && --*secondsLeft == 0; }

// A site that has gone ends the call also while the radio talks.
void onTick() {
    auto& left = self.call.left;
    if (!self.tick) return;
    if (runsOut(&left.transmit)) queue(CHECK_TOO_LONG);
    if (left.transmit == WARNING_S) queue(CHECK_WARNING);
    if (runsOut(&left.withoutSync) || runsOut(&left.weakSignal)) queue(CHECK_INACTIVE);
}

// A tick that comes soon doesn't count.
uint32_t inactivityTicks() {
    const uint32_t seconds = self.grant.mayBeOver ? 1 : hunt_InactivitySeconds();
    return seconds + (osTimer_Remaining(self.tick) < TICK_MS / 2);
}
void watchSync() {
    if (self.call.hasSync) {
        self.call.left.withoutSync = 0;
    } else if (self.call.left.withoutSync == 0) {
        self.call.left.withoutSync = inactivityTicks();
    }
}

// --- The link

// A talker is deaf in his own timeslot. What he already knew of it mustn't hide that the site has
// gone from the other one.
void setSync(bool hasSync) {
    const bool isNews = std::exchange(self.call.hasSync, hasSync) != hasSync;
    chanStat_PostExternalDetector(hasSync);
    if (isIn(TCH_JOINING, TCH_RECEIVE) || (isNews && isIn(TCH_TX_START, TCH_TX_ACTIVE))) {
        watchSync();
    }
}

void onLink(DmrLinkCode code, DmrSyncValue) {
    if (!self.holdsLink) return;
    switch (code) {
        case DMR_CTL_CLOSED:
            self.holdsLink = false;
            return dmrTch_Event(TCH_ON_LINK_CLOSED);
        case DMR_CTL_BUSY:
        case DMR_CTL_FREE:
            return dmrTch_Event(TCH_ON_NO_SYNC);
        case DMR_CTL_UNUSABLE:
        case DMR_CTL_FAILED:
            giveReason(TERM_CLEAR_NO_SERVICE);
            return dmrTch_Event(TCH_ON_JOIN_FAILED);
        case DMR_CTL_SYNC:
            setSync(true);
            return dmrTch_Event(TCH_ON_SYNC);
        case DMR_CTL_NO_SYNC:
            setSync(false);
            return dmrTch_Event(TCH_ON_NO_SYNC);
        case DMR_CTL_OPENING:
            if (isLeaving()) return;
            chanStat_Start({.mode = BUSY_BY_DIGITAL}, 0, 0);
            return chanStat_Activate();
        case DMR_CTL_OTHER:
        case DMR_CTL_BURST:
        case DMR_CTL_BAD_BURST:
        case DMR_CTL_NOT_SENT:
        case DMR_CTL_CLOSING:
            return;
    }
}

void join() {
    const DmrGrant& grant = self.grant;
    self.holdsLink = true;
    self.call.hasSync = false;
    self.call.left.withoutSync = inactivityTicks();
    dmrCtl_RequestOpen({.channelWord = grant.channelHandle,
                        .txFrequencyHz = grant.txFrequencyHz,
                        .rxFrequencyHz = grant.rxFrequencyHz,
                        .colourCode = grant.colourCode,
                        .role = DMR_ROLE_PAYLOAD,
                        .kind = grant.offset ? DMR_LINK_KIND_OFFSET : DMR_LINK_KIND_ALIGNED,
                        .listener = onLink});
}

// False: there was none, and no event will follow.
bool closeLink() {
    self.holdsLink = self.holdsLink && dmrCtl_RequestClose();
    return self.holdsLink;
}

// --- Audio

void setAudible(bool audible) { rxUnmute_Evaluate(audible ? UNMUTE_DMR_ON : UNMUTE_DMR_OFF); }

void onPrivacyOfSpeech(bool encrypted, bool hasKey) {
    setAudible(encrypted ? hasKey : dmrConv_PrivacyHearsClear(self.grant.emergency));
    if (!encrypted) dmrConv_ClearVoiceNotice(true);
}

void silence() {
    dmrTch_StopReceiving();
    dmrConv_PrivacyEnd(DMR_PRIVACY_TRANSMIT);
    if (dmrTrunkCfg_PositionInHeader()) dmrPos_StopAndClear();
    accPath_PostDisengage();
    rf_LinkRestore();
}

// The tone that says that the own call stands also says "go ahead", where the user hears it.
bool soundsWhenConnected() {
    const QuietCall ofGroup = self.grant.emergency ? QUIET_GROUP_EMERGENCY : QUIET_GROUP_CALL;
    const QuietCall ofUnit = self.grant.emergency ? QUIET_UNIT_EMERGENCY : QUIET_UNIT_CALL;
    return !(hunt_QuietCalls() & (self.grant.isGroupCall ? ofGroup : ofUnit));
}

// --- The states

void enterIdle() {
    // Whoever is called away doesn't want to talk in a next call of his own.
    dmrTch_ResetPermission(self.call.offered ? CALL_ACTIVITY_REFUSED : CALL_ACTIVITY_TOO_LATE);
    self.call = {};
    dtmf_Stop();
    dtmf_PostResume();
}

void enterJoining() {
    CallState& call = self.call;
    if (!self.tick) self.tick = osTimer_CreateFunction([] { osMsg_Call<onTick>(TASK_ID_CP); });
    osTimer_StartPeriodic(self.tick, TICK_MS);
    hunt_SetTrafficChannel(self.grant.channelHandle);
    if (self.grant.isData) dmrSd_Start();
    hunt_TraceHuntEvent(HUNT_TRACE_GTC, self.grant.channelHandle);
    if (std::exchange(call.membership, CALL_JOINED) != CALL_NOT_JOINED) {
        hunt_SendCallMgrEvent(TRUNK_EVENT_CHANNEL_CHANGED);
    } else if (!dmrTch_IsOwnCall()) {
        if (self.grant.isBroadcast) call.talkRight = TALK_NEVER;
    } else if (soundsWhenConnected()) {
        alertQ_SetFollowUpGate(true);
    }
    dmrTch_SetTransmitAllowed(true);
    join();
}

void tellOnChannel() {
    const bool isAskedFor = dmrTch_IsOwnCall() || self.grant.isAskedFor;
    const bool mayTalk = isAskedFor || (!self.grant.isGroupCall && !dmrTch_IsListenedTo());
    hunt_SendCallMgrEvent(mayTalk ? TRUNK_EVENT_MAY_TALK : TRUNK_EVENT_ON_CHANNEL);
    callMgr_TermPostSendSaved();  // "connected" would otherwise wait for the next message sent
    hunt_SendSignalHold();
}

void completeJoin() {
    const bool rejoined = std::exchange(self.call.membership, CALL_JOINED) == CALL_REJOINS;
    dmrTch_OnJoined(rejoined);
    if (rejoined) return;
    if (!self.grant.mayBeOver) tellOnChannel();
    dmrCall_NotifyState(DMR_PHASE_JOINED);
}

void enterJoined() {
    completeJoin();
    dmrTch_Event(TCH_ON_DONE);
}

void stay() {}

void enterListen() {
    if (cameFrom(TCH_LISTEN_FIRST)) return;
    if (cameFrom(TCH_RECEIVE)) dmrTch_FinishTxRequest(INTERRUPT_CHANNEL_FREE);
    if (cameFrom(TCH_TX_ACCESS)) dmrAccess_Cancel();
    self.call.left.transmit = 0;
    // What a radio that is too hot can't send isn't said anew with each try.
    const bool hasNewWords = cameFrom(TCH_TX_END) || !self.call.unansweredFromMs;
    if (!cameFrom(TCH_RECEIVE) && hasNewWords) {
        self.call.unansweredFromMs = osClock_Milliseconds();
    }
    if (!self.call.hasSync) watchSync();
    silence();
    if (!endsNow()) dtmf_PostResume();
}

void enterReceive() {
    if (cameFrom(TCH_JOINING) || cameFrom(TCH_JOIN_WAIT) || cameFrom(TCH_REJOIN)) completeJoin();
    if (cameFrom(TCH_TX_ACCESS)) {
        dmrAccess_Cancel();
        dmrConv_PrivacyEnd(DMR_PRIVACY_TRANSMIT);
        hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
    }
    setSync(true);
    self.call.unansweredFromMs.reset();
    self.call.talksUnanswered = false;
    const bool isQuiet = dmrCall_OptionBit6() && hunt_EmergenciesAreQuiet();
    hunt_PostServiceIndication(isQuiet ? HUNT_SPEAKER_MUTED_IN_CALL : HUNT_SPEAKER_FREE);
    rf_LinkActivate();
    if (dmrConv_PrivacyHearsClear(self.grant.emergency)) setAudible(true);
    dmrConv_SetPrivacySlotHandler(onPrivacyOfSpeech);
    hunt_SendCallActivityB(CALL_ACTIVITY_ON);
    endsNow();
}

void enterTxStart() {
    self.call.talksUnanswered = silenceLimit_MayBeOver(self.call.unansweredFromMs);
    if (cameFrom(TCH_TX_ACCESS)) return dmrTx_Start();
    dmrTx_PrepareAndStart();
}

void onToneOver() {
    if (self.machine.state != TCH_TX_CONFIRM) return;
    dmrTx_OpenMicrophone();
    dmrTch_Event(TCH_ON_TONE_OVER);
}

// PTT may have been released while the start could not be called back.
void enterTxConfirm() {
    if (!dmrTch_IsPttDown()) return dmrTch_Event(TCH_ON_RELEASE);
    if (!dmrTch_NeedsPermitTone()) return dmrTch_Event(TCH_ON_TONE_OVER);
    if (dtmf_IsActive()) return onToneOver();  // what he types needs the same generator
    alertQ_ArmFollowUp([] { osMsg_Call<onToneOver>(TASK_ID_CP); });
}

void enterTxActive() {
    self.call.left.transmit = dmrTrunkCfg_TxTimeLimitS();
    accPath_PostEngageCheck();
    if (!dmrTrunkCfg_PositionInHeader()) return;
    dmrPos_StartVoicePosition(1, self.grant.emergency, dmrTrunkCfg_PositionParam(),
                              dmrPos_CurrentFix(), dmrPos_Mode() != 0);
}

void enterLeaving() {
    if (cameFrom(TCH_TX_ACCESS)) {
        dmrAccess_Cancel();
        dmrTch_KeepPtt();
    }
    self.call.left.transmit = 0;
    self.call.end.isUnheard = !self.call.hasSync;
    dmrConv_PrivacyEnd(DMR_PRIVACY_TRANSMIT);
    dmrTch_StopReceiving();
    dmrTch_EndInterruptCall();
    if (self.grant.isData) {
        dmrSd_Stop();  // what still comes would go out before the disconnect
        if (dmrMacRx_ServicesReady()) dmrMac_CancelData(DMR_ALL_JOBS, DMR_CANCEL_CHANNEL_STOPS);
    }
    // A disconnect would tear a hole into what a group hears of its talker.
    const bool isGroupSpokenTo = self.grant.isGroupCall && cameFrom(TCH_RECEIVE);
    if (!endsCallForAll() || isGroupSpokenTo || self.stopped) return dmrTch_Event(TCH_ON_DONE);
    giveReason(TERM_CLEAR_BY_OTHER);
    self.call.end.isForAll = true;
    dmrRaReq_SendDisconnect(dmrTch_IsOwnCall(),
                            [](DmrSigResult) { dmrTch_Event(TCH_ON_MESSAGE_SENT); });
}

void leaveChannel() {
    self.call.left = {};
    silence();
    hunt_PostServiceIndication(HUNT_SPEAKER_IDLE);
    chanStat_Stop(false);
    dmrTch_OnChannelLeft();
}

void enterCleanup() {
    if (self.call.end.plan == PLAN_RELEASE) dmrTch_Release();
    dmrTch_FinishTxRequest(INTERRUPT_CALL_OVER);
    leaveChannel();
    osTimer_Delete(&self.tick);
    hunt_SetTrafficChannel(0);
    alertQ_SetFollowUpGate(false);
    if (!closeLink()) dmrTch_Event(TCH_ON_DONE);
}

// A talker hears of the end only behind his words, if the site doesn't interrupt him.
bool wasUnanswered() {
    constexpr uint32_t TOLD_WITHIN_MS = 1000;
    const auto& sinceMs = self.call.unansweredFromMs;
    return silenceLimit_MayBeOver(sinceMs) ||
           (self.call.talksUnanswered && osClock_Milliseconds() - *sinceMs < TOLD_WITHIN_MS);
}

// Who calls for help calls again if nobody has ended his call. A timeslot that is idle, or somebody
// else's, may belong to a site that has started anew, or to the next one on the same channel.
TrunkEvent endOf(const CallState& call) {
    if (call.offered) return TRUNK_EVENT_OUTRANKED;
    const bool callsForHelp = (self.grant.emergency && dmrTch_IsOwnCall()) || dmrTch_IsOwnHelp();
    const bool endedByNobody = call.end.site == SITE_IS_LOST ||
                               call.end.reason == TERM_CLEAR_TOO_LONG ||
                               call.end.reason == TERM_CLEAR_BY_OTHER || call.end.isForSilence;
    return callsForHelp && endedByNobody ? TRUNK_EVENT_FAILED : TRUNK_EVENT_CLEARED;
}

void tellOfEnd(const CallState& call) {
    if (self.grant.mayBeOver) {  // nobody knows of this call, but of the next one
        if (call.offered) hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
        return;
    }
    if (call.end.reason) dmrCall_SendCleared(*call.end.reason);
    dmrCall_SendPendingIndication();
    hunt_SendCallMgrEvent(endOf(call));
}

void enterLeft() {
    const CallState call = self.call;
    if (self.grant.isData) dmrSd_Stop();
    tellOfEnd(call);
    const bool stops = self.stopped;
    dmrTch_Event(stops ? TCH_ON_STOP : TCH_ON_DONE);
    if (call.offered && !stops) return dmrCall_Event(DMR_PHASE_LEFT_FOR_OFFER);
    dmrIdle_ForgetLeftHelp();
    if (call.end.leftByUser && !stops && (dmrTch_IsOwnHelp() || self.grant.answersOwnHelp)) {
        // A disconnect is lost where somebody else begins to talk at the same moment. A colleague's
        // call needs none, though the site may have granted the own one since.
        dmrIdle_NoteOwnHelpOver(self.grant.target, call.end.site == SITE_ENDED_CALL);
    } else if (call.end.leftByUser && !stops && !call.end.timeIsUp) {
        // Nobody has heard his disconnect if it goes on after the time for a call: he comes back.
        dmrIdle_RememberGroupCall(self.grant);
    }
    const bool hasSiteEnded =
        call.end.site == SITE_ENDED_CALL && call.end.reason != TERM_CLEAR_BY_RADIO;
    if (call.end.isForAll || hasSiteEnded) dmrRejoin_ForgetCall(self.grant);
    dmrCall_Event(DMR_PHASE_DONE, nullptr, call.end.nextChannel);
    const bool isTold = call.end.site != SITE_HOLDS_CALL || !call.end.isUnheard;
    if (call.end.leftByUser && !stops && !isTold && isWithAnotherRadio()) dmrIdle_EndLeftCall();
    const bool isLost = call.end.site == SITE_IS_LOST && !call.end.leftByUser;
    if (isLost && self.grant.isGroupCall && !self.grant.mayBeOver)
        dmrRejoin_SeekLostCall(self.grant);
}

void enterStopped() {
    if (self.stopped) return osMsg_PostCall(TASK_ID_CP, std::exchange(self.stopped, nullptr));
    sysErr_Record(513);
}

void enterInterruptLeave() {
    leaveChannel();
    if (!closeLink()) dmrTch_Event(TCH_ON_LINK_CLOSED);
}

void enterRejoin() {
    if (dmrTch_LeavesByInterrupt()) return dmrTch_Event(TCH_ON_DONE);
    self.call.membership = CALL_REJOINS;
    join();
}

// Whether somebody talks, and so hides a disconnect from the site.
void onTalkerKnown(TimeoutHolder*) {
    if (self.machine.state == TCH_DISCONNECTED) dmrTch_Event(TCH_ON_DONE);
    if (self.machine.state == TCH_RECEIVE && self.call.end.plan == PLAN_END) {
        dmrTch_Event(TCH_ON_END_CALL);
    }
}

// A disconnect is lost where the other one begins to talk at the same moment. He would be alone in
// the call, so the site is told on the control channel if the call is still heard here. One that
// has ended it may switch its carrier off at once.
void enterDisconnected() {
    const bool mayHearSite = self.call.hasSync && !self.stopped && !self.call.offered;
    const bool isOver = self.call.end.site != SITE_HOLDS_CALL;
    // Others have begun the group's call, or the radio is in a dead spot: it goes on.
    if (!isOver && self.call.end.timeIsUp && !self.stopped) {
        self.call.end = {};
        return dmrTch_Event(TCH_ON_SETTLED);
    }
    if (isOver || !mayHearSite || !isWithAnotherRadio()) return dmrTch_Event(TCH_ON_DONE);
    self.call.end.plan = PLAN_INTERRUPT;
    baseLib_TimeoutArm(&self.talkerKnown, TALKER_HEARD_MS);
}

constexpr MachineAction entered[] = {enterIdle,
                                     enterJoining,
                                     stay,
                                     enterJoined,
                                     enterListen,
                                     enterListen,
                                     enterReceive,
                                     enterTxStart,
                                     dmrTx_PrepareAndStart,
                                     enterTxConfirm,
                                     enterTxActive,
                                     enterLeaving,
                                     enterCleanup,
                                     enterLeft,
                                     dmrTx_EndVoice,
                                     dmrTch_KeepPtt,
                                     enterStopped,
                                     dmrTx_EndVoice,
                                     enterInterruptLeave,
                                     dmrTch_StartInterruptCall,
                                     enterRejoin,
                                     enterDisconnected};

constexpr uint8_t ERROR = MACHINE_ERROR, FATAL = MACHINE_FATAL;
struct Transition {
    DmrTchEvent event;
    uint8_t next;
};
struct Transitions {  // an event that a state doesn't list is ignored there
    uint8_t next[TCH_STATES][TCH_EVENTS];

    constexpr void in(DmrTchState state, std::initializer_list<Transition> transitions) {
        std::ranges::fill(next[state], MACHINE_IGNORE);
        next[state][TCH_ON_START] = TCH_IDLE;
        for (const Transition& transition : transitions)
            next[state][transition.event] = transition.next;
    }
};
// clang-format off
constexpr Transitions transitions = [] {
    constexpr Transition STOP{TCH_ON_STOP, TCH_LEAVING}, END{TCH_ON_END_CALL, TCH_LEAVING};
    constexpr Transition SPEECH{TCH_ON_SPEECH, TCH_RECEIVE}, NO_CUT{TCH_ON_TX_CUT, FATAL};
    constexpr Transition TRANSMIT{TCH_ON_MAY_TRANSMIT, TCH_TX_START}, PROBE{TCH_ON_MUST_PROBE, TCH_TX_ACCESS};
    constexpr Transition FAILED{TCH_ON_JOIN_FAILED, TCH_CLEANUP}, SYNC{TCH_ON_SYNC, TCH_JOINED};
    constexpr Transition MOVE{TCH_ON_NEW_CHANNEL, TCH_JOINING};
    Transitions t{};
    t.in(TCH_IDLE, {MOVE, NO_CUT, {TCH_ON_STOP, TCH_STOPPED}, {TCH_ON_TX_FAILED, TCH_STOPPED},
                    {TCH_ON_JOIN_FAILED, ERROR}, {TCH_ON_NO_SYNC, ERROR}, {TCH_ON_TONE_OVER, ERROR},
                    {TCH_ON_TX_STARTED, ERROR}, {TCH_ON_TX_ENDED, ERROR}, {TCH_ON_RELEASE, ERROR},
                    {TCH_ON_MAY_TRANSMIT, ERROR}, {TCH_ON_SPEECH, ERROR}, {TCH_ON_SPEECH_OVER, ERROR}});
    t.in(TCH_JOINING, {STOP, END, SPEECH, NO_CUT, FAILED, SYNC, {TCH_ON_NO_SYNC, TCH_JOIN_WAIT}});
    t.in(TCH_JOIN_WAIT, {STOP, END, SPEECH, NO_CUT, FAILED, SYNC});
    t.in(TCH_JOINED, {STOP, END, SPEECH, {TCH_ON_DONE, TCH_LISTEN_FIRST}});
    t.in(TCH_LISTEN_FIRST, {STOP, END, SPEECH, NO_CUT, TRANSMIT, PROBE, MOVE, {TCH_ON_INTERRUPT, ERROR},
                            {TCH_ON_SPEECH_OVER, TCH_LISTEN}, {TCH_ON_SETTLED, TCH_LISTEN}});
    t.in(TCH_LISTEN, {STOP, END, SPEECH, NO_CUT, TRANSMIT, PROBE, MOVE, {TCH_ON_INTERRUPT, ERROR}});
    t.in(TCH_RECEIVE, {STOP, END, NO_CUT, TRANSMIT, PROBE, {TCH_ON_INTERRUPT, TCH_INTERRUPT_LEAVE},
                       {TCH_ON_SPEECH_OVER, TCH_LISTEN}});
    t.in(TCH_TX_START, {NO_CUT, {TCH_ON_STOP, TCH_TX_ABORT}, {TCH_ON_END_CALL, TCH_TX_ABORT},
                        {TCH_ON_TX_STARTED, TCH_TX_CONFIRM}, {TCH_ON_TX_FAILED, TCH_LISTEN}});
    t.in(TCH_TX_ACCESS, {STOP, END, SPEECH, NO_CUT, TRANSMIT, {TCH_ON_TX_FAILED, TCH_LISTEN},
                         {TCH_ON_RELEASE, TCH_LISTEN}});
    t.in(TCH_TX_CONFIRM, {{TCH_ON_STOP, TCH_TX_END_LEAVE}, {TCH_ON_END_CALL, TCH_TX_END_LEAVE},
                          {TCH_ON_TONE_OVER, TCH_TX_ACTIVE}, {TCH_ON_RELEASE, TCH_TX_END},
                          {TCH_ON_TX_CUT, TCH_TX_END}});
    t.in(TCH_TX_ACTIVE, {{TCH_ON_STOP, TCH_TX_END_LEAVE}, {TCH_ON_END_CALL, TCH_TX_END_LEAVE},
                         {TCH_ON_RELEASE, TCH_TX_END}, {TCH_ON_TX_CUT, TCH_TX_END}});
    t.in(TCH_LEAVING, {NO_CUT, {TCH_ON_MESSAGE_SENT, TCH_DISCONNECTED}, {TCH_ON_DONE, TCH_CLEANUP}});
    t.in(TCH_CLEANUP, {{TCH_ON_START, MACHINE_IGNORE}, {TCH_ON_LINK_CLOSED, TCH_LEFT}, {TCH_ON_DONE, TCH_LEFT}});
    t.in(TCH_LEFT, {{TCH_ON_START, FATAL}, {TCH_ON_STOP, TCH_STOPPED}, {TCH_ON_DONE, TCH_IDLE}});
    t.in(TCH_TX_END_LEAVE, {{TCH_ON_TX_ENDED, TCH_LEAVING}});
    t.in(TCH_TX_ABORT, {{TCH_ON_TONE_OVER, TCH_TX_END_LEAVE}, {TCH_ON_TX_STARTED, TCH_TX_END_LEAVE},
                        {TCH_ON_TX_ENDED, TCH_LEAVING}, {TCH_ON_TX_FAILED, TCH_LEAVING}});
    t.in(TCH_STOPPED, {{TCH_ON_STOP, FATAL}});
    t.in(TCH_TX_END, {{TCH_ON_STOP, TCH_TX_ABORT}, {TCH_ON_END_CALL, TCH_TX_ABORT}, {TCH_ON_TX_ENDED, TCH_LISTEN}});
    t.in(TCH_INTERRUPT_LEAVE, {STOP, END, {TCH_ON_LINK_CLOSED, TCH_INTERRUPT}, {TCH_ON_INTERRUPT_OVER, TCH_REJOIN}});
    t.in(TCH_INTERRUPT, {STOP, END, {TCH_ON_INTERRUPT_OVER, TCH_REJOIN}});
    t.in(TCH_REJOIN, {STOP, END, SPEECH, NO_CUT, FAILED, SYNC, {TCH_ON_NO_SYNC, TCH_JOIN_WAIT},
                      {TCH_ON_DONE, TCH_CLEANUP}});
    t.in(TCH_DISCONNECTED, {{TCH_ON_DONE, TCH_CLEANUP}, {TCH_ON_STOP, TCH_CLEANUP}, {TCH_ON_END_CALL, TCH_CLEANUP},
                            {TCH_ON_SETTLED, TCH_LISTEN}, {TCH_ON_SPEECH, TCH_INTERRUPT_LEAVE},
                            {TCH_ON_SPEECH_OVER, TCH_INTERRUPT_LEAVE}});
    return t;
}();
// clang-format on
constexpr MachineTable table = machine_Table(transitions.next, entered, 463);

}  // namespace

void dmrTch_Start() {
    if (self.machine.table) return dmrTch_Event(TCH_ON_START);
    machine_Start(self.machine, table, TCH_IDLE);
}

void dmrTch_Stop(void (*done)()) {
    self.stopped = done;
    dmrTch_Event(TCH_ON_STOP);
}

void dmrTch_Event(DmrTchEvent event) { machine_Step(self.machine, event); }
DmrTchState dmrTch_State() { return static_cast<DmrTchState>(self.machine.state); }

void dmrTch_StageCall(const DmrGrant& grant) {
    if (self.machine.state == TCH_RECEIVE) dmrTch_Event(TCH_ON_SPEECH_OVER);
    if (self.machine.state != TCH_IDLE && !listens()) return;
    self.grant = grant;
    dmrTch_Event(TCH_ON_NEW_CHANNEL);
}

// A talker learns from the other timeslot that the signal is back. A weak one doesn't cut him off.
void dmrTch_OnSignal(int16_t level) {
    uint32_t& left = self.call.left.weakSignal;
    if (self.grant.isData || !isIn(TCH_JOINING, TCH_TX_ACTIVE)) return;
    if (hunt_IsAboveThreshold(level, HUNT_THRESHOLD_L0)) {
        left = 0;
        if (self.call.hasSync) watchSync();
    } else if (left == 0 && isIn(TCH_JOINING, TCH_RECEIVE)) {
        left = inactivityTicks();
    }
}

// A talker is deaf in his own timeslot: only the other one tells him that the site has gone. That
// holds until his own one has a signal again.
void dmrTch_OnOtherSlot(bool hasSync) {
    if (!isIn(TCH_TX_START, TCH_TX_ACTIVE)) return;
    if (hasSync) return watchSync();
    if (self.call.left.withoutSync == 0) self.call.left.withoutSync = inactivityTicks();
}

void dmrTch_StopReceiving() {
    setAudible(false);
    dmrConv_SetPrivacySlotHandler(nullptr);
    dmrConv_PrivacyEnd(DMR_PRIVACY_RECEIVE);
    hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
    dmrTa_SetTalker(0, 0);
}

void dmrTch_EndCall(TermClearReason reason, uint16_t nextChannel) {
    // A single call for help, in which the user talks as in any other, is over then: it would ring
    // at his colleagues again and again.
    const bool isSilent = listens() || self.machine.state == TCH_TX_ACCESS;
    self.call.end.isForSilence =
        isSilent && reason == TERM_CLEAR_NORMAL && hunt_EmergenciesRepeat() && wasUnanswered();
    noteSiteEndedCall();
    if (nextChannel != 0) self.call.end.nextChannel = nextChannel;
    giveReason(reason);
    endCall();
}

// The site is told from the call's channel: the radio waits for that as long as the guard allows.
void dmrTch_Release() {
    if (self.grant.mayBeOver) return dmrTch_EndCall(TERM_CLEAR_BY_RADIO);
    auto& end = self.call.end;
    if (isIn(TCH_JOINING, TCH_JOIN_WAIT)) {
        if (end.plan == PLAN_RELEASE) return dmrTch_EndCall(TERM_CLEAR_NO_SERVICE);
        end.plan = PLAN_RELEASE;
        return dmrCall_StartGuard();
    }
    giveReason(TERM_CLEAR_BY_RADIO);
    if (isLeaving()) end.timeIsUp = false;  // its user wants to leave now, however the call goes on
    end.leftByUser = !self.call.offered;
    // On the way back from the control channel the wish waits, and no longer than in a first join.
    if (isIn(TCH_INTERRUPT_LEAVE, TCH_REJOIN) && !dmrTch_LeavesByInterrupt()) {
        end.plan = PLAN_RELEASE;
        dmrCall_StartGuard();
        return dmrTch_WithdrawInterruptCall();
    }
    endCall();
}

// Whoever left a group that talks on would be deaf to it. So only the site ends its call.
bool dmrTch_EndsAtTimeLimit() {
    const bool isOfGroup =
        dmrTch_HasJoined() && self.grant.isGroupCall && !self.grant.isData && !dmrTch_IsOwnHelp();
    if (isOfGroup && !(listens() && endsCallForAll())) return false;
    self.call.end.timeIsUp = isOfGroup;
    return true;
}

void dmrTch_OnPartyHeard(uint32_t party) {
    if (!self.grant.mayBeOver || isLeaving()) return;
    if (party != self.grant.target) return dmrTch_EndCall(TERM_CLEAR_BY_OTHER);
    self.grant.mayBeOver = false;
    self.grant.isAskedFor = true;  // PTT that he holds already counts
    dmrIdle_TellThatCallGoesOn(self.grant);
    if (isIn(TCH_LISTEN_FIRST, TCH_RECEIVE)) tellOnChannel();
}

void dmrTch_SetOffered(bool offered) {
    if (!isLeaving()) self.call.offered = offered;
}

const DmrGrant& dmrTch_Call() { return self.grant; }
bool dmrTch_HasJoined() { return self.call.membership != CALL_NOT_JOINED; }
bool dmrTch_IsOwnCall() { return self.grant.source == dmrCall_OwnUnit(); }

bool dmrTch_IsOwnHelp() {
    const DmrGrant& call = self.grant;
    return call.isGroupCall && call.emergency && (dmrTch_IsOwnCall() || call.answersOwnHelp);
}

uint32_t dmrTch_OtherParty() {
    const DmrGrant& call = self.grant;
    return !call.isGroupCall && call.target == dmrCall_OwnUnit() ? call.source : call.target;
}

bool dmrTch_IsListenedTo() {
    return !self.grant.isGroupCall && !dmrTch_IsOwnCall() && dmrCall_LastRequest().ambientListening;
}

bool dmrTch_IsOwnTarget(uint32_t group) {
    return dmrTch_HasJoined() && self.grant.isGroupCall && self.grant.target == group;
}
bool dmrTch_IsOwnChannel(uint16_t channelWord) {
    return dmrTch_HasJoined() && self.grant.channelHandle == channelWord;
}

bool dmrTch_TalksOver() {
    const auto isTelephone = [](uint32_t party) {
        return party == DMR_GATEWAY_PSTN || party == DMR_GATEWAY_PABX;
    };
    DmrPttCall kind = self.grant.isGroupCall ? DMR_PTT_GROUP : DMR_PTT_INDIVIDUAL;
    if (self.grant.emergency) kind = DMR_PTT_EMERGENCY;
    if (isTelephone(self.grant.target) || isTelephone(self.grant.source)) kind = DMR_PTT_GATEWAY;
    return dmrTrunkCfg_PttMode(kind) == DMR_PTT_IMPOLITE;
}

bool dmrTch_IsTransmitAllowed() { return self.call.talkRight == TALK_ALLOWED; }
void dmrTch_SetTransmitAllowed(bool allowed) {
    if (self.call.talkRight == TALK_NEVER) return;
    self.call.talkRight = allowed ? TALK_ALLOWED : TALK_FORBIDDEN;
}
bool dmrTch_LeavesByInterrupt() { return self.call.end.plan == PLAN_INTERRUPT; }
void dmrTch_NoteSiteTold() { noteSiteEndedCall(); }
