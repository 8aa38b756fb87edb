#include "pers/emergency/emergency.h"

#include <optional>
#include <utility>

#include "cp/task/cpMessages.h"
#include "cp/task/radioEvents.h"
#include "cp/task/stunKill.h"
#include "gps/receiver/gpsFix.h"
#include "gps/reports/posReport.h"
#include "gps/reports/reportTriggers.h"
#include "pers/calls/otherCalls.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/core/pausableTimer.h"
#include "pers/core/persEvents.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/emergency/emergencyExit.h"
#include "pers/emergency/emergencyRecord.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/lines/inputFunctions.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/calls.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t COUNTDOWN_TIMER = 5;  // among the timers that the user sees
constexpr uint32_t LONGEST_POSITION_MS = 10'000;
constexpr uint32_t CHANNEL_RETRY_MS = 2000;

enum State : uint8_t {
    IDLE,
    POSITION,
    CLEARS,  // what a former one has left
    CHANNEL,
    FAILED,
    CALLS,
    CALLS_END,  // for a reset
    DONE,
    CYCLES,
    CYCLES_END,  // for a reset
    RESET,
    STAYS,  // a silent one, until it is reset or cancelled
    AGAIN,
    ENDS,
    EXITS,
    CALLED,
    COUNTDOWN,
    STATES,
};

struct Start {
    EmergencyKind emergencyKind;
    Requester requester;
    bool notifies;
};

struct Scan {
    Requester requester;
    uint16_t list;
    ChannelEntry channel;  // of the call for help
};

void onWaited(TimeoutHolder*);

constinit struct {
    Machine machine;
    EmergencyRecord record;
    std::optional<Scan> scan;    // that one has interrupted, and that is to go on
    std::optional<Start> start;  // asked for, and not begun
    uint32_t conditions;         // what the calls wait for
    EmergencyNoticeCode failure;
    TimeoutHolder wait{nullptr, onWaited};
} self{};

bool isIn(State state) { return self.machine.state == state; }
bool isEnding() { return isIn(ENDS) || isIn(EXITS); }
bool isSilent() { return self.record.emergencyKind == EMERGENCY_KIND_SILENT; }
bool isSecret() { return isSilent() && !alarmMon_HasCalledSilently(); }
// He couldn't end what he doesn't know of, and nobody would watch over him.
bool restarts() {
    return !alarmMon_HasCalledSilently() &&
           emergency_Setting(emergency_restarts, emergency_silentRestarts);
}
void stepIf(bool condition, EmergencyEvent event) {
    emergency_Step(condition ? event : EMERGENCY_EV_END);
}

void onWaited(TimeoutHolder*) {
    if (isIn(POSITION)) return emergency_Step(EMERGENCY_EV_READY);
    if (isIn(FAILED)) emergency_Step(EMERGENCY_EV_START);
}

// --- What the states do

void emergency_ResetRecord() {
    self.record = {};
    self.conditions = 0;
}

void endCountdown() {
    if (!ptmr_HasTimer(COUNTDOWN_TIMER)) return;
    ptmr_Stop(COUNTDOWN_TIMER);
    ptmr_Unregister(COUNTDOWN_TIMER);
}

void clearFormer() {
    endCountdown();
    emergencyTeardown_Step(TEARDOWN_BEGIN);
}

// From now on a press of the button asks for the next one.
void beginEnd() {
    inFn_HoldRelease();
    emergencyTeardown_Step(TEARDOWN_BEGIN);
}

// Whoever takes his call for help back often says so at once.
void goOnScanning() {
    if (!self.scan || !isIn(IDLE) || pers_IsChannelHeld()) return;
    const Scan scan = *std::exchange(self.scan, std::nullopt);
    // It talks where he has called: those whom he has alarmed hear how he is.
    persScan_RequestStart(scan.requester, scan.list, nullptr, false, nullptr, scan.channel);
}

void rest() {
    endCountdown();
    inFn_HoldRelease();
    if (!self.start) inFn_OnEmergencyOver();
    const EmergencyRecord former = self.record;
    emergency_ResetRecord();
    radioSvc_BroadcastEvent(RADIO_EVENT_EMERGENCY_OVER);
    emergCall_OnEmergencyStep();  // a reset that came too late for the exit
    if (former.scanList != PARAM_NO_RECORD)
        self.scan = {former.requester, former.scanList, former.channel};
    goOnScanning();
    if (self.start) osMsg_SendEvent(TASK_ID_PERS, PERS_EMERGENCY_START);
}

