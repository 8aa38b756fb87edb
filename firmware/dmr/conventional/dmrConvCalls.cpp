#include "dmr/conventional/dmrConvCalls.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "cp/channel/channelParams.h"
#include "cp/scan/convScan.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txCheck.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvGateway.h"
#include "dmr/conventional/dmrConvServices.h"
#include "dmr/conventional/dmrConvSetup.h"
#include "dmr/conventional/dmrConvVoice.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "dmr/mac/dmrMacRx.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "settings/channels.h"

namespace {

constexpr uint32_t LEAST_HANG_MS = 3000;        // for the user's PTT
constexpr uint32_t HELP_HANG_MS = 7000;         // leaves room for texts before he talks again
constexpr uint32_t TELEPHONE_HANG_MS = 30'000;  // people pause, and the line stays open until End
constexpr uint32_t SHOWN_MS = 5000;    // the display still names whom the Answer key was for
constexpr uint32_t REACTION_MS = 350;  // until a user sees that his partner's name has gone
constexpr uint32_t FOUND_MS = 1500;    // at most, speech amid which a group is chosen

enum State : uint8_t { NO_CALL, OURS, OTHERS, OUR_HANG, OTHERS_HANG };
constexpr DmrConvActivity activityOf[] = {DMR_ACTIVITY_IDLE, DMR_ACTIVITY_OURS, DMR_ACTIVITY_OTHERS,
                                          DMR_ACTIVITY_OUR_HANG, DMR_ACTIVITY_OTHERS_HANG};

struct Heard : DmrTrackedCall {  // what a link control says
    bool ended;
    bool encrypted;
    bool isFoundLate;  // its beginning hasn't been heard
};

struct Saved {
    State state;
    DmrTrackedCall call;
    bool audible;
    std::optional<uint64_t> hangEndMs;
};

void onHangOver(TimeoutHolder*);
void startHangOfChoice();

constinit struct {
    State state;
    DmrTrackedCall call;
    uint32_t talker;
    uint32_t inNeed;  // who called for help in the present call, or in one before; 0: nobody
    uint32_t helped;  // the group whose call for help PTT has answered; 0: none
    bool audible;
    bool hasTalked;      // nobody else has, in a call for this radio, since it did
    bool isAnswered;     // whoever talks is the first one behind it
    bool hasSpeechKey;   // of encrypted speech; known before the call where a position comes first
    DmrTrackedCall own;  // that PTT has begun, or will begin
    bool selectionHeld;
    bool hasChosen;        // another party than that of the call, or none
    RadioChannel channel;  // to which that belongs
    uint64_t groupChosenMs;
    struct {
        DmrTrackedCall party;  // whom PTT still calls, though his hang time is over
        RadioChannel channel;
        uint64_t untilMs;
        bool isBeforeCall;  // or though another call has begun
    } late;
    std::optional<uint64_t> hangEndMs;  // empty: the timer doesn't run
    TimeoutHolder hang{.callback = onHangOver};
    std::optional<Saved> saved;
} self{};

uint32_t ownAddress() { return dmrConv_GetConfig().ownAddress; }
bool isUnitChosen() { return self.own.destination != 0 && !self.own.group; }
bool talkKeyAnswers() {
    return dmrConv_HasCall() && !self.hasChosen && self.call.destination != DMR_ALL_CALL;
}

DmrTrackedCall answerToCall() {
    const DmrTrackedCall& call = self.call;
    const bool toCaller = !call.group && call.source != ownAddress();
    return {call.group, toCaller ? call.source : call.destination, ownAddress()};
}

bool isPartnerOfOwnCall(uint32_t unit) {
    return !self.call.group && self.call.source == ownAddress() && unit == self.call.destination;
}

void setAudible(bool audible) {
    self.audible = audible;
    rxUnmute_Evaluate(audible ? UNMUTE_DMR_ON : UNMUTE_DMR_OFF);
}

// While PTT is refused because others talk, he can't get to it. It waits for the end of their data.
bool isChoiceBarred() {
    const bool othersTalk = dmrConv_VoiceActivity() && !dmrConv_IsFreeForUs();
    const bool asksFirst = dmrConv_GetConfig().callSetupEnabled && !dmrConv_HasCall();
    return dmrConv_IsRunning() && isUnitChosen() && !talkKeyAnswers() && othersTalk &&
           (asksFirst || ctxParam_ChannelValue() != CHANNEL_BUSY_LOCKOUT_NEVER);
}

void setState(State state, uint32_t talker = 0) {
    const bool wasBarred = isChoiceBarred();
    self.state = state;
    self.talker = state == OURS ? talker : 0;
    if (state != OURS && self.audible) setAudible(false);
    dmrConv_SetActivity(activityOf[state], DMR_KIND_VOICE, self.talker == ownAddress());
    if (wasBarred && !isChoiceBarred()) startHangOfChoice();
}

// --- What PERS hears

void tellCall(void (*tell)(const DmrCallInfo& call), uint32_t party) {
    if (tell) tell({dmrConv_GetConfig().channel, self.call.group, party, self.call.priority});
}
void tellOwnCall() { tellCall(dmrConv_Client().callStarted, self.call.destination); }

void tellState(DmrCallState state) {
    if (const auto tell = dmrConv_Client().callState) tell(state);
}

void tellTalker(const Heard& heard) {
    if (heard.source != ownAddress()) dmrConv_SendCallNotice(DMR_NOTICE_TALKER, heard);
}

template <size_t Size>
uint8_t writeDigits(uint32_t number, uint8_t (&digits)[Size]) {
    char text[Size + 1];
    baseLib_U32ToDecimalString(number, text, sizeof text);
    memcpy(digits, text, strlen(text));
    return static_cast<uint8_t>(strlen(text));
}

// --- The hang time

// Behind its hang time PTT calls the channel's own group, where he isn't heard: whoever has
// answered him no longer has him on the display.
bool helpsOtherGroup() {
    const DmrTrackedCall& call = self.call;
    return dmrConv_HasCall() && call.group && call.destination == self.helped &&
           call.destination != dmrConv_GetConfig().txDestination;
}

// A telephone may also call a whole group, which talks on there anyway.
bool isOnTelephone() { return dmrConv_HasCall() && !self.call.group && dmrConv_IsWithGateway(); }

void startHang(uint32_t ms) {
    self.hangEndMs = osClock_Milliseconds() + ms;
    baseLib_TimeoutArm(&self.hang, std::max<uint32_t>(ms, 1));
}

// Whoever has chosen a unit gets to his PTT, also where calls have no hang time. What he says to it
// would go to the whole group.
void startHangOfChoice() {
    startHang(std::max(dmrConv_GetConfig().individualHangMs, LEAST_HANG_MS));
}

// After a look at another channel, which doesn't make the call longer.
void continueHang(uint64_t endMs) {
    const uint64_t nowMs = osClock_Milliseconds();
    startHang(endMs > nowMs ? static_cast<uint32_t>(endMs - nowMs) : 0);
}

// Whoever has just pressed PTT to answer alone would else talk to the whole group.
void keepForLatePtt(const DmrTrackedCall& party) {
    self.late = {party, dmrConv_GetConfig().channel, osClock_Milliseconds() + REACTION_MS};
}

// He may have pressed it amid somebody's data, and waited for their end.
bool isPttLate() {
    return osClock_Milliseconds() < self.late.untilMs + busyChk_WaitedMs() &&
           self.late.channel == dmrConv_GetConfig().channel;
}

void forgetCall() {
    dmrConv_StopHangTimer();
    setState(NO_CALL);
    self.own = {};
    self.selectionHeld = false;
    self.inNeed = self.helped = 0;
}

void onHangOver(TimeoutHolder*) {
    self.hangEndMs = {};
    if (dmrConv_VoiceActive()) return;  // its end begins another one
    const bool isKept = isChoiceBarred();
    if (!isKept) {
        if (isUnitChosen()) keepForLatePtt(self.own);
        if (self.own.destination != 0) tellState({});
        self.own = {};
    }
    if (self.state == OUR_HANG || self.state == OTHERS_HANG) dmrConv_EndCall(false);
    if (isKept) startHangOfChoice();
}

// --- What is heard

bool hasSameDestination(const Heard& heard) {
    return heard.group == self.call.group && heard.destination == self.call.destination;
}

// A member of the group whose alarm nobody has heard, since others talked, or has answered yet. The
// display would show that one for a minute, though he is well again.
bool beginsEmergency(const Heard& heard) {
    const bool goesOn = self.state == OURS && heard.source == self.talker;
    const bool isKnown = heard.source == self.inNeed && (goesOn || !dmrConv_IsAlarmShown());
    return heard.priority == DMR_PRIORITY_EMERGENCY && !heard.ended &&
           heard.source != ownAddress() && !isKnown;
}

// False: it is another conversation.
bool followOurCall(const Heard& heard) {
    const DmrTrackedCall& call = self.call;
    if (beginsEmergency(heard)) return false;
    const bool isSame = hasSameDestination(heard) && heard.source == call.source;
    const bool isNewTalker = heard.group && hasSameDestination(heard) && !isSame;
    // A unit may have the number of the group.
    const bool isReply = !call.group && !heard.group && heard.source == call.destination &&
                         heard.destination == call.source;
    if (!isSame && !isNewTalker && !isReply) return false;
    // The user has left it, and hears of the next over anew.
    const bool goesOn = self.state == OURS && heard.source == self.talker;
    if (!isSame && !goesOn && self.hasChosen) return false;
    if (isNewTalker && heard.source != ownAddress()) self.call.source = heard.source;
    if (isNewTalker || (!heard.ended && self.talker != heard.source)) tellTalker(heard);
    setState(heard.ended ? OUR_HANG : OURS, heard.source);
    if (const auto overEnded = dmrConv_Client().overEnded; overEnded && heard.ended) overEnded();
    return true;
}

// The speech amid which the user has chosen a unit or another group, perhaps right behind the
// channel: he hears the rest, and PTT still calls his choice. Behind that of a group it answers
// whoever calls him alone.
bool isOldSpeech(const Heard& heard) {
    const bool isOtherGroup = heard.group && heard.destination != dmrConv_GetConfig().txDestination;
    const bool isGroupChosen = osClock_Milliseconds() < self.groupChosenMs + FOUND_MS;
    return heard.isFoundLate && heard.priority != DMR_PRIORITY_EMERGENCY &&
           (isUnitChosen() || (isGroupChosen && isOtherGroup));
}

void beginCall(const Heard& heard) {
    const uint32_t gateway = dmrConv_GetConfig().gatewayAddress;
    if (heard.group && heard.destination == DMR_ALL_CALL && heard.ended) return setState(NO_CALL);
    const bool isForUs = dmrConv_IsForThisRadio(heard.destination, heard.group);
    // A repeater repeats the last call's end for a while, which PTT would answer. Where that was
    // this radio's speech to its group, PTT goes there anyway.
    const bool isOwn = heard.source == ownAddress();
    // Behind an alarm, which that call has made way for, PTT answers the alarm.
    const bool isBeforeAlarm = dmrConv_IsAlarmShown() && heard.priority != DMR_PRIORITY_EMERGENCY;
    const bool isUseless =
        (isForUs || isOwn) && (self.hasChosen || isBeforeAlarm || (isOwn && heard.group));
    // Nor does a scan leave the conversation that it has heard elsewhere for the end of a group's
    // call, or stop there on its way, unless somebody needs help.
    const bool isMissed = heard.group && heard.priority != DMR_PRIORITY_EMERGENCY &&
                          (convScan_IsOnLook() || convScan_IsSearching());
    if (heard.ended && (isUseless || isMissed)) return setState(NO_CALL);
    if (isForUs && isOldSpeech(heard)) {
        self.call = heard;
        self.hasChosen = true;  // others may have called each other since
        return setState(OURS, heard.source);
    }
    if (isForUs && !heard.ended && (talkKeyAnswers() || isUnitChosen())) {
        keepForLatePtt(talkKeyAnswers() ? answerToCall() : self.own);
        self.late.isBeforeCall = true;
    }
    self.hasChosen = false;
    self.call = heard;
    if (heard.destination == gateway || heard.source == gateway) dmrConv_GatewayCallArrived();
    if (isOwn) {  // it comes back from the repeater
        tellOwnCall();
        setState(OUR_HANG);
    } else if (isForUs) {
        setState(heard.ended ? OUR_HANG : OURS, heard.source);
        if (heard.priority == DMR_PRIORITY_EMERGENCY) self.inNeed = heard.source;
        // The one that was heard before the look makes way.
        if (convScan_IsOnLook() && self.saved && self.saved->state != NO_CALL) tellState({});
        dmrConv_SendCallNotice(DMR_NOTICE_NEW_CALL, heard);
        if (heard.group) tellTalker(heard);
    } else {
        setState(heard.ended ? OTHERS_HANG : OTHERS);
    }
}

// PERS would else show the call until the others are through.
void makeWayForOthers() {
    setState(OUR_HANG);
    self.own = {};
    tellState({});
}

void dmrConv_TrackCall(const Heard& heard) {
    switch (self.state) {
        case NO_CALL:
            return beginCall(heard);
        case OTHERS:
        case OTHERS_HANG:
            if (!hasSameDestination(heard)) return beginCall(heard);
            return setState(heard.ended ? OTHERS_HANG : OTHERS);
        case OUR_HANG:
            // There may have been signalling meanwhile.
            if (heard.ended) return setState(OUR_HANG);
            break;
        case OURS:
            break;
    }
    if (followOurCall(heard)) return;
    makeWayForOthers();
    beginCall(heard);
}

// Encrypted speech is heard only once its key is known to be the radio's.
void onHeard(const Heard& heard) {
    if (heard.ended) self.hasSpeechKey = false;
    const State before = self.state;
    const uint32_t talkerBefore = self.talker;
    const bool wasAudible = self.audible;
    dmrConv_TrackCall(heard);
    self.call.priority = heard.priority;
    const bool hung = before == OUR_HANG || before == OTHERS_HANG;
    // The talker of a call that has ended may go on in the next one.
    const bool isNewTalker = before != OURS || self.talker != talkerBefore;
    const bool isNewOver = isNewTalker || self.audible != wasAudible;
    if (self.state == OURS && isNewTalker && self.talker != ownAddress()) {
        self.isAnswered = std::exchange(self.hasTalked, false);
    }
    // The radio's own speech has ended that side, even where the same talker goes on behind it.
    if (self.state == OURS && heard.encrypted && self.hasSpeechKey) dmrConv_PrivacyGoesOn();
    const bool inNeed = heard.priority == DMR_PRIORITY_EMERGENCY || dmrConv_IsEmergency();
    const bool hears = heard.encrypted ? self.hasSpeechKey : dmrConv_PrivacyHearsClear(inNeed);
    // Amid an over the user may have switched his own encryption off, to hear it.
    if (self.state == OURS && (isNewOver || (hears && !self.audible))) {
        dmrConv_StopHangTimer();
        setAudible(hears);
        if (!heard.encrypted) dmrConv_ClearVoiceNotice(true);
    } else if ((self.state == OUR_HANG || self.state == OTHERS_HANG) && !hung) {
        if (self.state == OUR_HANG) dmrConv_PrivacyEnd(DMR_PRIVACY_RECEIVE);
        dmrConv_HangStep(false);
    }
}

void onLinkControl(const DmrSpeechSignal& signal) {
    // The channel's detectors may have begun anew amid the speech, behind a request that was given
    // up.
    dmrConv_OnSignalFound();
    DmrMsg* message;
    if (!dmrLc_Parse(signal.octets.first<DMR_LC_SIZE>(), &message)) return;
    const bool group =
        message->kind == DMR_LC_GROUP_VOICE || message->kind == DMR_LC_GROUP_VOICE_10;
    if (dmrLc_IsVoiceUser(message->kind)) {
        const auto& lc = dmrMsg_Fields<DmrLcVoiceUser>(*message);
        onHeard({{group, lc.target, lc.source, dmrConv_PriorityOf(lc.serviceOptions)},
                 signal.ended,
                 (lc.serviceOptions & DMR_OPTION_PRIVACY) != 0,
                 signal.type == DMR_BURST_EMBEDDED_LC});
    }
    dmrMsg_Free(message);
}

void onPrivacyHeader(const DmrSpeechSignal& signal) {
    uint8_t octets[DMR_PI_SIZE];
    std::copy_n(signal.octets.begin(), sizeof octets, octets);
    DmrMsg* message;
    if (!dmrPi_Parse(octets, &message)) return;
    const auto& header = dmrMsg_Fields<DmrPrivacyHeader>(*message);
    const DmrTrackedCall& call = self.call;
    const bool isOfCall = header.group == call.group &&
                          (header.target == call.destination || header.target == call.source);
    if (!isOfCall) {  // its voice headers were lost
        if (dmrConv_HasCall()) makeWayForOthers();
        setState(NO_CALL);
    }
    dmrConv_OnPrivacyHeader(header.keyId, header.algorithm, header.initialisationValue);
    dmrMsg_Free(message);
}

void dmrConv_OnCallLc(const DmrSpeechSignal& signal) {
    if (radioSvc_IsStunnedOrKilled()) return;
    if (signal.type == DMR_BURST_PRIVACY_HEADER) {
        onPrivacyHeader(signal);
    } else if (signal.type != DMR_BURST_NONE) {
        onLinkControl(signal);
    } else if (signal.ended && (self.state == OURS || self.state == OTHERS)) {
        onHeard({self.call, true});
    }
}

void dmrConv_OnPrivacySlot(bool encrypted, bool hasKey) {
    self.hasSpeechKey = encrypted && hasKey;
    if (self.state != OURS || self.talker == ownAddress()) return;
    setAudible(!encrypted || hasKey);
    if (!encrypted) dmrConv_ClearVoiceNotice(true);
}

void dmrConv_NoteOwnCall(uint32_t destination, bool group) {
    self.own = {group, destination, ownAddress(),
                dmrConv_IsEmergency() ? DMR_PRIORITY_EMERGENCY : 0};
}

// Behind that call's hang time PTT would call the radio's own group, and within that of another
// call it would answer that one. Whatever the user has chosen since then goes before it.
void answerHelp(RadioChannel channel, uint32_t group) {
    if (self.hasChosen) return;
    self.helped = group;
    // Whoever has called him alone since then awaits his answer.
    const bool isAnswered = !self.call.group || self.call.destination == group;
    if (dmrConv_HasCall() && isAnswered) return;
    self.hasChosen = true;  // a repeater may still tell of the former call's end
    if (self.state == OUR_HANG) setState(NO_CALL);  // who still talks is heard to the end
    // A scan may just be looking at another channel, and goes back there.
    self.late = {{true, group}, channel, osClock_Milliseconds() + SHOWN_MS + REACTION_MS};
}

}  // namespace

