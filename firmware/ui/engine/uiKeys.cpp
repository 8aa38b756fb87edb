#include "ui/engine/uiKeys.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include "cp/task/powerDown.h"
#include "hal/controls/boardInputs.h"
#include "hal/controls/ioLoHp.h"
#include "pers/core/activityReport.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osTimer.h"
#include "trunking/calls/trunkedKeys.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/home/home.h"
#include "ui/home/homeList.h"
#include "ui/home/homeNames.h"
#include "ui/popups/valuePopups.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/widgets.h"
#include "ui/window/surface.h"

namespace {

constexpr uint32_t HELD_MS = 1000;
constexpr uint32_t TENTH_MS = 100;
constexpr uint32_t FIRST_REPEAT_MS = 500;
constexpr uint32_t REPEAT_MS = 250;
constexpr uint32_t CHOICE_MS = 250;        // for PERS to take up a channel, a group or a unit
constexpr uint32_t GROUP_CHOICE_MS = 600;  // and a group of a trunked system
constexpr uint8_t CLIENT_KEYS = 2;         // marks what the user interface makes of a talk key
constexpr uint32_t SOURCE_MICROPHONE = 0;

constexpr uint8_t NO_INPUT = 0, EMERGENCY_INPUT = 23;
constexpr UiKey digit(uint32_t value) { return UiKey{UI_KEY_0 + value}; }

struct KeyRow {
    uint8_t code;   // in a KeyPress
    uint8_t input;  // of the board
    UiKey key;
};
constexpr KeyRow keys[] = {
    {0, NO_INPUT, UI_KEY_TALK},
    {1, NO_INPUT, UI_KEY_HOOK},
    {2, EMERGENCY_INPUT, UI_KEY_EMERGENCY},
    {3, 15, UI_KEY_UP},
    {4, 16, UI_KEY_DOWN},
    {5, 13, UI_KEY_LEFT},
    {6, 14, UI_KEY_RIGHT},
    {7, 19, UI_KEY_F1},
    {8, 20, UI_KEY_F2},
    {9, NO_INPUT, UI_KEY_LOUDER},
    {10, NO_INPUT, UI_KEY_SOFTER},
    {11, 2, digit(0)},
    {12, 3, digit(1)},
    {13, 4, digit(2)},
    {14, 5, digit(3)},
    {15, 6, digit(4)},
    {16, 7, digit(5)},
    {17, 8, digit(6)},
    {18, 9, digit(7)},
    {19, 10, digit(8)},
    {20, 11, digit(9)},
    {21, 1, UI_KEY_STAR},
    {22, 12, UI_KEY_HASH},
    {30, 17, UI_KEY_F3},
    {31, 18, UI_KEY_F4},
    {32, 21, UI_KEY_ACCESSORY_A},
    {33, 22, UI_KEY_ACCESSORY_B},
};
static_assert(table_IsSortedBy(&KeyRow::code, keys));

// The time for which a key is down. The emergency key has one of its own: no other key can spoil
// it.
struct Hold {
    const KeyRow* row;  // null: none is timed
    SoftTimer* timer;
};

constinit struct {
    uint32_t down;                        // a bit for each UiKey
    uint32_t held;                        // the same
    uint8_t talkKeys;                     // a bit for each source
    uint32_t holders[KEY_SOURCE_KEYPAD];  // of each source, a bit for each host
    SoftTimer* choice;
    uint8_t choosing;  // a bit for each talk key that waits until the choice is made
    Hold holds[2];
    std::optional<bool> asksForHelp;  // the emergency key, or for its end; empty: it is under test
    SoftTimer* tenths;
    SoftTimer* repeat;
    bool repeats;
    bool selectorKnown;
    uint32_t turns;       // of the selector, as the board tells them
    uint32_t turnsTaken;  // by the home screen
    KeySlotMode slotMode = KEY_FUNCTIONS_ON;
    bool (*slotHandler)(UiKey key);
} self{};

// --- The board

void onInput(uint32_t input, bool released) {  // in PERS or IO_LO_HP
    if (input == INPUT_IGNITION) {
        if (released) return osMsg_Call<powerDown_OnIgnition>(TASK_ID_PERS);
        return pers_Post(PowerDownRequest{.reason = POWER_DOWN_IGNITION_OFF});
    }
    const KeyRow* row = std::ranges::find(keys, input, &KeyRow::input);
    if (input != NO_INPUT && row != std::end(keys)) ioLoHp_PostKey(!released, row->code);
}

void stepBySelector(int16_t steps, uint8_t position) {
    const PwEventScope scope;
    valuePopup_RecordTestEvent(TEST_SELECTOR, position);
    if (mmi_GetState() != MMI_OPERATING || self.slotMode == KEY_FUNCTIONS_OFF) return;
    mmi_RestartIdleTimer();
    homeList_PostSteps(steps);
}
void onTurnTaken() { self.turnsTaken++; }
void onTurn(int16_t steps, uint8_t position) {
    stepBySelector(steps, position);
    osMsg_Call<onTurnTaken>(TASK_ID_UIMMI_ENGINE);  // behind the step
}

void onSelector(uint32_t channel, uint8_t position, SelectorDirection direction, uint8_t steps) {
    if (channel != SELECTOR_ROTARY) return;
    // The first report only says where it stands.
    if (!std::exchange(self.selectorKnown, true) || direction == SELECTOR_SET) return;
    // The question whether he is well leaves the display with it.
    pers_Post(AlarmState{.code = ALARM_USER_IS_THERE});
    osMsg_Call<actRep_ReportActivity>(TASK_ID_PERS);
    const auto signedSteps = static_cast<int16_t>(direction == SELECTOR_UP ? steps : -steps);
    self.turns++;
    osMsg_Call<onTurn>(TASK_ID_UIMMI_ENGINE, signedSteps, position);
}

// --- The function keys

void toggle(RadioFunction function) { uiReq_Function(function, !uiState_FunctionIsOn(function)); }

void openCallLog() {
    if (screen_GetTopScreenId() == SCREEN_CALL_LOG) return uiEvt_PostEvent6();
    screen_FlushRefresh();
    screen_OpenNow(nullptr, SCREEN_CALL_LOG);
    uiEvt_PostEvent5();
}

bool runFunction(UiKey key) {
    if (key < UI_KEY_F1 || key > UI_KEY_F4 || self.slotMode == KEY_FUNCTIONS_OFF) return false;
    if (screen_Descriptor(screen_GetTopWindow()).takesFunctionKeys) return false;
    const bool trunked = uiState_IsTrunked();
    if (key == UI_KEY_F1 && !trunked) {
        toggle(FUNCTION_MONITOR_HELD);
    } else if (key == UI_KEY_F2) {
        uiReq_Scanning(trunked ? !uiState_FunctionIsOn(FUNCTION_ALL_GROUPS) : !uiState_Scan().on);
    } else if (key == UI_KEY_F3) {
        toggle(FUNCTION_LOW_POWER);
    } else if (key == UI_KEY_F4) {
        openCallLog();
    } else {
        uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
    }
    return true;
}

// --- To the screens

void deliver(UiKey key, UiKeyAction action, uint32_t source = KEY_SOURCE_KEYPAD) {
    if (!screen_IsUiRunning() || mmi_GetState() == MMI_SWITCHING_OFF) return;
    if (action == UI_KEY_RELEASED) widget_StartTimeout();  // a screen may choose another time
    if (action == UI_KEY_PRESSED && uiState_Emergency() != UI_EMERGENCY_SILENT) disp_LightUp();
    if (mmi_GetState() != MMI_OPERATING) return;
    if (action == UI_KEY_PRESSED) {
        const auto handler = std::exchange(self.slotHandler, nullptr);
        if ((handler && handler(key)) || runFunction(key)) return;
        // A short press of the emergency key is a mistake or the start of a long one.
        if (key == UI_KEY_EMERGENCY && self.slotMode == KEY_FUNCTIONS_ON) return;
    }
    key_HandleKeyEvent({key, action, uiState_GetCurrentUnit(), source});
}

void tell(const KeyRow& row, UiKeyAction action) {
    pers_Post(KeyPressRecord{.pressKind = action, .key = row.code});
    osMsg_Call<actRep_ReportActivity>(TASK_ID_PERS);
}

void act(const KeyRow& row, UiKeyAction action) {
    tell(row, action);
    deliver(row.key, action);
}

// --- Talk keys

// On a trunked system popups let the key through to it.
const PwWindow* screenThatCalls() {
    const PwWindow* window = screen_GetTopWindow();
    while (uiState_IsTrunked() && screen_GetWindowKind(window) == SCREEN_KIND_POPUP)
        window = window->parent;
    return window;
}

// A barred one calls nobody whom a list or a number there names. PERS tells its user. The home
// screen asks by itself, since the key also answers calls there.
bool isBarredOnScreen(uint32_t source) {
    return uiState_IsTrunked() && txKey_IsBarred(source) &&
           screenThatCalls() != screen_GetDefaultWindow();
}

// Whoever has just turned the selector talks where that leads.
bool stepsOnHomeScreen() {
    if (!screen_IsUiRunning() || mmi_GetState() != MMI_OPERATING) return false;
    return sel_ReportNow(SELECTOR_ROTARY) || self.turns != self.turnsTaken ||
           homeList_IsChoosing() || home_SeekZoneNow();
}

// Here the key also says whom the user talks to, and PERS must know that before it transmits:
// else words that are meant for one unit go to the whole group.
bool talkKeyChoosesParty() {
    if (!screen_IsUiRunning() || mmi_GetState() != MMI_OPERATING) return false;
    constexpr ScreenId screens[] = {SCREEN_CHANNELS, SCREEN_ZONES, SCREEN_CALL_UNIT,
                                    SCREEN_CALL_GROUP, SCREEN_DIAL_UNIT};
    // A page of zones or groups with a purpose asks whom a text goes to, say.
    constexpr uintptr_t PURPOSE = 0xFF;
    const PwWindow* caller = screenThatCalls();
    const ScreenId screen = screen_GetWindowScreenId(caller);
    if (screen == SCREEN_TRUNK_ZONES || screen == SCREEN_TRUNK_GROUPS)
        return (screen_GetOpenArg(caller) & PURPOSE) == 0;
    // Where groups have no names, the home screen's list of them says which one he talks to.
    if (screen == SCREEN_MY_GROUPS) return !names_Present() && screen_GetOpenArg(caller) != 0;
    return std::ranges::count(screens, screen) != 0;
}

void keyTransmitter(uint32_t source, bool pressed) {
    if (pressed && uiState_HasFlag(UI_FLAG_KEY_TEST)) return;
    pers_PostFor({baseLib_OwnUnitAddress(), CLIENT_KEYS},
                 TransmitKey{.pressed = pressed, .source = source});
}

void onChoiceMade() {
    if (osTimer_IsRunning(self.choice)) return;  // another key has been pressed meanwhile
    const unsigned pressed = std::exchange(self.choosing, 0) & self.talkKeys;
    if (pressed == 0) return;
    for (uint32_t source = 0; source < KEY_SOURCE_KEYPAD; source++) {
        if (pressed >> source & 1) keyTransmitter(source, true);
    }
    // On a trunked system it is the home screen that calls the group, once that is the chosen one.
    if (uiState_IsTrunked() && screenThatCalls() == screen_GetDefaultWindow())
        deliver(UI_KEY_TALK, UI_KEY_PRESSED, static_cast<uint32_t>(std::countr_zero(pressed)));
}

void keyAfterChoice(uint32_t source) {
    if (!self.choice)
        self.choice =
            osTimer_CreateFunction([] { osMsg_Call<onChoiceMade>(TASK_ID_UIMMI_ENGINE); });
    self.choosing = static_cast<uint8_t>(self.choosing | 1 << source);
    osTimer_Start(self.choice, uiState_IsTrunked() ? GROUP_CHOICE_MS : CHOICE_MS);
}

// The accessory's key, a foot switch and an application are one source. Whoever lets go doesn't cut
// off another one who still talks.
bool isHeldByOthers(uint32_t source, bool pressed, uint8_t host) {
    const uint32_t holder = 1u << host % 32;
    uint32_t& holders = self.holders[source];
    holders = pressed ? holders | holder : holders & ~holder;
    return !pressed && holders != 0;
}

bool seesDisplay(uint8_t host) {
    return host != TALK_HOST_APPLICATION && host != TALK_HOST_TERMINAL &&
           host != TALK_HOST_REMOTE_MONITOR;
}

// The key of somebody who doesn't see the display neither calls whom a list or a number there
// names, nor closes what the user writes.
bool passesScreens() {
    if (mmi_GetState() != MMI_OPERATING) return false;
    return uiState_IsTrunked() || screen_GetFocusKind() != SCREEN_KIND_HOME;
}

void talk(uint32_t source, bool pressed, uint8_t host, bool sees) {
    if (!mmi_IsInOperation()) return;
    // PERS records a source that doesn't exist.
    if (source >= KEY_SOURCE_KEYPAD) return keyTransmitter(source, pressed);
    if (isHeldByOthers(source, pressed, host)) return;
    const bool turns = pressed && stepsOnHomeScreen();
    const bool isBlind = pressed && !turns && !sees && passesScreens();
    if (turns || (pressed && !isBlind && talkKeyChoosesParty())) {
        keyAfterChoice(source);
    } else {
        keyTransmitter(source, pressed);
    }
    const auto bit = static_cast<uint8_t>(1 << source);
    self.talkKeys = pressed ? self.talkKeys | bit : self.talkKeys & ~bit;
    const UiKeyAction action = pressed ? UI_KEY_PRESSED : UI_KEY_RELEASED;
    tell(keys[0], action);
    if (pressed && isBarredOnScreen(source)) return;
    // On a trunked system the home screen calls once the group is chosen. Elsewhere the step that
    // is on its way leads there, and no row of a list is meant.
    if (turns && (uiState_IsTrunked() || !homeList_IsChoosing())) return;
    if (!isBlind) return deliver(UI_KEY_TALK, action, source);
    if (uiState_IsTrunked()) home_CallGroup(source);
}

void onTalkRequest(const TalkRequest& request) {
    const uint8_t host = request.senderHost;
    if (host == CLIENT_KEYS) return;
    talk(request.source, request.released == 0, host, seesDisplay(host));
    // Or he would think that he is still heard. By another key he is.
    if (request.isCutOff && !key_IsTalkKeyDown()) uiEvt_PopupWithEvent56(TEXT_CANNOT_TRANSMIT);
}

// --- All other keys

// While the radio starts, is updated or goes down no screen takes keys. PERS keeps a call for help
// until it can be made.
bool isBetweenServices() {
    const MmiState state = mmi_GetState();
    return state == MMI_WELCOME || state == MMI_FAULT || state == MMI_SWITCHING_OFF;
}

// For how long somebody who asks for help has held the emergency key, until that is long enough. A
// restart doesn't make him begin anew.
uint8_t& tenthsHeld() { return osTask_PersistRecord().emergencyKeyTenths; }
void countTenths() {
    if (!self.tenths) self.tenths = osTimer_CreateFunction([] { tenthsHeld()++; });
    osTimer_StartPeriodic(self.tenths, TENTH_MS);
}
void forgetTenths() {
    if (self.tenths) osTimer_Stop(self.tenths);
    tenthsHeld() = 0;
}

void onHeld(uintptr_t index) {
    const PwEventScope scope;
    Hold& hold = self.holds[index];
    if (!hold.row || osTimer_IsRunning(hold.timer)) return;  // released or pressed again meanwhile
    const KeyRow& row = *std::exchange(hold.row, nullptr);
    if (row.key == UI_KEY_EMERGENCY) forgetTenths();
    self.held |= 1u << row.key;
    act(row, UI_KEY_HELD);
    if (row.key == UI_KEY_EMERGENCY && isBetweenServices())
        pers_Post(EmergencyRequest{.code = EMERGENCY_START});
}
void postHeld(const uintptr_t* index) { osMsg_Call<onHeld>(TASK_ID_UIMMI_ENGINE, *index); }

void press(const KeyRow& row) {
    const uintptr_t index = row.key == UI_KEY_EMERGENCY;
    Hold& hold = self.holds[index];
    if (!hold.timer) hold.timer = osTimer_CreateCallbackArg(postHeld, index);
    hold.row = &row;
    uint32_t ms = HELD_MS;
    if (row.key == UI_KEY_EMERGENCY) {
        // A call may cover the key test while the key is down.
        self.asksForHelp.reset();
        if (self.slotMode == KEY_FUNCTIONS_ON)
            self.asksForHelp = uiState_Emergency() == UI_EMERGENCY_NONE;
        if (self.asksForHelp == true) {
            ms -= std::min(tenthsHeld() * TENTH_MS, HELD_MS - TENTH_MS);
            countTenths();
        }
    }
    osTimer_Start(hold.timer, ms);
    self.down |= 1u << row.key;
    self.held &= ~(1u << row.key);
    widget_StopWaitTimer();
    act(row, UI_KEY_PRESSED);
}

void release(const KeyRow& row) {
    Hold& hold = self.holds[row.key == UI_KEY_EMERGENCY];
    if (hold.row == &row) {
        hold.row = nullptr;
        osTimer_Stop(hold.timer);
        if (row.key == UI_KEY_EMERGENCY) forgetTenths();
    }
    self.down &= ~(1u << row.key);
    widget_StopWaitTimer();
    if (!(self.held >> row.key & 1)) act(row, UI_KEY_TAPPED);
    act(row, UI_KEY_RELEASED);
}

void onKeyPress(const KeyPress& message) {
    const KeyRow* row = std::ranges::find(keys, message.key, &KeyRow::code);
    if (row == std::end(keys)) return;
    if (row->key == UI_KEY_TALK)
        return talk(SOURCE_MICROPHONE, message.pressed, message.senderHost, true);
    const bool isDown = self.down >> row->key & 1;
    if (message.pressed && isDown) release(*row);  // its release has been lost
    if (message.pressed) return press(*row);
    if (isDown) release(*row);
}

void onRepeat(const TaskMessageBody& signal) {
    if (!self.repeats || !screen_IsUiRunning()) return;
    osTimer_Start(self.repeat, REPEAT_MS);
    screen_ForwardSignal(signal);
}

constexpr MsgRow messages[] = {
    on<KeyPress::ID, onKeyPress>,
    on<TalkRequest::ID, onTalkRequest>,
    on<SIGNAL_KEY_REPEAT, onRepeat>,
};

}  // namespace

