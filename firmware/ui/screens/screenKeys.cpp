// Which keys reach the screen with the focus, and which belong to the whole radio.
#include <cstring>

#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/digitEntry.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeKeys.h"
#include "ui/pages/page.h"
#include "ui/popups/dialogs.h"
#include "ui/screens/screen.h"
#include "ui/screens/widgets.h"

namespace {

constexpr uint32_t NO_UNIT = 12;

constinit struct {
    UiKey lastKey = UI_KEY_NONE;
    uint32_t lastKeyUnit = NO_UNIT;
    bool homeKeyFlag;  // the home screen has nothing special for the key: it may be held
    bool awaitsKind;   // the press was kept back: the screen gets the key as tapped or held
} self{};

void send(PwEventKind kind, const KeyEvent& event) {
    Pw_SendKey(screen_GetTopWindow()->root, kind, key_Value(event.key, event.action, event.source));
}

bool homeLeavesFree(UiKey key) {
    if (screen_GetFocusKind() != SCREEN_KIND_HOME) return false;
    if (uiState_IsTrunked()) {
        return home_SoftKeyIsFree(screen_Descriptor(screen_GetTopWindow()), key);
    }
    if (key == UI_KEY_LEFT && mmi_HomeTakesLeftKey()) return false;
    return uiMode_Is0() || uiMode_Is4();
}

void stepVolume(UiKey key) {
    if (key == UI_KEY_LOUDER) {
        widget_LevelUp();
    } else {
        widget_LevelDown();
    }
    popup_Reevaluate();
    key_StartRepeat();
}

// On a trunked system it is the home screen that calls. Lists, entries and the questions about
// groups have their own use for the key, but a number that was invalid isn't dialled once more.
bool leavesTalkKeyToHome(PwWindow* top) {
    for (PwWindow* window = top;; window = window->parent) {
        const ScreenId screen = screen_GetWindowScreenId(window);
        if (screen == SCREEN_KEY_TEST || screen == SCREEN_ALL_GROUPS_ON ||
            screen == SCREEN_ALL_GROUPS_OFF) {
            return false;
        }
        if (screen == SCREEN_DIAL) {
            const DigitEntryRecord& entry = digitEntry_Record(window);
            const bool endsCall = strcmp(entry.digits, "*") == 0;  // and there is none
            const bool hasNumber = entry.length != 0 && !entry.answered && !endsCall;
            return !hasNumber && entry.prefixLength == 0;  // else a text would be lost with it
        }
        const auto kind = screen_GetWindowKind(window);
        if (kind == SCREEN_KIND_MENU || screen == SCREEN_CALL_LOG || screen == SCREEN_DISPLAY_TEST)
            return true;
        if (kind != SCREEN_KIND_POPUP && kind != SCREEN_KIND_DIALOG) return false;
    }
}

void onTalkKey(const KeyEvent& event) {
    home_OnTalkKey();
    if (uiState_Key23Blocked()) return;
    if (uiState_IsTrunked() && uiMode_Is0()) {
        // He talks in its call, of which nobody here knows.
        if (uiState_Emergency() == UI_EMERGENCY_SILENT) return;
        const bool callsRow = screen_GetFocusKind() == SCREEN_KIND_PAGE;
        if (callsRow && !screen_Shows(UI_KEY_RIGHT))
            return uiEvt_RefuseToTalk();  // he read another
        if (leavesTalkKeyToHome(screen_GetTopWindow())) screen_FlushRefresh();
    }
    send(PW_EVENT_KEY, event);
}

void onPress(const KeyEvent& event) {
    const UiKey key = event.key;
    self.awaitsKind = false;
    if (key == UI_KEY_TALK) return onTalkKey(event);
    const bool isLevelKey = key == UI_KEY_LOUDER || key == UI_KEY_SOFTER;
    if (isLevelKey && screen_GetTopScreenId() != SCREEN_KEY_TEST) return stepVolume(key);
    if (!key_IsAllowed(key)) return;
    if (key >= UI_KEY_LEFT && key <= UI_KEY_DOWN) {
        if (!screen_Shows(key)) return uiEvt_PostEvent6();
        self.homeKeyFlag = homeLeavesFree(key);
        if (!self.homeKeyFlag || !uiState_KeyHasHoldAction(key)) key_StartRepeat();
        return send(PW_EVENT_KEY, event);
    }
    self.awaitsKind = key_ScreenTakesKey(key);
    if (!self.awaitsKind) key_SendToFocus(UI_KEY_PRESSED, key);
}

void onRelease(const KeyEvent& event) {
    if (event.key == UI_KEY_TALK || key_IsAllowed(event.key)) send(PW_EVENT_KEY_RELEASE, event);
    if (event.key == UI_KEY_TALK && uiCfg_LastCallMode() == LAST_CALL_BY_TALK_KEY &&
        home_LastCallShown()) {
        home_StartHoldTimer();
    }
    self.lastKey = UI_KEY_NONE;
    widget_StopWaitTimer();
}

// A soft key has acted when it went down; its tap would act again, perhaps on the next screen.
void onTapped(UiKey key) {
    if (!key_IsAllowed(key) || !self.awaitsKind || !key_ScreenTakesKey(key)) return;
    key_SendToFocus(UI_KEY_TAPPED, key);
}

// Whoever calls for help may well hold the talk key too: a hold action isn't barred by that.
void onHeld(UiKey key) {
    if (uiState_KeyHasHoldAction(key) && mmi_GetState() != MMI_SWITCHING_OFF &&
        (uiState_Condition(key) || self.homeKeyFlag)) {
        uiState_HoldAction(key);
    }
    if (key_IsAllowed(key) && key_ScreenTakesKey(key)) key_SendToFocus(UI_KEY_HELD, key);
}

void act(const KeyEvent& event) {
    switch (event.action) {
        case UI_KEY_PRESSED:
            return onPress(event);
        case UI_KEY_RELEASED:
            return onRelease(event);
        case UI_KEY_TAPPED:
            return onTapped(event.key);
        case UI_KEY_HELD:
            return onHeld(event.key);
    }
}

}  // namespace