void emergency_CheckConditions() {
    if (isIn(POSITION) && self.conditions == 0) emergency_Step(EMERGENCY_EV_READY);
}
void emergency_OnPositionDone() { emergency_CheckConditions(); }

// The call for help goes out in the end, whatever has become of the position.
void sendPosition() {
    baseLib_TimeoutArm(&self.wait, LONGEST_POSITION_MS);
    if (!emergency_SendsPosition(true)) return emergency_CheckConditions();
    // He may have come here from a channel of another kind.
    if (self.record.channel != pers_GetLastUserTarget()) pers_ApplySignalling(self.record.channel);
    locRep_SetEmergencyCallback(emergency_OnPositionDone);
    radioSvc_BroadcastEvent(RADIO_EVENT_EMERGENCY_POSITION);
}

void takeChannel() {
    self.record.end = EMERGENCY_END_OPEN;
    self.conditions = 0;
    emergencyChannel_Begin();
}

// A silent one never gives up. It takes its time, or nothing else would run.
void fail() {
    if (isSilent()) return baseLib_TimeoutArm(&self.wait, CHANNEL_RETRY_MS);
    emergency_SendNotice({.code = self.failure});
    const bool hasBegun = self.record.isRestarted || self.record.end == EMERGENCY_END_NO_CHANNEL;
    stepIf(!hasBegun, EMERGENCY_EV_OVER);
}

void call() {
    radioSvc_BroadcastEvent(RADIO_EVENT_EMERGENCY_CALLS);
    emergRepeat_Start();
}

void emergency_OnTrunkedEnd() {
    if (!isIn(COUNTDOWN)) return;
    self.start.reset();
    emergency_SendNotice({.code = EMERGENCY_NOTICE_OVER, .end = EMERGENCY_END_BY_REQUEST});
    emergency_Step(EMERGENCY_EV_END);
}

void emergency_RetryRequest(uint32_t) {
    if (!isIn(COUNTDOWN)) return;
    const EmergencyRecord& record = self.record;
    if (!emergency_Request(record.emergencyKind, record.requester, EMERGENCY_SOURCE_DIRECT, true)) {
        emergency_OnTrunkedEnd();
    }
}

void countDown() {
    emergency_SendNotice({.code = EMERGENCY_NOTICE_COUNTDOWN});
    ptmr_Register(COUNTDOWN_TIMER, dbGet_CountdownMs(), emergency_RetryRequest,
                  [](uint32_t) { osMsg_Call<emergency_OnTrunkedEnd>(TASK_ID_PERS); });
    ptmr_Start(COUNTDOWN_TIMER);
}

constexpr MachineAction entered[STATES] = {
    rest,                                            // IDLE
    sendPosition,                                    // POSITION
    clearFormer,                                     // CLEARS
    takeChannel,                                     // CHANNEL
    fail,                                            // FAILED
    call,                                            // CALLS
    [] { emergRepeat_End(true); },                   // CALLS_END
    [] { stepIf(isSecret(), EMERGENCY_EV_STAY); },   // DONE
    emergencyCycle_Start,                            // CYCLES
    emergencyCycle_Close,                            // CYCLES_END
    [] { stepIf(restarts(), EMERGENCY_EV_STAY); },   // RESET
    [] { emergCall_OnEmergencyStep(); },             // STAYS
    [] { stepIf(restarts(), EMERGENCY_EV_CYCLE); },  // AGAIN
    beginEnd,                                        // ENDS
    emergencyExit_Begin,                             // EXITS
    [] { emergency_Step(EMERGENCY_EV_CYCLE); },      // CALLED
    countDown,                                       // COUNTDOWN
};

