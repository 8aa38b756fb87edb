#include "ui/home/homeKeys.h"

#include <algorithm>
#include <utility>

#include "pers/interface/trunkNotices.h"
#include "platform/osTimer.h"
#include "trunking/calls/trunkedKeys.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/home/home.h"
#include "ui/home/homeAlt.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeContent.h"
#include "ui/home/homeList.h"
#include "ui/home/homeNames.h"
#include "ui/home/homeStatus.h"
#include "ui/home/homeUnread.h"
#include "ui/pages/groupPages.h"
#include "ui/pages/posPage.h"
#include "ui/screens/screenTable.h"

namespace {

constexpr uint32_t GROUPS_WITH_OPTIONS = 0x1000;

constinit struct {
    HomeAction actionA;
    HomeAction actionB = HOME_OPENS;
    bool lastCallShown;
    SoftTimer* holdTimer;
    bool isForCall;           // the talk key has been pressed while a call was shown
    bool awaitsEnd;           // the talk key has been pressed while a message or a call ended,
    uint32_t awaitingSource;  // that one
    bool awaitingSees;
} self{};

bool showsLastCallByKey() { return uiCfg_LastCallMode() == LAST_CALL_BY_TALK_KEY; }

void openLeftTarget() {
    const ScreenId target = home_Record().params.home.labelATarget;
    if (target == SCREEN_NONE) return uiEvt_PostEvent6();
    uiState_ClearPending();
    if (target == SCREEN_HOME) return;
    if (target == SCREEN_TRUNK_STATUSES && !menu_Screen93Available()) return uiEvt_PostEvent6();

    PwWindow* home = home_Window();
    const uint32_t unit = uiState_GetCurrentUnit();
    if (target == SCREEN_TRUNK_ZONES || target == SCREEN_TRUNK_ZONES_ALONE) {
        const bool ofAnyGroup = target == SCREEN_TRUNK_ZONES_ALONE && names_SideBOffered();
        msgPage_OpenStatus(home, ofAnyGroup ? 0 : HOME_LIST_OF_CURRENT, unit);
    } else if (target == SCREEN_TRUNK_GROUPS) {
        const uint32_t options = uiState_PageFlag105() ? GROUPS_WITH_OPTIONS : 0;
        msgPage_OpenTexts(home, HOME_LIST_OF_CURRENT | options, unit);
    } else if (target == SCREEN_MY_GROUPS) {
        msgPage_OpenMessages(home, 1, unit);
    } else {
        screen_OpenNow(home, target);
    }
    uiEvt_PostEvent5();
}

void openRightTarget() {
    const ScreenId target = home_Record().params.home.labelBTarget;
    uiEvt_AnswerKey(target > SCREEN_HOME);
    if (target > SCREEN_HOME) screen_OpenNow(home_Window(), target);
}

void endCall() {
    uiReq_Control1C15(CALL_CONTROL_END);
    uiEvt_PostEvent5();
}

void uiState_OpenShareMenu() { uiMenu_Options383(uiState_ShareId()); }

void onItemKey(void (*ofUnread)(), void (*ofPosition)()) {
    const HomeContentCode shown = home_GetContentCode();
    uiEvt_AnswerKey(shown == HOME_UNREAD || shown == HOME_POSITION);
    if (shown == HOME_UNREAD) ofUnread();
    if (shown == HOME_POSITION) ofPosition();
}

void callByStyle() {
    const uint32_t style = uiCfg_HomeStyle();
    bool calls = false;
    if (style == HOME_STYLE_LAST_CALL) return call_CallBackLast();
    if (style == HOME_STYLE_ADDRESS) {
        calls = names_CallSideA();
    } else if (style == HOME_STYLE_STORED_NUMBER) {
        char number[32];
        const size_t length = uiState_UnitDialString2(number, sizeof number);
        calls = length != 0;
        if (calls) call_DialText(number, length, true);
    } else if (style > HOME_STYLE_ADDRESS && style <= HOME_STYLE_GROUP) {
        calls = names_CallActive();
    }
    if (!calls) uiEvt_RefuseToTalk();
}

// The first press shows the last call, the second one makes it again.
void offerLastCall(bool elseByStyle) {
    const bool offers = showsLastCallByKey() && !uiState_UnitLastCallEmpty();
    if (offers) {
        self.lastCallShown = true;
        ui_Signal(SIGNAL_REFRESH_HOME);
    }
    if (offers) uiEvt_PostEvent5();
    if (elseByStyle) return callByStyle();
    if (!offers) uiEvt_RefuseToTalk();
}

// The soft key repeats a message too.
void callLastAgain(bool fromKey) {
    const bool wasMessage = uiState_LastCall().status != TRUNK_CATEGORY_CALL;
    if (!uiCfg_CallBackLast() || (fromKey && wasMessage)) return callByStyle();
    call_CallBackLast();
    if (!showsLastCallByKey() || !self.lastCallShown) return;
    home_StopHoldTimer();
    self.lastCallShown = false;
}

void callLastCaller() {
    if (!uiCfg_CallBackParty()) return offerLastCall(true);
    const UiCallRecord& call = uiState_StoredCall();
    const bool isGroup = call.flags & CALL_FLAG_GROUP;
    if (!isGroup && uiCall_PartyName(call.calling)[0] == '\0') return offerLastCall(false);
    call_CallParty(call, isGroup ? TRUNK_CALL_GROUP : 0);
}

void onHoldOver() {
    if (!self.holdTimer || osTimer_IsRunning(self.holdTimer)) return;
    call_EndLastCall(showsLastCallByKey() && screen_GetFocusKind() == SCREEN_KIND_HOME);
    home_StopHoldTimer();
    ui_Signal(SIGNAL_REFRESH_LATE);
}

}  // namespace

