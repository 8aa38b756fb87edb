#include "trunking/mpt1327/mptTraffic.h"

#include <algorithm>
#include <utility>

#include "cp/task/cpEvents.h"
#include "cp/task/powerDown.h"
#include "cp/transmit/txRequest.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/ctcssDcs.h"
#include "rf/transmitter/txSupervision.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/mpt1327/mptControl.h"
#include "trunking/mpt1327/mptIdentity.h"
#include "trunking/mpt1327/mptIncoming.h"
#include "trunking/mpt1327/mptOutgoing.h"
#include "trunking/mpt1327/mptRegistration.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mpt1327/mptTcData.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/mpt1327/mptWithdrawal.h"
#include "trunking/mptLink/mptMonitor.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTransmit.h"
#include "trunking/mptLink/mptTune.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"
#include "trunking/system/silenceLimit.h"

namespace {

constexpr uint32_t TICKS_PER_SECOND = 10;
constexpr uint32_t WARNING_TICKS = 3 * TICKS_PER_SECOND;
constexpr uint32_t LONGEST_SPEECH_TICKS = 15 * TICKS_PER_SECOND;
constexpr uint32_t SITE_LIMIT_TICKS = SHORTEST_SILENCE_LIMIT_MS * TICKS_PER_SECOND / 1000;
constexpr uint32_t LONGEST_TAIL_TICKS = 4 * TICKS_PER_SECOND;
constexpr uint32_t LATE_TICKS = 4 * TICKS_PER_SECOND;
constexpr uint32_t RETURN_TICKS = 10 * TICKS_PER_SECOND;        // most pauses are shorter
constexpr uint32_t CALLER_BEGINS_TICKS = TICKS_PER_SECOND / 2;  // and is heard behind the alert
constexpr uint32_t CALLED_BEGINS_TICKS = 3;
constexpr uint32_t SITE_CLEARS_TICKS = 3;
constexpr uint32_t RELEASE_DELAY_MS = 143;  // in which the listeners' decoders lose the CTCSS tone
constexpr uint8_t MOST_MAINT_REPEATS = 5;
constexpr uint8_t WHILE_KEYED = MPT_TX_AT_ONCE | MPT_TX_STAY_KEYED;

struct MptTrafficState {
    bool dataMode;
    bool mayBeOver;      // until somebody is heard the user knows nothing of this call
    bool mayBeAnothers;  // until a MAINT names its party nobody is heard
    bool barred;
    bool keyed;
    bool sendsTones;      // which needs the transmitter, as PTT does
    bool pendingRelease;  // its MAINT waits for the release delay
    bool keyAwaitsWord;   // which may end the call
    bool isCaller;
    bool hasTalked;  // the radio itself
    bool isTalkerHeard;
    bool hasAskedForEnd;  // and stays until the site has cleared the channel
    uint32_t carrierTicks;
    bool isAnswered;  // these two since the radio itself has talked
    uint32_t listensTicks;
    bool talksUnheard;         // again: the site may have ended the call already
    bool talksAgain;           // and nobody has answered his last words
    uint32_t outOfReachTicks;  // of the site, since that was missed

    // In ticks; 0: it doesn't run.
    uint32_t maintCountdown;
    uint32_t idleCountdown;
    uint32_t txCountdown;
    uint32_t otherBeginsCountdown;  // in which PTT waits
    uint32_t siteClearsCountdown;   // likewise: somebody has ended the call