// Events that come by message may be late. A reset that is passed over waits for the cycles, or
// for the exit.
constexpr uint8_t _ = MACHINE_IGNORE, E = MACHINE_ERROR, F = MACHINE_FATAL;
// clang-format off
constexpr uint8_t next[STATES][EMERGENCY_EVENTS] = {
//   start   ready  cleared  on chan.  no chan. over  cycle   by mark     calls done  by address  cycles done  stay   end   countdown
    {CLEARS, _,     _,       E,        E,       E,    F,      E,          E,          _,          E,           F,     E,    COUNTDOWN},  // IDLE
    {CLEARS, CALLS, E,       E,        E,       E,    F,      _,          E,          _,          E,           F,     ENDS, E},  // POSITION
    {_,      _,     CHANNEL, _,        E,       E,    F,      _,          _,          _,          _,           F,     ENDS, E},  // CLEARS
    {CLEARS, _,     E,       POSITION, FAILED,  E,    F,      _,          E,          _,          E,           F,     ENDS, E},  // CHANNEL
    {CLEARS, _,     E,       E,        E,       IDLE, F,      _,          E,          _,          E,           F,     ENDS, E},  // FAILED
    {CLEARS, _,     E,       _,        _,       E,    F,      CALLS_END,  CALLED,     _,          E,           F,     ENDS, E},  // CALLS
    {CLEARS, _,     E,       _,        _,       E,    F,      _,          DONE,       _,          E,           F,     ENDS, E},  // CALLS_END
    {CLEARS, _,     E,       E,        E,       E,    F,      E,          E,          _,          E,           STAYS, ENDS, E},  // DONE
    {CLEARS, _,     E,       _,        _,       E,    F,      CYCLES_END, E,          CYCLES_END, DONE,        F,     ENDS, E},  // CYCLES
    {CLEARS, _,     E,       _,        _,       E,    F,      _,          E,          _,          RESET,       F,     ENDS, E},  // CYCLES_END
    {CLEARS, _,     E,       E,        E,       E,    F,      E,          E,          _,          E,           STAYS, ENDS, E},  // RESET
    {CLEARS, _,     E,       _,        _,       E,    F,      AGAIN,      E,          AGAIN,      E,           F,     ENDS, E},  // STAYS
    {CLEARS, _,     E,       E,        E,       E,    CYCLES, E,          E,          _,          E,           F,     ENDS, E},  // AGAIN
    {E,      _,     EXITS,   _,        E,       E,    F,      _,          _,          _,          _,           F,     _,    E},  // ENDS
    {E,      _,     _,       E,        E,       IDLE, F,      _,          E,          _,          E,           F,     _,    E},  // EXITS
    {E,      _,     E,       E,        E,       E,    CYCLES, E,          E,          _,          E,           F,     E,    E},  // CALLED
    {CLEARS, E,     _,       E,        E,       E,    E,      _,          E,          _,          E,           E,     IDLE, E},  // COUNTDOWN
};
// clang-format on
constexpr MachineTable table = machine_Table(next, entered, 589);

// --- Requests

void store(const Start& start) {
    self.record.emergencyKind = start.emergencyKind;
    self.record.requester = start.requester;
    self.record.notifies = start.notifies;
}

// A silent one that is refused doesn't give its user away.
bool refuse(const Start& start, EmergencyNoticeCode why) {
    const EmergencyNotice notice{.code = why};
    if (start.emergencyKind == EMERGENCY_KIND_SILENT) {
        alarmMon_OnEmergencyNotice(notice);
    } else if (start.notifies) {
        pers_PostFor(start.requester, notice);
    }
    return false;
}

bool askForStart(const Start& start) {
    if (radioSvc_IsStunnedOrKilled()) return refuse(start, EMERGENCY_NOTICE_REFUSED);
    self.start = start;
    osMsg_SendEvent(TASK_ID_PERS, PERS_EMERGENCY_START);
    return true;
}

// One that is asked for while the former one ends comes after it.
void onStart() {
    if (!self.start || isEnding()) return;
    store(*std::exchange(self.start, std::nullopt));
    self.record.isRestarted = !isIn(IDLE) && !isIn(COUNTDOWN);
    emergency_Step(EMERGENCY_EV_START);
}

bool end(Requester requester, EmergencyEnd how) {
    const bool wasWanted = std::exchange(self.start, std::nullopt).has_value();
    if (isIn(IDLE)) return wasWanted;
    self.record.requester = requester;
    if (isIn(COUNTDOWN)) {
        emergency_OnTrunkedEnd();
        return true;
    }
    if (how == EMERGENCY_END_BY_REQUEST || self.record.end == EMERGENCY_END_OPEN) {
        self.record.end = how;
    }
    emergency_Step(EMERGENCY_EV_END);
    return true;
}

