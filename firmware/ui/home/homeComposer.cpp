#include "ui/home/homeComposer.h"

#include <cstring>
#include <utility>

#include "pers/channel/channelSettings.h"
#include "pers/channel/scanControl.h"
#include "pers/interface/keyMessages.h"
#include "pers/records/inbox.h"
#include "storage/config/dbGet.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/entry/digitEntry.h"
#include "ui/entry/msgEntry.h"
#include "ui/entry/partyRequests.h"
#include "ui/home/home.h"
#include "ui/home/homeAlt.h"
#include "ui/home/homeKeys.h"
#include "ui/home/homeList.h"
#include "ui/home/homeRows.h"
#include "ui/home/homeUnread.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/widgets.h"

namespace {

constinit struct {
    HomeContent content;
    UiMode mode;     // when the last job's notice had come
    bool hasRecord;  // of the present call; those by DTMF have none
    bool hasRung;    // that call
    bool showsCaller;
    // The present call is that of an emergency, which it outlasts by a moment. No key has a meaning
    // for it.
    bool callsForHelp;
    bool isUnheard;  // his latest call for help has failed, and is repeated
    ChannelEntry channel = ENTRY_NONE;
} self{};

// --- What it shows

void showName(const char* name, uint32_t number) {
    if (name[0] != '\0') return widget_SetRowA(name);
    char text[UI_TEXT_SIZE];
    widget_SetRowA(
        uiText_Format(text, sizeof text, Wording(TEXT_CHANNEL_NUMBER), {unsigned{number}}));
}

// Whoever talks now means the channel's own group, unless he reads another one.
bool showOtherGroup(ChannelEntry channel) {
    CountedText<99> group;
    if (!profSet_ReadOtherGroup(channel, &group)) return false;
    if (group.length == 0) {
        widget_SetRowBText(TEXT_EVERYBODY);
    } else {
        widget_SetRowB(group.text);
    }
    return true;
}

void showChannel() {
    uiState_SetHomeContent(CONTENT_CHANNEL);
    if (!uiState_HasChannel()) return;
    showName(uiState_Channel().name.text, uiState_Channel().position);
    if (!showOtherGroup(uiState_Channel().entry)) widget_SetRowB(uiState_NameOf(uiState_Zone()));
}

void showScan() {
    const ScanView& scan = uiState_Scan();
    uiState_SetHomeContent(CONTENT_SCAN);
    const NameRecord& main = scan.stands ? scan.channel : scan.listName;
    showName(uiState_NameOf(main), main.number);
    if (showOtherGroup(persScan_AnswerChannel())) return;
    if (scan.stands) return widget_SetRowB(uiState_NameOf(scan.listName));
    widget_SetRowBText(scan.voting ? TEXT_VOTING : TEXT_SCANNING);
}

void showBrowsed() {
    const BrowsedItem& item = uiState_BrowsedItem();
    uiState_SetHomeContent(CONTENT_BROWSED);
    showName(item.text, item.value);
    if (item.list == LIST_ZONES) return widget_SetRowBText(TEXT_NOW_IN_ZONE);
    widget_SetRowB(uiState_NameOf(uiState_Zone()));
}

void showEmergency() {
    uiState_SetHomeContent(CONTENT_EMERGENCY);
    home_Record().emphasis = true;
    widget_SetSingleTextRow(TEXT_EMERGENCY_MODE);
    const UiText hint = self.isUnheard ? TEXT_NOT_DELIVERED : TEXT_EMERGENCY_HINT;
    widget_SetRowBText(uiState_IsTransmitting() ? TEXT_EMERGENCY_SENDING : hint);
    widget_SetLabelA(LABEL_NONE);
    widget_SetLabelB(LABEL_NONE);
    uiState_SetScroll(false, false);
}

void showUnread() {
    uiState_SetHomeContent(CONTENT_UNREAD);
    widget_SetLabelA(LABEL_CLEAR);
    widget_SetLabelB(LABEL_CALL_LOG);
}

void chooseContent() {
    if (uiState_NoticeB()) return showEmergency();
    // Whoever turns the selector during a call sees where he is going.
    if (uiState_UiModeNot0() && !uiState_BrowseAllowed() && !self.callsForHelp) {
        return self.hasRecord ? homeAlt_RowsText() : homeAlt_RowsText115();
    }
    if (homeAlt_RowsActive()) return homeAlt_RowsTextPair();
    if (self.showsCaller) return homeAlt_RowsCallInfo2();
    if (homeAlt_Flag()) return homeAlt_RowsText269();
    if (uiState_ComposeRows()) return showUnread();
    if (uiState_BrowseAllowed()) return showBrowsed();
    if (uiState_Scan().on) return showScan();
    showChannel();
}

// --- Keys

void openTarget(ScreenId target) {
    const bool opens = target > SCREEN_HOME && menu_IsScreenAvailable(target);
    if (!opens) return uiEvt_PostEvent6();
    const bool hasKeyTone = menu_EntrySuppressesEvent5(target);
    if (hasKeyTone) uiEvt_PostEvent5();
    screen_OpenNow(home_Window(), target);
}

void onLeftKey() {
    if (!mmi_HomeTakesLeftKey()) {
        homeList_OnBackKey();
        return openTarget(home_Record().params.home.labelATarget);
    }
    if (!screen_LabelAIsSet(home_Window())) return uiEvt_PostEvent6();
    uiEvt_PostEvent5();
    if (self.content == CONTENT_CALL || self.content == CONTENT_PLACING_CALL)
        return uiState_ControlOn();
    if (self.content == CONTENT_UNREAD) return uiState_CloseCallList();
    if (self.content == CONTENT_SERVICE_NOTE) homeAlt_SetFlag(false);
    if (self.content == CONTENT_TEXT) homeAlt_EndText();
    if (self.content == CONTENT_CALL_INFO) {
        self.showsCaller = false;
        uiReq_Control1C15(CALL_CONTROL_ALERT_SEEN);  // it may ring on behind its speech
        // An alarm has been noted as missed when the speech behind it took its place, or after a
        // minute.
        const uint32_t caller = uiState_Call().calling.number;
        if (uiState_CallIsGroupKind() && caller != 0) recQueue_PostAlarmCleared(caller);
    }
    mmi_ComposeHomeScreen();
}

void onRightKey() {
    const ScreenId target = home_Record().params.home.labelBTarget;
    if (target != SCREEN_HOME || !screen_LabelBIsSet(home_Window())) {
        homeList_OnBackKey();
        return openTarget(target);
    }
    uiEvt_PostEvent5();
    if (self.content == CONTENT_UNREAD) return uiState_OpenCallMenu();
    if (self.content == CONTENT_CALL) return uiState_ControlOff();
    const PartyRecord& caller = uiState_Call().calling;
    mmi_CallBack(caller.number, caller.address.text, uiState_UnitListParam(),
                 uiState_UnitWord656());
    self.showsCaller = false;
    mmi_ComposeHomeScreen();
}

void onScrollKey(UiKey key) {
    const bool down = key == UI_KEY_DOWN;
    if (self.content == CONTENT_UNREAD && uiState_ScrollsUnread()) {
        return down ? uiState_ScrollDown() : uiState_ScrollUp();
    }
    const HomeRecord& home = home_Record();
    if (!home.entryFlag) return uiEvt_PostEvent6();
    const uint32_t setting = home.params.home.conventionalScroll;
    if (setting < HOME_SCROLLS_NOTHING) {
        const ScreenId target = home.params.home.scrollTarget;
        const bool isChoice = target == SCREEN_CHANNELS || target == SCREEN_ZONES;
        if (isChoice) page_SetReadMove(down ? DIRECTION_DOWN : DIRECTION_UP);
        return openTarget(target);
    }
    if (setting == HOME_SCROLLS_NOTHING) return uiEvt_PostEvent6();
    uiState_HideUnread();
    mmi_ForgetTexts();
    homeList_Step(setting == HOME_SCROLLS_ZONES ? LIST_ZONES : LIST_CHANNELS, down ? 1 : -1);
}

void onDigit(uint32_t keyValue) {
    const UiKey key = widget_Mask25(keyValue);
    // A telephone's voice menu asks for digits; star and hash end a call.
    const bool isForLine = uiMode_Is4() && uiState_DirectDial() && key <= UI_KEY_9;
    if (uiState_UnitInCall() || isForLine) {
        screen_OpenNow(home_Window(), SCREEN_SEND_TONES, keyValue);
        return;
    }
    if (uiState_UiModeNot0()) return home_CollectDigit(key);
    const ScreenId entry = home_Record().params.home.entryScreen;
    const bool isNumber = entry != SCREEN_CHANNEL_NUMBER || key <= UI_KEY_9;
    if (entry == SCREEN_NONE || !isNumber || uiState_NoticeB()) return uiEvt_PostEvent6();
    homeList_OnBackKey();
    screen_OpenNow(home_Window(), entry, keyValue);
}

void onKey(uint32_t keyValue) {
    const UiKey key = widget_Mask25(keyValue);
    homeAlt_OnKey();
    if (key == UI_KEY_LEFT) return onLeftKey();
    if (key == UI_KEY_RIGHT) return onRightKey();
    if (key == UI_KEY_UP || key == UI_KEY_DOWN) return onScrollKey(key);
    if (key_IsDigit(key)) return onDigit(keyValue);
    if (key == UI_KEY_TALK) homeList_OnBackKey();  // the user talks on the channel that he sees
}

void onKeyRepeat() {
    const UiKey key = key_GetLastKey();
    const bool browses = self.content == CONTENT_BROWSED && screen_HasFocus(home_Window());
    if (browses && (key == UI_KEY_UP || key == UI_KEY_DOWN)) onScrollKey(key);
}

// --- Calls

void onCall(const CallNotice&) {
    self.hasRecord = !uiCall_IsSignalling();  // that has a screen of its own, and may end unsaid
    self.hasRung = false;
    self.showsCaller = false;
    if (uiState_Call().incoming) return homeAlt_OnCallRecord();
    homeAlt_OnOwnCall();
}

void ring() {
    const UiCallRecord& call = uiState_Call();
    if (uiState_Emergency() == UI_EMERGENCY_SILENT) return;
    const bool isUrgent = uiState_CallIsGroupKind();
    MmiEvent event = isUrgent ? EVENT_EMERGENCY_COMES : EVENT_CALL_COMES;
    if (call.style & CALL_STYLE_RINGS || isUrgent)
        event = isUrgent ? EVENT_EMERGENCY_RINGS : EVENT_RINGS;
    uiEvt_PostLatched(EVENT_START, event);
    screen_MarkCall();
    screen_ScheduleRefresh();
    mmi_RestartIdleTimer();
}

// One that is taken at once, to hear whoever needs help.
void beepForEmergency() {
    if (uiState_Emergency() == UI_EMERGENCY_SILENT) return;
    uiEvt_PostLatched(EVENT_START, EVENT_EMERGENCY_COMES);
    mmi_RestartIdleTimer();
}

// A call that doesn't ring may be one of many in the group: the user keeps his place in the menu.
bool isHiddenByMenu() {
    PwWindow* top = screen_GetTopWindow();
    const ScreenKind kind = screen_GetWindowKind(top);
    const bool isBrief = kind == SCREEN_KIND_POPUP && popup_GetRecord(top).mode == POPUP_TIMED;
    return kind != SCREEN_KIND_HOME && !isBrief && uiState_Emergency() != UI_EMERGENCY_SILENT;
}

void onJob(const JobNotice& job) {
    const JobResult& result = job.result;
    const UiMode former = std::exchange(self.mode, uiState_GetUiMode());
    const bool isOver = result.jobClass == JOB_CLEARED || result.jobClass == JOB_FAILED;
    const bool isReceived = self.hasRecord && uiState_Call().incoming;
    self.callsForHelp = uiState_StartupFlag() && !isReceived;
    self.isUnheard = result.jobClass == JOB_FAILED && uiState_Emergency() != UI_EMERGENCY_NONE;
    if (uiMode_Is0() && former != UI_MODE_IDLE)
        homeAlt_EndCallPopup();  // PTT no longer answers him
    if (uiState_HoldIs5()) {
        self.hasRung = true;
        ring();
    } else {
        uiEvt_StopCurrent();
    }
    if (result.jobClass == JOB_ANSWERED && uiState_Call().incoming) {
        self.showsCaller = true;
        homeAlt_OnCallInfo();
        mmi_RestartIdleTimer();
    } else if (isOver && result.code == JOB_WAITS_FOR_CHANNEL) {
        homeAlt_PopupText35();
    } else if (isOver && result.code == JOB_CALL_TAKEN) {
        // He is answered behind his call.
        self.hasRecord |= self.showsCaller;
        if (former == UI_MODE_IDLE) homeAlt_EndCallPopup();  // it names who has called before
        const bool isUnseen = former == UI_MODE_IDLE && isHiddenByMenu();
        if (isUnseen || uiState_Call().style & CALL_STYLE_POPUP_WHEN_TAKEN) homeAlt_ShowCallPopup();
        // Whoever has answered its ringing would miss a second of what is said.
        const bool isNews = uiState_Call().incoming && !self.hasRung;
        if (isNews && uiState_CallIsGroupKind()) beepForEmergency();
    } else if (result.jobClass == JOB_FAILED && former != UI_MODE_IDLE && !uiCall_IsSignalling() &&
               !self.isUnheard) {
        uiEvt_PopupWithEvent56(TEXT_CALL_FAILED);
    }
    if (uiMode_Is0()) self.hasRecord = false;
    if (former != self.mode && self.hasRecord) homeAlt_OnUiMode();
    mmi_ComposeHomeScreen();
}

void onPresentation() {
    mmi_RestartIdleTimer();
    homeAlt_OnText(*uiState_LastTextMessage());
}

// What has come on another channel: PTT doesn't reach there. A call for help comes back in a
// minute.
void leaveNews() {
    const bool isCall = self.content == CONTENT_CALL_INFO;
    const bool isNews = self.content == CONTENT_UNREAD || self.content == CONTENT_TEXT;
    if (!isCall && (!isNews || uiCfg_KeepsPopups())) return;
    // A call for him alone stays as a missed one, which is returned on its channel.
    const bool isForOthers = uiState_CallIsGroupKind() || (uiState_Call().flags & CALL_FLAG_GROUP);
    if ((isNews || isForOthers) && !uiCfg_KeepsPopups()) uiState_HideUnread();
    mmi_ForgetTexts();
    widget_StartTimeout();
}

// A line at the connector, a computer or a place may have chosen the channel. The user must see
// where he talks now, also behind a scan that has heard a call elsewhere.
void onChannelName(const ChannelName& name) {
    if (!uiState_Scan().on) {
        const ChannelEntry former = std::exchange(self.channel, name.entry);
        const bool isOfOther =
            self.content == CONTENT_CALL_INFO && uiState_Call().channel != name.entry;
        if (isOfOther || (former != ENTRY_NONE && former != name.entry)) leaveNews();
    }
    mmi_ComposeHomeScreen();
}

void onTransmit() {
    if (self.content == CONTENT_EMERGENCY) mmi_ComposeHomeScreen();
}

void onDialAnswer(const DialAnswer& answer) {
    constexpr uint32_t ACCEPTED = 11;
    if (!uiState_MatchesNotice(answer) || answer.result == ACCEPTED) return;
    digitEntry_ShowIdentityResult(answer, screen_GetTopScreenId());
}

constexpr MsgRow messages[] = {
    on<JobNotice::ID, onJob>,
    on<CallNotice::ID, onCall>,
    on<SendOutcome::ID, homeAlt_OnMessage1C17>,
    on<CallPresentation::ID, onPresentation>,
    on<TalkerName::ID, homeAlt_OnTalker>,
    on<ListItemDetail::ID, homeAlt_OnMessage1C29>,
    on<DialAnswer::ID, onDialAnswer>,
    on<TextResult::ID, msgEntry_OnLateResult>,
    on<ToneSendNotice::ID, homeAlt_OnMessage1C4C>,
    on<TransmitNotice::ID, onTransmit>,
    on<ChannelName::ID, onChannelName>,
    on<ZoneName::ID, mmi_ComposeHomeScreen>,
    on<ScanResult::ID, mmi_ComposeHomeScreen>,
    on<ScanDetails::ID, mmi_ComposeHomeScreen>,
    on<ScanState::ID, mmi_ComposeHomeScreen>,
    on<SIGNAL_KEY_REPEAT, onKeyRepeat>,
    on<SIGNAL_TEXT_ALERT_TICK, homeAlt_OnAlertTick>,
    on<SIGNAL_TEXT_ALERT_QUIET_OVER, homeAlt_OnQuietEnd>,
};

}  // namespace

