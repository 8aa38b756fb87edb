#include "trunking/reports/trunkedEmergency.h"

#include <utility>

#include "cp/task/stunKill.h"
#include "dmr/formats/dmrCodes.h"
#include "pers/core/everyMode.h"
#include "pers/core/pausableTimer.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/lines/inputFunctions.h"
#include "pers/talk/accessoryRoute.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "rf/transmitter/txSupervision.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/serviceReport.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/hunting/huntOps.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/reports/bearerSignal.h"

namespace {

constexpr uint32_t COUNTDOWN_TIMER = 5;  // among those that the user sees
constexpr uint32_t CALL_AGAIN_MS = 500;
constexpr uint32_t LISTEN_ON_MS = 1000;
constexpr uint32_t GIVE_WAY_MS = 2000;
constexpr uint32_t KEY_AGAIN_MS = 1000;
constexpr uint32_t STATUS_CLASS_ALARM = 1, STATUS_CLASS_CANCEL = 2;  // for an outside bearer

enum EmergState : uint8_t {
    EMERG_IDLE,
    EMERG_START,
    EMERG_SEND_ALARM,
    EMERG_CLEAR,  // stopped while the status is on its way
    EMERG_WAIT,   // the status is the whole alarm
    EMERG_DIAL,
    EMERG_TRANSMIT,
    EMERG_LISTEN,
    EMERG_USER_KEY_A,
    EMERG_USER_KEY_B,
    EMERG_END,  // until its call is over
    EMERG_SEND_CANCEL,
    EMERG_WAIT_SLOT,  // the countdown
    EMERG_STATES,
};
enum EmergEvent : uint8_t {
    EMERG_EV_START,
    EMERG_EV_STATUS_FIRST,
    EMERG_EV_NEXT,
    EMERG_EV_STATUS_DONE,
    EMERG_EV_TRANSMIT,
    EMERG_EV_LISTEN,
    EMERG_EV_KEY_A,
    EMERG_EV_KEY_B,
    EMERG_EV_CALL_END,
    EMERG_EV_CALL_END_ALARM,
    EMERG_EV_STOP,
    EMERG_EV_NOT_CONFIGURED,
    EMERG_EV_TRIGGER,
    EMERG_EVENTS,
};

// What is asked for while a call, or the former emergency, is in its way. It follows.
enum Wish : uint8_t { WISH_NONE, WISH_COUNTDOWN, WISH_START };
enum CyclePhase : uint8_t { CYCLE_PAUSED, CYCLE_TRANSMITS, CYCLE_LISTENS };
enum FirstTurn : uint8_t {
    FIRST_TALKS,
    FIRST_SENSES,     // whether somebody talks: on an analog channel both could at once
    FIRST_GIVES_WAY,  // the same, behind whoever has begun the call
    FIRST_LISTENS,    // somebody else's emergency has just begun in the same call
};

// Whose turn it is in the present call. Nothing of it outlives that.
struct EmergencyTurns {
    uint64_t setUpMs;  // that call; 0: not yet
    FirstTurn first;
    bool isShared;         // somebody else has begun the same call, and may end it
    bool cameAmidSpeech;   // whose end he may not have heard
    bool saidFirstWords;   // and listens before he goes on
    bool isDue;            // its own next one
    uint8_t turnsTalked;   // in this call
    uint8_t turnsHeard;    // of others, since then
    uint8_t oversHeard;    // of colleagues who only converse, since then
    uint64_t begunMs;      // the latest one
    uint64_t keyedMs;      // when the user pressed PTT
    uint64_t listensToMs;  // for an answer to what he has said
    uint64_t talkFromMs;   // when the speech began amid which he has come, or later; 0: it is over
};

void onStepTimer(TimeoutHolder*);
void askRefusingSites(TimeoutHolder*);
void keyAgain(TimeoutHolder*);

constinit struct {
    Machine machine;
    Wish wish;
    bool isSilent;  // nobody beside its user learns of it
    TrunkTarget target;
    bool overBearer;
    TrunkAddress leftGroup;  // whose call stood in its way, and may go on; 0: nobody's
    void (*observer)(bool isActive);

    bool alarmSent;
    bool isTakenBack;  // its user knows that it is over, others may still be told
    bool hasFailed;    // nobody has heard of it, and nobody has ended it
    bool barsCalls;
    uint8_t barredBefore;  // ServiceFlag
    uint32_t triesInVain;  // since it was heard last
    TimeoutHolder stepTimer{.callback = onStepTimer};
    bool stepTimerRuns;
    TimeoutHolder askTimer{.callback = askRefusingSites};

    uint64_t heardFromMs;  // somebody, who still speaks; 0: nobody does, in any kind of call
    CyclePhase cycle;
    SoftTimer* cycleTimer;
    TimeoutHolder keyTimer{.callback = keyAgain};
    EmergencyTurns turns;
} self{};

void emerg_Dispatch(EmergEvent event) { machine_Step(self.machine, event); }
void emerg_Notify(EmergencyNoticeCode code) { pers_Post(EmergencyNotice{.code = code}); }
void tellBeginning(EmergencyNoticeCode ofShown) {
    emerg_Notify(self.isSilent ? EMERGENCY_NOTICE_BEGUN_SILENT : ofShown);
}
// The user of a silent one isn't given away. Whatever watches him tries again.
void tellFailure() {
    const EmergencyNotice notice{.code = EMERGENCY_NOTICE_REFUSED};
    if (self.isSilent) return alarmMon_OnEmergencyNotice(notice);
    pers_Post(notice);
}

// It follows the end of the last call, whose reason says less.
void tellFailedEnd() {
    if (!std::exchange(self.hasFailed, false)) return;
    tellFailure();
    emerg_Notify(EMERGENCY_NOTICE_OVER);
}

void tellObserver(bool isActive) {
    if (self.observer) self.observer(isActive);
}

bool hasBegun() {
    return self.machine.state != EMERG_IDLE && self.machine.state != EMERG_WAIT_SLOT;
}
bool isEnding() {
    const uint8_t state = self.machine.state;
    return state == EMERG_CLEAR || state == EMERG_END || state == EMERG_SEND_CANCEL;
}

// Nobody disturbs an emergency. Afterwards the user has what he had chosen before, unless he has
// changed it meanwhile.
void barCalls(bool bars) {
    if (std::exchange(self.barsCalls, bars) == bars) return;
    if (bars) {
        self.barredBefore = (svcFlag_Is1Set() ? SERVICE_FLAG_DATA : 0) |
                            (svcFlag_Is2Set() ? SERVICE_FLAG_SPEECH : 0);
        return svcFlag_Set(false, SERVICE_FLAG_BOTH);
    }
    const bool isUnchanged = svcFlag_Is1Set() && svcFlag_Is2Set();
    svcFlag_Clear(false, SERVICE_FLAG_BOTH);
    if (isUnchanged && self.barredBefore != 0) svcFlag_Set(false, self.barredBefore);
}

bool isOnAnalogChannel() {
    return !self.overBearer && tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT;
}

bool isOnDmrChannel() { return !self.overBearer && tcfg_GetSignalling() != TRUNK_SIGNALLING_MPT; }

ParamNumberingEmergencyStatus statusMode() {
    if (!callMgr_HasOpCheckAddress() && !self.overBearer) return NUMBERING_EMERGENCY_STATUS_NONE;
    return static_cast<ParamNumberingEmergencyStatus>(tcfg_Read(numbering_emergencyStatus));
}
bool isStatusOnly() { return statusMode() == NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL; }

// True: its result will follow.
bool sendStatus(uint8_t status, uint32_t classOverBearer) {
    if (!callMgr_OpCheckAddress(status) && !self.overBearer) return false;
    TrunkCallRecord record;
    emerg_FillRecordFromRequest(&record);
    record.kind = TRUNK_REQUEST_STATUS;
    record.statusNumber = status;
    record.statusClass = self.overBearer ? classOverBearer : 0;
    // Without a site it may take long to tell the end, and the user needn't wait for that.
    if (status == DMR_STATUS_ALARM_OVER) record.callFlags &= ~TRUNK_FLAG_STEALTH;
    return callMgr_RequestStatus(record, true) == TRUNK_ACCEPTED;
}

// --- The group whose call he leaves

// Where he calls that very group for help, its members come with him. An alarm by a status alone
// leaves them in their call, in which they ask him what is wrong.
void noteLeftGroup() {
    const TrunkAddress group = callMgr_DisplayState().group;
    const bool isSame = group.value == trunkAddr_Join(self.target.address).value;
    if (!isSame || !self.target.isGroup || isStatusOnly()) self.leftGroup = group;
}
// At a DMR site those whom he calls have left it, too, unless he ends his call at once.
void forgetLeftGroup() {
    constexpr uint32_t OTHERS_COME_MS = 3000;
    const uint64_t setUpMs = self.turns.setUpMs;
    const bool haveCome = setUpMs != 0 && osClock_Milliseconds() - setUpMs >= OTHERS_COME_MS;
    if (haveCome && self.target.isGroup && isOnDmrChannel()) self.leftGroup = {};
}
void returnToGroup() {
    const TrunkAddress group = std::exchange(self.leftGroup, {});
    if (group.value != 0) callMgr_OpGroupChosen(group);
}

// --- Calling again

bool isTooHot() { return !self.overBearer && (txSup_GetBlock() & TX_BLOCK_HOT); }

// Not without service, which the user sees, and not while the radio changes its bearer, or is too
// hot to reach a site.
bool mayCall() {
    return callMgr_IsRunning() && !sigRec_HasNoService() && !isTooHot() &&
           callMgr_HeldPriority() < TRUNK_PRIORITY_BEARER_SWITCH;
}

bool couldNotCall() { return self.machine.state == EMERG_DIAL && !mayCall(); }

// A site that has denied the radio is left alone for a minute. It may take it by now.
void askRefusingSites(TimeoutHolder* timer) {
    constexpr uint32_t PAUSE_MS = 10'000;  // in which others are found
    if (self.machine.state != EMERG_DIAL) return;
    if (!self.overBearer && sigRec_HasNoService()) osMsg_Call<hunt_OpsForgetRefusals>(TASK_ID_CP);
    baseLib_TimeoutArm(timer, PAUSE_MS);
}

void onStepTimer(TimeoutHolder*) {
    if (!mayCall()) {
        if (isTooHot()) barCalls(false);  // at least he hears his colleagues
        if (self.overBearer && sigRec_HasNoService()) (void)callMgr_BearerLayer().leaveForHelp();
        return baseLib_TimeoutArm(&self.stepTimer, CALL_AGAIN_MS);
    }
    const bool hearsOthers = !self.barsCalls && tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_IN;
    barCalls(true);
    if (hearsOthers) {
        callMgr_OpClear();
        return baseLib_TimeoutArm(&self.stepTimer, CALL_AGAIN_MS);
    }
    self.stepTimerRuns = false;
    emerg_Dispatch(EMERG_EV_NEXT);
}

void startStepTimer(uint32_t ms = CALL_AGAIN_MS) {
    self.stepTimerRuns = true;
    baseLib_TimeoutArm(&self.stepTimer, ms);
}

void stopStepTimer() {
    self.stepTimerRuns = false;
    baseLib_TimeoutCancel(&self.stepTimer);
}

// Whatever has refused it may only be busy, or starting. So the later repeats take their time.
void callAgainLater() {
    constexpr uint32_t PAUSES_MS[] = {CALL_AGAIN_MS, 2500, 5000};
    startStepTimer(PAUSES_MS[std::min<size_t>(self.triesInVain++, std::size(PAUSES_MS) - 1)]);
}

bool mayRepeat() {
    return hasBegun() && !isEnding() && tcfg_Read(trunkEmergency_repeats) &&
           self.triesInVain < tcfg_Read(trunkEmergency_repeatCount);
}

// A cancel here isn't the user's: another call has ended that was in the way. The last one is all
// that is heard of a request that the signalling has never begun.
bool isFailedAttempt(TrunkEvent event) {
    constexpr TrunkEvent failures[] = {TRUNK_EVENT_FAILED,    TRUNK_EVENT_UNOBTAINABLE,
                                       TRUNK_EVENT_BUSY,      TRUNK_EVENT_UNAVAILABLE,
                                       TRUNK_EVENT_OUTRANKED, TRUNK_EVENT_NO_SERVICE,
                                       TRUNK_EVENT_CANCELLED, TRUNK_EVENT_EMERGENCY_OVER};
    return std::ranges::count(failures, event) != 0;
}

bool endsAttempts(TrunkEvent event) {
    return event == TRUNK_EVENT_CLEARED || event == TRUNK_EVENT_WILL_CALL_BACK ||
           event == TRUNK_EVENT_NOT_SUPPORTED;
}

// The user of a silent one can't be told, and so he wouldn't ask again.
bool callsAgainSilently(bool wasConnected, TrunkEvent event) {
    const bool wasInVain = !wasConnected && self.machine.state == EMERG_DIAL;
    if (!self.isSilent || !wasInVain || !isFailedAttempt(event)) return false;
    callAgainLater();
    return true;
}

void endWithCall(bool wasHeard) {
    self.hasFailed = !wasHeard && !isEnding();
    stopStepTimer();
    barCalls(false);
    tellObserver(false);
    emerg_Dispatch(self.alarmSent ? EMERG_EV_CALL_END_ALARM : EMERG_EV_CALL_END);
}

// --- Transmitting and listening in turn

void key(TrunkKey direction) {
    if (!callMgr_OpKey(direction)) sysErr_FatalStop(direction);
}

void startCycleTimer(uint32_t ms) {
    if (!self.cycleTimer) {
        self.cycleTimer =
            osTimer_CreateFunction([] { callMgr_PostTimerEvent(TRUNK_TIMER_EMERGENCY_CYCLE); });
    }
    osTimer_Start(self.cycleTimer, ms);
}

// Speech that reaches its time limit ends the call. He would call again, and never listen.
uint32_t turnMs() {
    constexpr uint32_t BEFORE_WARNING_S = 4;
    const bool isMpt = tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT;
    const uint32_t limitS = isOnAnalogChannel()
                                ? MPT_SPECIAL_EMERGENCY_TALK_SECONDS
                                : tcfg_Read(isMpt ? hunting_talk : dmrAccess_talkSeconds);
    uint32_t turnS = tcfg_Read(trunkEmergency_talkSeconds);
    if (limitS != 0) turnS = std::min(turnS, limitS - std::min(limitS / 2, BEFORE_WARNING_S));
    return turnS * 1000;
}

uint32_t ownNumber() { return tcfg_GetOwnAddressParts().ident; }
constexpr uint32_t FIRST_PLACES = 7;
uint32_t firstPlace() { return ownNumber() % FIRST_PLACES; }

// Of several who begin together at a DMR site nobody is heard, and none of them hears the others.
// That happens behind the words of a colleague whose end they have awaited. So whoever has done so
// says a few words, and listens before he goes on: their radios' numbers have one of them end
// sooner, hear the other one, and let him finish.
bool hasFirstWords() {
    const EmergencyTurns& turns = self.turns;
    const bool hasWaited = turns.isShared && (turns.cameAmidSpeech || turns.oversHeard != 0);
    return isOnDmrChannel() && hasWaited && turns.turnsTalked == 0 && !turns.saidFirstWords;
}
uint32_t firstWordsMs() {
    constexpr uint32_t SHORTEST_MS = 1500, HEARD_WITHIN_MS = 500;
    return SHORTEST_MS + firstPlace() * HEARD_WITHIN_MS;
}

void startTurn() {
    self.turns.begunMs = osClock_Milliseconds();
    if (tcfg_Read(trunkEmergency_listenSeconds) == 0) return;
    startCycleTimer(hasFirstWords() ? std::min(firstWordsMs(), turnMs()) : turnMs());
}

// The microphone couldn't be opened, or has closed by itself, as where the site fades for a moment.
// A site ends the call of a radio that stays silent. Whoever else talks doesn't use the turn up.
void keyAgain(TimeoutHolder* timer) {
    if (self.cycle != CYCLE_TRANSMITS || !callMgr_IsRunning() || callMgr_HoldFlag()) return;
    if (!emerg_OthersTalk()) return key(TRUNK_KEY_DOWN);
    startTurn();
    baseLib_TimeoutArm(timer, KEY_AGAIN_MS);
}

// Of several who wait for their turn hardly two begin at once. They wouldn't hear each other, and
// nobody would understand them. First come those who haven't been heard yet, by the numbers of
// their radios: those of a fleet follow each other, or differ by tens. Then comes whoever has
// listened to the most turns since his own: no two have listened to as many, unless they have
// talked at once. Their numbers keep them from doing so again, and where those are too much alike,
// chance does.
constexpr uint32_t APART_MS = 200, MOST_TURNS = 3, SHORTEST_TURN_MS = 1500;

// Colleagues who only converse answer each other within half a second, for as long as they like.
// Hardly ever do they talk for just a turn of somebody in need, and few wait behind them.
bool isColleagues(uint64_t heardMs) {
    constexpr uint32_t TOLERANCE_MS = 1000;
    return heardMs + TOLERANCE_MS < turnMs() || heardMs > turnMs() + TOLERANCE_MS;
}

constexpr uint32_t EQUALS = 2;
uint32_t placeAmongEquals() {
    const uint32_t number = ownNumber();
    const uint32_t places[] = {baseLib_Random(EQUALS), number, number / EQUALS};
    return places[self.turns.turnsTalked % std::size(places)] % EQUALS;
}

// Of two places the later one may be too late in a lively conversation, so they take turns. Whoever
// has talked may have done so at once with somebody else, so that nobody knows of either. A bearer
// lets no two talk at once.
uint32_t placeBehind(bool isColleague) {
    constexpr uint32_t FEW_PLACES = 2;
    const EmergencyTurns& turns = self.turns;
    if (self.overBearer) return 0;
    if (turns.turnsTalked == 0) {
        const bool isShort = isColleague || turns.turnsHeard == MOST_TURNS;
        return isShort ? (ownNumber() + turns.oversHeard + 1) % FEW_PLACES : firstPlace();
    }
    if (isColleague) return baseLib_Random(FEW_PLACES);
    return FIRST_PLACES + EQUALS * (MOST_TURNS - turns.turnsHeard) + placeAmongEquals();
}

void takePlace(uint64_t nowMs, uint64_t heardMs) {
    constexpr uint32_t SHORTEST_OVER_MS = 700;
    EmergencyTurns& turns = self.turns;
    const bool wasTurn = heardMs >= SHORTEST_TURN_MS;  // and not only the end of the site's carrier
    if (wasTurn && turns.turnsHeard < MOST_TURNS) turns.turnsHeard++;
    if (wasTurn && turns.turnsTalked == 0) turns.isDue = true;
    const uint64_t talkFromMs = std::exchange(turns.talkFromMs, 0);
    const bool isWhole = talkFromMs == 0;
    const bool isColleague = isColleagues(heardMs) && (isWhole || isColleagues(nowMs - talkFromMs));
    uint32_t ms = 1 + placeBehind(isColleague) * APART_MS;
    // Of two who talk at once on a DMR channel nothing is heard any more, and one may talk on.
    const bool breaksOff = isWhole && heardMs < SHORTEST_OVER_MS && isOnDmrChannel();
    if (breaksOff) ms = GIVE_WAY_MS + firstPlace() * APART_MS;
    if (isColleague && !breaksOff) turns.oversHeard++;
    if (!wasTurn && turns.listensToMs > nowMs + ms) ms = turns.listensToMs - nowMs;
    if (self.cycle == CYCLE_TRANSMITS) {
        startTurn();
        baseLib_TimeoutArm(&self.keyTimer, ms);
    }
    if (self.cycle == CYCLE_LISTENS && turns.isDue) startCycleTimer(ms);
}

void noteOwnTurn() {
    self.turns.isDue = false;
    self.turns.turnsTalked++;
    self.turns.turnsHeard = self.turns.oversHeard = 0;
    self.turns.talkFromMs = 0;
}

void pauseCycle() {
    self.cycle = CYCLE_PAUSED;
    if (self.cycleTimer) osTimer_Delete(&self.cycleTimer);
    baseLib_TimeoutCancel(&self.keyTimer);
}

void endTurns() {
    pauseCycle();
    forgetLeftGroup();
    self.turns = {};
}

void listenUnlessOver() {
    if (self.machine.state == EMERG_TRANSMIT) emerg_Dispatch(EMERG_EV_LISTEN);
}

void endTransmitting() {
    self.cycle = CYCLE_LISTENS;
    key(TRUNK_KEY_UP);
    if (tcfg_Read(trunkEmergency_listensLater)) return osMsg_Call<listenUnlessOver>(TASK_ID_PERS);
    emerg_Dispatch(EMERG_EV_LISTEN);
}

// --- Entering the states

void enterIdle() {
    if (ptmr_HasTimer(COUNTDOWN_TIMER)) ptmr_Unregister(COUNTDOWN_TIMER);
    if (self.hasFailed) {
        osMsg_PostCall(TASK_ID_PERS, tellFailedEnd);
    } else if (self.machine.formerState != EMERG_IDLE && !self.isTakenBack) {
        emerg_Notify(EMERGENCY_NOTICE_OVER);
    }
    tcfg_ClearServiceFlags(CALL_FOR_REPEATED_EMERGENCY | CALL_FOR_INDICATOR_KEY |
                           CALL_FOR_SINGLE_EMERGENCY);
    endTurns();
    stopStepTimer();
    barCalls(false);
    inFn_HoldRelease();
    if (self.wish == WISH_NONE) inFn_OnEmergencyOver();
    tellObserver(false);
    self.alarmSent = self.isTakenBack = false;
    if (self.wish != WISH_NONE) return osMsg_PostCall(TASK_ID_PERS, emerg_OnRadioFree);
    returnToGroup();
}

void enterStart() {
    if (ptmr_HasTimer(COUNTDOWN_TIMER)) ptmr_Unregister(COUNTDOWN_TIMER);
    if (radioSvc_IsStunnedOrKilled() || !tcfg_HasIndicatorText(INDICATOR_TEXT_EMERGENCY) ||
        !emerg_HasRequest()) {
        pers_PostAnswer(pers_OwnRequester(), TRUNK_REFUSED);
        self.hasFailed = true;
        return emerg_Dispatch(EMERG_EV_NOT_CONFIGURED);
    }
    // He must hear the answers.
    if (!self.isSilent) sysman_SendCpSetting(AUDIO_SERIAL_SILENCE, false);
    if (!isStatusOnly()) {
        tellBeginning(EMERGENCY_NOTICE_BEGUN);
        barCalls(true);
    }
    // Where the radio calls for him he may lie on his key, and nobody could answer.
    if (alarmMon_HasCalledForHelp()) txKey_ForgetPresses();
    self.triesInVain = 0;
    if (self.turns.talkFromMs == 0) self.turns.talkFromMs = osClock_Milliseconds();
    inFn_HoldOverride();
    tellObserver(true);
    emerg_Dispatch(statusMode() != NUMBERING_EMERGENCY_STATUS_NONE ? EMERG_EV_STATUS_FIRST
                                                                   : EMERG_EV_NEXT);
}

void enterSendAlarm() {
    self.alarmSent = true;
    if (isStatusOnly()) tellBeginning(EMERGENCY_NOTICE_STATUS_SENT);
    if (sendStatus(DMR_STATUS_ALARM, STATUS_CLASS_ALARM)) return;
    if (isStatusOnly()) barCalls(true);
    emerg_Dispatch(EMERG_EV_NEXT);
}

void enterDial() {
    askRefusingSites(&self.askTimer);
    if (self.stepTimerRuns) return;
    tellObserver(true);
    const bool repeats = tcfg_Read(trunkEmergency_repeats);
    tcfg_SetServiceFlags(repeats ? CALL_FOR_REPEATED_EMERGENCY : CALL_FOR_SINGLE_EMERGENCY);
    if (callMgr_IsEmergencyCall() && tcfg_IsOutgoingPhase()) {  // PTT was quicker than the alarm
        if (callPhase_IsConnected(tcfg_GetCallPhase())) emerg_OnCallSetUp();
        return;
    }
    const TrunkOutcome outcome =
        callMgr_DialForRequester(tcfg_GetIndicatorText(INDICATOR_TEXT_EMERGENCY),
                                 {.privileged = true, .requester = pers_OwnRequester()});
    if (outcome == TRUNK_ACCEPTED) return;
    if (repeats) return emerg_OnCallEndEvent(false, TRUNK_EVENT_FAILED);
    emerg_OnCallEnd(false, TRUNK_EVENT_FAILED);
}

// A call that was lost with its site or bearer, or that the radio has given up to change its
// bearer, was ended by nobody who speaks in it. It goes on where the radio is next.
bool goesOn(bool wasConnected, TrunkEvent event) {
    if (!wasConnected || isEnding()) return false;
    const bool isEnd = event == TRUNK_EVENT_CLEARED || event == TRUNK_EVENT_CANCELLED;
    const bool isOthersEnd = isEnd && self.turns.isShared;
    if (event != TRUNK_EVENT_FAILED && !isOthersEnd && !callMgr_HasGivenWay()) return false;
    endTurns();
    self.turns.talkFromMs = osClock_Milliseconds();
    tellObserver(false);
    startStepTimer();
    emerg_Dispatch(EMERG_EV_NEXT);
    return true;
}

// A bearer that doesn't take the call is left for a site in reach.
bool goesToSite(TrunkEvent event) {
    const bool isOver = event == TRUNK_EVENT_CLEARED || event == TRUNK_EVENT_WILL_CALL_BACK;
    if (self.machine.state != EMERG_DIAL || !self.overBearer || isOver) return false;
    if (!callMgr_BearerLayer().leaveForHelp()) return false;
    self.triesInVain = 0;
    startStepTimer();
    return true;
}

// Without a time to listen the radio stays keyed; without one to transmit it only listens.
void enterTransmit() {
    if (!callMgr_IsRunning()) return;
    self.cycle = CYCLE_TRANSMITS;
    const bool talks = tcfg_Read(trunkEmergency_talkSeconds) != 0;
    const bool listens = tcfg_Read(trunkEmergency_listenSeconds) != 0;
    if (listens && (!talks || self.turns.first != FIRST_TALKS)) return endTransmitting();
    self.turns.isDue = false;
    startTurn();
    key(TRUNK_KEY_DOWN);
    audioAcc_Select();
}

// Of two who call for help at the same moment nobody would ever be heard if their turns were equal.
void enterListen() {
    constexpr uint32_t LONGER_MS = 2000, SENSE_MS = 300, GIVE_WAY_FIRST_MS = 800;
    self.cycle = CYCLE_LISTENS;
    const FirstTurn first = std::exchange(self.turns.first, FIRST_TALKS);
    if (first == FIRST_SENSES) return startCycleTimer(SENSE_MS);
    if (first == FIRST_GIVES_WAY)
        return startCycleTimer(GIVE_WAY_FIRST_MS + firstPlace() * APART_MS);
    startCycleTimer(tcfg_Read(trunkEmergency_listenSeconds) * 1000 + baseLib_Random(LONGER_MS));
}

void enterUserKey() {
    self.turns.keyedMs = osClock_Milliseconds();
    self.turns.isDue |= self.machine.formerState == EMERG_TRANSMIT;
    // An analog channel is listened to before the first turn, which PTT then begins.
    if (self.turns.begunMs == 0) self.turns.begunMs = self.turns.keyedMs;
    if (!tcfg_TestServiceFlags(CALL_FOR_REPEATED_EMERGENCY)) return;
    pauseCycle();
    audioAcc_AnnounceFixedRoute();
}

void enterEnd() {
    barCalls(false);
    callMgr_ClaimUrgent();
    stopStepTimer();
    pauseCycle();
    callMgr_EndEmergencyCall();
    tellObserver(false);
}

void enterSendCancel() {
    tcfg_ClearServiceFlags(CALL_FOR_REPEATED_EMERGENCY | CALL_FOR_SINGLE_EMERGENCY);
    pauseCycle();
    // Where the status was the whole alarm, its user may have called by PTT since then. And the
    // next one leads him out of his group's call again.
    if (self.machine.formerState == EMERG_WAIT) {
        noteLeftGroup();
        callMgr_WithdrawEmergencyCall();
    }
    const bool tellsOthers = std::exchange(self.alarmSent, false);
    if (tellsOthers && isStatusOnly()) emerg_Notify(EMERGENCY_NOTICE_CANCEL_SENT);
    // From now on PTT calls his group. He would call for help again, and only wants to say that he
    // is well. A silent one is secret to the last, its status, too.
    self.isTakenBack = !self.hasFailed && !self.isSilent;
    if (self.isTakenBack) emerg_Notify(EMERGENCY_NOTICE_OVER);
    if (tellsOthers && sendStatus(DMR_STATUS_ALARM_OVER, STATUS_CLASS_CANCEL)) return;
    emerg_Dispatch(EMERG_EV_NEXT);
}

void emerg_OnSlotGranted(uint32_t) {
    if (self.machine.state == EMERG_WAIT_SLOT) emerg_Go(true);
}
void emerg_OnSlotRefused(uint32_t) {
    if (self.machine.state == EMERG_WAIT_SLOT) emerg_Dispatch(EMERG_EV_STOP);
}

void enterWaitSlot() {
    emerg_Notify(EMERGENCY_NOTICE_COUNTDOWN);
    ptmr_Register(COUNTDOWN_TIMER, dbGet_CountdownMs(), emerg_OnSlotGranted, emerg_OnSlotRefused);
    ptmr_Start(COUNTDOWN_TIMER);
}

constexpr uint8_t o = MACHINE_IGNORE, X = MACHINE_ERROR;
// clang-format off
constexpr uint8_t next[EMERG_STATES][EMERG_EVENTS] = {
    // start: status first, next, status done; transmit, listen; key A, B; call end, with alarm;
    // stop, not configured, trigger
    {1,  X,  o,  o,  o, o,  o, o,   X,  X,   o, X, 12},  //  0 EMERG_IDLE
    {X,  2,  5,  X,  X, X,  o, o,   X,  3,   3, 0,  X},  //  1 EMERG_START
    {X,  X,  5,  4,  X, X,  o, o,   X,  3,   3, X,  X},  //  2 EMERG_SEND_ALARM
    {X,  X, 11, 11,  X, X,  o, o,   X,  X,   o, X,  X},  //  3 EMERG_CLEAR
    {X,  X,  X,  X,  X, X,  o, o,   X,  X,  11, X,  X},  //  4 EMERG_WAIT
    {X,  X,  5,  X,  6, X,  o, 9,  11, 11,  10, X,  X},  //  5 EMERG_DIAL
    {X,  X,  5,  X,  o, 7,  8, 9,  11, 11,  10, X,  X},  //  6 EMERG_TRANSMIT; its call may move
    {X,  X,  5,  X,  6, X,  8, 9,  11, 11,  10, X,  X},  //  7 EMERG_LISTEN
    {X,  X,  5,  X,  6, 7,  o, o,  11, 11,  10, X,  X},  //  8 EMERG_USER_KEY_A
    {X,  X,  5,  X,  o, o,  o, o,  11, 11,  10, X,  X},  //  9 EMERG_USER_KEY_B
    {X,  X,  0,  X,  6, X,  o, o,  11, 11,   o, X,  X},  // 10 EMERG_END
    {X,  X,  0,  0,  X, X,  o, o,   X,  X,   0, X,  X},  // 11 EMERG_SEND_CANCEL
    {1,  X,  X,  X,  X, X,  o, o,   X,  X,   0, X,  X},  // 12 EMERG_WAIT_SLOT
};
// clang-format on
constexpr MachineAction entered[EMERG_STATES] = {
    enterIdle,     enterStart,   enterSendAlarm, [] { callMgr_OpClear(); },
    returnToGroup, enterDial,    enterTransmit,  enterListen,
    enterUserKey,  enterUserKey, enterEnd,       enterSendCancel,
    enterWaitSlot,
};
constexpr MachineTable procedure = machine_Table(next, entered, 216);

void listenShortly(uint32_t ms = KEY_AGAIN_MS) {
    emerg_Dispatch(EMERG_EV_LISTEN);
    self.turns.isDue = true;
    self.turns.listensToMs = osClock_Milliseconds() + ms;
    startCycleTimer(ms);
}

// A DMR site takes it for any group, also while its members are in the call that he has left, and
// miss it. Colleagues follow several groups, so that may be another one's.
bool mayMissStatus() {
    return isOnDmrChannel() && self.turns.isShared && self.target.isGroup &&
           self.leftGroup.value != 0;
}

// An alarm that nobody has got is followed by a call, whatever the settings say.
void onStatusResult(bool isDelivered) {
    const bool isReceived = isDelivered && !mayMissStatus();
    const bool callFollows =
        self.alarmSent && (!isReceived || statusMode() == NUMBERING_EMERGENCY_STATUS_WITH_CALL);
    if (callFollows && self.machine.state == EMERG_SEND_ALARM) barCalls(true);
    emerg_Dispatch(callFollows ? EMERG_EV_NEXT : EMERG_EV_STATUS_DONE);
}

void emerg_OnRequestMessage(const TrunkTarget& target) {
    const bool hadOne = emerg_HasRequest();
    self.target = target;
    if (emerg_HasRequest() != hadOne) callMgr_SendServiceReport(true);
}

// The former attempt's, while the next one waits.
bool isEndOfFormer(bool wasConnected) { return !wasConnected && self.stepTimerRuns; }

// To the user of a silent one, who calls for help himself. One that is still to begin tells of
// itself then.
void reveal() {
    self.isSilent = false;
    if (self.wish != WISH_NONE) return;
    sysman_SendCpSetting(AUDIO_SERIAL_SILENCE, false);
    tellBeginning(EMERGENCY_NOTICE_BEGUN);
}

}  // namespace