void dmrConv_CallTrackingInit() {
    self.state = NO_CALL;
    self.call = self.own = {};
    self.talker = self.inNeed = self.helped = 0;
    self.selectionHeld = self.hasSpeechKey = self.hasTalked = false;
    // The same channel also begins anew where its user has ended a call of which the repeater still
    // tells.
    const RadioChannel channel = dmrConv_GetConfig().channel;
    if (!self.saved && std::exchange(self.channel, channel) != channel) self.hasChosen = false;
    dmrMacRx_SetRaw(dmrConv_OnCallLc);
    dmrConv_SetPrivacySlotHandler(dmrConv_OnPrivacySlot);
}

void dmrConv_CallTrackingStop() {
    dmrMacRx_ClearRaw();
    dmrConv_SetPrivacySlotHandler(nullptr);
    dmrConv_StopHangTimer();
    // PERS also shows a call that PTT was to begin.
    if (!self.saved) dmrConv_EndCall(self.own.destination != 0);
    if (self.audible) setAudible(false);
}

void dmrConv_SaveRestoreCall(LookNotice notice) {
    if (notice == LOOK_BEGINS) {
        self.saved = {self.state, self.call, self.audible, self.hangEndMs};
        return;
    }
    const std::optional<Saved> saved = std::exchange(self.saved, {});
    if (!saved || saved->state == NO_CALL) return;
    if (notice == LOOK_MOVED) {
        if (!dmrConv_HasCall()) tellState({.ended = true});
        return;
    }
    const bool isSilent = dmrConv_Activity() == DMR_ACTIVITY_IDLE;
    self.call = saved->call;
    setState(saved->state, self.call.source);
    setAudible(saved->audible);
    if (saved->hangEndMs) {
        continueHang(*saved->hangEndMs);
    } else if (isSilent) {
        dmrConv_HangStep(true);
    }
}