void home_SetKeyAction(UiKey key, HomeAction action) {
    if (key == UI_KEY_LEFT) {
        self.actionA = action;
    } else if (key == UI_KEY_RIGHT) {
        self.actionB = action;
    } else {
        sysErr_Record(957, key);
    }
}

void home_SetSoftKeyA(LabelText label, HomeAction action) {
    screen_SetLabelA(home_Window(), label);
    self.actionA = action;
}
void home_SetSoftKeyB(LabelText label, HomeAction action) {
    screen_SetLabelB(home_Window(), label);
    self.actionB = action;
}
void home_ClearSoftKeyA() { home_SetSoftKeyA(LABEL_NONE, HOME_NO_ACTION); }
void home_ClearSoftKeyB() { home_SetSoftKeyB(LABEL_NONE, HOME_NO_ACTION); }

void home_SetSoftKeyADefault() {
    HomeRecord& home = home_Record();
    const LabelText label = menu_LeftKeyDefault(home);
    home_SetSoftKeyA(label,
                     home.params.home.labelATarget > SCREEN_HOME ? HOME_OPENS : HOME_NO_ACTION);
}

LabelText menu_LeftKeyDefault(ScreenDescriptor& home) {
    const struct {
        uint32_t setting;
        bool holds;
        ScreenId target;
        LabelText label;
    } choices[] = {
        {0, true, SCREEN_STORED_CALLS, LABEL_STORED_CALLS},
        {1, true, SCREEN_TRUNK_STATUSES, LABEL_STATUS},
        {3, !names_Present(), SCREEN_MY_GROUPS, LABEL_MY_GROUPS},
        {3, names_SideBOffered(), SCREEN_TRUNK_GROUPS, LABEL_GROUPS},
        {4, names_SideAOffered(), SCREEN_TRUNK_ZONES, LABEL_TRUNKED_ZONES},
        {5, true, SCREEN_HOME, LABEL_HOLD},
        {6, !names_Present(), SCREEN_MY_GROUPS, LABEL_MY_GROUPS},
        {6, names_SideBOffered(), SCREEN_TRUNK_GROUPS, LABEL_GROUPS},
        {7, true, SCREEN_CONTACTS, LABEL_CONTACTS},
        {8, names_SideAOffered(), SCREEN_TRUNK_ZONES_ALONE, LABEL_TRUNKED_ZONES},
    };
    const uint32_t setting = uiSvc_GetSettingB();
    home.params.home.labelATarget = SCREEN_HOME;
    for (const auto& choice : choices) {
        if (choice.setting != setting || !choice.holds) continue;
        home.params.home.labelATarget = choice.target;
        return choice.label;
    }
    return LABEL_NONE;
}

bool home_SoftKeyIsFree(const ScreenDescriptor& home, UiKey key) {
    if (home_GetContentCode() == HOME_NOTICE) return false;
    const bool opensNothing =
        self.actionA == HOME_OPENS && home.params.home.labelATarget == SCREEN_HOME;
    if (key == UI_KEY_LEFT && self.actionA != HOME_NO_ACTION && !opensNothing) return false;
    if (key == UI_KEY_RIGHT && self.actionB > HOME_OPENS) return false;
    return uiMode_Is0() || uiMode_Is4();
}

void home_SoftKeyAction(UiKey key) {
    switch (key == UI_KEY_LEFT ? self.actionA : self.actionB) {
        case HOME_NO_ACTION:
            return;
        case HOME_OPENS:
            return key == UI_KEY_LEFT ? openLeftTarget() : openRightTarget();
        case HOME_ENDS_CALL:
            textStatus_Release();
            return endCall();
        case HOME_REJECTS:
            call_EndParty(false);  // whoever talks now doesn't mean him
            return endCall();
        case HOME_ANSWERS:
            uiReq_Control1C15(CALL_CONTROL_ANSWER);
            return uiEvt_PostEvent5();
        case HOME_DISMISSES:
            return uiEvt_AnswerKey(home_Dismiss());
        case HOME_CALLS:
            uiEvt_PostEvent5();
            return home_CallAction(false);
        case HOME_OPENS_OPTIONS:
            return onItemKey(uiState_OpenCallMenu, uiState_OpenShareMenu);
        case HOME_RESETS_MARKER:
            uiEvt_PostEvent5();
            return home_AckMarker();
        case HOME_LEAVES:
            return onItemKey(uiState_EndPending, [] { uiState_ShowShare(false, 0, ""); });
    }
    sysErr_FatalStop(key);
}

