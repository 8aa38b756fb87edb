#include "ui/home/homeAlt.h"

#include <cstring>
#include <utility>

#include "platform/BaseLibrary/numbers.h"
#include "platform/osTimer.h"
#include "storage/config/dbGet.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiNotices.h"
#include "ui/engine/uiRequests.h"
#include "ui/entry/partyRequests.h"
#include "ui/home/home.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeRows.h"
#include "ui/pages/statusPages.h"
#include "ui/popups/popup.h"

namespace {

constexpr uint32_t TEXT_MS = 10'000;
constexpr uint32_t BLINK_ON_MS = 1200;
constexpr uint32_t BLINK_OFF_MS = 800;
constexpr uint16_t BLINK_TICKS = 9;
constexpr uint32_t QUIET_MS = 20'000;

struct TypeText {
    CallType type;
    UiText text;
};
constexpr TypeText typeTexts[] = {
    {CALL_TYPE_EMERGENCY, TEXT_EMERGENCY_CALL_FROM},
    {CALL_TYPE_GROUP, TEXT_GROUP_CALL_FROM},
    {CALL_TYPE_PRIORITY, TEXT_PRIORITY_CALL_FROM},
    {CALL_TYPE_BROADCAST, TEXT_GROUP_CALL_FROM},
    {CALL_TYPE_INDIVIDUAL, TEXT_INDIVIDUAL_CALL_FROM},
    {CALL_TYPE_SECOND_ADDRESS, TEXT_INDIVIDUAL_CALL_FROM},
    {CALL_TYPE_ALL, TEXT_BROADCAST_FROM},
    {CALL_TYPE_GROUP_EMERGENCY, TEXT_EMERGENCY_CALL_FROM},
};

using Row = char[99];

constinit struct {
    Row rowA;
    Row rowB;
    Row infoX;
    Row infoY;
    bool rowsActive;
    bool hasTalker;  // row A names him
    bool popupNamesTalker;
    bool goesWithSpeech;  // the rows are of somebody's whose DMR call isn't shown
    bool flag;

    bool textShown;
    bool blinking;
    bool blinkPhase;  // the word is lit
    bool stopRequested;
    uint16_t blinkCount;
    Row savedRowA;
    bool channelIsBusy;
    SoftTimer* alertTimer;
    SoftTimer* quietTimer;
} self{};

void set(Row& row, const char* text) { baseLib_StrlcpyUtf8(row, text, sizeof row); }
void set(Row& row, UiText text) { uiSvc_GetText(text, row, sizeof row); }

// A sequence of tones has the radio's own number in it, too, and perhaps a status behind that.
void cutOwnNumber(char* sequence, const char* own) {
    constexpr size_t MOST_STATUS_DIGITS = 2;
    const size_t length = strlen(own);
    if (length == 0) return;
    if (strncmp(sequence, own, length) == 0 && sequence[length] == '-') {
        const char* called = sequence + length + 1;
        memmove(sequence, called, strlen(called) + 1);
        return;
    }
    for (char* dash = strchr(sequence, '-'); dash; dash = strchr(dash + 1, '-')) {
        const char* part = dash + 1;
        const size_t digits = strcspn(part, "-");
        if (strncmp(part, own, length) != 0 || digits > length + MOST_STATUS_DIGITS) continue;
        const char* rest = part + digits;
        if (strlen(rest) <= 1 + MOST_STATUS_DIGITS) rest = "";
        memmove(dash, rest, strlen(rest) + 1);
        return;
    }
}

// In an emergency it matters who needs help, not which group he has called.
void setParty(Row& row, const UiCallRecord& call) {
    const bool toGroup = (call.flags & CALL_FLAG_GROUP) && !uiState_CallIsGroupKind();
    set(row, uiCall_PartyName(toGroup ? call.called : call.calling));
    if (row[0] == '\0') set(row, TEXT_UNKNOWN_CALLER);
}

// A status that has no name doesn't say that somebody needs help.
const char* statusOf(const UiCallRecord& call) {
    const char* status = uiState_NameOf(call.slot);
    const bool isNamed = strcmp(status, call.slot.shortName.text) != 0;
    return isNamed || !uiState_CallIsGroupKind() ? status : "";
}

UiText textOfType(uint32_t type) {
    for (const TypeText& row : typeTexts) {
        if (row.type == type) return row.text;
    }
    return TEXT_CALL_FROM;
}

bool alertRuns() { return self.alertTimer && osTimer_IsRunning(self.alertTimer); }

void startAlertTimer(uint32_t ms) {
    if (!self.alertTimer) self.alertTimer = osTimer_CreateEvent(SIGNAL_TEXT_ALERT_TICK);
    osTimer_Start(self.alertTimer, ms);
}

// In row A. Whoever needs help stands in row B already.
void nameTalker(const char* name) {
    if (uiState_CallIsGroupKind() && strcmp(name, self.rowB) == 0) {
        return set(self.rowA, TEXT_EMERGENCY_CALL_FROM);
    }
    set(self.rowA, name);
}

// Also in the popup that has told of the call over another screen.
void setTalker(const char* name) {
    self.hasTalker = true;
    const bool isAmongTwo = !(uiState_Call().flags & CALL_FLAG_GROUP);
    if (isAmongTwo && strcmp(name, self.rowB) == 0) return;
    nameTalker(name);
    PwWindow* popup = screen_FindWindow(SCREEN_CALL_TAKEN);
    if (!popup || !self.popupNamesTalker) return;
    popup_SetLine(popup, 0, name);
    screen_Redraw(popup);
}

void showInCall(const CallPresentation& text) {
    const char* caller = uiState_NameOf(text.caller);
    const char* status = uiState_NameOf(text.slot);
    if (caller[0] == '\0') return;
    self.rowsActive = true;
    // The group stays, under who talks.
    if (uiState_UiModeNot0() && uiState_SelectionMode()) return setTalker(caller);
    if (status[0] != '\0' || !uiState_UiModeIs1()) set(self.rowA, status[0] != '\0' ? caller : "");
    set(self.rowB, status[0] != '\0' ? status : caller);
}

void showForAWhile(const CallPresentation& text, bool isAlarm) {
    if (!isAlarm || text.flag) homeAlt_StopQuietTimer();
    // The alarm is more important, but what its caller says behind it, too.
    if (alertRuns() && self.blinking && !isAlarm) return uiEvt_Post(EVENT_STOP, EVENT_TEXT_ALERT);
    if (text.caller.name.text[0] == '\0') return;
    self.rowsActive = self.textShown = true;
    self.stopRequested = false;
    if (!uiState_UiModeIs1()) set(self.rowA, "");
    set(self.rowB, text.caller.name.text);
    self.blinking = self.blinkPhase = isAlarm && !homeAlt_QuietTimerRunning();
    if (!self.blinking) return startAlertTimer(TEXT_MS);
    set(self.savedRowA, self.rowA);
    set(self.rowA, TEXT_ALERT);
    self.blinkCount = BLINK_TICKS;
    uiEvt_Post(EVENT_START, EVENT_TEXT_ALERT, uiState_Emergency() == UI_EMERGENCY_SILENT);
    screen_ScheduleRefresh();
    startAlertTimer(BLINK_ON_MS);
}

void showPair(const char* caption, const char* main) {
    widget_SetRowA(caption, ROW_CAPTION);
    widget_SetRowB(main);
}

}  // namespace