void dmrConv_NoteAlarm(uint32_t inNeed) { self.inNeed = inNeed; }
// The call that has made way for it counts as left, like one that the user has ended before.
// Neither keeps PTT from answering the alarm.
void dmrConv_OnAlarmShown() {
    if (self.state == NO_CALL && !isUnitChosen()) self.hasChosen = false;
}

bool dmrConv_IsInCall() { return self.state == OURS; }
bool dmrConv_HasCall() { return self.state == OURS || self.state == OUR_HANG; }
uint32_t dmrConv_Talker() { return self.talker; }
bool dmrConv_IsAnswered() { return self.isAnswered || !self.call.group; }

bool dmrConv_IsWithGateway() {
    const uint32_t gateway = dmrConv_GetConfig().gatewayAddress;
    const DmrTrackedCall& call = self.call;
    return gateway != 0 && (call.source == gateway || (!call.group && call.destination == gateway));
}

DmrTrackedCall dmrConv_ReplyDestination() {
    if (talkKeyAnswers() && !dmrConv_IsEmergency()) {
        if (!self.late.isBeforeCall || !isPttLate()) return answerToCall();
        self.hasChosen = true;
    }
    if (dmrConv_IsEmergency()) {
        dmrConv_NoteOwnCall(dmrConv_GroupForHelp(), true);
    } else if (isPttLate()) {
        dmrConv_NoteOwnCall(self.late.party.destination, self.late.party.group);
    } else if (!isUnitChosen() && !(self.own.group && self.hangEndMs)) {
        dmrConv_NoteOwnCall(dmrConv_GetConfig().txDestination, true);
    }
    return self.own;
}

