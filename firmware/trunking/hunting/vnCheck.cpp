#include "trunking/hunting/vnCheck.h"

#include <algorithm>

#include "cp/task/radioEvents.h"
#include "platform/BaseLibrary/boundedList.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntResults.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"

namespace {

enum Step : uint8_t {
    STEP_OFF,
    STEP_READY,
    STEP_TRYING,     // the advice has named the identity: only the level is wanted
    STEP_MEASURING,  // on a mixed system the identity too
    STEP_MOVING,
    STEP_ABORTING,  // when the report has come
};

struct Advice {
    uint8_t ownPriority;
    uint8_t priority;
    uint8_t thresholdCode;
    uint8_t marginCode;
};

struct TriedChannel {
    uint16_t channel;
    HuntVariants variants;  // the one to try at its next vote
};

constinit struct {
    Step step;
    Advice advice;
    HuntTarget candidate;
    uint16_t firstKey;  // the variant with which this vote began
    uint16_t identity;
    uint8_t status;
    BoundedList<TriedChannel, HUNT_MOST_CHANNELS> tried;
} self{};

void advance(TriedChannel& tried) {
    if (!hunt_NextUsableVariant(&tried.variants, tried.channel)) sysErr_Record(169, tried.channel);
}

TriedChannel& triedChannel(uint16_t key) {
    const uint16_t channel = hunt_ChannelOf(key);
    TriedChannel* known = std::ranges::find(self.tried, channel, &TriedChannel::channel);
    if (known != self.tried.end()) return *known;
    if (self.tried.full()) self.tried.dropFirst();
    self.tried.add({.channel = channel});
    advance(self.tried.back());
    return self.tried.back();
}

HuntTarget targetOf(uint16_t key) {
    return hunt_MakeHuntKey(key, triedChannel(key).variants.current);
}

bool vn_IsAdviceA() {
    return (self.advice.ownPriority != 0 || self.advice.priority != 0) && hunt_TakesPriorities();
}

// Until then the results stay, so that several votes add up.
void vn_Reset() {
    self.candidate = {};
    hunt_FreeResults();
    hunt_ResetCursor(HUNT_CURSOR_BAND);
}

void returnToService() {
    hunt_OnHuntFinished(HUNT_OUTCOME_NOTHING_BETTER, 0, TRUNK_MODE_NONE, HUNT_KIND_VOTE);
}

void vn_GiveUp() {
    self.step = STEP_READY;
    returnToService();
}

void vn_Abort() {
    self.step = STEP_OFF;
    vn_Reset();
    returnToService();
}

void takeIdentity(TrunkMode mode, uint16_t identity) {
    self.identity = identity;
    self.status = hunt_OpsGetChannelInfo(mode, identity).status;
}

void vn_MeasureStep() {
    if (self.step != STEP_READY) return vn_Abort();  // while the channel closed
    if (hunt_GetSystemKind() == HUNT_SYSTEM_MIXED) {
        const HuntResult known = hunt_FindResultByChannel(self.candidate.key);
        if (known.key == 0) {
            self.step = STEP_MEASURING;
            return hunt_TryChannelB(self.candidate.mode, self.candidate);
        }
        takeIdentity(self.candidate.mode, known.protocolValue);
    }
    self.step = STEP_TRYING;
    hunt_TryChannelA(self.candidate.mode, self.candidate);
}

// The codes 1 to 7 count in steps of 3 dB.
bool winsByMargin(const HuntResult& serving, const HuntResult& candidate) {
    constexpr int STEP = 30;
    const auto isCode = [](uint8_t code) { return code >= 1 && code <= 7; };
    const uint8_t marginCode = self.advice.marginCode, thresholdCode = self.advice.thresholdCode;

    const int needed =
        serving.level + (isCode(marginCode) ? (marginCode - 2) * STEP : hunt_VoteMargin());
    hunt_TraceHuntEvent(HUNT_TRACE_VOTE_MARGIN, marginCode, hunt_TraceRssi(needed));
    if (candidate.level < needed) return false;

    const int threshold =
        hunt_GoodLevel() + (isCode(thresholdCode) ? (thresholdCode - 8) * STEP : 0);
    hunt_TraceHuntEvent(HUNT_TRACE_VOTE_THRESHOLD, thresholdCode, hunt_TraceRssi(threshold));
    return serving.level <= threshold;
}

// Key 0: the radio stays.
HuntResult vn_Evaluate() {
    const uint8_t own = hunt_FindResult(hunt_GetLastControlChannel());
    if (own == HUNT_NOT_FOUND) return {};
    const HuntResult serving = hunt_GetResult(own);
    const bool byPriority = hunt_VotesByPriority() || vn_IsAdviceA();
    for (uint8_t place = 0; place < hunt_GetResultCount(); place++) {
        if (place == own) continue;
        const HuntResult result = hunt_GetResult(place);
        if (byPriority || serving.status == HUNT_STATUS_LACKS_GROUPS ||
            result.status == HUNT_STATUS_LACKS_GROUPS) {
            hunt_TraceHuntEvent(HUNT_TRACE_VOTE_PRIORITIES, serving.status, result.status);
            if (serving.status < result.status) break;
        }
        if (result.measurements < hunt_VoteSamples()) continue;
        hunt_TraceHuntEvent(HUNT_TRACE_VOTE_LEVEL, result.key, hunt_TraceRssi(result.level));
        if (hunt_ChannelOf(result.key) != hunt_ChannelOf(self.candidate.key)) continue;
        if (byPriority ? hunt_IsBetterResult(serving, result) : winsByMargin(serving, result)) {
            return result;
        }
    }
    return {};
}

void confirm(HuntTarget candidate) {
    self.step = STEP_MOVING;
    self.candidate = candidate;
    hunt_TryChannelB(candidate.mode, candidate);
}

void onLevel(int16_t level) {
    hunt_RecordResult({.target = self.candidate,
                       .level = level,
                       .status = vn_IsAdviceA() ? self.advice.priority : self.status,
                       .protocolValue = self.identity});
    const HuntResult winner = vn_Evaluate();
    if (winner.key == 0) return vn_GiveUp();
    confirm(winner.target());
}

void move() {
    const HuntTarget winner = self.candidate;
    self.step = STEP_OFF;
    hunt_OnHuntFinished(HUNT_OUTCOME_FOUND, winner.key, winner.mode, HUNT_KIND_VOTE);
    radioSvc_BroadcastEvent(RADIO_EVENT_BETTER_SITE_VOTED);
    vn_Reset();
}

void onNoSignal() {
    advance(triedChannel(self.candidate.key));
    const HuntTarget next = targetOf(self.candidate.key);
    if (self.step == STEP_MEASURING || next.key == self.firstKey) return vn_GiveUp();
    confirm(next);
}

void onAdvice(uint16_t channel, uint16_t identity, Advice advice) {
    if (hunt_GetState() != HUNT_VOTES) self.advice = advice;
    hunt_SubmitHuntRequest(HUNT_KIND_VOTE, channel, identity);
}

}  // namespace