void emerg_Init() {
    if (self.cycleTimer) sysErr_FatalStop();
    machine_Start(self.machine, procedure);
}

void emerg_SetStartFlag(bool overBearer) { self.overBearer = overBearer; }
void emerg_SetObserver(void (*observer)(bool isActive)) { self.observer = observer; }

bool emerg_Trigger(bool mayCountDown) {
    if (!mayCountDown || !dbGet_HasCountdown()) return false;
    if (ptmr_HasTimer(COUNTDOWN_TIMER) && ptmr_IsRunning(COUNTDOWN_TIMER)) {
        emerg_OnSlotRefused(COUNTDOWN_TIMER);
        return true;
    }
    if (!self.machine.table || emerg_IsActive() || self.machine.state == EMERG_WAIT_SLOT) {
        return false;
    }
    tellFailedEnd();
    self.wish = WISH_COUNTDOWN;
    self.isSilent = false;
    emerg_OnRadioFree();
    return true;
}

// An emergency that is under way mustn't lose its own call to a second start.
void emerg_Go(bool start, bool isSilent) {
    if (start && emerg_IsActive()) {
        if (!isSilent && alarmMon_HasCalledSilently()) reveal();
        return;
    }
    if (start) tellFailedEnd();
    self.wish = start ? WISH_START : WISH_NONE;
    if (start) {
        self.isSilent = isSilent;
        self.turns = {};  // the last one may have been cancelled before it began
        return emerg_OnRadioFree();
    }
    inFn_HoldRelease();  // from now on a press of the button asks for the next one
    emerg_Dispatch(EMERG_EV_STOP);
}