HomeContent uiState_HomeContent() { return self.content; }
void uiState_SetHomeContent(HomeContent content) { self.content = content; }

void mmi_ComposeHomeScreen() {
    HomeRecord& home = home_Record();
    widget_ResetRows();
    home.emphasis = false;
    uiSvc_SetLabelText(menu_LeftKeyDefault267(home), home.labelA);
    widget_SetSoftKeyBDefault();
    const bool scrolls = home.params.home.conventionalScroll != HOME_SCROLLS_NOTHING;
    uiState_SetScroll(scrolls, scrolls);
    chooseContent();
    // Marks beside a text would promise more of it, but the keys leave it for the next channel.
    const bool isText = self.content == CONTENT_TEXT ||
                        (self.content == CONTENT_UNREAD && !uiState_ScrollsUnread());
    if (isText) home.scrollUp = home.scrollDown = false;
    home_DrawRows();
}

bool mmi_HandleHomeEvent(const PwEvent& event) {
    if (event.kind == PW_EVENT_KEY) onKey(event.value);
    if (event.kind == PW_EVENT_MESSAGE) osMsg_Dispatch<messages>(*event.message);
    return true;
}

bool mmi_HomeTakesLeftKey() {
    return self.content != CONTENT_CHANNEL && self.content != CONTENT_SCAN &&
           self.content != CONTENT_BROWSED;
}

