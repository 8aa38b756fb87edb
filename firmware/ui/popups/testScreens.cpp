// The tests of keys, symbols and display that valuePopups.h declares.
#include <algorithm>
#include <utility>

#include "pers/interface/keyMessages.h"
#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/popups/valuePopups.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/widgets.h"
#include "ui/window/draw.h"

namespace {

constexpr uint32_t COUNTER_MS = 1000;
constexpr uint16_t SIGNAL_EMERGENCY_LINE = 0x8059;

struct TestEvent {
    TestEventKind kind;
    uint32_t value;
};

constinit struct {
    PwWindow* keyTest;
    TestEvent history[3];  // the newest first
    bool takesKeys;
    KeySlotMode slotMode;  // when it doesn't

    bool counterShown;
    uint8_t counter;
    SoftTimer* counterTimer;
} self{};

// --- Keys

void nameKey(char* name, size_t size, uint32_t key) {
    constexpr std::pair<UiKey, UiText> names[] = {
        {UI_KEY_LEFT, TEXT_KEY_LEFT},     {UI_KEY_RIGHT, TEXT_KEY_RIGHT},
        {UI_KEY_UP, TEXT_KEY_UP},         {UI_KEY_DOWN, TEXT_KEY_DOWN},
        {UI_KEY_TALK, TEXT_KEY_TALK},     {UI_KEY_EMERGENCY, TEXT_KEY_EMERGENCY},
        {UI_KEY_HOOK, TEXT_KEY_HOOK},     {UI_KEY_LOUDER, TEXT_KEY_LOUDER},
        {UI_KEY_SOFTER, TEXT_KEY_SOFTER},
    };
    const char digit[] = {key_ToDigit(UiKey{key}), 0};
    const auto* named = std::ranges::find(names, key, &std::pair<UiKey, UiText>::first);
    if (named != std::end(names)) {
        uiSvc_GetText(named->second, name, size);
    } else if (key >= UI_KEY_F1 && key <= UI_KEY_ACCESSORY_B) {
        uiText_Format(name, size, "F%u", {key - UI_KEY_F1 + 1});
    } else {
        uiText_Format(name, size, *digit != 0 ? digit : "?%u", {key});
    }
}

bool isRelease(TestEventKind kind) {
    return kind == TEST_KEY_RELEASED || kind == TEST_TALK_RELEASED ||
           kind == TEST_EMERGENCY_RELEASED;
}

void describe(char* line, const TestEvent& event) {
    constexpr const char* positions[] = {"?", "A", "B", "C"};
    char name[POPUP_LINE_SIZE];
    const Wording selector(TEXT_KEY_SELECTOR);
    switch (event.kind) {
        case TEST_EVENT_NONE:
            *line = 0;
            return;
        case TEST_SELECTOR:
            uiText_Format(line, POPUP_LINE_SIZE, "%s %u", {selector.text, event.value});
            return;
        case TEST_SWITCH:
            uiText_Format(
                line, POPUP_LINE_SIZE, "%s %s",
                {selector.text,
                 positions[(event.value & 0x7F) < std::size(positions) ? event.value & 0x7F : 0]});
            return;
        case TEST_KEY_PRESSED:
        case TEST_KEY_RELEASED:
            nameKey(name, sizeof name, event.value);
            break;
        case TEST_TALK_PRESSED:
        case TEST_TALK_RELEASED:
            uiSvc_GetText(
                event.value == TALK_KEY_ACCESSORY ? TEXT_KEY_ACCESSORY_TALK : TEXT_KEY_HEADSET_TALK,
                name, sizeof name);
            break;
        case TEST_EMERGENCY_PRESSED:
        case TEST_EMERGENCY_RELEASED:
            nameKey(name, sizeof name, UI_KEY_EMERGENCY);
            break;
    }
    uiText_Format(line, POPUP_LINE_SIZE, "%s %s",
                  {name, Wording(isRelease(event.kind) ? TEXT_RELEASED : TEXT_PRESSED).text});
}

// Only while the user sees the test: behind a call that covers it he answers, and calls for help.
void takeKeys(bool takes) {
    if (std::exchange(self.takesKeys, takes) == takes) return;
    if (takes) self.slotMode = key_GetSlotMode();
    key_SetSlotMode(takes ? KEY_FUNCTIONS_OFF : self.slotMode);
    uiState_SetKeyTest(takes);
}

bool watchKeys(const PwEvent& event) {
    if (event.kind == PW_EVENT_FOCUS_IN || event.kind == PW_EVENT_FOCUS_OUT) {
        takeKeys(event.kind == PW_EVENT_FOCUS_IN);
    }
    if (!self.takesKeys) return false;
    if (event.kind == PW_EVENT_KEY || event.kind == PW_EVENT_KEY_RELEASE) {
        const UiKey key = widget_Mask25(event.value);
        const bool pressed = event.kind == PW_EVENT_KEY;
        // The key that has opened the test isn't part of it.
        if (!pressed && self.history[0].kind == TEST_EVENT_NONE) return true;
        valuePopup_RecordTestEvent(pressed ? TEST_KEY_PRESSED : TEST_KEY_RELEASED, key);
        if (!pressed && key == UI_KEY_LEFT) screen_Close(event.window);
        return true;
    }
    if (event.kind != PW_EVENT_MESSAGE) return false;
    const TaskMessageBody& message = *event.message;
    if (message.id == SIGNAL_EMERGENCY_LINE) {
        valuePopup_RecordTestEvent(
            osMsg_EventValue(message) ? TEST_EMERGENCY_PRESSED : TEST_EMERGENCY_RELEASED, 0);
        return true;
    }
    if (message.id != TransmitKeyState::ID) return message.id == SIGNAL_CALL_BEGINS;
    const auto& talk = static_cast<const TransmitKeyState&>(message);
    if (talk.source != 0 && (talk.state == KEY_IN_USE || talk.state == KEY_FREE)) {
        valuePopup_RecordTestEvent(
            talk.state == KEY_IN_USE ? TEST_TALK_PRESSED : TEST_TALK_RELEASED, talk.source);
    }
    return talk.source != 0;
}

ScreenAnswer onKeyTestEvent(PwWindow*, PopupEvent event, uint8_t*) {
    if (event != POPUP_DESTROYED) return ANSWER_NONE;
    self.keyTest = nullptr;
    takeKeys(false);
    return ANSWER_QUIET;
}

// --- The status bar's counter

void count() {
    if (self.counterTimer == nullptr) return;
    self.counter = std::max<uint8_t>(self.counter + 1, 1);
    osTimer_Start(self.counterTimer, COUNTER_MS);
    element_RefreshAll();
}

bool closeAtLeftKey(const PwEvent& event) {
    if (event.kind != PW_EVENT_KEY) return event.kind == PW_EVENT_KEY_RELEASE;
    const bool closes = widget_Mask25(event.value) == UI_KEY_LEFT;
    uiEvt_AnswerKey(closes);
    if (closes) screen_Close(event.window);
    return true;
}

bool watchCounter(const PwEvent& event) {
    if (event.kind == PW_EVENT_DESTROY && self.counterTimer != nullptr)
        osTimer_Delete(&self.counterTimer);
    if (event.kind == PW_EVENT_FOCUS_IN || event.kind == PW_EVENT_FOCUS_OUT) {
        self.counterShown = event.kind == PW_EVENT_FOCUS_IN;
        element_RefreshAll();
    }
    return closeAtLeftKey(event);
}

ScreenAnswer stay(PwWindow*, PopupEvent event, uint8_t* levels) {
    return event == POPUP_SCREEN_TIMEOUT ? popup_Answer(ANSWER_QUIET, levels, 0) : ANSWER_NONE;
}

// --- The display

void paintDisplayTest(PwGc& gc) {
    constexpr PwColour bars[] = {{255, 255, 255}, {0, 184, 208}, {248, 220, 0}, {0, 160, 72},
                                 {200, 48, 184},  {0, 96, 200},  {224, 40, 32}, {0, 0, 0}};
    const ScreenDescriptor& screen = screen_Descriptor(gc.window);
    const int width = gc.window->rect.width, barHeight = gc.window->rect.height * 3 / 4;
    const int rest = gc.window->rect.height - barHeight, middle = barHeight + rest / 2;
    screen_FillBackground(gc, screen.colourA);
    for (int i = 0; i < 8; i++) {
        gc.colour = bars[i];
        draw_FillRect(gc, i * width / 8, 0, width / 8 + 1, barHeight);
    }
    disp_SetElementColour(gc, FONT_TEXT, screen.colourB);
    for (const int x : {rest / 2, width - 1 - rest / 2}) draw_Circle(gc, x, middle, rest / 2 - 1);
    widget_DrawCentred(gc, middle - disp_GetFontHeight(gc.font) / 2 + 1,
                       Wording(TEXT_DISPLAY_TEST));
}

bool onDisplayTestEvent(const PwEvent& event) {
    if (event.kind == PW_EVENT_FOCUS_IN) {
        statusBanner_Hide();
        widget_HideSoftKeyBar();
    }
    if (event.kind == PW_EVENT_DESTROY) screen_DestroyWindow(event.window);
    if (screen_IsReturn(event)) Pw_WindowDestroy(event.window);
    return closeAtLeftKey(event);
}

}  // namespace