void dmrConv_SelectPartner(uint32_t unit, bool held) {
    if (!dmrConv_IsRunning()) return;
    if (unit == 0) {
        self.own = {};
        return;
    }
    self.late.untilMs = 0;
    if (self.state == OUR_HANG) setState(NO_CALL);
    dmrConv_NoteOwnCall(unit, false);
    startHangOfChoice();
    self.selectionHeld = held;
    self.hasChosen = true;
}
bool dmrConv_AwaitsPtt() { return isChoiceBarred() || (isUnitChosen() && self.hangEndMs); }
bool dmrConv_IsSelectionHeld() { return self.selectionHeld; }
void dmrConv_OnIncomingSetup() { self.selectionHeld = false; }

void dmrConv_OnOwnCallStarted() {
    const bool answers = talkKeyAnswers();
    self.hasChosen = false;
    self.hasTalked = true;
    const DmrTrackedCall& call = self.call;
    if (answers) {
        const bool toDestination = call.group || call.source == ownAddress();
        tellCall(dmrConv_Client().talksInCall, toDestination ? call.destination : call.source);
        // His choice has become this call, or made way for it.
        if (isUnitChosen()) self.own = {};
    } else if (self.own.destination != 0) {
        self.call = self.own;
        setState(OURS, ownAddress());
        tellOwnCall();
    }
    dmrConv_StopHangTimer();  // also that of the choice, which has just become this call
}