void homeAlt_OnCallRecord() {
    const UiCallRecord& call = uiState_Call();
    const bool showsParty = call.style & CALL_STYLE_SHOWS_PARTY;
    homeAlt_EndText();
    self.hasTalker = false;
    set(self.rowA,
        call.source == STATUS_KIND_ALERT ? TEXT_CALL_ALERT_FROM : textOfType(call.callType));
    set(self.rowB, statusOf(call));
    if (showsParty) setParty(self.rowB[0] != '\0' ? self.rowA : self.rowB, call);
    if (self.rowB[0] == '\0')
        set(self.rowA, uiState_CallIsGroupKind() ? TEXT_INCOMING_EMERGENCY : TEXT_INCOMING_CALL);
    mmi_ComposeHomeScreen();
}

void homeAlt_OnOwnCall() {
    homeAlt_EndText();
    self.hasTalker = false;
    set(self.rowA, TEXT_PLACING_CALL);
    set(self.rowB, uiCall_GetPeerText());
    cutOwnNumber(self.rowB, uiState_Call().calling.address.text);
    const uint32_t number = uiState_Call().called.number;
    if (self.rowB[0] == '\0' && number != 0)
        baseLib_U32ToDecimalString(number, self.rowB, sizeof self.rowB);
    homeAlt_OnUiMode();
    mmi_ComposeHomeScreen();
}