void emerg_OnRadioFree() {
    // He has taken it back while that call ended.
    if (self.wish == WISH_NONE && self.machine.state == EMERG_IDLE) return returnToGroup();
    if (self.wish == WISH_NONE || !self.machine.table) return;
    // To tell others that the last one is over may take until a site is in reach.
    if (self.machine.state == EMERG_SEND_CANCEL && sigRec_HasNoService()) callMgr_OpClear();
    if (isEnding()) return;
    const bool countsDown = self.wish == WISH_COUNTDOWN;
    if (!countsDown && callMgr_HasCall()) {
        self.turns.isShared |= tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_IN;
        self.turns.talkFromMs = emerg_OthersTalk() ? self.heardFromMs : osClock_Milliseconds();
        self.turns.cameAmidSpeech = emerg_OthersTalk();
        noteLeftGroup();
        callMgr_OpClear();
        return;
    }
    // One that is still to begin would be taken for the own call, and may be for somebody else.
    if (!countsDown && callMgr_WithdrawEmergencyCall()) return;
    self.wish = WISH_NONE;
    emerg_Dispatch(countsDown ? EMERG_EV_TRIGGER : EMERG_EV_START);
}

// --- What becomes of its status and its call

void emerg_PostStatusResult(bool isDelivered) {
    osMsg_Call<onStatusResult>(TASK_ID_PERS, isDelivered);
}