// As the user sees it.
bool isOver() { return isIn(IDLE) || emergencyExit_IsAnnounced(); }

void emergency_OnConditionMessage(const EmergencyCondition& condition) {
    if (condition.holds) {
        self.conditions |= condition.mask;
    } else if (self.conditions & condition.mask) {
        self.conditions &= ~condition.mask;
        emergency_CheckConditions();
    }
}

constexpr MsgRow messages[] = {
    on<PERS_EMERGENCY_START, onStart>,
    on<PERS_EMERGENCY_ON_CHANNEL, [] { emergency_Step(EMERGENCY_EV_ON_CHANNEL); }>,
    on<PERS_EMERGENCY_CLEARED, [] { emergency_Step(EMERGENCY_EV_CLEARED); }>,
    on<PERS_EMERGENCY_REPEAT, emergRepeat_OnTimerMessage>,
    on<PERS_EMERGENCY_PAUSE_OVER, emergencyCycle_OnPauseTimer>,
    on<PERS_EMERGENCY_TX_OVER, emergencyCycle_OnTransmitTimer>,
    on<PERS_EMERGENCY_ABORTED, emergencyChannel_OnLost>,
    on<EmergencyGranted::ID, emergencyChannel_OnGranted>,
    on<EmergencyCondition::ID, emergency_OnConditionMessage>,
    on<EmergencyRequest::ID, emergency_OnRequestMessage>,
};

}  // namespace

void emergency_Init() {
    machine_Start(self.machine, table);
    emergencyChannel_Reset();
    emergRepeat_Clear();
    emergencyCycle_Reset();
    emergencyExit_Init();
    emergencyTeardown_Init();
}

bool emergency_Request(EmergencyKind wanted, Requester requester, EmergencySource source,
                       bool notifies) {
    const Start start{wanted, requester, notifies};
    const bool countsDown = source == EMERGENCY_SOURCE_COUNTDOWN;
    if (self.machine.table == nullptr) return false;
    if (wanted == EMERGENCY_KIND_NONE) return end(requester, EMERGENCY_END_CANCELLED);
    if (isIn(COUNTDOWN)) {
        return countsDown ? end(requester, EMERGENCY_END_BY_REQUEST) : askForStart(start);
    }
    if (isIn(IDLE) && countsDown && wanted == EMERGENCY_KIND_SHOWN && dbGet_HasCountdown()) {
        store(start);
        emergency_Step(EMERGENCY_EV_COUNTDOWN);
        return true;
    }
    if (isOver() || (wanted == EMERGENCY_KIND_SHOWN && alarmMon_HasCalledSilently()))
        return askForStart(start);
    if (wanted == EMERGENCY_KIND_SHOWN) return end(requester, EMERGENCY_END_BY_REQUEST);
    return (!isSilent() || isIn(STAYS) || isEnding()) && askForStart(start);
}

void emergency_OnRequestMessage(const EmergencyRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    const auto ask = [&](EmergencyKind wanted) {
        emergency_Request(wanted, requester, EMERGENCY_SOURCE_DIRECT, true);
    };
    const bool isFree = isIn(IDLE) || isIn(COUNTDOWN) || isEnding();
    const Start silent{EMERGENCY_KIND_SILENT, requester, true};
    ChannelEntry channel;
    switch (request.code) {
        case EMERGENCY_TOGGLE:
            break;
        case EMERGENCY_SILENT:
            return ask(EMERGENCY_KIND_SILENT);
        case EMERGENCY_CANCEL:
            ask(EMERGENCY_KIND_NONE);
            return emergencyExit_OnCancel();
        case EMERGENCY_START:
            if (isFree || alarmMon_HasCalledSilently())
                askForStart({EMERGENCY_KIND_SHOWN, requester, true});
            return;
        case EMERGENCY_START_SILENT:
            if (!isFree) return;
            if (emergency_FindChannel(&channel)) return ask(EMERGENCY_KIND_SILENT);
            refuse(silent, EMERGENCY_NOTICE_NOT_ALLOWED);
            return;
    }
    ask(EMERGENCY_KIND_SHOWN);
}

