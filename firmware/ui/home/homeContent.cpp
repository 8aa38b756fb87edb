#include "ui/home/homeContent.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pers/core/modes.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/home/home.h"
#include "ui/home/homeAlt.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeKeys.h"
#include "ui/home/homeNames.h"
#include "ui/home/homeRows.h"
#include "ui/home/homeStatus.h"
#include "ui/home/homeUnread.h"
#include "ui/pages/posPage.h"
#include "ui/popups/textDialog.h"

namespace {

constexpr uint32_t NO_SERVICE_AFTER_MS = 5000;  // a change of site takes less
constexpr uint32_t OWN_NAME_DIALOG_MS = 10'000;

struct Pending {
    bool on;
    uint32_t value;
};

constinit struct {
    HomeContentCode code;
    bool preempted;
    bool marker;
    GroupScanStatus diversion;
    Pending speech;
    Pending data;
    bool modeLatched;
    SoftTimer* modeTimer;
    SoftTimer* partyTimer;
    bool startsBehindCall;
    bool isCutOff;  // the call before has ended with the service
} self{};

// --- The contents

void defaultKeys() {
    home_SetSoftKeyADefault();
    widget_SetSoftKeyBDefault();
}
void clearAndMenuKeys() {
    home_SetSoftKeyA(LABEL_CLEAR, HOME_DISMISSES);
    widget_SetSoftKeyBDefault();
}

void showWithoutKeys(UiText text) {
    widget_SetSingleTextRow(text);
    home_ClearSoftKeyA();
    home_ClearSoftKeyB();
    uiState_SetScroll(false, false);
}

void addRow(void (*add)(const char*), void (*get)(char*, size_t)) {
    char text[UI_TEXT_SIZE];
    get(text, sizeof text);
    add(text);
}

void home_ShowText879() { showWithoutKeys(TEXT_RADIO_DISABLED); }
void home_ShowText109() { showWithoutKeys(TEXT_SEARCHING); }

void home_ShowUnitName() {
    addRow(widget_AddRowA, home_GetUnitName);
    addRow(widget_AddRowB, uiState_UnitText2);
    clearAndMenuKeys();
    uiState_SetScroll(false, false);
}

void home_ShowText677() {
    widget_SetSingleTextRow(TEXT_CALL_WAITS);
    home_SetSoftKeyA(LABEL_CANCEL, HOME_ENDS_CALL);
    home_ClearSoftKeyB();
}

void home_ShowText46() {
    widget_SetSingleTextRow(TEXT_EMERGENCY_MODE);
    defaultKeys();
    widget_SetRowBText(call_EmergencyHint());
    home_Record().emphasis = true;
}

void home_ShowText882() {
    widget_SetSingleTextRow(TEXT_EMERGENCY_FROM, ROW_CAPTION);
    call_AddPartyRow(true, call_SavedRecord());
    clearAndMenuKeys();
    home_Record().emphasis = true;
}

void home_ShowNotice() {
    showWithoutKeys(UiText{uiState_NoticeText()});
    home_SetSoftKeyA(LABEL_CLEAR, HOME_DISMISSES);
}

void home_ShowText269() {
    widget_SetRowBText(TEXT_SERVICE_FLAG);
    clearAndMenuKeys();
}

void showUnread() {
    uiState_ComposeRows();
    home_SetSoftKeyA(LABEL_CLEAR, HOME_DISMISSES);
    home_SetSoftKeyB(LABEL_CALL_LOG, HOME_OPENS_OPTIONS);
}

bool hasPosition() {
    char name[2];
    return uiState_ShareActive() && uiState_ShareName(name, sizeof name);
}

void home_ShowLocation() {
    UnitPosition position;
    char name[UI_TEXT_SIZE], distance[UI_TEXT_SIZE] = "", bearing[UI_TEXT_SIZE] = "";
    uiState_GetShare(&position);
    uiState_ShareName(name, sizeof name);
    position_FormatA(position, distance, sizeof distance);
    if (position_FormatB(position, bearing, sizeof bearing)) {
        baseLib_StrlcatUtf8(distance, " ", sizeof distance);
        baseLib_StrlcatUtf8(distance, bearing, sizeof distance);
    }
    widget_SetRowA(name);
    widget_SetRowB(distance);
    constexpr uint32_t FIX_OLD = 2;
    UiText state = TEXT_TRACKING;
    if (position.fix.status == FIX_OLD) state = TEXT_OLD_POSITION;
    if (position.fix.status == SHOWN_FIX_NONE) state = TEXT_NO_POSITION;
    widget_AddRowB(Wording(state));
    home_SetSoftKeyA(LABEL_BACK, HOME_LEAVES);
    home_SetSoftKeyB(LABEL_OPTIONS, HOME_OPENS_OPTIONS);
    uiState_SetScroll(false, false);
}

void home_ShowScanStatus() {
    constexpr uint32_t TO_UNKNOWN_PARTY = 4;
    const GroupScanStatus& diversion = self.diversion;
    const bool speech = diversion.status & 0x1;
    const bool data = diversion.status & 0xE;
    defaultKeys();
    if (!data && !speech) {
        sysErr_Record(1424, diversion.status);
        return;
    }
    const UiText one = data ? TEXT_DATA_DIVERTED : TEXT_VOICE_DIVERTED;
    widget_SetSingleTextRow(data && speech ? TEXT_ALL_CALLS_DIVERTED : one, ROW_CAPTION);
    const char* target = diversion.text;
    if (strncmp(target, "*41", 3) == 0 && strlen(target) > 4) target += target[3] == '*' ? 4 : 5;
    if (diversion.text[0] != '\0') return widget_SetRowB(target);
    widget_SetRowBText(diversion.partyKind == TO_UNKNOWN_PARTY ? TEXT_UNKNOWN_PARTY
                                                               : TEXT_UNKNOWN_CALLER);
}

void home_ShowPendingFlags() {
    const UiText kind = self.speech.on ? TEXT_VOICE_CALLS : TEXT_DATA_CALL;
    widget_SetSingleTextRow(self.speech.on && self.data.on ? TEXT_NONE : kind, ROW_CAPTION);
    widget_SetRowBText(TEXT_DO_NOT_DISTURB);
    defaultKeys();
}

const PartyRecord& storedParty() {
    const UiCallRecord& call = uiState_StoredCall();
    return call.flags & CALL_FLAG_GROUP ? call.called : call.calling;
}

bool hasCaller() {
    const bool shown =
        uiState_StoredCall().flags & CALL_FLAG_GROUP ? uiCfg_ShowPartyAlt() : uiCfg_ShowParty();
    return shown && uiCall_PartyName(storedParty())[0] != '\0';
}

void startPartyTimer(uint32_t leastSeconds = 0) {
    if (uiCfg_PartyHoldSeconds() == 0 || self.partyTimer) return;
    self.partyTimer = osTimer_CreateFunction(home_PostStep<call_EndPartyHold>);
    osTimer_Start(self.partyTimer, std::max(uiCfg_PartyHoldSeconds(), leastSeconds) * 1000);
}

void home_ShowCallParties() {
    const bool isGroup = uiState_StoredCall().flags & CALL_FLAG_GROUP;
    widget_SetSingleTextRow(isGroup ? TEXT_LAST_GROUP_HEARD : TEXT_LAST_CALLER, ROW_CAPTION);
    widget_SetRowB(uiCall_PartyName(storedParty()));
    clearAndMenuKeys();
    startPartyTimer();
}

UiText captionOf(const UiLastCallRecord& last) {
    if (!last.valid) return TEXT_LAST_PARTY_NOT_REACHED;
    if (last.textKind != PARTY_ALIAS && last.textKind != PARTY_NUMBER) return TEXT_LAST_CALL;
    if (last.status == TRUNK_CATEGORY_STATUS) return TEXT_STATUS_SENT;
    if (last.status == TRUNK_CATEGORY_DATA) return TEXT_SENDING_DATA;
    if (last.status == TRUNK_CATEGORY_TEXT) return TEXT_TEXT_SENT_TO;
    if ((last.flags & CALL_FLAG_PRIORITY) == CALL_FLAG_URGENT) return TEXT_OUTGOING_EMERGENCY;
    if (last.flags & CALL_FLAG_DATA) return TEXT_SENDING_DATA;
    if (last.flags & CALL_FLAG_PRIORITY) return TEXT_OUTGOING_PRIORITY;
    if (last.flags & CALL_FLAG_BROADCAST) return TEXT_LAST_BROADCAST;
    return last.flags & CALL_FLAG_GROUP ? TEXT_LAST_GROUP_CALL : TEXT_LAST_CALL;
}

void showLastCallRows() {
    const UiLastCallRecord& last = uiState_LastCall();
    widget_SetSingleTextRow(captionOf(last), ROW_CAPTION);
    const bool known = last.textKind >= PARTY_ALIAS && last.textKind <= PARTY_PHONE;
    const char* text = last.name.text;
    const char* other = last.numberLength != 0 ? last.number : "";
    if (last.textKind == PARTY_DIALLED) std::swap(text, other);
    if (!known || text[0] == '\0') sysErr_Record(2800, last.textKind);
    if (known) widget_SetRowB(text[0] != '\0' ? text : other);
}

void home_ShowLastCall() {
    showLastCallRows();
    const bool byTalkKey = uiCfg_LastCallMode() == LAST_CALL_BY_TALK_KEY;
    home_SetSoftKeyA(byTalkKey ? LABEL_BACK : LABEL_CLEAR, HOME_DISMISSES);
    widget_SetSoftKeyBDefault();
}

void showLastCallForAWhile() {
    home_ShowLastCall();
    home_StartHoldTimer();
}

bool offersLastCall() {
    return !uiState_UnitLastCallEmpty() && !call_IsSending() &&
           uiCfg_HomeStyle() != HOME_STYLE_LAST_CALL;
}
bool offersItBehindCall() { return offersLastCall() && uiCfg_LastCallMode1(); }

// An engine start has ended a call: PTT is still meant for its party.
bool isBehindCall() { return sysman_GoesOn() && (hasCaller() || offersItBehindCall()); }

// It doesn't come back behind that party, nor amid a text.
bool showsOwnName() {
    const bool isDue = home_IdleTimerRunning();
    self.startsBehindCall = isDue && (self.startsBehindCall || isBehindCall());
    return isDue && !self.startsBehindCall;
}

// Neither of two has ended a call that an engine start or a lost site cuts off. Who then talks on
// means his partner, and may notice late that he has to call him: his group mustn't hear that.
void followService(bool isCovered) {
    constexpr uint32_t LEAST_SECONDS = 20;
    constexpr uint32_t LONGEST_SECONDS = 180;  // without service; their call would be over by then
    const UiLastCallRecord& last = uiState_LastCall();
    const bool hasCalled = offersItBehindCall() && last.status == TRUNK_CATEGORY_CALL && last.valid;
    const bool isOfTwo = hasCaller() ? !(uiState_StoredCall().flags & CALL_FLAG_GROUP)
                                     : hasCalled && !(last.flags & CALL_FLAG_GROUP);
    const bool mayGoOn = isOfTwo && !call_IsOver();
    const bool lacksService = uiState_UnitChannelMode() == CHANNEL_NO_SERVICE;
    const bool wasCutOff = std::exchange(self.isCutOff, mayGoOn && lacksService && !isCovered);
    if (!mayGoOn || wasCutOff == self.isCutOff) return;
    home_StopHoldTimer();
    home_StopPartyTimer();
    if (isCovered) return;
    const uint32_t leastSeconds = self.isCutOff ? LONGEST_SECONDS : LEAST_SECONDS;
    if (hasCalled) home_StartHoldTimer(leastSeconds);
    if (hasCaller()) startPartyTimer(leastSeconds);
}

struct Content {
    HomeContentCode code;
    bool (*holds)();
    void (*show)();
};
constexpr Content rules[] = {
    {HOME_DISABLED, uiState_NoticeA, home_ShowText879},
    {HOME_PREEMPTED, [] { return self.preempted; }, home_ShowText677},
    {HOME_EMERGENCY, uiState_NoticeB, home_ShowText46},
    {HOME_EMERGENCY_NOTICE, call_HasNotice, home_ShowText882},
    {HOME_NOTICE, [] { return uiState_NoticeText() != 0; }, home_ShowNotice},
    {HOME_LAST_CALL, [] { return offersLastCall() && home_LastCallShown(); }, home_ShowLastCall},
    {HOME_OWN_NAME, showsOwnName, home_ShowUnitName},
    {HOME_SERVICE_NOTE, homeAlt_Flag, home_ShowText269},
    {HOME_SEARCHING, uiState_EngineWordIs2, home_ShowText109},
    {HOME_POSITION, hasPosition, home_ShowLocation},
    {HOME_UNREAD, uiState_ScrollOverride, showUnread},
    {HOME_DIVERTED, [] { return self.diversion.status != 0; }, home_ShowScanStatus},
    {HOME_DO_NOT_DISTURB, [] { return home_PendingA() && home_PendingB(); }, home_ShowPendingFlags},
    {HOME_LAST_CALLER, hasCaller, home_ShowCallParties},
    {HOME_LAST_CALL, offersItBehindCall, showLastCallForAWhile},
};

struct Style {
    HomeStyle style;
    HomeContentCode code;
    void (*show)();
};
constexpr Style styles[] = {
    {HOME_STYLE_OWN_NAME, HOME_OWN_NAME_AS_STYLE, [] { addRow(widget_AddRowA, home_GetUnitName); }},
    {HOME_STYLE_OWN_NUMBER, HOME_OWN_NUMBER, [] { addRow(widget_AddRowA, uiState_UnitText2); }},
    {HOME_STYLE_LAST_CALL, HOME_LAST_CALL_AS_STYLE, showLastCallRows},
    {HOME_STYLE_EMPTY, HOME_EMPTY, [] {}},
    {HOME_STYLE_ADDRESS, HOME_GROUP, names_ShowSideB},
    {HOME_STYLE_ZONE_AND_GROUP, HOME_ZONE_AND_GROUP, names_ShowBoth},
    {HOME_STYLE_ZONE, HOME_ZONE, names_ShowSideA},
    {HOME_STYLE_GROUP_AND_ZONE, HOME_GROUP_AND_ZONE, names_ShowBothSwapped},
    {HOME_STYLE_STORED_NUMBER, HOME_STORED_NUMBER,
     [] { addRow(widget_AddRowA, uiState_UnitText3); }},
    {HOME_STYLE_GROUP, HOME_GROUP, names_ShowSideB},
};
static_assert(table_IsIndexedBy(&Style::style, styles));

HomeContentCode home_ShowByStyle(uint32_t style) {
    const bool hasNothing = style == HOME_STYLE_LAST_CALL && uiState_UnitLastCallEmpty();
    const Style& row = styles[style >= std::size(styles) || hasNothing ? HOME_STYLE_EMPTY : style];
    row.show();
    defaultKeys();
    return row.code;
}

HomeContentCode choose() {
    for (const Content& content : rules) {
        if (!content.holds()) continue;
        content.show();
        return content.code;
    }
    return home_ShowByStyle(uiCfg_HomeStyle());
}

// What is wrong with the service stands in place of row A.
void home_FilterChannelMode() {
    const TrunkedService mode = uiState_UnitChannelMode();
    if (!self.modeTimer) self.modeTimer = osTimer_CreateEvent(SIGNAL_REFRESH_LATE);
    if (mode != CHANNEL_NO_SERVICE) {
        osTimer_Stop(self.modeTimer);
        self.modeLatched = false;
    } else if (!std::exchange(self.modeLatched, true)) {
        osTimer_Start(self.modeTimer, NO_SERVICE_AFTER_MS);
    }
    if (home_Record().emphasis || self.code == HOME_OWN_NAME) return;
    if (mode == CHANNEL_NO_SERVICE && !osTimer_IsRunning(self.modeTimer)) {
        widget_SetSingleTextRow(TEXT_NO_SERVICE);
    } else if (mode == CHANNEL_LIMITED_SERVICE) {
        widget_SetSingleTextRow(TEXT_LIMITED_SERVICE, ROW_FOOTNOTE);
    } else if (!uiState_HasBearer()) {
        widget_SetSingleTextRow(TEXT_NO_BEARER);
    }
}

}  // namespace