void emerg_OnCallSetUp() {
    if (isEnding()) {  // the cancel and the site's grant have crossed
        callMgr_OpClear();
        return;
    }
    if (isTooHot() && !tcfg_IsOutgoingPhase()) return;  // a colleague's
    stopStepTimer();  // an attempt that seemed to have failed has led to a call after all
    if (self.turns.setUpMs == 0) self.turns.setUpMs = osClock_Milliseconds();
    self.triesInVain = 0;
    emerg_Notify(EMERGENCY_NOTICE_CYCLE);
    if (isOnAnalogChannel() && self.turns.first == FIRST_TALKS) self.turns.first = FIRST_SENSES;
    emerg_Dispatch(EMERG_EV_TRANSMIT);
}

void emerg_OnOthersCall(bool isEmergency) {
    if (!hasBegun()) return;
    self.turns.isShared = true;
    // A bearer lets no two talk at once anyway.
    self.turns.first = isEmergency && !self.overBearer ? FIRST_LISTENS : FIRST_GIVES_WAY;
}

void emerg_OnCallEnd(bool wasConnected, TrunkEvent event) {
    if (goesOn(wasConnected, event) || goesToSite(event) || callsAgainSilently(wasConnected, event))
        return;
    if (isEndOfFormer(wasConnected)) return;
    if (!wasConnected && couldNotCall() && isFailedAttempt(event)) return startStepTimer();
    tcfg_ClearServiceFlags(CALL_FOR_SINGLE_EMERGENCY);
    endWithCall(wasConnected);
}

