#include "pers/lines/inputFunctions.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "cp/task/cpMessages.h"
#include "cp/task/powerDown.h"
#include "cp/task/statusInputs.h"
#include "cp/task/stunKill.h"
#include "hal/power/boardStart.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelHolds.h"
#include "pers/core/activityReport.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/core/serialReports.h"
#include "pers/core/supplyLoss.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/lines/alertPattern.h"
#include "pers/lines/lineService.h"
#include "pers/lines/outputFunctions.h"
#include "pers/lines/selectionLines.h"
#include "pers/messages/dataPortReg.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osTimer.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramLinks.h"
#include "storage/config/persStore.h"

namespace {

constexpr int ERROR_EMERGENCY_PARAMETER = 219, ERROR_FUNCTION = 323;
constexpr uint32_t EMERGENCY_HELD_MS = 500;
constexpr uint32_t WARNING_MS = 10'000;
constexpr uint32_t WITHOUT_IGNITION_MS = 5 * 60'000;

struct TalkLine {
    bool isHeld;
    bool hasKeyed;  // its press is told, and no release yet
    SoftTimer* releaseDelay;
    SoftTimer* limit;
};

enum Presence : uint8_t { PRESENCE_NO_LINE, PRESENCE_ACTIVE, PRESENCE_INACTIVE };

constinit struct {
    TalkLine talk[2];
    struct {
        bool runs;
        EmergencyRequestCode atStart = EMERGENCY_CANCEL;  // of a line held at switch-on
        bool wasDirect;                                   // before that start
        EmergencyRequestCode wanted;
        SoftTimer* held;
        bool isPressed;
        uint32_t heldButtons;  // these two: when it was pressed
        bool wasRunning;
        bool isLate;  // it was asked for as the radio was already going off
    } emergency;
    Presence presence[2];
    bool goesOffLater;  // these two: only the emergency keeps it on, or in its mode
    bool changesModeLater;
    struct {
        uint32_t periodMs;  // 0: never
        bool hasWarned;
        SoftTimer* timer;
    } reminder;
    uint8_t statusSeen;
    uint8_t status;
} self{};

bool isOneOf(uint32_t value, std::initializer_list<uint32_t> values) {
    return std::ranges::find(values, value) != values.end();
}

// --- PTT

void key(TalkLine& line, bool isPressed, bool isCutOff = false) {
    if (line.hasKeyed == isPressed) return;
    line.hasKeyed = isPressed;
    if (!isPressed) osTimer_Stop(line.limit);
    const TalkKey source = &line == self.talk ? TALK_KEY_ACCESSORY : TALK_KEY_HEADSET;
    pers_PostFor({baseLib_OwnUnitAddress(), TALK_HOST_FOOT_SWITCH},
                 TalkRequest{.released = !isPressed, .source = source, .isCutOff = isCutOff});
}

template <size_t Line>
void onReleaseDelay() {
    TalkLine& line = self.talk[Line];
    if (!line.isHeld && !osTimer_IsRunning(line.releaseDelay)) key(line, false);
}

template <size_t Line>
void onTalkLimit() {
    TalkLine& line = self.talk[Line];
    if (!osTimer_IsRunning(line.limit)) key(line, false, line.isHeld);
}

template <size_t Line>
void startTalkLine() {
    self.talk[Line] = {
        .releaseDelay =
            osTimer_CreateFunction([] { osMsg_Call<onReleaseDelay<Line>>(TASK_ID_PERS); }),
        .limit = osTimer_CreateFunction([] { osMsg_Call<onTalkLimit<Line>>(TASK_ID_PERS); }),
    };
}

void onTalk(const InputFunctionEvent& event) {
    const auto [limitSeconds, releaseDelayMs] = event.parameters;
    TalkLine& line = self.talk[event.function - INPUT_FN_TALK_1];
    line.isHeld = event.active;
    if (event.active) {
        if (!line.hasKeyed && limitSeconds != 0) osTimer_Start(line.limit, limitSeconds * 1000u);
        key(line, true);
    } else if (releaseDelayMs != 0) {
        osTimer_Start(line.releaseDelay, releaseDelayMs);
    } else {
        key(line, false);
    }
}

// --- The emergency button

// Also while one counts down, or hasn't got its channel yet.
bool isInEmergency() { return inFn_HoldIsActive() || sysman_IsInEmergency(); }

void onEmergencyHeld() {
    auto& line = self.emergency;
    if (!line.isPressed || osTimer_IsRunning(line.held)) return;
    line.isPressed = false;
    // Whoever presses at the same time as somebody else calls for help, too, and doesn't end it.
    if (line.wanted == EMERGENCY_TOGGLE && isInEmergency() && !line.wasRunning) return;
    line.isLate = powerDown_IsUnderway() && line.wanted != EMERGENCY_CANCEL && !isInEmergency();
    pers_PostFor(REQUESTER_LINES, EmergencyRequest{.code = line.wanted});
}

// False: the press asks for nothing.
bool chooseEmergencyRequest(uint16_t lineKind, bool alsoCancels) {
    EmergencyRequestCode& wanted = self.emergency.wanted;
    switch (lineKind) {
        case LINE_STARTS:
            if (self.emergency.runs && !alarmMon_HasCalledSilently()) {
                wanted = EMERGENCY_CANCEL;
                return alsoCancels;
            }
            wanted = alsoCancels ? EMERGENCY_TOGGLE : EMERGENCY_START;
            return true;
        case LINE_STARTS_SILENT:
            wanted = EMERGENCY_START_SILENT;
            return true;
        case LINE_CANCELS:
            wanted = EMERGENCY_CANCEL;
            return true;
    }
    sysErr_Record(ERROR_EMERGENCY_PARAMETER, lineKind);
    wanted = EMERGENCY_TOGGLE;
    return true;
}

// Of several buttons the first one counts, for as long as so many are held.
void onEmergency(const InputFunctionEvent& event) {
    auto& line = self.emergency;
    (void)ioFn_FindCallForHelp();  // forgets those that have been let go
    const uint32_t heldButtons = ioFn_CountActive(INPUT_FN_EMERGENCY);
    const bool isStillHeld = heldButtons != 0 && heldButtons >= line.heldButtons;
    if (line.isPressed && (event.active || isStillHeld)) return;
    line.isPressed =
        event.active && chooseEmergencyRequest(event.parameters[0], event.parameters[1] != 0);
    line.heldButtons = heldButtons;
    line.wasRunning = isInEmergency();
    osTimer_Stop(line.held);
    if (line.isPressed) osTimer_Start(line.held, EMERGENCY_HELD_MS);
}

PersistRecord& marks() { return osTask_PersistRecord(); }

// What is asked for, whether without a repeater, and how many buttons have been answered, in a byte
// of flash: it stands in for the marks in RAM where the supply has failed.
constexpr uint8_t HELP_MASK = 0x7, HELP_IS_DIRECT = 0x8;
uint8_t savedMarks() {
    uint8_t saved;
    persStore_ReadItem(PERS_ITEM_HELP_WANTED, &saved, sizeof saved);
    return saved;
}
void saveMarks() {
    const bool isDirect =
        marks().helpWanted != 0 &&
        (inFn_HelpWasDirect() || persRxOverride_IsOnFor(pers_GetLastUserTarget()));
    const auto present = static_cast<uint8_t>(marks().helpWanted | (isDirect ? HELP_IS_DIRECT : 0) |
                                              marks().answeredButtons << 4);
    if (savedMarks() != present) {
        persStore_SaveItem(PERS_ITEM_HELP_WANTED, &present, sizeof present);
        if (marks().helpWanted == 0) emergencyChannel_Forget();
    }
    supplyLoss_Outlast(SUPPLY_LOSS_EMERGENCY, marks().helpWanted != 0);
}
void restoreMarks() {
    if (osTask_PersistentAreaKept()) return;
    marks().helpWanted = savedMarks() & HELP_MASK;
    marks().answeredButtons = savedMarks() >> 4;
}

void keep(EmergencyRequestCode wanted) {
    marks().helpWanted = static_cast<uint8_t>(wanted == EMERGENCY_CANCEL ? 0u : wanted);
    saveMarks();
}
EmergencyRequestCode kept() {
    return marks().helpWanted == 0 ? EMERGENCY_CANCEL : EmergencyRequestCode{marks().helpWanted};
}

// The radio has given up its channel or system, and with it whatever ran there.
void keepRequest(EmergencyRequestCode code) {
    switch (code) {
        case EMERGENCY_TOGGLE:
            return keep(kept() == EMERGENCY_CANCEL ? EMERGENCY_START : EMERGENCY_CANCEL);
        case EMERGENCY_SILENT:
            return keep(EMERGENCY_START_SILENT);
        case EMERGENCY_CANCEL:
        case EMERGENCY_START:
        case EMERGENCY_START_SILENT:
            return keep(code);
    }
}

void startEmergencyLine() {
    auto& emergency = self.emergency;
    restoreMarks();
    // One that may itself stop the radio doesn't do so for ever.
    if (osTask_HasRestarted() && sysErr_FatalCounter() <= 1) emergency.atStart = kept();
    emergency.wasDirect = emergency.atStart != EMERGENCY_CANCEL && savedMarks() & HELP_IS_DIRECT;
    // The RAM that knew of its button is lost, and there may be no ignition.
    if (supplyLoss_HasFailed() && emergency.atStart != EMERGENCY_CANCEL)
        osTask_SetWokenByLine(true);
    emergency.held = osTimer_CreateFunction([] { osMsg_Call<onEmergencyHeld>(TASK_ID_PERS); });
    const InputLine line = ioFn_FindCallForHelp();
    if (line.isActive && line.parameter == LINE_STARTS) emergency.atStart = EMERGENCY_TOGGLE;
    if (line.isActive && line.parameter == LINE_STARTS_SILENT)
        emergency.atStart = EMERGENCY_START_SILENT;
    // Amid an update the radio restarts before it can call.
    keep(emergency.atStart == EMERGENCY_TOGGLE ? EMERGENCY_START : emergency.atStart);
}

// --- Presence

Presence& presenceOf(uint32_t function) { return self.presence[function - INPUT_FN_PRESENCE_1]; }
bool isAnyPresent() {
    return self.presence[0] == PRESENCE_ACTIVE || self.presence[1] == PRESENCE_ACTIVE;
}

// With a reminder, the activity that every input reports lets its time begin.
void goOffWithoutDriver() {
    self.goesOffLater = false;
    if (isAnyPresent() || self.reminder.periodMs != 0) return;
    self.goesOffLater = isInEmergency();
    if (!self.goesOffLater) pers_Post(PowerDownRequest{.reason = POWER_DOWN_INACTIVE});
}

void onPresence(const InputFunctionEvent& event) {
    presenceOf(event.function) = event.active ? PRESENCE_ACTIVE : PRESENCE_INACTIVE;
    if (event.function == INPUT_FN_PRESENCE_2) {
        osMsg_SendEvent(TASK_ID_PERS, PERS_DRIVER_PRESENT, event.active);
        alert_AbortIf(event.active);
    }
    sysman_SerialReports().progress(PROGRESS_ENTRY_SELECTED, presenceOf(INPUT_FN_PRESENCE_2),
                                    presenceOf(INPUT_FN_PRESENCE_1));
    goOffWithoutDriver();
}

// Nobody else switches off a radio that an emergency button has woken without ignition.
uint32_t idleMs() {
    if (self.reminder.periodMs != 0) return self.reminder.periodMs;
    return hal_IsIgnitionOff() ? WITHOUT_IGNITION_MS : 0;
}
bool mayRemind() { return idleMs() != 0 && !isInEmergency() && !isAnyPresent(); }

// --- What only goes on to others

void forward(const InputFunctionEvent& event) {
    osMsg_Send(TASK_ID_PERS,
               InputFunctionRequest{.function = event.function,
                                    .active = event.active,
                                    .parameters = {event.parameters[0], event.parameters[1]}});
}

// A line that takes the radio out of its system may be let go amid the restart, or while it is off.
bool wasHeldConventional() {
    uint8_t isHeld;
    persStore_ReadItem(PERS_ITEM_HELD_CONVENTIONAL, &isHeld, sizeof isHeld);
    return isHeld != 0;
}
void keepHeldConventional(uint8_t isHeld) {
    if (isHeld != wasHeldConventional())
        persStore_SaveItem(PERS_ITEM_HELD_CONVENTIONAL, &isHeld, sizeof isHeld);
}

// To another mode the radio would have to restart.
void changeMode(const InputFunctionEvent& event) {
    self.changesModeLater = isInEmergency();
    if (self.changesModeLater) return;
    // What changes amid a restart, the next start sees. In its system only a line that is held
    // takes the radio away.
    if (sysman_IsNormalOperation() ? powerDown_IsUnderway() : !event.active) return;
    // Since this start nobody may have heard that it is held.
    if (wasHeldConventional() && !event.active)
        forward({.function = event.function, .active = true});
    keepHeldConventional(event.active != 0);
    forward(event);
}
void changeModeAsLineSays() {
    const InputLine line = ioFn_FindLineByFunction(INPUT_FN_CONVENTIONAL);
    changeMode({.function = INPUT_FN_CONVENTIONAL,
                .active = line.isActive,
                .parameters = {line.parameter}});
}

void tellUserInterface(const InputFunctionEvent& event) {
    pers_PostFor(REQUESTER_LINES, InputNotice{.function = event.function,
                                              .active = event.active != 0,
                                              .parameter = event.parameters[0]});
}

void tellKeys(const InputFunctionEvent& event) {
    constexpr uint32_t NO_KEY = 3;
    const bool bars = event.function == INPUT_FN_KEYS_BARRED;
    pers_PostRequest1c71(TransmitKey{.keyKind = bars ? TRANSMIT_KEYS_BARRED : TRANSMIT_KEY_AUDIO,
                                     .pressed = event.active,
                                     .source = NO_KEY,
                                     .unit = baseLib_OwnUnitAddress()});
}

template <class Force>
void forceSpeaker(const InputFunctionEvent& event) {
    constexpr Requester FROM = {REQUESTER_LINES.unit, 0};
    pers_PostFor(FROM, SpeakerLineNotice{.forcesOn = event.function == INPUT_FN_SPEAKER_ON,
                                         .active = event.active != 0});
    Force force{.forced = event.active};
    force.senderUnit = FROM.unit;
    force.receiverUnit = baseLib_OwnUnitAddress();
    osMsg_Send(TASK_ID_CP, force);
}

template <LinkControl Control>
void controlLink(const InputFunctionEvent& event) {
    dataPortReg_Escape(Control, event.active != 0);
}

// The first four bits have two functions each.
void onStatusBit(const InputFunctionEvent& event) {
    const uint32_t place = event.function - INPUT_FN_STATUS_FIRST;
    const uint32_t bit = place < 4 ? place : place - 4;
    const auto mask = static_cast<uint8_t>(1 << bit);
    const uint8_t before = self.status;
    self.status = event.active ? before | mask : before & ~mask;
    if (!(self.statusSeen & mask)) {
        self.statusSeen |= mask;
        cp_NotifyListeners(0, false, self.status);
    } else if (self.status != before) {
        cp_NotifyListeners(static_cast<uint8_t>(bit + 1), event.active != 0, self.status);
    }
}

// --- The table

enum Gate : uint8_t {
    GATE_OPEN,
    GATE_KILL = 1,
    GATE_STUN = 2,
    GATE_MUTE = 4,  // the user has muted the radio
    GATE_USUAL = GATE_KILL | GATE_MUTE,
    GATE_DISABLED = GATE_KILL | GATE_STUN,
    GATE_ALL = GATE_KILL | GATE_STUN | GATE_MUTE,
};

struct FunctionRow {
    uint8_t first;  // it holds up to the next row
    Gate closedBy;
    void (*run)(const InputFunctionEvent& event);  // null: it is activity, and no more
};
constexpr FunctionRow functions[] = {
    {INPUT_FN_NONE, GATE_USUAL},
    {INPUT_FN_PRESENCE_1, GATE_OPEN, onPresence},
    {3, GATE_ALL, forward},
    {INPUT_FN_EMERGENCY, GATE_DISABLED, onEmergency},
    {5, GATE_ALL, forward},
    {6, GATE_USUAL, forward},
    {9, GATE_USUAL, tellUserInterface},
    {17, GATE_USUAL},
    {INPUT_FN_TALK_1, GATE_ALL, onTalk},
    {INPUT_FN_OWN_SPEAKER, GATE_USUAL, tellKeys},
    {INPUT_FN_CHANNEL_DOWN, GATE_USUAL, chStep_OnDown},
    {INPUT_FN_CHANNEL_UP, GATE_USUAL, chStep_OnUp},
    {INPUT_FN_CONVENTIONAL, GATE_USUAL, changeMode},
    {INPUT_FN_CHANNEL_RECALL, GATE_USUAL, chStep_OnRecall},
    {INPUT_FN_SELECTOR_FIRST, GATE_USUAL, selLine_OnInput},
    {INPUT_FN_KEYS_BARRED, GATE_USUAL, tellKeys},
    {INPUT_FN_SPEAKER_ON, GATE_USUAL, forceSpeaker<SpeakerForceOn>},
    {INPUT_FN_SPEAKER_OFF, GATE_USUAL, forceSpeaker<SpeakerForceOff>},
    {INPUT_FN_CTS, GATE_KILL},
    {34, GATE_DISABLED, forward},
    {35, GATE_DISABLED},
    {36, GATE_USUAL, forward},
    {38, GATE_USUAL, tellUserInterface},
    {39, GATE_USUAL},
    {40, GATE_ALL},
    {INPUT_FN_LINK_CHANNEL, GATE_USUAL, controlLink<LINK_CONTROL_CHANNEL>},
    {42, GATE_USUAL},
    {INPUT_FN_LINK_KEY, GATE_ALL, controlLink<LINK_CONTROL_KEY>},
    {44, GATE_USUAL, tellUserInterface},
    {48, GATE_USUAL},
    {INPUT_FN_STATUS_FIRST, GATE_USUAL, onStatusBit},
    {63, GATE_USUAL},
};
static_assert(table_IsSortedBy(&FunctionRow::first, functions));

bool isClosed(Gate gate) {
    return (gate & GATE_KILL && radioSvc_IsKilled()) ||
           (gate & GATE_STUN && radioSvc_IsStunnedOrKilled()) ||
           (gate & GATE_MUTE && dbGet_FlagB());
}

}  // namespace