void home_CallKey(uint32_t source, bool seesScreen) {
    if (uiState_HoldIs5()) {
        // He means his group.
        if (uiCall_IsUnseen()) return uiEvt_RefuseToTalk();
        return uiReq_Control1C15(CALL_CONTROL_ANSWER);
    }
    self.isForCall = !uiMode_Is0();
    self.awaitsEnd = self.isForCall && call_IsSending();
    self.awaitingSource = source;
    self.awaitingSees = seesScreen;
    if (uiMode_Is4() && !uiState_TalkPathOpen()) return uiEvt_RefuseToTalk();
    if (!uiMode_Is0()) return;
    // He answers a caller who has just given up, and would talk to the whole group.
    if (uiCall_HasJustRung() && uiState_Emergency() == UI_EMERGENCY_NONE)
        return uiEvt_RefuseToTalk();
    if (source >= KEY_SOURCE_KEYPAD || !(uiState_UnitCallKeyMask() >> source & 1))
        return uiEvt_RefuseToTalk();
    if (txKey_IsBarred(source)) return;  // PERS tells him that
    if (seesScreen || home_GetContentCode() == HOME_EMERGENCY) return home_CallAction(true);
    callByStyle();
}

void home_OnTalkKey() { self.isForCall = false; }

void home_AwaitEnd() { self.awaitsEnd = key_IsTalkKeyDown(); }

void home_OnKeyTooLate() {
    const bool isOver = uiMode_Is0();
    if (isOver && !std::exchange(self.isForCall, false)) return;  // it has begun a call
    home_AwaitEnd();
    if (isOver) home_OnAwaitedEnd();
}

void home_OnAwaitedEnd() {
    if (std::exchange(self.awaitsEnd, false) && key_IsTalkKeyDown())
        home_CallKey(self.awaitingSource, self.awaitingSees);
}

void home_CallAction(bool fromKey) {
    switch (home_GetContentCode()) {
        case HOME_LAST_CALL:
            return callLastAgain(fromKey);
        case HOME_LAST_CALLER:
            return callLastCaller();
        // Whoever talks means his group, whatever else the display tells him.
        case HOME_UNREAD:  // the call log calls the sender back
            return fromKey ? callByStyle() : uiState_OpenCallList();
        case HOME_OWN_NAME:
        case HOME_DIVERTED:
        case HOME_DO_NOT_DISTURB:
        case HOME_SERVICE_NOTE:
        case HOME_EMERGENCY_NOTICE:
            return fromKey ? callByStyle() : offerLastCall(false);
        case HOME_EMERGENCY:
            return call_DialText("*9", 2, false);
        case HOME_LAST_CALL_AS_STYLE:
        case HOME_GROUP:
        case HOME_ZONE_AND_GROUP:
        case HOME_GROUP_AND_ZONE:
        case HOME_ZONE:
        case HOME_STORED_NUMBER:
        case HOME_POSITION:
            return callByStyle();
        case HOME_NOTHING:
        case HOME_OWN_NUMBER:
        case HOME_OWN_NAME_AS_STYLE:
        case HOME_EMPTY:
            return offerLastCall(false);
        case HOME_SEARCHING:
        case HOME_PREEMPTED:
        case HOME_NOTICE:
        case HOME_DISABLED:
            return uiEvt_RefuseToTalk();
    }
}

bool home_Dismiss() {
    constexpr struct {
        HomeContentCode code;
        void (*dismiss)();
    } rows[] = {
        {HOME_LAST_CALL, [] { call_EndLastCall(true); }},
        {HOME_LAST_CALLER, [] { call_EndParty(true); }},
        {HOME_UNREAD, uiState_CloseCallList},
        {HOME_OWN_NAME, home_StopIdleTimer},
        {HOME_SERVICE_NOTE, [] { homeAlt_SetFlag(false); }},
        {HOME_PREEMPTED,
         [] {
             home_SetFlagE(false);
             uiReq_Control1C15(CALL_CONTROL_END);
         }},
        {HOME_EMERGENCY_NOTICE, call_AckNotice},
    };
    for (const auto& row : rows) {
        if (row.code != home_GetContentCode()) continue;
        row.dismiss();
        home_Refresh();
        return true;
    }
    return false;
}

void home_StartHoldTimer(uint32_t leastSeconds) {
    if (uiCfg_HoldSeconds() == 0 || self.holdTimer) return;
    self.holdTimer = osTimer_CreateFunction(home_PostStep<onHoldOver>);
    osTimer_Start(self.holdTimer, std::max(uiCfg_HoldSeconds(), leastSeconds) * 1000);
}
void home_StopHoldTimer() { ui_DeleteTimer(&self.holdTimer); }
bool home_LastCallShown() { return self.lastCallShown; }
void home_ClearLastCallShown() { self.lastCallShown = false; }