// What can't be tried uses no repeat up.
void emerg_OnCallEndEvent(bool wasConnected, TrunkEvent event) {
    if (goesOn(wasConnected, event)) return;
    if (isEndOfFormer(wasConnected)) return;
    const bool mayGoOn = !wasConnected && !endsAttempts(event);
    const bool isInVain = event == TRUNK_EVENT_NO_SERVICE || self.triesInVain != 0;
    if (isInVain && goesToSite(event)) return;
    if (mayGoOn && (mayRepeat() || couldNotCall())) {
        if (!isFailedAttempt(event)) return;
        return couldNotCall() ? startStepTimer() : callAgainLater();
    }
    if (goesToSite(event) || callsAgainSilently(wasConnected, event)) return;
    if (!wasConnected && !mayRepeat()) tcfg_ClearServiceFlags(CALL_FOR_REPEATED_EMERGENCY);
    callMgr_SendServiceFlagsNotice();
    endWithCall(wasConnected || self.machine.state != EMERG_DIAL);
}

void emerg_OnCycleTimer() {
    if (!callMgr_IsRunning() || self.cycle == CYCLE_PAUSED || osTimer_IsRunning(self.cycleTimer))
        return;
    if (self.cycle == CYCLE_TRANSMITS && hasFirstWords()) {
        self.turns.saidFirstWords = true;
        self.turns.talkFromMs = 0;
        self.cycle = CYCLE_LISTENS;
        key(TRUNK_KEY_UP);
        return listenShortly();
    }
    if (self.cycle == CYCLE_TRANSMITS) {
        noteOwnTurn();
        return endTransmitting();
    }
    const bool wasDue = std::exchange(self.turns.isDue, true);
    if (emerg_OthersTalk() || callMgr_IsLastSecond()) return startCycleTimer(LISTEN_ON_MS);
    // Others may have waited for longer.
    if (self.turns.turnsHeard != 0 && !wasDue) return startCycleTimer(GIVE_WAY_MS);
    emerg_Dispatch(EMERG_EV_TRANSMIT);
}