void homeAlt_OnUiMode() {
    const UiCallRecord& call = uiState_Call();
    if (!call.incoming) {
        const UiText stands = call.flags & CALL_FLAG_GROUP ? TEXT_GROUP_CALL_FROM : TEXT_IN_CALL;
        if (uiMode_Is4() && !self.hasTalker) set(self.rowA, stands);
        return;
    }
    if (!uiState_SelectionMode()) return;
    const CallPresentation* text = uiState_LastTextMessage();
    const uint32_t type = call.callType;
    if (type == CALL_TYPE_GROUP || type == CALL_TYPE_ALL || type == CALL_TYPE_GROUP_EMERGENCY) {
        if (!text) return;
        set(self.rowA, uiState_NameOf(text->caller));
        if (strcmp(self.rowA, self.rowB) == 0) {
            // The call replaced another one: his name came first, and would stay after the call.
            setParty(self.rowB, call);
            nameTalker(uiState_NameOf(text->caller));
            self.rowsActive = self.textShown;
        }
    } else if (type == CALL_TYPE_EMERGENCY) {
        if (text) set(self.rowB, uiState_NameOf(text->caller));
    } else if ((type == CALL_TYPE_ORDINARY || type == CALL_TYPE_INDIVIDUAL) &&
               call.source != STATUS_KIND_ALERT) {
        set(self.rowA, TEXT_CALL_FROM);
    }
}

void homeAlt_OnCallInfo() {
    const UiCallRecord& call = uiState_Call();
    UiText caption = call.source == STATUS_KIND_ALERT ? TEXT_CALL_ALERT_FROM : TEXT_CALLED_BY;
    if (uiState_CallIsGroupKind()) caption = TEXT_EMERGENCY_CALL_FROM;
    set(self.infoX, caption);
    set(self.infoY, statusOf(call));
    if (call.style & CALL_STYLE_SHOWS_PARTY)
        setParty(self.infoY[0] != '\0' ? self.infoX : self.infoY, call);
}

void homeAlt_ShowCallPopup() {
    if (self.rowB[0] == '\0') return;
    CallTakenTexts texts{.isEmergency = uiState_CallIsGroupKind()};
    self.popupNamesTalker = !texts.isEmergency;  // that one names who needs help
    baseLib_StrlcpyUtf8(texts.lines[0], self.rowA, POPUP_LINE_SIZE);
    baseLib_StrlcpyUtf8(texts.lines[1], self.rowB, POPUP_LINE_SIZE);
    popup_OpenAndFocus(screen_GetTopWindow(), SCREEN_CALL_TAKEN,
                       reinterpret_cast<uintptr_t>(&texts), uiState_GetCurrentUnit());
}

void homeAlt_EndCallPopup() {
    if (self.popupNamesTalker) popup_Dismiss(screen_FindWindow(SCREEN_CALL_TAKEN));
}

void homeAlt_PopupText35() { popup_ShowText(TEXT_WAITING_FOR_CHANNEL); }

void homeAlt_OnTalker(const TalkerName& talker) {
    NameRecord name;
    uiState_Keep(name, talker.talker);
    const char* text = uiState_NameOf(name);
    if (uiMode_Is0() || text[0] == '\0' || strcmp(text, self.rowB) == 0) return;
    setTalker(text);
    mmi_ComposeHomeScreen();
}