void key_Start() {
    inp_SetListener(onInput);
    // Whoever calls for help doesn't notice that the radio has started under his finger. A button
    // that is down counts as an inactive input.
    const bool isDown = periph_InputTest(EMERGENCY_INPUT) == INPUT_INACTIVE;
    if (!isDown || !osTask_HasRestarted()) tenthsHeld() = 0;
    if (isDown) onInput(EMERGENCY_INPUT, false);
    sel_SetListener(onSelector);
}

bool key_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
void key_TurnSelector(int16_t steps) {
    osMsg_Call<stepBySelector>(TASK_ID_UIMMI_ENGINE, steps, uint8_t{0});
}
bool key_IsTalkKeyDown() { return self.talkKeys != 0; }
bool key_AwaitsChoice() { return (self.choosing & self.talkKeys) != 0; }
void key_ForgetHolders(uint32_t source) {
    if (source < KEY_SOURCE_KEYPAD) self.holders[source] = 0;
}

void key_StartRepeat() {
    if (!self.repeat) self.repeat = osTimer_CreateEvent(SIGNAL_KEY_REPEAT);
    self.repeats = true;
    osTimer_Start(self.repeat, FIRST_REPEAT_MS);
}

void widget_StopWaitTimer() {
    if (std::exchange(self.repeats, false)) osTimer_Stop(self.repeat);
}

bool uiState_KeyHasHoldAction(UiKey key) {
    return key == UI_KEY_EMERGENCY && self.slotMode == KEY_FUNCTIONS_ON;
}
bool uiState_Condition(UiKey key) { return uiState_KeyHasHoldAction(key); }
void uiState_HoldAction(UiKey key) {
    if (key != UI_KEY_EMERGENCY) return;
    // Somebody else may have called for help while the key was held, or have ended his call.
    if (self.asksForHelp != (uiState_Emergency() == UI_EMERGENCY_NONE)) return;
    pers_Post(EmergencyRequest{.code = EMERGENCY_TOGGLE});
}

void key_SetSlotMode(KeySlotMode mode) { self.slotMode = mode; }
KeySlotMode key_GetSlotMode() { return self.slotMode; }
void key_SetSlotHandler(bool (*handler)(UiKey key)) { self.slotHandler = handler; }