void dmrConv_OnOwnCallFailed(bool tellsClient) {
    if (tellsClient) tellState({.failed = true});
}

void dmrConv_OnOwnSpeechOver() {
    dmrConv_HangStep(false);
    // It may not have reached anybody, and he presses PTT again.
    const bool isOpen = isUnitChosen() && !talkKeyAnswers();
    if (isOpen && dmrConv_IsRunning()) startHangOfChoice();
}

void dmrConv_HangStep(bool force) {
    if (self.state == NO_CALL || !dmrConv_IsRunning()) return;
    if (dmrConv_HasCall() && self.hasChosen) return dmrConv_EndCall(false);
    if (!force && !dmrConv_IsDirect()) return;
    const bool lingers = dmrConv_IsDirect() || dmrMac_LinkMode() == DMR_LINK_SPEECH ||
                         helpsOtherGroup() || isOnTelephone();
    if (self.call.destination == DMR_ALL_CALL || !lingers) return dmrConv_EndCall(false);
    setState(dmrConv_HasCall() ? OUR_HANG : OTHERS_HANG);
    if (force && self.hangEndMs) return;
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    const uint32_t hangMs = self.call.group ? config.groupHangMs : config.individualHangMs;
    uint32_t leastMs = helpsOtherGroup() ? HELP_HANG_MS : 0;
    if (isOnTelephone()) leastMs = TELEPHONE_HANG_MS;
    startHang(std::max(hangMs, leastMs));
}