void inFn_Init() {
    startTalkLine<0>();
    startTalkLine<1>();
    supplyLoss_Init();
    startEmergencyLine();
    for (const InputFunction function : {INPUT_FN_PRESENCE_1, INPUT_FN_PRESENCE_2}) {
        const InputLine line = ioFn_FindLineByFunction(function);
        if (line.id != 0)
            presenceOf(function) = line.isActive ? PRESENCE_ACTIVE : PRESENCE_INACTIVE;
    }
    self.reminder.timer = osTimer_CreateEventForTask(PERS_INPUT_REMINDER, TASK_ID_PERS);
}

void inFn_Start() {
    outFn_AnnounceRemoteOutput();
    ioFn_StartInputs();
    self.goesOffLater =
        inFn_HoldIsActive() && std::ranges::count(self.presence, PRESENCE_INACTIVE) != 0;
    const bool isHeld = ioFn_FindLineByFunction(INPUT_FN_CONVENTIONAL).isActive;
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED) {
        // Whoever has chosen the system since stays there until the radio is switched off.
        const bool isOverruled = osTask_HasRestarted() && wasHeldConventional();
        if (isHeld && !isOverruled) changeModeAsLineSays();
        if (!isHeld) keepHeldConventional(false);
    }
    if (sysman_IsNormalOperation() && (wasHeldConventional() || isHeld)) changeModeAsLineSays();
    self.emergency.atStart = EMERGENCY_CANCEL;  // it has been asked for, or refused
    if (sysman_IsNormalOperation() && dbGet_AlertIsOn()) alert_Activate(false);
}