    MptParty talker;  // ident 0: nobody
};

constinit struct {
    MptCallParams params;
    MptTrafficState call;
} self{};

bool isPayload() { return mpt_GetCallPhase() == MPT_PHASE_PAYLOAD; }
// With 0 only the site ends a silent call. Who has missed that, or lost the site, mustn't stay
// there for good.
uint32_t idleTicks() {
    constexpr uint32_t SITE_WAITS_SECONDS = 60;  // hardly any waits for longer
    const uint32_t seconds = hunt_InactivitySeconds();
    return (seconds != 0 ? seconds : SITE_WAITS_SECONDS) * TICKS_PER_SECOND;
}
bool hearsCall() { return mpt_IsReceptionEnabled() && !self.call.mayBeAnothers; }
bool hasRunOut(uint32_t& countdown) { return countdown != 0 && --countdown == 0; }

// --- CTCSS

bool delaysRelease() { return subSig_EncoderType() != SUB_SIG_OFF && subSig_EncoderByte18() != 0; }
void suspendTones() {
    if (delaysRelease()) osMsg_Call<subSig_SuspendAll>(TASK_ID_CP);
}

void resumeTones() {
    // Both number their states alike; in the others the tones only count again.
    if (subSig_Resume(static_cast<SubSigResume>(cp_SwitchingState()))) {
        cp_RequestDspFunctionBTransmit();
    }
}
void mpt_PostTransmitRequest() {
    if (delaysRelease()) osMsg_Call<resumeTones>(TASK_ID_CP);
}

// --- MAINT

bool isEmergency() {
    return mpt_Call().isSpecialEmergency() || (mpt_Call().incomingWord & TRUNK_FLAG_EMERGENCY);
}

// Perhaps in a call that another one had begun: both had asked for it.
bool hasCalledGroup() { return self.call.isCaller && (mpt_Call().incomingWord & TRUNK_FLAG_GROUP); }
bool hasCalledGroupForHelp() { return hasCalledGroup() && isEmergency(); }

// Of a group whose call goes on without him.
bool isJustMember() {
    return !(mpt_Grant().gtcMatch & (MPT_MATCH_OWN | MPT_MATCH_CALLER)) && !hasCalledGroupForHelp();
}

// A telephone's or dispatcher's speech leaves the radios' frequency free.
bool isWithAnotherRadio() {
    const MptGrant& grant = mpt_Grant();
    const bool isOwnCall = grant.gtcMatch & MPT_MATCH_CALLER;
    const uint16_t other = isOwnCall ? grant.gtcIdent1 : grant.gtcIdent2;
    const bool isForMany = isOwnCall ? mpt_Call().incomingWord & (TRUNK_FLAG_GROUP | TRUNK_FLAG_ALL)
                                     : !(grant.gtcMatch & MPT_MATCH_OWN);
    return !isForMany && !self.call.dataMode &&
           (other < MPT_IDENT_PSTN || other == MPT_IDENT_OTHER_PREFIX);
}

uint8_t repeatsOf(MptMaintOperation oper) {
    const uint8_t match = mpt_Grant().gtcMatch;
    uint8_t repeats = 1;
    if (oper == MPT_MAINT_PTT_ON)
        repeats = self.params.keyMaintOn ? mpt_SystemParams().keyUpMessages : 0;
    if (oper == MPT_MAINT_PTT_OFF) repeats = mpt_SystemParams().releaseMessages;
    if (oper == MPT_MAINT_DISCONNECT) {
        repeats = isJustMember() ? 0 : mpt_SystemParams().disconnectsOfCaller;
        if (match & MPT_MATCH_OWN) repeats = mpt_SystemParams().disconnectsOfCalled;
    }
    return repeats > MOST_MAINT_REPEATS ? 1 : repeats;
}

// Only queues it.
void mpt_SendMaint(MptMaintOperation oper) {
    const MptGrant& grant = mpt_Grant();
    const bool asUnit = oper == MPT_MAINT_DISCONNECT || self.params.maintOwnAddr ||
                        (grant.gtcMatch & (MPT_MATCH_OWN | MPT_MATCH_CALLER));
    const MptParty party = asUnit ? mpt_OwnParty() : MptParty{grant.gtcPfix, grant.gtcIdent1};
    mpt_QueueMessage(MPT_KIND_MAINT,
                     {.pfix = party.prefix,
                      .ident1 = party.ident,
                      .chan = hunt_GetTrafficChannel(),
                      .oper = oper},
                     repeatsOf(oper));
}

void mpt_StartPeriodicMaint() {
    const uint8_t seconds = self.params.maintInterval;
    const bool waitsForTone = dtmf_IsActive() && seconds > 1;
    self.call.maintCountdown = (seconds - waitsForTone) * TICKS_PER_SECOND;
}

void mpt_SendPeriodicMaint() {
    if (self.call.keyed) {
        mpt_StartPeriodicMaint();
        mpt_SendMaint(MPT_MAINT_PERIODIC);
        mpt_TransmitQueued(WHILE_KEYED);
    }
    dtmf_Resume();
}

// --- The transmitter

bool signals(MptMaintOperation oper) { return !self.call.dataMode && repeatsOf(oper) != 0; }

// Nobody has answered for as long as a site may wait.
bool isUnheard() { return !self.call.isAnswered && self.call.listensTicks >= SITE_LIMIT_TICKS; }

void keyUp() {
    MptTrafficState& call = self.call;
    call.talksUnheard = call.hasTalked && isUnheard();
    call.talksAgain = call.hasTalked && !call.isAnswered;
    const bool isSpecial = mpt_Call().isSpecialEmergency();
    call.keyed = call.hasTalked = true;
    if (!isSpecial) call.idleCountdown = 0;
    call.txCountdown =
        (isSpecial ? MPT_SPECIAL_EMERGENCY_TALK_SECONDS : mpt_SystemParams().talkSeconds) *
        TICKS_PER_SECOND;
    if (!call.dataMode) mpt_StartPeriodicMaint();
    if (std::exchange(call.pendingRelease, false)) {
        mpt_StopTimer(MPT_TIMER_RELEASE_DELAY);
    } else if (signals(MPT_MAINT_PTT_ON)) {
        suspendTones();
        mpt_SendMaint(MPT_MAINT_PTT_ON);
        mpt_TransmitQueued(WHILE_KEYED);
    } else {
        mpt_SetReceiveMode(MPT_RECEIVE_OFF);
        mpt_SetKeying(true);
    }
    mpt_PostTransmitRequest();
}

void sendRelease() {
    self.call.pendingRelease = false;
    if (signals(MPT_MAINT_PTT_OFF)) {
        mpt_SendMaint(MPT_MAINT_PTT_OFF);
        mpt_TransmitQueued(MPT_TX_AT_ONCE);
    } else {
        mpt_SetKeying(false);
    }
    mpt_PostTransmitRequest();
    mpt_ResumeReceive();
}

void release() {
    MptTrafficState& call = self.call;
    dtmf_Stop();
    call.keyed = call.sendsTones = false;
    call.maintCountdown = call.txCountdown = 0;
    if (call.idleCountdown == 0) call.idleCountdown = idleTicks();
    if (!signals(MPT_MAINT_PTT_OFF) || !delaysRelease()) return sendRelease();
    call.pendingRelease = true;
    suspendTones();
    mpt_StartTimer(MPT_TIMER_RELEASE_DELAY, RELEASE_DELAY_MS);
}

// --- Who talks

void mpt_ReportTalker(MptParty talker) {
    if (std::exchange(self.call.talker, talker) == talker) return;
    hunt_SendCallMgrText("", mpt_Address(talker.prefix, talker.ident), 0, TALKER_NO_TEXT);
}
void mpt_ClearTalker() { mpt_ReportTalker({}); }

// --- The end

void mpt_SendDisconnect() {
    if (mpt_IsKeyed() && signals(MPT_MAINT_PTT_OFF)) mpt_SendMaint(MPT_MAINT_PTT_OFF);
    mpt_SendMaint(MPT_MAINT_DISCONNECT);
    if (mpt_TxQueueCount() == 0) return;
    suspendTones();
    mpt_TransmitQueued(MPT_TX_AT_ONCE);
    mpt_PostTransmitRequest();
    self.call.keyed = self.call.pendingRelease = false;
}

// Which has waited until somebody is heard, or nobody.
bool giveUpMessage() { return self.call.mayBeOver && self.call.isCaller && mpt_GiveUpMessage(); }

// Whoever has asked for the group's call that another one begins has pressed PTT before.
bool keyWaits() {
    const MptTrafficState& call = self.call;
    const bool isPressed = hunt_IsCallActive();
    if (call.otherBeginsCountdown != 0) return isPressed || call.isCaller;
    return isPressed && (call.keyAwaitsWord || call.siteClearsCountdown != 0);
}

void leave(TermClearReason reason, TrunkAddress by, uint16_t controlChannel,
           TrunkEvent event = TRUNK_EVENT_CLEARED) {
    const bool isKnown = !mpt_MayBeOver() && !giveUpMessage();
    if (keyWaits()) hunt_SendCallActivity(CALL_ACTIVITY_TOO_LATE);
    if (reason != TERM_CLEAR_BY_RADIO) mpt_ForgetCall();
    if (!powerDown_IsUnderway()) mpt_ForgetKeptCall();  // a restart ends the call, too
    hunt_ClearModeFlags(HUNT_MODE_USER_TAKES_PART | HUNT_MODE_KEY_PRESSED);
    if (isKnown) hunt_SendCallMgrIndicationA(by, reason);
    mptPai_SetCallEndMark(true);
    mpt_ResetTrafficChannel();
    mpt_Call().callControl = 0;
    mpt_SetCallPhase(MPT_PHASE_INACTIVE);
    hunt_PostCallEnd(controlChannel);
    if (isKnown) hunt_SendCallMgrEvent(event);
}

// Nobody has ended such a call. Who calls for help calls again, here or elsewhere.
TrunkEvent endAtLimit() {
    return mpt_Call().isSpecialEmergency() ? TRUNK_EVENT_FAILED : TRUNK_EVENT_CLEARED;
}

// A talker hears of it only behind his words.
TrunkEvent endBySite() {
    const MptTrafficState& call = self.call;
    const bool hasJustTalked = !call.isAnswered && call.listensTicks < TICKS_PER_SECOND;
    const bool isForSilence = isUnheard() || (call.talksUnheard && hasJustTalked);
    return isForSilence ? endAtLimit() : TRUNK_EVENT_CLEARED;
}

// Outside his group's call a member would be deaf to the others.
void onTalkedTooLong() {
    if (!isJustMember()) return mpt_Disconnect(endAtLimit());
    hunt_ClearModeFlags(HUNT_MODE_KEY_PRESSED);
    release();
    hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
}

// A site may keep its carrier up while nobody talks. Radios that talk say so every few seconds; a
// dispatcher doesn't, whose answer is waited for.
uint32_t longestSpeechTicks() {
    const uint32_t seconds = self.params.maintInterval;
    if (seconds == 0 || self.call.hasTalked) return LONGEST_SPEECH_TICKS;
    return std::min((seconds + 1) * TICKS_PER_SECOND, LONGEST_SPEECH_TICKS);
}

void tellCarrier() {
    uint32_t& ticks = self.call.carrierTicks;
    ticks = hearsCall() ? ticks + 1 : 0;
    const bool isHeard = ticks != 0 && ticks < longestSpeechTicks();
    if (std::exchange(self.call.isTalkerHeard, isHeard) != isHeard)
        hunt_SendChannelIsFree(!isHeard);
}

// The site's own messages are shorter than speech. Behind the user's words its carrier may stay up.
bool isSpokenTo() {
    const MptTrafficState& call = self.call;
    const bool hasBegun =
        call.talker.ident != 0 || call.carrierTicks + TICKS_PER_SECOND / 2 < call.listensTicks;
    const bool isSpeech = hasBegun ? call.carrierTicks > TICKS_PER_SECOND / 2
                                   : call.listensTicks > LONGEST_TAIL_TICKS;
    return call.isTalkerHeard && isSpeech;
}

// Whoever has pressed PTT before he could hear the other one mustn't talk over him, and is told so.
// Who has answered may just have touched PTT: his caller then talks on. A group's caller may say
// nothing: then PTT also counts that is held since the radio asked for this group itself.
void onOtherHasBegun() {
    const bool isHeard = mpt_IsReceptionEnabled();
    const bool isOwnCall = mpt_Grant().gtcMatch & MPT_MATCH_CALLER;
    const bool hasAsked = self.call.isCaller && !isOwnCall && !self.call.mayBeOver;
    if (!hunt_IsCallActive() && !hasAsked) return;
    if (isHeard && !isOwnCall) return hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
    if (!hunt_IsCallActive()) return hunt_SendCallMgrEvent(TRUNK_EVENT_MAY_TALK);
    const bool otherTalks = isHeard && self.call.talker.ident != 0;  // not just the site's carrier
    if (isOwnCall && otherTalks) {
        self.call.otherBeginsCountdown = 1;
    } else {
        mpt_UpdateTransmitState();
    }
}

void mpt_CallNotice(bool again, bool isData, bool heldKeyCounts) {
    const MptGrant& grant = mpt_Grant();
    hunt_SendCallMgrTiming(repeatsOf(MPT_MAINT_PTT_ON), repeatsOf(MPT_MAINT_PTT_OFF),
                           subSig_DecoderActive());
    hunt_SendCallMgrEvent(again ? TRUNK_EVENT_CHANNEL_CHANGED : TRUNK_EVENT_CONNECTED);
    if (!again) {
        hunt_SendCallMgrEvent(heldKeyCounts ? TRUNK_EVENT_MAY_TALK : TRUNK_EVENT_ON_CHANNEL);
    }
    const bool isCaller = self.call.isCaller;
    callMgr_TermPostAddressNote(
        mpt_Address(grant.callPfix, isCaller ? grant.gtcIdent1 : grant.gtcIdent2),
        (isData ? TERM_CONNECT_DATA : 0) | (isCaller ? TERM_CONNECT_OWN_CALL : 0), false);
}

void tellOfCall(bool again, bool isData, bool isAnothers) {
    hunt_SendChannelIsFree(true);
    if (!again && !(mpt_Grant().gtcMatch & MPT_MATCH_CALLER)) hunt_SendOthersCall();
    mpt_CallNotice(again, isData, !isAnothers);
}

void onSomebodyHeard() {
    if (giveUpMessage()) self.call.isCaller = false;
    if (!std::exchange(self.call.mayBeOver, false)) return;
    if (!self.call.isCaller) mpt_AnnounceGrant();
    tellOfCall(false, self.call.dataMode, true);
}

// The radio's own request for that group has waited meanwhile.
void askSite() {
    mptPai_SetCallEndMark(true);
    mpt_ResetTrafficChannel();
    hunt_PostCallEnd(0);
    mpt_ResumeOutgoing();
}

// Radios say when they have done talking. A member who misses that was out of reach, and may have
// missed the call's end, too.
bool mayHaveMissedEnd() {
    return self.call.talker.ident != 0 && signals(MPT_MAINT_PTT_OFF) && isJustMember();
}

// Its control channel is always on the air, unless it has become this call's.
bool isSiteInReach() {
    const uint16_t control = hunt_GetLastControlChannel();
    if (mptPai_IsActive() || control == hunt_GetTrafficChannel()) return true;
    mpt_TuneChannel(control, false);
    const bool isThere = mpt_IsCarrierThere();
    mpt_ReturnToTrafficChannel();
    return isThere;
}

// Whoever has left his site behind would hear nobody, and talk on to nobody. Most dead spots are
// shorter. After a longer one the radio comes back to whoever still talks in that call, and calls
// for help again.
bool hasLeftSite() {
    MptTrafficState& call = self.call;
    const bool isLong = call.outOfReachTicks > RETURN_TICKS;
    const uint32_t silentTicks = std::min(idleTicks() - call.idleCountdown, call.listensTicks);
    const uint32_t firstLookTicks = call.talksAgain ? TICKS_PER_SECOND : SITE_LIMIT_TICKS;
    const bool looks = isLong ? silentTicks >= TICKS_PER_SECOND : silentTicks == firstLookTicks;
    if (!looks || call.dataMode || call.mayBeOver) return false;
    const bool isInReach = isSiteInReach();
    call.outOfReachTicks = isInReach ? 0 : std::max(call.outOfReachTicks, 1u);
    return isLong && !isInReach;
}

void onSilence() {
    MptTrafficState& call = self.call;
    const bool isOfGroup = isJustMember() || (hasCalledGroup() && !isEmergency());
    const bool isGone = hasLeftSite();
    if (isGone) call.idleCountdown = 1;
    const bool mayBeElsewhere = isGone ? isOfGroup : mayHaveMissedEnd();
    if (mayBeElsewhere) call.idleCountdown = std::min(call.idleCountdown, RETURN_TICKS);
    if (!hasRunOut(call.idleCountdown)) return;
    if (call.mayBeOver && call.isCaller) return askSite();
    const bool wasJustThere = call.mayBeOver;  // on the control channel: its site is in reach
    const bool wasWithPartner = isGone && isWithAnotherRadio();
    mpt_NotifyIncomingEnd();
    if (!wasJustThere) mpt_NoteSilentCall();
    hunt_SetReturnToControl(!wasJustThere);
    const bool callsAgain = isGone && call.isCaller && isEmergency();
    leave(TERM_CLEAR_BY_RADIO, hunt_GetOwnTrunkAddress(), 0,
          callsAgain ? TRUNK_EVENT_FAILED : endAtLimit());
    if (mayBeElsewhere && !wasJustThere) mpt_LookElsewhere();
    if (wasWithPartner) mpt_LookForPartner();
}

void onTick() {
    MptTrafficState& call = self.call;
    if (hasRunOut(call.otherBeginsCountdown)) onOtherHasBegun();
    if (hasRunOut(call.siteClearsCountdown) || call.keyAwaitsWord) mpt_UpdateTransmitState();
    if (hasRunOut(call.txCountdown)) return onTalkedTooLong();
    if (call.outOfReachTicks != 0) call.outOfReachTicks++;
    if (call.txCountdown == WARNING_TICKS) hunt_SendCallActivity(CALL_ACTIVITY_ENDS_SOON);
    if (!call.keyed) {
        if (hearsCall()) onSomebodyHeard();
        tellCarrier();
        const bool isQuiet = call.dataMode || call.mayBeAnothers ||
                             (mpt_Call().isSpecialEmergency() && hunt_EmergenciesAreQuiet());
        hunt_PostServiceIndication(isQuiet ? HUNT_SPEAKER_MUTED_IN_CALL : HUNT_SPEAKER_FREE);
        if (hearsCall()) {
            call.idleCountdown = idleTicks();
            call.outOfReachTicks = 0;
        } else {
            onSilence();
            if (!isPayload()) return;
        }
    }
    call.isAnswered = !call.keyed && (call.isAnswered || isSpokenTo());
    call.listensTicks = call.keyed ? 0 : call.listensTicks + 1;
    if (hasRunOut(call.maintCountdown)) dtmf_Hold(mpt_SendPeriodicMaint);
}

// --- What is received

// Neighbouring sites may use the same channel.
bool isForThisCall(const MptFields& fields) {
    const uint16_t site = mpt_DigitGroups(mpt_RegistrationIdentity()).site;
    const bool isThisSite =
        mpt_SystemParams().siteBits == 0 || !fields.maintFlag || fields.maintParam == site % 8;
    return isThisSite && fields.chan == hunt_GetTrafficChannel();
}

bool isInGrant(MptParty party) {
    const MptGrant& grant = mpt_Grant();
    return party == MptParty{grant.gtcPfix, grant.gtcIdent1} ||
           party == MptParty{grant.gtcPfix, grant.gtcIdent2};
}

void onClearOthers(MptParty stays) {
    const bool isOtherParty = self.call.isCaller ? mpt_CalledParty() == stays : mpt_IsCaller(stays);
    if (isInGrant(stays) || isOtherParty) return;
    leave(TERM_CLEAR_BY_OTHER, mpt_Address(stays.prefix, stays.ident), 0);
}

void onNoTransmit(MptParty party, uint8_t addrMatch) {
    const MptGrant& grant = mpt_Grant();
    const bool asListener =
        !self.call.isCaller && party == MptParty{grant.gtcPfix, grant.gtcIdent1};
    if (addrMatch == 0 && party.ident != MPT_IDENT_ALL && !asListener) return;
    mpt_Call().alertPending = false;
    if (std::exchange(self.call.barred, true)) return;
    hunt_SendCallMgrIndicationB(TERM_RECEIVE_QUEUED, mpt_Address(grant.callPfix, grant.gtcIdent2));
}

void onMaint(const MptReceived& message) {
    const MptFields& maint = message.fields;
    const MptParty party{maint.pfix, maint.ident1};
    const bool mayBeAnothers = std::exchange(self.call.mayBeAnothers, false);
    if (mayBeAnothers && !isInGrant(party)) return mpt_LeaveCall(TERM_CLEAR_BY_OTHER);
    onSomebodyHeard();
    if (maint.oper == MPT_MAINT_PTT_ON || maint.oper == MPT_MAINT_PERIODIC) {
        mpt_ReportTalker(party);
        self.call.carrierTicks = 0;  // he may follow another one without a gap
    }
    if (maint.oper == MPT_MAINT_PTT_OFF) {
        mpt_ClearTalker();
        if (signals(MPT_MAINT_PTT_ON)) self.call.carrierTicks = LONGEST_SPEECH_TICKS;
    }
    if (!isForThisCall(maint)) return;
    if (maint.oper == MPT_MAINT_DISCONNECT) self.call.siteClearsCountdown = SITE_CLEARS_TICKS;
    if (maint.oper == MPT_MAINT_CLEAR_OTHERS) onClearOthers(party);
    if (maint.oper == MPT_MAINT_NO_TRANSMIT) onNoTransmit(party, message.addrMatch);
}

void onClear(const MptFields& clear) {
    if (!isForThisCall(clear)) return;
    if (!mpt_Call().isSpecialEmergency()) mpt_NotifyIncomingEnd();
    leave(self.call.hasAskedForEnd ? TERM_CLEAR_BY_RADIO : TERM_CLEAR_NORMAL,
          hunt_GetOwnTrunkAddress(), hunt_IsChannelInBandPlan(clear.cont) ? clear.cont : 0,
          endBySite());
}

void onAhyp(const MptReceived& message) {
    const bool isOtherGroup = message.addrMatch == MPT_MATCH_GROUP &&
                              !isInGrant({message.fields.pfix, message.fields.ident1});
    if (message.addrMatch != 0 && !isOtherGroup) mpt_SendAck(MPT_ACK);
}

void onAhy(const MptReceived& message) {
    if (message.fields.ahyPoint) {
        if (message.addrMatch & MPT_MATCH_CALLER) mpt_SendAck(MPT_ACKX);
    } else if (message.addrMatch & MPT_MATCH_OWN) {
        mpt_SendAck(MPT_ACK);
    }
}

// --- The beginning

MptTcRole dataRole(uint8_t addrMatch) {
    const uint16_t flags = mpt_Call().incomingWord;
    if (!self.call.isCaller) return addrMatch & MPT_MATCH_OWN ? MPT_TC_CALLED : MPT_TC_GROUP_MEMBER;
    if (!(flags & (TRUNK_FLAG_GROUP | TRUNK_FLAG_ALL))) return MPT_TC_CALLER;
    return flags & (TRUNK_FLAG_BROADCAST | TRUNK_FLAG_ALL) ? MPT_TC_BROADCASTER
                                                           : MPT_TC_GROUP_CALLER;
}

// Whoever holds PTT since before that call would talk over the one who has the grant: he may have
// asked for the same group, and wasn't heard first.
bool isAnothersGroupCall(uint8_t addrMatch) {
    if (!(addrMatch & MPT_MATCH_GROUP) || (addrMatch & MPT_MATCH_CALLER)) return false;
    if (mpt_GetCallPhase() != MPT_PHASE_OUTGOING) return true;
    return !mpt_IsOutgoingEmergencyPending() && mpt_Grant().gtcIdent2 < MPT_IDENT_PSTN;
}

// A group waits for its caller; of two, who has answered himself may speak first, where radios say
// that they talk.
uint32_t otherBeginsTicks(bool isAnothersGroupCall) {
    if (isAnothersGroupCall) return CALLER_BEGINS_TICKS;
    const bool waits = self.call.isCaller && isWithAnotherRadio() && !isEmergency();
    return waits && signals(MPT_MAINT_PTT_ON) ? CALLED_BEGINS_TICKS : 0;
}

}  // namespace