void dmrConv_OnRepeaterIdle() {
    if (helpsOtherGroup() || isOnTelephone()) return dmrConv_HangStep(true);
    const bool wasBarred = isChoiceBarred();
    dmrConv_SetActivity(DMR_ACTIVITY_IDLE, DMR_KIND_SIGNALLING);
    dmrConv_EndCall(false);
    if (wasBarred) startHangOfChoice();
}

void dmrConv_StopHangTimer() {
    self.hangEndMs = {};
    baseLib_TimeoutCancel(&self.hang);
}

// Whatever signalling or data there was beside the call has ended too.
void dmrConv_OnCallSignalGone() {
    self.hasSpeechKey = false;
    // PERS knows that first, so this isn't the pause behind an over.
    const auto lost = dmrConv_Client().speechLost;
    if (lost && self.state == OURS && !dmrConv_IsDirect()) lost();
    if (self.state == NO_CALL) {
        setState(NO_CALL);
    } else {
        dmrConv_HangStep(true);
    }
}

void dmrConv_EndCall(bool notify) {
    // The call of others, or one that he has left, has nothing to do with the unit that the user
    // has chosen meanwhile.
    const bool isOthers = self.state == OTHERS || self.state == OTHERS_HANG;
    if ((isOthers || self.hasChosen) && isUnitChosen() && !notify) return setState(NO_CALL);
    if (self.state == OURS) dmrConv_PrivacyEnd(DMR_PRIVACY_RECEIVE);
    const bool ends = self.state != NO_CALL && !dmrConv_VoiceActive();
    if (ends) {
        if (talkKeyAnswers() && !notify) keepForLatePtt(answerToCall());
        forgetCall();
    }
    if (ends || notify) tellState({.ended = true});
}