// What has ended was the over before, after which he has pressed PTT again at once.
void emerg_OnTransmitterOn() {
    if (self.machine.state == EMERG_LISTEN && txKey_AnyGranted()) emerg_OnKeyRequestA();
}

// Whoever still holds PTT then isn't heard by it: the turns go on.
void emerg_OnTransmitterOff() {
    if (self.machine.state == EMERG_USER_KEY_A) return listenShortly();
    if (self.cycle == CYCLE_TRANSMITS) baseLib_TimeoutArm(&self.keyTimer, KEY_AGAIN_MS);
}

void emerg_SetKeepListening(uint32_t channelIsFree) {
    constexpr uint32_t SHORTEST_ANSWER_MS = 400;  // else it was the site's carrier alone
    if (emerg_OthersTalk() == !channelIsFree) return;
    const uint64_t nowMs = osClock_Milliseconds();
    const uint64_t heardFromMs = std::exchange(self.heardFromMs, channelIsFree ? 0 : nowMs);
    if (!channelIsFree) return;
    const uint64_t heardMs = nowMs - heardFromMs;
    if (heardMs >= SHORTEST_ANSWER_MS) callMgr_OnOthersSpeech();
    if (hasBegun()) takePlace(nowMs, heardMs);
}

bool emerg_OthersTalk() { return self.heardFromMs != 0; }