void mpt_InitTraffic() { self = {}; }
void mpt_InitCallParams() {
    self.params = {.maintInterval = mpt_SystemParams().maintSeconds, .keyMaintOn = true};
}
void mpt_SetCallParams(const MptCallParams& params) { self.params = params; }

void mpt_EnterPayload(uint16_t channel, bool isData, uint8_t addrMatch, bool mayBeOver) {
    onSomebodyHeard();
    const bool again = isPayload(), isAnothers = isAnothersGroupCall(addrMatch);
    if (!again) hunt_PostPayloadCall();
    self.call = {.dataMode = isData,
                 .mayBeOver = mayBeOver,
                 .barred = (addrMatch & MPT_MATCH_ALL) && !(addrMatch & MPT_MATCH_CALLER),
                 .keyAwaitsWord = again && hunt_IsCallActive(),
                 .isCaller = again ? self.call.isCaller : mpt_GetCallPhase() == MPT_PHASE_OUTGOING,
                 .idleCountdown = idleTicks()};
    if (!again) self.call.otherBeginsCountdown = otherBeginsTicks(isAnothers);
    if (!mayBeOver) tellOfCall(again, isData, isAnothers);
    mpt_Call().dataCall = isData;
    mpt_SetCallPhase(MPT_PHASE_PAYLOAD);
    hunt_SetTrafficChannel(channel);
    hunt_TraceHuntEvent(HUNT_TRACE_GTC, channel);
    mpt_TuneChannel(channel, true);
    mpt_ResumeReceive();
    hunt_UpdateChannelStatus(true);
    mpt_StartPeriodicTimer(MPT_TIMER_CALL_TICK, 1000 / TICKS_PER_SECOND);
    if (isData) {
        mpt_StartTcData(dataRole(addrMatch),
                        self.call.isCaller ? mpt_CalledParty().ident : mpt_Grant().gtcIdent1);
    } else {
        mpt_EndTcData();
    }
}