// PERS waits for the answer, also when the channel has been left meanwhile.
void dmrConv_Resume() {
    if (!dmrConv_IsRunning()) return tellState({.ended = true});
    const bool isCalledSinceChoice =
        isUnitChosen() && !self.hasChosen && dmrConv_HasCall() && self.call.source != ownAddress();
    self.groupChosenMs = 0;
    // PERS also says so behind a call that has ended by itself, or made way for another one.
    const bool wasLeft = self.state != NO_CALL || self.own.destination != 0;
    if (wasLeft && !isCalledSinceChoice) self.late.untilMs = 0;
    if (!dmrConv_VoiceActive() || self.talker == ownAddress()) self.own = {};
    if (isCalledSinceChoice) return tellState({.ended = true});  // the choice alone makes way
    self.hasChosen = true;
    // His partner, who talks just then, is heard to the end, and calls nobody by that.
    if (self.state == OURS && isPartnerOfOwnCall(self.talker)) return tellState({.ended = true});
    dmrConv_EndCall(true);
}
void dmrConv_OnGroupChosen() {
    self.late.untilMs = 0;
    dmrConv_Resume();
    self.groupChosenMs = osClock_Milliseconds();
}

void dmrConv_SendCallNotice(DmrNoticeKind kind, const DmrTrackedCall& call) {
    SignallingEvent event{
        .channel = dmrConv_GetConfig().channel,
        .profile = dmrConv_GetConfig().profile,
        .phase = SIGNALLING_DMR,
        .callClass = call.group ? SIGNALLING_TO_GROUP : SIGNALLING_TO_UNIT,
        .subClass = call.priority == DMR_PRIORITY_EMERGENCY ? SIGNALLING_URGENT : SIGNALLING_PLAIN,
        .caller = call.source,
        .called = call.destination,
        .eventKind = static_cast<SignallingEventKind>(kind)};
    if (call.destination == DMR_ALL_CALL) event.callClass = SIGNALLING_TO_ALL;
    event.callerLength = writeDigits(call.source, event.callerDigits);
    event.calledLength = writeDigits(call.destination, event.calledDigits);
    osMsg_Send(TASK_ID_PERS, SignallingReceived{.event = event});
}