PwWindow* valuePopup_OpenKeyTest(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    if (self.keyTest != nullptr) return nullptr;
    uiEvt_PostEvent5();
    PwWindow* popup = self.keyTest = popup_CreateWindow(parent, screen, 0, unit);
    PopupRecord& record = popup_GetRecord(popup);
    std::ranges::fill(self.history, TestEvent{});
    popup_SetMode(popup, POPUP_UNTIL_KEY);
    record.text = TEXT_KEY_TEST;
    uiSvc_GetText(TEXT_KEY_TEST, record.heading, sizeof record.heading);
    popup_SetTextById(popup, TEXT_PRESS_KEYS, POPUP_TITLED);
    screen_SetLabelA(popup, LABEL_EXIT);
    widget_StartTimeout();
    screen_SetDescriptorCallback(popup, watchKeys);
    popup_SetCallback(popup, onKeyTestEvent);
    return nullptr;
}

void valuePopup_RecordTestEvent(TestEventKind kind, uint32_t value) {
    if (!self.takesKeys) return;
    widget_StartTimeout();
    if (kind == TEST_EVENT_NONE) return;
    std::shift_right(std::begin(self.history), std::end(self.history), 1);
    self.history[0] = {kind, value};
    popup_ClearLines(self.keyTest);
    for (size_t i = 0; i < std::size(self.history); i++) {
        describe(popup_GetRecord(self.keyTest).lines[std::size(self.history) - 1 - i],
                 self.history[i]);
    }
    uiEvt_Post(EVENT_START, isRelease(kind) ? EVENT_SWITCHED_OFF : EVENT_SWITCHED_ON);
    screen_Redraw(self.keyTest);
}