void emerg_OnKeyRequestA() { emerg_Dispatch(EMERG_EV_KEY_A); }
void emerg_OnKeyRequestB() { emerg_Dispatch(EMERG_EV_KEY_B); }
// Whoever only touches PTT in his turn still has most of it, but for an answer to what he has said.
// So has he whose turn has begun while he held the key. What others have talked over is no turn.
void emerg_OnKeyEnd() {
    constexpr uint32_t ANSWER_MS = 3000;
    const uint64_t nowMs = osClock_Milliseconds();
    const uint64_t keyedMs = std::exchange(self.turns.keyedMs, 0);
    const bool isHeard = !emerg_OthersTalk();
    const bool hasSpoken = isHeard && keyedMs != 0 &&
                           nowMs - std::max(keyedMs, self.turns.begunMs) >= SHORTEST_TURN_MS;
    const bool hasBegunMeanwhile = self.machine.state == EMERG_TRANSMIT && hasSpoken;
    if (self.machine.state != EMERG_USER_KEY_A && !hasBegunMeanwhile) return;
    const bool wasWhole = nowMs - self.turns.begunMs >= turnMs() / 2;
    const bool wasDue = self.turns.isDue;
    if (hasSpoken || (isHeard && wasWhole)) noteOwnTurn();
    if (isHeard ? wasWhole : !wasDue) return emerg_Dispatch(EMERG_EV_LISTEN);
    listenShortly(hasSpoken ? ANSWER_MS : KEY_AGAIN_MS);
}