void mpt_ExpectSpeech() {
    uint32_t ticks = mpt_Grant().isReturn ? RETURN_TICKS : LATE_TICKS;
    if (self.call.isCaller) ticks = CALLER_BEGINS_TICKS;
    self.call.mayBeAnothers = mpt_Grant().mayBeAnothers;
    const uint32_t nextMaintTicks = (self.params.maintInterval + 1) * TICKS_PER_SECOND;
    if (self.call.mayBeAnothers) ticks = std::clamp(nextMaintTicks, ticks, RETURN_TICKS);
    self.call.idleCountdown = std::min(idleTicks(), ticks);
}

void mpt_ReturnToTrafficChannel() {
    mpt_TuneChannel(hunt_GetTrafficChannel(), true);
    if (self.call.keyed) {
        mpt_SetKeying(true);
    } else {
        mpt_ResumeReceive();
    }
}

void mpt_OnPayloadCodeword() {
    const MptReceived& message = mpt_Received();
    if (message.rxKind == MPT_KIND_MAINT) onMaint(message);
    if (message.rxKind == MPT_KIND_CLEAR) onClear(message.fields);
    if (message.rxKind == MPT_KIND_AHYP) onAhyp(message);
    if (message.rxKind == MPT_KIND_AHY && message.isComplete()) onAhy(message);
    if (self.call.dataMode) mpt_TcDataReceive();
    if (self.call.keyAwaitsWord) mpt_UpdateTransmitState();
}