bool vn_IsCandidateAcceptable(uint16_t channel, uint16_t identity) {
    if (!hunt_MovesInService() || self.step != STEP_READY) return false;
    if (!hunt_IsInService() && !hunt_IsUnregisteredService()) return false;
    if (hunt_IsSiteHuntActive() || hunt_IsInCall() || !hunt_IsChannelInBandPlan(channel))
        return false;
    if (hunt_ChannelOf(channel) == hunt_GetLastControlChannel12()) return false;
    return hunt_GetSystemKind() == HUNT_SYSTEM_MIXED ||
           hunt_OpsGetChannelInfo(hunt_GetCurrentChannelKind(), identity).accepted;
}

void hunt_RequestVnCheckA(uint16_t channel, uint16_t identity, uint8_t ownPriority,
                          uint8_t priority) {
    hunt_RunInCp<onAdvice>(channel, identity,
                           Advice{.ownPriority = ownPriority, .priority = priority});
}

void hunt_RequestVnCheckB(uint16_t channel, uint16_t identity, uint8_t thresholdCode,
                          uint8_t marginCode) {
    hunt_RunInCp<onAdvice>(channel, identity,
                           Advice{.thresholdCode = thresholdCode, .marginCode = marginCode});
}

void vn_Start(uint16_t channel, uint16_t identity) {
    hunt_SetKind(HUNT_KIND_VOTE);
    hunt_SetPhase(HUNT_PHASE_IN_SERVICE);
    self.candidate = targetOf(channel);
    self.firstKey = self.candidate.key;
    takeIdentity(hunt_GetCurrentChannelKind(), identity);
    hunt_RecordServiceChannel(HUNT_TRACE_VOTE_BEGINS, vn_IsAdviceA()
                                                          ? std::optional(self.advice.ownPriority)
                                                          : std::nullopt);
    if (!hunt_SetTunedCallback([] { osMsg_Call<vn_MeasureStep>(TASK_ID_CP); })) vn_MeasureStep();
}

void vn_OnReport(const HuntReport& report) {
    switch (self.step) {
        case STEP_TRYING:
            return onLevel(report.level);
        case STEP_MEASURING:
            if (!report.signalPresent) return onNoSignal();
            self.status = report.status;
            self.identity = report.protocolValue;
            return onLevel(report.level);
        case STEP_MOVING:
            return report.signalPresent ? move() : onNoSignal();
        case STEP_ABORTING:
            return vn_Abort();
        case STEP_OFF:
        case STEP_READY:
            return;
    }
}

void vn_OnServiceReached() {
    if (!hunt_MovesInService()) return;
    vn_Reset();
    self.step = STEP_READY;
}

void vn_OnControlLeft() {
    if (self.step == STEP_READY) {
        vn_Reset();
        self.step = STEP_OFF;
    } else if (self.step != STEP_OFF) {
        self.step = STEP_ABORTING;
    }
}

void vn_ClearTriedChannels() {
    self.tried.count = 0;
    self.step = STEP_OFF;
}