bool inFn_CountsAtStart(InputFunction function) {
    if (isOneOf(function, {INPUT_FN_PRESENCE_1, INPUT_FN_PRESENCE_2})) {
        return !osTask_BootFlagM() && !inFn_HoldIsActive();
    }
    if (function == INPUT_FN_EMERGENCY)
        return !inFn_HoldIsActive() && ioFn_FindCallForHelp().isActive;
    const bool choosesChannel =
        function >= INPUT_FN_CONVENTIONAL && function < INPUT_FN_KEYS_BARRED;
    return !choosesChannel && !isOneOf(function, {3, 5, INPUT_FN_TALK_1, INPUT_FN_TALK_2,
                                                  INPUT_FN_LINK_CHANNEL, INPUT_FN_LINK_KEY});
}

void inFn_Dispatch(const InputFunctionEvent& event) {
    if (event.function >= INPUT_FN_COUNT) {
        sysErr_Record(ERROR_FUNCTION, event.function);
        return;
    }
    const FunctionRow& row =
        *std::prev(std::ranges::upper_bound(functions, event.function, {}, &FunctionRow::first));
    // Of two switches for the same, one has been let go. A selector reads all its lines.
    const bool looksItself = row.run == selLine_OnInput || row.run == onEmergency;
    if (!event.active && !looksItself && ioFn_CountActive(event.function) != 0) return;
    // What began before the radio was disabled would else go on for ever.
    const bool endsSomething = !event.active && row.run != selLine_OnInput;
    if (!endsSomething && isClosed(row.closedBy)) return;
    if (row.run != nullptr) row.run(event);
    actRep_ReportActivity();
}