void mpt_OnPayloadTimer(MptTimer timer) {
    if (timer == MPT_TIMER_CALL_TICK) {
        onTick();
    } else if (timer == MPT_TIMER_RELEASE_DELAY) {
        sendRelease();
    } else {
        mpt_TcDataTimer(timer);
    }
}

void mpt_OnPayloadHook() {
    mpt_Call().alertPending = false;
    if (hunt_GetModeFlag1()) return;
    // Not each fleet's radios say when they have talked.
    const bool isSpeech = mpt_IsReceptionEnabled() && self.call.talker.ident != 0;
    const bool goesOn = isSpeech && !hasCalledGroupForHelp();
    self.call.otherBeginsCountdown = 0;  // PTT that has waited for that counts for no other call
    mpt_Disconnect();
    mpt_RememberGtc(goesOn);
}

bool mpt_UpdateTransmitState() {
    const bool ptt = hunt_IsCallActive() || self.call.sendsTones;
    mpt_Call().alertPending = false;
    self.call.keyAwaitsWord = false;
    const bool isBlocked = mpt_IsReceptionEnabled() && subSig_OptionBMatch();
    const bool isTooHot = !self.call.keyed && txSup_IsBlocked();
    if (ptt && (self.call.barred || isBlocked || isTooHot)) {
        hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
        return false;
    }
    const bool waits = self.call.otherBeginsCountdown != 0 || self.call.siteClearsCountdown != 0;
    const bool mayTransmit = !waits || self.call.sendsTones;
    if (!mayTransmit && !self.call.keyed) return true;
    const bool beginsToTalk = ptt && !self.call.keyed && !self.call.sendsTones;
    // The site's carrier comes before its message.
    const bool mayWordArrive = mpt_IsReceptionEnabled() && self.call.carrierTicks <= 1;
    if (beginsToTalk && !self.call.dataMode && (mpt_IsWordArriving() || mayWordArrive)) {
        self.call.keyAwaitsWord = true;
        return true;
    }
    if (ptt) mpt_ClearTalker();
    if (ptt && mpt_IsSynthUnlocked()) osMsg_SendEvent(TASK_ID_PERS, CP_OUT_OF_LOCK);
    if (ptt && !self.call.keyed) keyUp();
    if (!ptt && self.call.keyed) release();
    return true;
}