void mmi_ForgetTexts() {
    self.showsCaller = false;
    homeAlt_EndText();
}

void mmi_CallBack(uint32_t unit, const char* digits, ChannelEntry channel,
                  ChannelSignalling signalling) {
    if (signalling == CHANNEL_SIGNALS_DMR)
        return screen_SendIdentityShort(channel, unit, REQUESTED_SPEECH, CALL_REQUEST_STARTS);
    DialOptions options{};
    for (const auto& [method, service] : uiState_PartySlots().slots) {
        if (method != DIAL_NO_METHOD && service == DIAL_ADDRESS) options.method = method;
    }
    if (signalling == CHANNEL_SIGNALS_SELCALL) options.method = CHANNEL_CLASS_SELECTIVE_CALL;
    screen_BuildDialRequest(channel, digits, strlen(digits), options);
}

void widget_SetLabelA(LabelText label) {
    screen_SetLabelA(home_Window(), label);
    home_Record().params.home.labelATarget = SCREEN_HOME;
}

void widget_SetLabelB(LabelText label) {
    screen_SetLabelB(home_Window(), label);
    home_Record().params.home.labelBTarget = SCREEN_HOME;
}

void widget_SetSoftKeyBDefault() {
    const ScreenId menu = uiState_IsTrunked() ? SCREEN_TRUNKED_MENU : SCREEN_MAIN_MENU;
    const bool exists = menu_GetUserMenu(menu) != 0;
    widget_SetLabelB(exists ? LABEL_MENU : LABEL_NONE);
    if (exists) home_Record().params.home.labelBTarget = menu;
    if (uiState_IsTrunked()) home_SetKeyAction(UI_KEY_RIGHT, exists ? HOME_OPENS : HOME_NO_ACTION);
}