void home_Refresh() {
    if (uiState_UiModeNot0()) call_ShowPresent();
    if (uiState_UiModeNot0() || textStatus_Holding()) return home_DrawRows();
    home_Record().emphasis = false;
    widget_ResetRows();
    home_SetScrollFromMode();
    const bool keepsParty = self.code == HOME_OWN_NAME || self.code == HOME_UNREAD;
    if (screen_HasFocus(home_Window()) && !keepsParty) call_ForgetPartyText();
    self.code = choose();
    // These may stand for long: last call and last caller beneath them are over in their time.
    const bool isLasting =
        self.code == HOME_UNREAD || self.code == HOME_DIVERTED || self.code == HOME_DO_NOT_DISTURB;
    followService(isLasting);
    if (isLasting && offersItBehindCall()) home_StartHoldTimer();
    if (isLasting && hasCaller()) startPartyTimer();
    if (self.marker) home_SetSoftKeyA(LABEL_RESET, HOME_RESETS_MARKER);
    if (self.code != HOME_NOTICE) home_FilterChannelMode();
    home_DrawRows();
}

HomeContentCode home_GetContentCode() { return self.code; }

void home_SetScrollFromMode() {
    const uint32_t mode = home_Record().params.home.scrollMode;
    switch (mode) {
        case SCROLL_OPENS_GROUPS:
        case SCROLL_STEPS_GROUPS:
        case SCROLL_STEPS_ALL_GROUPS:
            return names_ScrollB();
        case SCROLL_OPENS_ZONES:
        case SCROLL_STEPS_ZONES:
            return names_ScrollA();
    }
    if (mode <= SCROLL_OPENS_CONTACTS)
        uiState_SetScroll(mode != SCROLL_NOTHING, mode != SCROLL_NOTHING);
}