// Tones would cover a colleague's words. Whoever speaks from a telephone has no number.
bool mpt_DtmfCheck() {
    const bool isColleagueHeard = mpt_IsReceptionEnabled() && self.call.talker.ident != 0;
    if (isColleagueHeard && !self.call.keyed) return false;
    self.call.sendsTones = true;
    if (!mpt_UpdateTransmitState()) self.call.sendsTones = false;
    return self.call.sendsTones;
}

void mpt_DtmfDone() {
    self.call.sendsTones = false;
    dtmf_Stop();  // the microphone is the talker's again
    if (isPayload()) mpt_UpdateTransmitState();
    hunt_SendKeyNotice();
}

void mpt_ClearDown() {
    if (!isPayload()) return;
    mpt_NotifyIncomingEnd();
    mpt_Disconnect();
}

// The site may not end a group's call for him: others have begun it, he is in a dead spot, or
// somebody begins to talk just then. Elsewhere he would be deaf to those who talk on.
void mpt_EndAtTimeLimit() {
    const bool isOfGroup =
        self.call.isCaller && !self.call.dataMode && (mpt_Call().incomingWord & TRUNK_FLAG_GROUP);
    if (!isPayload() || !isOfGroup || isEmergency()) return mpt_ClearDown();
    self.call.hasAskedForEnd = true;
    self.call.siteClearsCountdown = 2 * SITE_CLEARS_TICKS;  // some pass while it asks
    mpt_SendDisconnect();
    mpt_ResumeReceive();
}