void emergency_OnInputMessage(uint32_t inputType, Requester requester) {
    enum : uint32_t { INPUT_SHOWN, INPUT_SILENT, INPUT_OWN = 13 };
    constexpr uint8_t HOST_OF_INPUTS = 4;
    const auto ask = [&](EmergencyKind wanted) {
        emergency_Request(wanted, requester, EMERGENCY_SOURCE_DIRECT, false);
    };
    if (!isIn(IDLE)) {
        const Requester& owner = self.record.requester;
        const bool cancels = inputType == 2 || inputType == 4 || inputType == 5;
        if (cancels && owner.host == HOST_OF_INPUTS && owner.unit == requester.unit) {
            ask(EMERGENCY_KIND_NONE);
        }
        return;
    }
    uint16_t profile;
    const bool hasOwn =
        pers_GetSelectedItem(&profile) && paramDb_ReadField(profile_emergencyInput, profile);
    if (inputType == (hasOwn ? INPUT_OWN : INPUT_SHOWN)) return ask(EMERGENCY_KIND_SHOWN);
    if (inputType == INPUT_SILENT && !hasOwn) return ask(EMERGENCY_KIND_SILENT);
    sysErr_Record(371, inputType);
}

bool pers_AreBothFlagsSet() { return !isIn(IDLE); }
EmergencyRequestCode emergency_Wanted() {
    if (!self.start && (isIn(IDLE) || isEnding())) return EMERGENCY_CANCEL;
    const EmergencyKind kind = self.start ? self.start->emergencyKind : self.record.emergencyKind;
    return kind == EMERGENCY_KIND_SILENT ? EMERGENCY_START_SILENT : EMERGENCY_START;
}
bool emergency_IsPriorityHold() {
    return isIn(CALLS) && emergRepeat_IsRunning() && emergency_Setting(emergency_mayChangeChannel);
}
bool emergency_IsInState15() { return isIn(EXITS); }
EmergencyKind emergency_GetKind() { return self.record.emergencyKind; }

void emergency_OnRemoteReset(bool byMark) {
    emergency_Step(byMark ? EMERGENCY_EV_RESET_BY_MARK : EMERGENCY_EV_RESET_BY_ADDRESS);
}
void emergency_OnSessionEnded() {
    if (isIn(CYCLES)) emergencyCycle_Continue();
    if (isIn(EXITS)) emergencyExit_OnSessionEnded();
}

void emergency_OnNoTransmitter() {
    emergRepeat_Resume();
    emergencyExit_OnTransmitterFree();
    goOnScanning();
}

bool emergency_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }

// --- For its other modules

EmergencyRecord& emergency_Record() { return self.record; }
bool emergency_IsSecret() { return isSecret(); }

uint32_t emergency_Setting(ParamField field) {
    const uint16_t settings = self.record.settings;
    return settings == PARAM_NO_RECORD ? 0 : paramDb_ReadField(field, settings);
}
uint32_t emergency_Setting(ParamField ofShown, ParamField ofSilent) {
    return emergency_Setting(isSilent() ? ofSilent : ofShown);
}
uint16_t emergency_SidetoneOption() {
    const bool isHeard = emergency_Setting(emergency_sidetone, emergency_silentSidetone);
    return isHeard ? 0 : SIGNALLING_WITHOUT_AUDIO_PATH;
}

bool emergency_SendsPositionOn(ChannelEntry channel) {
    uint16_t profile;
    if (!dbGet_FindProfile(channel, &profile)) return false;
    const uint16_t triggers = dbGet_ReportTriggers(profile);
    return triggers != PARAM_NO_RECORD && paramDb_ReadField(reportTriggers_emergency, triggers) &&
           gps_IsEnabled() && gps_IsOptionSettingOn();
}
bool emergency_SendsPosition(bool onDmr) {
    const ChannelEntry channel = self.record.channel;
    return dbGet_IsDmrChannel(channel) == onDmr && emergency_SendsPositionOn(channel);
}

void emergency_SendNotice(EmergencyNotice notice) {
    if (self.record.notifies) pers_PostFor(self.record.requester, notice);
}

void emergency_Step(EmergencyEvent event) { machine_Step(self.machine, event); }
void emergency_OnNoChannel(EmergencyNoticeCode why) {
    self.failure = why;
    emergency_Step(EMERGENCY_EV_NO_CHANNEL);
}