void dmrConv_PostSelectPartner(uint32_t unit, bool held) {
    osMsg_Call<dmrConv_SelectPartner>(TASK_ID_CP, unit, held);
}
void dmrConv_PostEndCall() { osMsg_Call<dmrConv_Resume>(TASK_ID_CP); }
// Else PTT would go on answering the call, though the display names the channel's group. Whoever
// needs help stays on the display until he is answered. The channel may be about to begin anew, and
// its repeater still tells of the call then.
void dmrConv_PostLeaveCall() {
    osMsg_PostCall(TASK_ID_CP, [] {
        if (self.call.priority == DMR_PRIORITY_EMERGENCY && self.helped == 0) return;
        self.late.untilMs = 0;
        self.hasChosen = true;
        if (!dmrConv_IsRunning() || self.state != OUR_HANG || dmrConv_VoiceActive()) return;
        forgetCall();  // PERS knows, and may already show the next call
    });
}
void dmrConv_PostAnswerHelp(RadioChannel channel, uint32_t group) {
    osMsg_Call<answerHelp>(TASK_ID_CP, channel, group);
}
void dmrConv_PostHelpCleared() {
    osMsg_PostCall(TASK_ID_CP, [] {
        self.late.untilMs = 0;
        self.helped = 0;
    });
}
void dmrConv_PostConfirmCall() {
    osMsg_PostCall(TASK_ID_CP, [] {
        if (!dmrConv_IsRunning() || !dmrConv_HasCall()) tellState({.ended = true});
    });
}