// While another one talks, the site can't hear a disconnect. It would leave him alone in the call,
// and go on to call everybody into this radio's emergency.
void mpt_Disconnect(TrunkEvent event) {
    dtmf_Stop();
    const bool isHeard = mpt_IsKeyed() || !mpt_IsReceptionEnabled();
    if (!isHeard && isWithAnotherRadio()) {
        if (mpt_Grant().gtcMatch & MPT_MATCH_CALLER) {
            mpt_WithdrawFromCallTo(mpt_CalledParty());
        } else {
            mpt_WithdrawAnswer();
        }
    }
    if (hasCalledGroupForHelp()) mpt_NoteHelpOver(mpt_CalledParty(), isHeard);
    if (isHeard || !hasCalledGroupForHelp()) mpt_SendDisconnect();
    leave(TERM_CLEAR_BY_RADIO, hunt_GetOwnTrunkAddress(), 0, event);
}

void mpt_LeaveCall(TermClearReason reason, uint16_t controlChannel) {
    leave(reason, hunt_GetOwnTrunkAddress(), controlChannel);
}

void mpt_ResetTrafficChannel() {
    if (!isPayload()) return;
    dtmf_Stop();
    if (mpt_IsKeyed()) {
        mpt_SetKeying(false);
        mpt_PostTransmitRequest();
    }
    hunt_PostServiceIndication(HUNT_SPEAKER_IDLE);
    mpt_StopTimer(MPT_TIMER_CALL_TICK);
    mpt_StopTimer(MPT_TIMER_RELEASE_DELAY);
    mpt_EndTcData();
    if (self.call.isTalkerHeard) hunt_SendChannelIsFree(true);
    self.call = {};
}

bool mpt_MayBeOver() { return self.call.mayBeOver && !self.call.isCaller; }
bool mpt_IsDataMode() { return self.call.dataMode; }
bool mpt_IsKeyed() { return self.call.keyed || self.call.pendingRelease; }
bool mpt_IsTransmitBarred() { return self.call.barred; }