// A call for help that a restart has interrupted goes on where it was.
bool inFn_RestartSelection() {
    return (!inFn_HelpGoesOn() && chStep_RecallIfActive()) || selLine_Restart();
}

bool inFn_HoldIsActive() {
    return self.emergency.runs || self.emergency.atStart != EMERGENCY_CANCEL;
}

EmergencyRequestCode inFn_HoldState() { return self.emergency.atStart; }
bool inFn_IsCalledLate() { return self.emergency.isLate && kept() != EMERGENCY_CANCEL; }
bool inFn_HelpGoesOn() { return osTask_HasRestarted() && inFn_HoldState() != EMERGENCY_CANCEL; }
bool inFn_HelpWasDirect() {
    return self.emergency.atStart != EMERGENCY_CANCEL && self.emergency.wasDirect;
}
void inFn_HoldOverride() { self.emergency.runs = true; }
void inFn_HoldRelease() { self.emergency.runs = false; }

void inFn_KeepEmergency(const TaskMessageBody& message) {
    if (self.emergency.atStart != EMERGENCY_CANCEL) return;  // it waits for the radio
    const bool runs = sysman_GetModeHandlerIndex() != PERS_MODE_SHUTDOWN &&
                      (sysman_IsNormalOperation() || !powerDown_IsUnderway());
    if (runs) {
        const EmergencyRequestCode wanted = sysman_EmergencyWanted();
        if (wanted != kept()) ioFn_SetCallsAnswered(wanted == EMERGENCY_CANCEL);
        return keep(wanted);
    }
    if (message.id == EmergencyRequest::ID)
        keepRequest(static_cast<const EmergencyRequest&>(message).code);
}