PwWindow* valuePopup_OpenCounter(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    uiEvt_PostEvent5();
    PwWindow* popup = popup_CreateWindow(parent, screen, 0, unit);
    PopupRecord& record = popup_GetRecord(popup);
    popup_SetMode(popup, POPUP_UNTIL_KEY);
    popup_SetStyle(popup, POPUP_CENTRED);
    record.font = FONT_MEDIUM;
    record.statusBar = true;
    screen_GetMenuLabel(screen, record.lines[0], POPUP_LINE_SIZE);
    screen_SetLabelA(popup, LABEL_BACK);
    self.counter = 1;
    if (self.counterTimer == nullptr) {
        self.counterTimer = osTimer_CreateFunction([] { osMsg_Call<count>(TASK_ID_UIMMI_ENGINE); });
    }
    osTimer_Start(self.counterTimer, COUNTER_MS);
    screen_SetDescriptorCallback(popup, watchCounter);
    popup_SetCallback(popup, stay);
    return nullptr;
}

uint8_t valuePopup_CounterValue() { return self.counterShown ? self.counter : 0; }

PwWindow* valuePopup_OpenDisplayTest(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                     uint32_t unit) {
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, argument, unit);
    screen_FillDescriptor(descriptor, screen);
    PwWindow* window = screen_CreateWindowLike(parent, descriptor, sizeof descriptor);
    screen_SetCallbacks(window, paintDisplayTest, onDisplayTestEvent);
    uiEvt_PostEvent5();
    return window;
}
