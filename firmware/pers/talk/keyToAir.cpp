#include "pers/talk/keyToAir.h"

#include <utility>

#include "bluetooth/devices/btMenu.h"
#include "cp/transmit/voiceKey.h"
#include "pers/calls/receivedCall.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/talk/keySteps.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t ANSWER_MS = 3500;
constexpr uint32_t SCRIPT_MS = 25'000;
constexpr uint32_t NO_AUDIO_ROUTE = 0;
constexpr int ERROR_LONG_SCRIPT = 137;

// The usual way leads from a state to the next one, and from LINK_AWAITS_END back to LINK_IDLE.
enum LinkState : uint8_t {
    LINK_IDLE,
    LINK_STEPS_BEFORE,  // what goes out in a transmission of its own, before the speech
    LINK_REQUEST,
    LINK_AWAITS_CARRIER,
    LINK_RELEASED_EARLY,  // these two: before the CP task has answered
    LINK_ENDED_EARLY,
    LINK_FIRST_STEPS,  // on the carrier, before the speech
    LINK_SPEECH,
    LINK_LAST_STEPS,  // on the carrier, behind the speech
    LINK_CANCEL,
    LINK_AWAITS_END,  // of the carrier
    LINK_PRESSED_AGAIN,
    LINK_STEPS_BEHIND,  // in a transmission of its own, behind the speech
    LINK_STEPS_BEFORE_NEXT,
    LINK_LOST,
    LINK_REFUSED,
    LINK_STATES,
};

enum LinkEvent : uint8_t {
    LINK_START,
    LINK_RELEASE,
    LINK_RELEASE_AT_ONCE,
    LINK_ACCEPTED,
    LINK_REFUSAL,
    LINK_END,
    LINK_ENDED_BY_RADIO,
    LINK_STEPS_DONE,
    LINK_STEPS_FINISHED,
    LINK_STEPS_SUSPENDED,
    LINK_STEPS_ABORTED,
    LINK_ACTION_DONE,
    LINK_EVENTS,
};

struct Entry : LinkRequest {
    bool used;
};

constinit struct {
    Machine machine;
    Entry entries[TALK_KEYS];
    TalkKey current;
    uint8_t user = CHANNEL_USER_NONE;
    KeyEnd endReason;
    bool endsAtOnce;
    bool hold;
    SoftTimer* supervision;
} self{};

void step(LinkEvent event) { machine_Step(self.machine, event); }
bool isIn(std::initializer_list<LinkState> states) {
    for (const LinkState state : states) {
        if (self.machine.state == state) return true;
    }
    return false;
}
bool runsScript() {
    return isIn({LINK_STEPS_BEFORE, LINK_FIRST_STEPS, LINK_LAST_STEPS, LINK_STEPS_BEHIND,
                 LINK_STEPS_BEFORE_NEXT});
}
const Entry& current() { return self.entries[self.current]; }

// --- Whose audio is sent

void announce(TalkKey key, uint32_t route) {
    osMsg_Send(TASK_ID_CP, TalkSourceInUse{.source = key,
                                           .bearer = pers_ActiveBearer(),
                                           .overBluetooth = btReq_IsBluetoothLinkActive()});
    pers_PostRequest1ccb(TalkRouteNotice{.source = key, .route = route});
}
void announceNone() { announce(TALK_KEY_NONE, NO_AUDIO_ROUTE); }

void takeOver(TalkKey key) {
    self.current = key;
    const uint32_t route = linkSlot_Mode(key);
    btReq_FilterModeForBluetooth(route);
    announce(key, route);
}

// The most important one; TALK_KEY_NONE: there is none.
TalkKey bestKey() {
    TalkKey best = TALK_KEY_NONE;
    for (const Entry& entry : self.entries) {
        if (entry.used && (best == TALK_KEY_NONE || entry.priority > self.entries[best].priority)) {
            best = entry.key;
        }
    }
    return best;
}

// Hands-free (VOX) keys the headset. While no other key counts more, the detector must go on
// listening for the end of the speech.
bool linkMachine_IsThirdOnTop() {
    for (const TalkKey key : {TALK_KEY_MICROPHONE, TALK_KEY_ACCESSORY}) {
        const Entry& entry = self.entries[key];
        if (entry.used && entry.priority >= self.entries[TALK_KEY_HEADSET].priority) return false;
    }
    return true;
}