void home_PrepareCall() {
    if (uiState_CallScrollOff()) return uiState_SetScroll(false, false);
    home_SetScrollFromMode();
}

void home_SetPendingFlags(uint32_t mask, bool on, uint32_t value) {
    if (mask & 1) self.speech = {on, on ? value : 0};
    if (mask & 2) self.data = {on, on ? value : 0};
}
bool home_PendingA() { return self.speech.on || (self.speech.value & 1); }
bool home_PendingB() { return self.data.on || (self.data.value & 1); }

void home_FollowFunctions() {
    // An emergency keeps calls away by itself. Whoever looks at a silent one mustn't wonder why.
    if (uiState_Emergency() != UI_EMERGENCY_SILENT)
        home_SetPendingFlags(3, uiState_FunctionIsOn(FUNCTION_DO_NOT_DISTURB), 0);
    home_Update();
}

void home_OnScanStatus(const GroupScanStatus& status) {
    self.diversion = status;
    self.diversion.text[sizeof status.text - 1] = '\0';
    if (uiMode_Is0()) home_Update();
}

void home_SetFlagE(bool preempted) { self.preempted = preempted; }
void home_OnPreempt(const PreemptNotice& notice) {
    home_SetFlagE(notice.begins && uiState_Emergency() != UI_EMERGENCY_SILENT);
    home_Update();
}

void home_SetMarker(bool on) {
    if (std::exchange(self.marker, on) != on) home_Refresh();
}
void home_AckMarker() { home_SetMarker(false); }
void home_ResetServiceLatch() { self.modeLatched = false; }
void home_StopPartyTimer() { ui_DeleteTimer(&self.partyTimer); }
bool home_PartyTimerExists() { return self.partyTimer != nullptr; }

void home_ShowExtra() {
    char text[2 * UI_TEXT_SIZE];
    home_GetUnitNameLines(text, sizeof text);
    dialog_ShowForAWhile(SCREEN_OWN_NAME, text, OWN_NAME_DIALOG_MS);
    uiEvt_PostLatched(EVENT_START, EVENT_OWN_NAME);
}

void home_GetUnitName(char* buffer, size_t size) { uiState_UnitName(buffer, size); }

void home_GetUnitNameLines(char* buffer, size_t size) {
    char number[UI_TEXT_SIZE];
    uiState_UnitText2(number, sizeof number);
    home_GetUnitName(buffer, size);
    baseLib_StrlcatUtf8(buffer, "\n", size);
    baseLib_StrlcatUtf8(buffer, number, size);
}