void homeAlt_OnText(const CallPresentation& text) {
    if (text.mode == SHOWN_TO_NOBODY) return;
    // Speech of others neither turns an alarm or an alert into a call nor hides whose it was.
    const bool isOver = uiState_HomeContent() == CONTENT_CALL_INFO && uiState_CallIsGroupKind();
    const UiCallRecord& call = uiState_Call();
    const bool isAlert = call.incoming && call.source == STATUS_KIND_ALERT;
    const bool showsNotice = uiMode_Is0() ? isOver : isAlert || call.source == STATUS_KIND_ALARM;
    if (text.mode == SHOWN_AS_CALL && showsNotice) return uiEvt_StopCurrent();  // and is heard
    if (text.mode == SHOWN_AS_CALL) {
        showInCall(text);
        self.rowsActive &= !self.hasTalker || uiMode_Is0();  // it goes with the call
        self.goesWithSpeech = text.callClass == CALL_BY_DMR;
    } else if (text.mode <= SHOWN_AS_EMERGENCY) {
        showForAWhile(text, text.mode != SHOWN_AS_IDENTITY);
    } else if (text.mode == SHOWN_AS_EMERGENCY_CALL) {
        uiEvt_StopCurrent();  // what he says matters more than that he has called
        const char* caller = uiState_NameOf(text.caller);
        if (uiState_UiModeNot0() && uiState_SelectionMode() && caller[0] != '\0') setTalker(caller);
    }
    mmi_ComposeHomeScreen();
}

void homeAlt_OnAlertTick() {
    if (!self.textShown || alertRuns()) return;
    if (self.blinking && self.blinkCount != 0 && !self.stopRequested) {
        self.blinkPhase = !self.blinkPhase;
        self.blinkCount--;
        set(self.rowA, self.blinkPhase ? TEXT_ALERT : TEXT_NONE);
        startAlertTimer(self.blinkPhase ? BLINK_ON_MS : BLINK_OFF_MS);
    } else {
        homeAlt_EndText();
    }
    mmi_ComposeHomeScreen();
}

void homeAlt_OnKey() {
    homeAlt_StopQuietTimer();
    if (self.blinking) homeAlt_StopAlert();
}

void homeAlt_StopAlert() {
    if (!self.textShown) return;
    if (self.blinking) {
        self.stopRequested = true;
    } else {
        homeAlt_EndText();
    }
}

// The tone ends with the blinking, whoever ends that: afterwards nothing on the screen explains it.
void homeAlt_EndText() {
    self.rowsActive = self.textShown = false;
    ui_DeleteTimer(&self.alertTimer);
    if (!std::exchange(self.blinking, false)) return;
    uiEvt_Post(EVENT_STOP, EVENT_TEXT_ALERT);
    set(self.rowA, self.savedRowA);
    if (!std::exchange(self.stopRequested, false)) return;
    if (!self.quietTimer) self.quietTimer = osTimer_CreateEvent(SIGNAL_TEXT_ALERT_QUIET_OVER);
    osTimer_Start(self.quietTimer, QUIET_MS);
}

// What somebody in trouble says matters more than that he has called. His call has taken the
// channel too, but that was before its alert began. On a DMR channel most of what others send is
// nothing to be heard.
void homeAlt_OnSignal() {
    const bool isBusy = uiState_Signal().busy;
    const bool wasBusy = std::exchange(self.channelIsBusy, isBusy);
    const bool begins = isBusy && !wasBusy;
    if (begins && self.blinking) uiEvt_Post(EVENT_STOP, EVENT_TEXT_ALERT);
    const bool isUrgent = uiState_HoldIs5() && uiState_CallIsGroupKind();
    if (begins && isUrgent && uiState_Call().callClass != CALL_BY_DMR) uiEvt_StopCurrent();
    if (isBusy || !uiMode_Is0() || !std::exchange(self.goesWithSpeech, false)) return;
    self.rowsActive &= self.textShown;
    mmi_ComposeHomeScreen();
}

void homeAlt_OnQuietEnd() {
    if (!homeAlt_QuietTimerRunning()) homeAlt_StopQuietTimer();
}
bool homeAlt_QuietTimerRunning() { return self.quietTimer && osTimer_IsRunning(self.quietTimer); }
void homeAlt_StopQuietTimer() { ui_DeleteTimer(&self.quietTimer); }