// --- Supervision: an answer that never comes stops the radio

void supervise(uint32_t ms);
void endAtOnce();

void onSupervisionExpired() {
    if (!self.supervision || osTimer_IsRunning(self.supervision)) return;
    if (runsScript() && !self.endsAtOnce) {  // the settings may want more than there is time for
        sysErr_Record(ERROR_LONG_SCRIPT, stepRunner_Status());
        supervise(ANSWER_MS);
        endAtOnce();
        return pers_ChanGateReset();
    }
    const LinkState state{self.machine.state};
    uintptr_t place = state;
    if (runsScript()) place |= stepRunner_Status() << 8;
    if (isIn({LINK_AWAITS_CARRIER, LINK_RELEASED_EARLY, LINK_ENDED_EARLY})) {
        place |= pers_ChanGateState() << 8;
    }
    sysErr_FatalStop(place, pers_ChanUserAnyActive() | pers_IsChannelActivityOn() << 1);
}
void postSupervisionExpired() { osMsg_Call<onSupervisionExpired>(TASK_ID_PERS); }

void supervise(uint32_t ms) {
    if (!self.supervision) self.supervision = osTimer_CreateFunction(postSupervisionExpired);
    osTimer_Start(self.supervision, ms);
}
void superviseAnswer() {
    if (!self.supervision || !osTimer_IsRunning(self.supervision)) supervise(ANSWER_MS);
}
void stopSupervision() {
    if (self.supervision) osTimer_Delete(&self.supervision);
}

// --- What becomes of the request

KeyEnd reasonOf(uint32_t reasons) {
    constexpr uint32_t busy = TX_REFUSED_FOREIGN_SIGNAL | TX_REFUSED_BUSY | TX_REFUSED_OWN_SIGNAL;
    return reasons & busy ? KEY_CHANNEL_BUSY : KEY_REFUSED;
}
KeyEnd endReasonOf(uint32_t reasons) {
    if (const KeyEnd reason = reasonOf(reasons); reason != KEY_REFUSED) return reason;
    if (reasons & TX_NOT_CHECKED) return KEY_CHANNEL_NOT_CHECKED;
    return reasons & TX_FAILED_NO_ANSWER ? KEY_UNIT_NOT_REACHED : KEY_REFUSED;
}

void linkMachine_OnLinkRefused(uint8_t, uintptr_t, uint32_t reasons) {
    self.user = CHANNEL_USER_NONE;
    self.endReason = reasonOf(reasons);
    step(LINK_REFUSAL);
}

// The radio has ended it by itself: a failing supply, an emergency, the console.
void endByRadio(KeyEnd reason) {
    self.endReason = reason;
    if (runsScript()) {
        stepRunner_Abort();
    } else if (isIn({LINK_AWAITS_CARRIER, LINK_RELEASED_EARLY, LINK_ENDED_EARLY})) {
        step(LINK_REFUSAL);
    } else {
        step(LINK_ENDED_BY_RADIO);
    }
}

void linkMachine_OnLinkReleased(uint8_t, uintptr_t) {
    self.user = CHANNEL_USER_NONE;
    if (isIn({LINK_AWAITS_END, LINK_PRESSED_AGAIN})) {
        emergRepeat_OnSpeechSent();
        dataMode_OnSpeechSent();
        return step(LINK_END);
    }
    endByRadio(KEY_REFUSED);
}
void linkMachine_OnLinkEnded(uint8_t, uintptr_t, uint32_t reasons) {
    self.user = CHANNEL_USER_NONE;
    endByRadio(endReasonOf(reasons));
}

constexpr ChannelUserOps userOps = {
    .accepted =
        [](uint8_t, uintptr_t) {
            rxCall_OnSpeech();
            step(LINK_ACCEPTED);
        },
    .refused = linkMachine_OnLinkRefused,
    .ended = linkMachine_OnLinkReleased,
    .aborted = linkMachine_OnLinkEnded,
};

void linkMachine_OnScriptDone(StepResult result) {
    constexpr LinkEvent events[] = {LINK_STEPS_DONE, LINK_STEPS_ABORTED, LINK_STEPS_SUSPENDED,
                                    LINK_STEPS_FINISHED};
    step(events[result]);
}

// --- States