bool emerg_IsActive() { return self.wish != WISH_NONE || (hasBegun() && !isEnding()); }
bool emerg_IsCountingDown() { return self.machine.state == EMERG_WAIT_SLOT; }
EmergencyRequestCode emerg_Wanted() {
    if (!emerg_IsActive() && !emerg_IsCountingDown()) return EMERGENCY_CANCEL;
    return self.isSilent ? EMERGENCY_START_SILENT : EMERGENCY_START;
}
bool emerg_WasOnlyStatus() { return self.machine.state == EMERG_WAIT; }
bool emerg_IsTransmitting() { return self.cycle == CYCLE_TRANSMITS; }
bool emerg_AlarmSent() { return self.alarmSent; }
bool emerg_TriesAgain() { return mayRepeat() || self.stepTimerRuns; }

// --- Whom it calls

void emerg_LoadRequestFromConfig() {
    const ConfiguredAddress configured = tcfg_GetEmergencyTarget();
    self.target = {configured.parts, configured.isGroup};
}

void emerg_PostRequest(const TrunkTarget& target) {
    osMsg_Call<emerg_OnRequestMessage>(TASK_ID_PERS, target);
}
bool emerg_HasRequest() { return self.target.address.ident != 0; }

bool emerg_Bars(const TrunkCallRecord& call) {
    const bool isOwn =
        call.calledAddress.address.value == trunkAddr_Join(self.target.address).value &&
        ((call.callFlags & TRUNK_FLAG_GROUP) != 0) == self.target.isGroup;
    // Whoever hasn't been reached by it so far may be out of reach for good.
    const bool isInVain = self.machine.state == EMERG_DIAL && self.triesInVain != 0;
    return emerg_IsActive() && !emerg_WasOnlyStatus() && !isInVain && !isOwn;
}

bool emerg_FillRecordFromRequest(TrunkCallRecord* record) {
    *record = {};
    if (!emerg_HasRequest()) return false;
    uint16_t flags = TRUNK_FLAG_EMERGENCY;
    if (self.target.isGroup) flags |= TRUNK_FLAG_GROUP;
    if (!tcfg_Read(numbering_plainEmergency)) flags |= TRUNK_FLAG_STEALTH;
    *record = callMgr_NewRecord(TRUNK_REQUEST_CALL, trunkAddr_Join(self.target.address), flags,
                                {self.target.zone, self.target.group}, {});
    return true;
}