void key_HandleKeyEvent(const KeyEvent& event) {
    screen_FlushPendingRefresh();
    if (!screen_GetFocusWindow()) {
        sysErr_Record(518, event.key);
        return;
    }
    self.lastKeyUnit = event.unit;
    self.lastKey = event.key;
    // By any other key he means to mend the number, though a popup above it may take no digits.
    PwWindow* const dialled = screen_FindWindow(SCREEN_DIAL);
    if (dialled && event.key != UI_KEY_TALK) digitEntry_Record(dialled).answered = false;
    const bool isShown = screen_Shows(event.key);
    act(event);
    if (isShown) screen_NoteShown();
}

void key_SendToFocus(UiKeyAction action, UiKey key) {
    if (action == UI_KEY_PRESSED) key_StartRepeat();
    send(PW_EVENT_KEY, {.key = key, .action = action});
}

bool key_IsAllowed(UiKey key) {
    return !uiState_UnitInCall() || (key_IsDigit(key) && uiState_CallDigitsEnabled());
}

bool key_ScreenTakesKey(UiKey key) {
    PwWindow* top = screen_GetTopWindow();
    if (screen_GetFocusKind() == SCREEN_KIND_PAGE) {
        return key == UI_KEY_LEFT && screen_GetPrivate<ScreenPage>(top).query.searchFlag;
    }
    return screen_GetFocusKind() == SCREEN_KIND_DIGITS && key_IsDigit(key) &&
           digitEntry_TellsHeldKeys(top);
}

UiKey key_GetLastKey() { return self.lastKey; }
uint32_t key_GetLastKeyUnit() { return self.lastKeyUnit; }