void runScript(void (*script)(const LinkRequest* request), bool wanted) {
    if (!wanted) return step(LINK_STEPS_DONE);
    supervise(SCRIPT_MS);
    script(&current());
}

void rest() {
    announceNone();
    stopSupervision();
    self.user = CHANNEL_USER_NONE;
    emergencyCycle_Resume();
}

void request() {
    supervise(ANSWER_MS);
    emergencyCycle_RequestPause(false);
    self.user =
        cpReq_SendPlain(0, userOps, false, current().emergency, TransmitKind{current().key});
    step(LINK_ACTION_DONE);
}

void speak() {
    linkSlot_PlayTalkPermit();
    stopSupervision();
    self.hold = false;
}

void cancel() {
    supervise(ANSWER_MS);
    pers_ChanUserSendRequest(self.user);
    step(LINK_ACTION_DONE);
}

void endAll() {
    superviseAnswer();
    for (Entry& entry : self.entries) entry.used = false;
    dspDet_Resume();
    linkSlot_EndOpenSlots(self.endReason);
    step(LINK_ACTION_DONE);
}

void runStepsBefore() { runScript(stepRunner_StartA, current().stepsApart); }
void runFirstSteps() {
    runScript(stepRunner_StartC, !current().stepsApart || current().stepsWithin);
}
void runLastSteps() { runScript(stepRunner_StartB, !current().stepsApart); }
void runStepsBehind() {
    if (self.endsAtOnce) return step(LINK_STEPS_SUSPENDED);
    runScript(stepRunner_StartB, current().stepsApart && !self.hold);
}
void runStepsBeforeNext() { runScript(stepRunner_StartB, current().stepsApart); }

// clang-format off
constexpr uint8_t ignore = MACHINE_IGNORE, error = MACHINE_ERROR, fatal = MACHINE_FATAL;
constexpr uint8_t next[LINK_STATES][LINK_EVENTS] = {
    // start, release, release at once, accepted, refusal, end, ended by the radio,
    // steps done, steps finished, steps suspended, steps aborted, action done

    // LINK_IDLE
    {LINK_STEPS_BEFORE, ignore, error, error, error, ignore, error,
     error, error, error, error, fatal},
    // LINK_STEPS_BEFORE
    {ignore, ignore, ignore, error, error, error, ignore,
     LINK_REQUEST, LINK_STEPS_BEHIND, LINK_IDLE, LINK_LOST, fatal},
    // LINK_REQUEST
    {fatal, fatal, fatal, fatal, fatal, fatal, fatal,
     fatal, fatal, fatal, fatal, LINK_AWAITS_CARRIER},
    // LINK_AWAITS_CARRIER
    {error, LINK_RELEASED_EARLY, LINK_ENDED_EARLY, LINK_FIRST_STEPS, LINK_REFUSED, error, error,
     error, error, error, error, fatal},
    // LINK_RELEASED_EARLY
    {LINK_AWAITS_CARRIER, error, LINK_ENDED_EARLY, LINK_CANCEL, LINK_REFUSED, error, error,
     error, error, error, error, fatal},
    // LINK_ENDED_EARLY
    {LINK_AWAITS_CARRIER, ignore, ignore, LINK_CANCEL, LINK_REFUSED, error, error,
     error, error, error, error, fatal},
    // LINK_FIRST_STEPS
    {ignore, ignore, ignore, error, error, error, ignore,
     LINK_SPEECH, LINK_LAST_STEPS, LINK_CANCEL, LINK_LOST, fatal},
    // LINK_SPEECH
    {error, LINK_LAST_STEPS, LINK_CANCEL, error, error, error, LINK_LOST,
     error, error, error, error, fatal},
    // LINK_LAST_STEPS
    {ignore, ignore, ignore, error, error, error, ignore,
     LINK_CANCEL, LINK_FIRST_STEPS, LINK_CANCEL, LINK_LOST, fatal},
    // LINK_CANCEL
    {fatal, fatal, fatal, fatal, fatal, fatal, fatal,
     fatal, fatal, fatal, fatal, LINK_AWAITS_END},
    // LINK_AWAITS_END
    {LINK_PRESSED_AGAIN, error, ignore, error, error, LINK_STEPS_BEHIND, LINK_IDLE,
     error, error, error, error, fatal},
    // LINK_PRESSED_AGAIN
    {error, LINK_AWAITS_END, LINK_AWAITS_END, error, error, LINK_STEPS_BEFORE_NEXT,
     LINK_STEPS_BEFORE_NEXT, error, error, error, error, fatal},
    // LINK_STEPS_BEHIND
    {ignore, ignore, ignore, error, error, error, ignore,
     LINK_IDLE, LINK_STEPS_BEFORE, LINK_IDLE, LINK_LOST, fatal},
    // LINK_STEPS_BEFORE_NEXT
    {ignore, ignore, ignore, error, error, error, ignore,
     LINK_STEPS_BEFORE, LINK_STEPS_BEFORE, LINK_IDLE, LINK_LOST, fatal},
    // LINK_LOST
    {fatal, fatal, fatal, fatal, fatal, fatal, fatal,
     fatal, fatal, fatal, fatal, LINK_IDLE},
    // LINK_REFUSED
    {fatal, fatal, fatal, fatal, fatal, fatal, fatal,
     fatal, fatal, fatal, fatal, LINK_IDLE},
};
// clang-format on
constexpr MachineAction entered[] = {
    rest,                // LINK_IDLE
    runStepsBefore,      // LINK_STEPS_BEFORE
    request,             // LINK_REQUEST
    superviseAnswer,     // LINK_AWAITS_CARRIER
    superviseAnswer,     // LINK_RELEASED_EARLY
    superviseAnswer,     // LINK_ENDED_EARLY
    runFirstSteps,       // LINK_FIRST_STEPS
    speak,               // LINK_SPEECH
    runLastSteps,        // LINK_LAST_STEPS
    cancel,              // LINK_CANCEL
    superviseAnswer,     // LINK_AWAITS_END
    superviseAnswer,     // LINK_PRESSED_AGAIN
    runStepsBehind,      // LINK_STEPS_BEHIND
    runStepsBeforeNext,  // LINK_STEPS_BEFORE_NEXT
    endAll,              // LINK_LOST
    endAll,              // LINK_REFUSED
};
constexpr MachineTable table = machine_Table(next, entered, 1003);