// The display is dark: who presses the key once more wants help all the more.
void inFn_KeepForStart(const EmergencyRequest& request) {
    keepRequest(request.code == EMERGENCY_TOGGLE ? EMERGENCY_START : request.code);
    self.emergency.atStart = kept();
}

void inFn_OnEmergencyOver() {
    if (self.goesOffLater) goOffWithoutDriver();
    if (self.changesModeLater) changeModeAsLineSays();
    selLine_OnEmergencyOver();
    inFn_ReminderArm();  // it hasn't run meanwhile
}

bool inFn_IsDriverPresent() { return presenceOf(INPUT_FN_PRESENCE_2) == PRESENCE_ACTIVE; }

void inFn_ReminderLoad() {
    const uint32_t minutes = paramDb_ReadOr(radio_idleMinutes, 0, 0);
    self.reminder.periodMs = minutes != 0 ? minutes * 60'000 - WARNING_MS : 0;
    inFn_ReminderArm();
}

void inFn_ReminderArm() {
    if (!mayRemind()) return;
    self.reminder.hasWarned = false;
    osTimer_Start(self.reminder.timer, idleMs());
}

void inFn_ReminderExpired() {
    auto& reminder = self.reminder;
    if (!mayRemind() || osTimer_IsRunning(reminder.timer)) return;
    // Whoever is watched over needs the radio, though he touches nothing. Not in a parked car.
    const bool isWatched = alarmMon_IsOn() || alarmMon_IsAlarming();
    if (isWatched && !hal_IsIgnitionOff()) return inFn_ReminderArm();
    if (!reminder.hasWarned) {
        reminder.hasWarned = true;
        pers_Post(PowerDownWarning{.warns = 1, .flag = 1});
        return osTimer_Start(reminder.timer, WARNING_MS);
    }
    if (hal_IsIgnitionOff()) {  // it may come on while the radio goes off
        pers_Post(PowerDownRequest{.reason = POWER_DOWN_IGNITION_OFF});
        return;
    }
    const bool awaitsDriver = presenceOf(INPUT_FN_PRESENCE_2) == PRESENCE_INACTIVE;
    pers_Post(PowerDownRequest{.reason = awaitsDriver ? POWER_DOWN_INACTIVE : POWER_DOWN_USER});
}