void homeAlt_OnMessage1C17(const SendOutcome& outcome) {
    if (!uiState_MatchesNotice(outcome)) return;
    if (outcome.outcome == CALL_FAILED) uiState_ShowNotice(outcome.value);
    if (outcome.outcome == CALL_DONE) uiState_ShowNoticeDefault();
    mmi_ComposeHomeScreen();
}

void homeAlt_OnMessage1C4C(const ToneSendNotice& question) {
    constexpr uint32_t MAKE_IT = 1;
    if (question.state != 0) return;
    if (!question.flag) return screen_NoteUnitStatus(question.channel, question.word, MAKE_IT);
    if (PwWindow* popup = screen_OpenNow(nullptr, SCREEN_CALL_QUESTION, question.word)) {
        screen_SetCallTarget(popup, question.channel);
    }
}

void homeAlt_OnMessage1C29(const ListItemDetail& call) {
    if (call.result == 0) {
        uiState_ResetCall();
        return uiState_ShowNotice(CALL_NONE_TO_MAKE);
    }
    const bool isCall = call.flags[0];
    const uint8_t level = call.options[1];
    if (level == CALL_LEVEL_OF_CALLER) {
        uiEvt_PostEvent5();
        return infoPage_OpenList64(call);
    }
    uiReq_Reply1C29(call.channel, isCall, static_cast<uint8_t>(call.number),
                    StoredCallSource{call.detailKind}, level);
    if (isCall && call.options[0]) uiState_ResetCall();
    if (!call.flags[1]) uiEvt_PostEvent5();
}

bool homeAlt_RowsActive() { return self.rowsActive; }
bool homeAlt_Flag() { return self.flag; }
void homeAlt_SetFlag(bool on) { self.flag = on; }

void homeAlt_RowsTextPair() {
    uiState_SetHomeContent(CONTENT_TEXT);
    widget_SetLabelA(LABEL_CLEAR);
    home_Record().emphasis = self.blinking;
    showPair(self.rowA, self.rowB);
}

void homeAlt_RowsText115() {
    uiState_SetHomeContent(CONTENT_PLACING_CALL);
    widget_SetLabelA(uiMode_Is4() ? LABEL_END : LABEL_CANCEL);
    widget_SetLabelB(LABEL_NONE);
    widget_SetSingleTextRow(uiMode_Is4() ? TEXT_IN_CALL : TEXT_PLACING_CALL);
    self.rowsActive = false;
}

void homeAlt_RowsText() {
    uiState_SetHomeContent(CONTENT_CALL);
    widget_SetLabelA(uiState_HomeFlag() ? LABEL_END : LABEL_NONE);
    if (uiState_HomeFlag()) home_Record().params.home.labelATarget = SCREEN_END_CALL;
    widget_SetLabelB(uiState_HoldIs5() ? LABEL_ANSWER : LABEL_NONE);
    home_Record().emphasis = uiState_CallIsGroupKind() || self.blinking;
    // On another channel his answer wouldn't reach whoever needs help.
    if (uiState_CallIsGroupKind()) uiState_SetScroll(false, false);
    showPair(self.rowA, self.rowB);
}

void homeAlt_RowsCallInfo() {
    uiState_SetHomeContent(CONTENT_CALL_INFO);
    widget_SetLabelA(LABEL_CLEAR);
    widget_SetLabelB(LABEL_NONE);
    uiState_SetScroll(false, false);
    showPair(self.infoX, self.infoY);
}

void homeAlt_RowsCallInfo2() {
    homeAlt_RowsCallInfo();
    const UiCallRecord& call = uiState_Call();
    // The key would call the last talker alone where the display names his group.
    const bool namesUnit =
        !(call.flags & CALL_FLAG_GROUP) || (uiMode_Is0() && uiState_CallIsGroupKind());
    // The user may have left the channel of a selective call, whose caller has no DMR unit.
    if (namesUnit && call.callClass == CALL_BY_DMR && uiState_UnitAlertFlag())
        widget_SetLabelB(LABEL_CALL);
}

void homeAlt_RowsText269() {
    uiState_SetHomeContent(CONTENT_SERVICE_NOTE);
    widget_SetLabelA(LABEL_CLEAR);
    widget_SetSingleTextRow(TEXT_SERVICE_FLAG);
}