void start(TalkKey key) {
    switch (self.machine.state) {
        case LINK_STEPS_BEFORE:
            return stepRunner_StartA(&self.entries[key]);
        case LINK_FIRST_STEPS:
            return stepRunner_StartC(&self.entries[key]);
        case LINK_LAST_STEPS:
        case LINK_STEPS_BEHIND:
        case LINK_STEPS_BEFORE_NEXT:
            return stepRunner_Finish3();
    }
    step(LINK_START);
}

void endSpeech(TalkKey key) {
    switch (self.machine.state) {
        case LINK_STEPS_BEFORE:
        case LINK_FIRST_STEPS:
            return stepRunner_Finish3();
        case LINK_LAST_STEPS:
        case LINK_STEPS_BEHIND:
        case LINK_STEPS_BEFORE_NEXT:
            return stepRunner_StartB(&self.entries[key]);
    }
    step(LINK_RELEASE);
}

void endAtOnce() {
    self.endsAtOnce = true;
    runsScript() ? stepRunner_Suspend() : step(LINK_RELEASE_AT_ONCE);
}

}  // namespace

void linkMachine_Init() {
    for (Entry& entry : self.entries) entry = {};
    self.endsAtOnce = self.hold = false;
    stepRunner_Init(linkMachine_OnScriptDone);
    machine_Start(self.machine, table);
}

void linkMachine_Submit(const LinkRequest& request) {
    const TalkKey best = bestKey();
    const bool isFirst = best == TALK_KEY_NONE;
    const bool takesOver = isFirst || self.entries[best].priority <= request.priority;
    self.entries[request.key] = {request, true};
    if (!linkMachine_IsThirdOnTop()) dspDet_Suspend();
    if (takesOver) {
        self.endsAtOnce = false;
        takeOver(request.key);
    }
    if (isFirst) start(request.key);
}

void linkMachine_Withdraw(TalkKey key, bool immediate) {
    if (!std::exchange(self.entries[key].used, false)) return;
    if (linkMachine_IsThirdOnTop()) dspDet_Resume();
    const TalkKey best = bestKey();
    if (best != TALK_KEY_NONE) {
        if (best != self.current) takeOver(best);
        return;
    }
    if (immediate) {
        endAtOnce();
    } else {
        endSpeech(key);
    }
    announceNone();
}

void linkMachine_SetHold() { self.hold = true; }
