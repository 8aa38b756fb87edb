#include "ui/home/homeCalls.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pers/interface/keyMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/BaseLibrary/numbers.h"
#include "trunking/calls/callRecord.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/entry/digitEntry.h"
#include "ui/entry/partyRequests.h"
#include "ui/home/home.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeContent.h"
#include "ui/home/homeKeys.h"
#include "ui/home/homeNames.h"
#include "ui/home/homeRows.h"
#include "ui/home/homeStatus.h"
#include "ui/home/homeUnread.h"
#include "ui/popups/outcomes.h"

namespace {

constexpr uint32_t LONG_POPUP_MS = 3500;
constexpr uint32_t SHORT_POPUP_MS = 1200;
constexpr size_t PARTY_TEXT_SIZE = 99;

struct Ending {
    uint32_t code;
    MmiEvent event;
    UiText text;
};
// How an outgoing call ends without having stood: as JOB_CLEARED, or as JOB_FAILED.
constexpr Ending cleared[] = {
    {TRUNK_JOB_WILL_CALL_BACK, EVENT_ACCEPTED, TEXT_WILL_CALL_BACK},
    {TRUNK_JOB_CANCELLED, EVENT_CALL_CANCELLED, TEXT_CALL_CANCELLED},
    {TRUNK_JOB_DATA_SENT, EVENT_ACCEPTED, TEXT_MESSAGE_SENT},
    {TRUNK_JOB_STATUS_SENT, EVENT_ACCEPTED, TEXT_STATUS_SENT},
    {TRUNK_JOB_DIVERSION_SET, EVENT_ACCEPTED, TEXT_DIVERSION_SET},
    {TRUNK_JOB_INCOMING_DIVERSIONS_CANCELLED, EVENT_ACCEPTED, TEXT_DIVERSIONS_CLEARED},
    {TRUNK_JOB_DIVERSION_CANCELLED, EVENT_ACCEPTED, TEXT_DIVERSION_CANCELLED},
    {TRUNK_JOB_CLEARED, EVENT_ACCEPTED, TEXT_CALL_ENDED},
};
constexpr Ending failed[] = {
    {TRUNK_JOB_ABORTED, EVENT_CALL_CANCELLED, TEXT_CALL_CANCELLED},
    {TRUNK_JOB_FAILED, EVENT_CALL_FAILED, TEXT_CALL_FAILED},
    {TRUNK_JOB_SYSTEM_BUSY, EVENT_SYSTEM_BUSY, TEXT_IS_BUSY},
    {TRUNK_JOB_PARTY_BUSY, EVENT_UNREACHABLE, TEXT_PARTY_BUSY},
    {TRUNK_JOB_NO_SERVICE, EVENT_UNREACHABLE, TEXT_NO_SERVICE},
    {TRUNK_JOB_NOT_SUPPORTED, EVENT_CALL_CANCELLED, TEXT_CALL_NOT_SUPPORTED},
    {TRUNK_JOB_UNOBTAINABLE, EVENT_CALL_CANCELLED, TEXT_CANNOT_BE_REACHED},
};
// What PERS answers to a number that has been dialled, and to other requests.
constexpr Ending outcomes[] = {
    {TRUNK_INVALID, EVENT_CALL_CANCELLED, TEXT_INVALID_NUMBER},
    {TRUNK_FAILED, EVENT_CALL_FAILED, TEXT_CALL_FAILED},
    {TRUNK_REFUSED, EVENT_CALL_NOT_ALLOWED, TEXT_NOT_AVAILABLE},
    {TRUNK_QUEUING_ON, EVENT_NONE, TEXT_QUEUING_ON},
    {TRUNK_QUEUING_OFF, EVENT_NONE, TEXT_QUEUING_OFF},
    {TRUNK_QUIET_ON, EVENT_NONE, TEXT_DO_NOT_DISTURB_ON},
    {TRUNK_QUIET_OFF, EVENT_NONE, TEXT_DO_NOT_DISTURB_OFF},
    {TRUNK_SETTING_MADE, EVENT_NONE, TEXT_STAYS_ON_CHANNEL},
    {TRUNK_SETTING_CLEARED, EVENT_NONE, TEXT_USES_ALL_CHANNELS},
    {TRUNK_SETTING_DROPPED, EVENT_NONE, TEXT_NONE},
    {TRUNK_NO_SERVICE, EVENT_CALL_FAILED, TEXT_NO_SERVICE},
    {TRUNK_NOT_POSSIBLE, EVENT_CALL_FAILED, TEXT_NOT_AVAILABLE},
    {TRUNK_SHOWS_OWN_NUMBER, EVENT_NONE, TEXT_NONE},
    {TRUNK_REPORT_QUEUED, EVENT_REQUEST_DONE, TEXT_POSITION_QUEUED},
    {TRUNK_REPORT_SENT, EVENT_REQUEST_DONE, TEXT_POSITION_SENT},
    {TRUNK_REPORT_FAILED, EVENT_CALL_FAILED, TEXT_POSITION_NOT_SENT},
    {TRUNK_LACKS_SETTING, EVENT_NONE, TEXT_NO_FIXED_CHANNEL_ON},
    {TRUNK_LACKS_SHORT_DATA, EVENT_NONE, TEXT_NO_TEXTS_ON},
    {TRUNK_LACKS_STATUS, EVENT_NONE, TEXT_NO_STATUSES_ON},
    {TRUNK_LACKS_TWO_PARTY, EVENT_NONE, TEXT_NO_TWO_PARTY_CALLS_ON},
    {TRUNK_LACKS_STORED_ADDRESS, EVENT_NONE, TEXT_NO_CALL_BACKS_ON},
    {TRUNK_LACKS_REPORTS, EVENT_NONE, TEXT_NO_POSITIONS_ON},
    {TRUNK_LACKS_GUARDED_CALLS, EVENT_NONE, TEXT_NO_LISTENING_ON},
    {TRUNK_LACKS_DATA_CALLS, EVENT_NONE, TEXT_NO_DATA_CALLS_ON},
    {TRUNK_LACKS_DIVERSION, EVENT_NONE, TEXT_NO_DIVERSION_ON},
    {TRUNK_LACKS_DATA_MODE, EVENT_NONE, TEXT_NO_SUCH_FUNCTION_ON},
    {TRUNK_NOT_SUPPORTED, EVENT_NONE, TEXT_NOT_POSSIBLE_ON},
    {TRUNK_GROUP_BARRED, EVENT_CALL_FAILED, TEXT_GROUP_BARRED},
    {TRUNK_GROUP_NOT_IN_ZONE, EVENT_CALL_FAILED, TEXT_NO_SUCH_GROUP},
    {TRUNK_GROUP_NOT_CALLED, EVENT_CALL_FAILED, TEXT_NONE},
    // The radio itself never answers these two.
    {13, EVENT_CALL_FAILED, TEXT_NOT_AVAILABLE},
    {16, EVENT_CALL_FAILED, TEXT_REPORT_REFUSED},
};
bool namesNetwork(uint32_t outcome) {  // in its text
    return outcome >= TRUNK_LACKS_SETTING && outcome <= TRUNK_NOT_SUPPORTED;
}

bool refusesNumber(uint32_t outcome) {
    return outcome <= TRUNK_REFUSED || outcome == TRUNK_NO_SERVICE || outcome == TRUNK_NOT_POSSIBLE;
}

const Ending* find(std::span<const Ending> endings, uint32_t code) {
    const auto found = std::ranges::find(endings, code, &Ending::code);
    return found != endings.end() ? &*found : nullptr;
}

constinit struct {
    UiCallRecord saved;
    bool hasNotice;
    bool staysOnChannel;
    bool lastPending;  // the last call's record is that of the present one
    bool isSending;    // a status, a text or data
    bool isUnderWay;   // also when the user has ended it, until the system has heard of that
    bool isOver;       // the latest call, for good: nothing has cut it off
    char partyText[PARTY_TEXT_SIZE];
    char dialText[115];
} self{};

bool has(uint16_t flags) { return (uiState_Call().flags & flags) != 0; }
bool isOwnEmergency() {
    return uiState_CallIsGroupKind() && !uiState_Call().incoming &&
           uiState_Emergency() == UI_EMERGENCY_SHOWN;
}
bool isQuiet() { return uiState_Call().style & CALL_STYLE_SILENT; }
bool isShown() { return !(uiState_Call().style & CALL_STYLE_HIDDEN); }
bool isSilent() { return isQuiet() || !call_IndicationAllowed(); }
uint16_t purpose() { return uiState_Call().flags & TRUNK_CALL_PURPOSE; }

void start(MmiEvent event, bool silent) {
    if (event != EVENT_NONE) uiEvt_PostLatched(EVENT_START, event, silent);
}

void call_SignalAndRefresh(MmiEvent event, bool silent) {
    uiEvt_StopCurrent();
    start(event, silent);
    ui_Signal(SIGNAL_REFRESH_HOME);
}

// --- Rows and soft keys

void setCaption(UiText text) { widget_SetSingleTextRow(text, ROW_CAPTION); }

// With as long a word before the group as there is room for.
void call_ShowNumber(bool isBroadcast) {
    const PartyRecord& group = uiState_Call().called;
    const char* name = uiCall_PartyName(group);
    if (name[0] == '\0') return setCaption(TEXT_INCOMING_GROUP_CALL);
    if (names_Present()) return names_ShowCaption(name);
    constexpr UiText words[2][3] = {
        {TEXT_GROUP_CALL_PREFIX, TEXT_GROUP_PREFIX, TEXT_GROUP_LETTER},
        {TEXT_BROADCAST_CALL_PREFIX, TEXT_BROADCAST_PREFIX, TEXT_BROADCAST_LETTER},
    };
    for (const UiText word : words[isBroadcast]) {
        char row[UI_TEXT_SIZE];
        uiText_Format(row, sizeof row, "%s %s", {Wording(word).text, name});
        if (disp_MeasureTextExtent(FONT_TEXT, row) <= home_Window()->rect.width) {
            return widget_SetRowA(row, ROW_CAPTION);
        }
    }
    widget_SetRowA(group.name.length != 0 ? name : Wording(words[isBroadcast][0]), ROW_CAPTION);
}

void call_StateText() {  // of an incoming call
    if (has(CALL_FLAG_DATA)) {
        return setCaption(purpose() == TRUNK_CALL_FOR_POSITION ? TEXT_POSITION_CALL
                                                               : TEXT_DATA_CALL);
    }
    if (uiState_CallIsGroupKind()) return setCaption(TEXT_INCOMING_EMERGENCY);
    if (has(CALL_FLAG_ALL)) return setCaption(TEXT_SYSTEM_CALL);
    if (has(CALL_FLAG_GROUP)) return call_ShowNumber(has(CALL_FLAG_BROADCAST));
    setCaption(TEXT_INCOMING_CALL);
}

bool sendsData() {
    const uint32_t kind = uiState_Call().entryKind;
    return has(CALL_FLAG_DATA) || kind == TRUNK_CATEGORY_DATA || kind == TRUNK_CATEGORY_POLL ||
           kind == TRUNK_CATEGORY_TEXT;
}

bool isMessage() { return sendsData() || uiState_Call().entryKind == TRUNK_CATEGORY_STATUS; }

UiText call_SetupText() {  // of an outgoing one
    if (sendsData()) {
        if (purpose() == TRUNK_CALL_FOR_POSITION) return TEXT_POSITION_CALL;
        return purpose() == TRUNK_CALL_FOR_GROUPS ? TEXT_SENDING_GROUPS : TEXT_SENDING_DATA;
    }
    if (uiState_Call().entryKind == TRUNK_CATEGORY_STATUS) return TEXT_SENDING_STATUS;
    if (has(TRUNK_CALL_GUARDED)) return TEXT_ASKING_TO_LISTEN;
    if (uiState_CallIsGroupKind()) return TEXT_OUTGOING_EMERGENCY;
    if (has(CALL_FLAG_PRIORITY)) return TEXT_OUTGOING_PRIORITY;
    if (has(CALL_FLAG_GROUP) && has(CALL_FLAG_BROADCAST)) return TEXT_OUTGOING_BROADCAST;
    if (has(CALL_FLAG_GROUP) && !has(TRUNK_CALL_KEYED)) return TEXT_OUTGOING_GROUP_CALL;
    return uiMode_Is4() ? TEXT_IN_CALL : TEXT_CALLING;
}

void call_ShowRows(UiText text, bool clearB, bool preferAlias, bool mayCancel) {
    setCaption(text);
    widget_ClearRowBufferB();
    if (!clearB) call_AddPartyRow(preferAlias, uiState_Call());
    home_SetSoftKeyA(mayCancel ? LABEL_CANCEL : LABEL_NONE,
                     mayCancel ? HOME_ENDS_CALL : HOME_NO_ACTION);
    home_ClearSoftKeyB();
    home_Record().emphasis = uiState_CallIsGroupKind();
    uiCall_SetOnHome(true);
    home_DrawRows();
}

void call_ShowSetup() {
    const bool isGroupList = sendsData() && purpose() == TRUNK_CALL_FOR_GROUPS;
    call_ShowRows(call_SetupText(), isGroupList,
                  uiState_Call().entryKind != TRUNK_CATEGORY_DIVERSION, uiState_CallKeyState());
}
void call_ShowText(UiText text) { call_ShowRows(text, false, true, uiState_CallKeyState()); }
void call_ShowText18() {
    call_ShowRows(TEXT_RINGING, false, true, uiState_CallKeyState() && !has(TRUNK_CALL_KEYED));
}

void call_ShowPartyRows(bool rings) {
    call_StateText();
    call_AddPartyRow(true, uiState_Call());
    home_Record().emphasis = uiState_CallIsGroupKind();
    home_ClearSoftKeyA();
    home_ClearSoftKeyB();
    if (!has(CALL_FLAG_DATA)) home_SetSoftKeyA(rings ? LABEL_REJECT : LABEL_CANCEL, HOME_REJECTS);
    if (!has(CALL_FLAG_DATA) && rings) home_SetSoftKeyB(LABEL_ANSWER, HOME_ANSWERS);
    uiCall_SetOnHome(true);
    home_DrawRows();
}

void call_KeysForCall() {
    home_ClearSoftKeyA();
    if (uiState_CallKeyState()) home_SetSoftKeyA(LABEL_END, HOME_ENDS_CALL);
    if (!has(TRUNK_CALL_EXTENDED) && !uiState_ModeBelow2Or3()) return widget_SetSoftKeyBDefault();
    home_ClearSoftKeyB();
    uiState_SetScroll(false, false);
}

// --- The last call and the last caller

void storeLastCall(const UiLastCallRecord& last, bool sends) {
    uiState_SetUnitLastCall(last);
    if (sends) uiReq_StoreLastCall(last);
}

void call_MarkLastCall(bool succeeded) {
    if (!self.lastPending) return;
    UiLastCallRecord last = uiState_LastCall();
    last.valid = succeeded;
    storeLastCall(last, last.status != TRUNK_CATEGORY_DATA && last.status != TRUNK_CATEGORY_TEXT);
}

// The display still says so, or is about to.
bool hasLostMessage() {
    const bool isMessage = uiState_LastCall().status != TRUNK_CATEGORY_CALL;
    return uiCfg_LastCallMode1() && isMessage && home_MayRetry();
}

bool isWorthShowing(const UiCallRecord& call) {
    if (call.lineType != TRUNK_PARTY_NAMED && call.lineType != TRUNK_PARTY_UNNAMED) return false;
    if (call.flags & (CALL_FLAG_DATA | CALL_FLAG_BROADCAST | CALL_FLAG_ALL)) return false;
    if (call.flags & CALL_FLAG_GROUP) return uiCfg_ShowPartyAlt();
    char text[PARTY_TEXT_SIZE];
    const PartyTextKind kind = call_PartyText(text, sizeof text, call, false, true);
    return uiCfg_ShowParty() && kind != PARTY_NONE && kind != PARTY_DIALLED &&
           kind != PARTY_EXTENSION && kind != PARTY_PHONE;
}

// PTT calls whoever is shown as the last caller, so he goes when the user speaks to another one.
// Whoever has called for help is answered in the group.
void storeCaller(const UiCallRecord& call) {
    const bool isAlarm = call.callType == CALL_TYPE_ALARM;
    if (!call.incoming && isMessage()) return;
    home_StopPartyTimer();
    if (call.incoming && !isAlarm && isWorthShowing(call)) {
        uiState_SetUnitCallRecord(call);
    } else if (isAlarm || !isMessage()) {
        uiState_SetUnitCallRecord({});
    }
    uiReq_StoreCallRecord(uiState_StoredCall());
}

bool canBeRepeated(const UiCallRecord& call, PartyTextKind kind) {
    if (call.lineType == TRUNK_PARTY_NONE) return false;
    if (call.flags & TRUNK_CALL_GUARDED) return false;  // PTT would ring there
    if (kind == PARTY_ALIAS) return true;
    if (call.entryKind == TRUNK_CATEGORY_DIVERSION ||
        call.entryKind == TRUNK_CATEGORY_DIVERSION_QUERY || call.entryKind == TRUNK_CATEGORY_POLL)
        return false;
    const bool isNumber = kind == PARTY_NUMBER && call.lineType == TRUNK_PARTY_NAMED;
    if (kind != PARTY_DIALLED && kind != PARTY_UNKNOWN && !isNumber) return false;
    return call.called.longAddress.length != 0 ||
           (call.entryKind == TRUNK_CATEGORY_CALL && call.called.address.length != 0);
}

bool call_StoreLastCall(const UiCallRecord& call) {
    UiLastCallRecord last{.status = call.entryKind, .flags = call.flags, .valid = true};
    last.flags &= ~TRUNK_CALL_EXTENDED;
    last.textKind = call_PartyText(last.name.text, sizeof last.name.text, call, false, true);
    if (!canBeRepeated(call, PartyTextKind{last.textKind})) return false;
    last.name.length = static_cast<uint8_t>(strlen(last.name.text));
    const uint16_t* choice = call.addressNumbers;
    last.address[0] = call.addressScheme;
    last.address[1] = call.addressValue;
    last.address[2] = uint32_t{choice[0]} << 16 | choice[1];
    last.address[3] = uint32_t{choice[2]} << 16;

    const PartyTextKind dialled = call_PartyText2(last.number, sizeof last.number, call.called);
    if (self.dialText[0] != '\0') {
        baseLib_StrlcpyUtf8(last.number, self.dialText, sizeof last.number);
    } else if (call.flags & CALL_FLAG_GROUP && dialled != PARTY_DIALLED) {
        last.number[0] = '\0';  // dialled, a group's digits alone may call a unit
    }
    last.numberLength = static_cast<uint16_t>(strlen(last.number));
    storeLastCall(last, true);
    return true;
}

// --- How a call goes

void call_ShowConnected() {
    home_PrepareCall();
    call_AddPartyRow(true, uiState_Call());
    call_ShowState();
    uiCall_SetOnHome(true);
}

void call_OnConnected() {
    self.isSending = self.isOver = false;
    call_ShowConnected();
    uiEvt_StopCurrent();
    if (!has(TRUNK_CALL_KEYED)) start(EVENT_CONNECTED, isSilent());
    textStatus_Show();
}

// An engine start doesn't bring their party back. Nor does the user still mean whom he has called
// before this call.
void forgetOldParties() {
    if (uiCfg_PartyHoldSeconds() != 0) uiReq_StoreCallRecord({});
    if (!uiState_LastCallIsForSeconds()) return;
    uiReq_StoreLastCall({});
    const bool isCall = uiState_LastCall().status == TRUNK_CATEGORY_CALL;
    if (isCall && !self.lastPending) uiState_SetUnitLastCall({});
}

void call_OnEnded(uint32_t cause) {
    // An engine start ends a call untold, a lost site tells of itself before.
    self.isOver = uiState_UnitChannelMode() != CHANNEL_NO_SERVICE;
    if (self.isOver && cause == TRUNK_JOB_OVER) forgetOldParties();
    uiState_ClearCallOverlay(false);
    uiEvt_StopCurrent();
    if (cause != TRUNK_JOB_REPLACED) start(EVENT_CALL_ENDED, isSilent() || has(TRUNK_CALL_KEYED));
    if (cause == TRUNK_JOB_OUTRANKED) popup_ShowTextFor(TEXT_CALL_OUTRANKED, LONG_POPUP_MS);
    textStatus_ClearFlags();
    home_Refresh();
}

void call_OnNotice(uint32_t cause) {
    if (cause != TRUNK_JOB_OVER) {
        self.hasNotice = true;
        self.saved = uiState_Call();
        start(EVENT_EMERGENCY_COMES, isQuiet());
    } else if (self.saved.calling.number == uiState_CurrentCallId()) {
        self.hasNotice = false;
    }
    uiState_SetUiMode(UI_MODE_IDLE);
    home_Refresh();
}

MmiEvent eventOfIncoming(bool rings) {
    const bool isDirect = uiState_Call().option;
    if (uiState_CallIsGroupKind()) {
        if (rings) return isDirect ? EVENT_EMERGENCY_RINGS : EVENT_EMERGENCY_GROUP_RINGS;
        return isDirect ? EVENT_EMERGENCY_COMES : EVENT_EMERGENCY_GROUP_COMES;
    }
    if (rings) return isDirect || !has(CALL_FLAG_PRIORITY) ? EVENT_RINGS : EVENT_PRIORITY_RINGS;
    if (isDirect) return EVENT_CALL_COMES;
    if (has(CALL_FLAG_PRIORITY))
        return has(CALL_FLAG_GROUP) ? EVENT_PRIORITY_GROUP_COMES : EVENT_PRIORITY_CALL_COMES;
    return has(CALL_FLAG_GROUP) ? EVENT_GROUP_CALL_COMES : EVENT_PLAIN_CALL_COMES;
}

void call_OnActiveUpdate(const JobResult& job) {  // an incoming call
    const bool silent = isSilent();
    home_PrepareCall();
    if (job.jobClass == JOB_CHANNEL_STATE && job.code != 0) {  // the user has answered
        if (uiEvt_IsRepeating()) uiEvt_StopCurrent();
        call_ShowPartyRows(false);
        if (job.code != TRUNK_JOB_QUEUED) return;
        setCaption(TEXT_CALL_QUEUED);
        return home_DrawRows();
    }
    if (job.jobClass == JOB_CHANNEL_STATE || job.jobClass == JOB_PRESENTED) {
        const bool rings = job.jobClass == JOB_PRESENTED;
        start(eventOfIncoming(rings), silent);
        if (screen_GetTopScreenId() != SCREEN_PROGRESS) {
            screen_MarkCall();
            screen_FlushRefresh();
        }
        uiState_ClearPending();
        mmi_RestartIdleTimer(!silent);
        return call_ShowPartyRows(rings);
    }
    const bool fails = job.jobClass == JOB_FAILED;
    if (fails && job.code == TRUNK_JOB_SYSTEM_BUSY) {
        call_SignalAndRefresh(EVENT_SYSTEM_BUSY, silent);
        popup_ShowText(TEXT_IS_BUSY);
    } else if (job.code == (fails ? TRUNK_JOB_FAILED : TRUNK_JOB_CANCELLED)) {
        call_SignalAndRefresh(fails ? EVENT_CALL_FAILED : EVENT_CALL_CANCELLED, silent);
        popup_ShowText(TEXT_CALL_CANCELLED);
    }
}

void onCalling(bool silent) {
    if (!has(TRUNK_CALL_KEYED)) start(EVENT_CALLING, silent);
    const bool wasDiverted = uiState_AnswerLatch();
    uiState_SetAnswerLatch(false);
    if (!isShown()) return;
    if (!wasDiverted && !uiState_Key23Blocked()) {
        screen_FlushRefresh();
        uiState_ClearPending();
    }
    if (!uiState_Key23Blocked()) call_ShowSetup();
    if (!wasDiverted) return;
    call_SignalAndRefresh(EVENT_ACCEPTED, silent);
    popup_ShowTextFor(TEXT_CALL_DIVERTED, SHORT_POPUP_MS);
}

void onFailed(uint32_t cause) {
    self.isSending = false;
    self.isOver = true;
    call_MarkLastCall(false);
    uiState_ClearCallOverlay(false);
    // The user's emergency goes on behind another request, such as a text, and calls again itself.
    const bool isOfEmergency = cause == TRUNK_JOB_ABORTED || has(TRUNK_CALL_EMERGENCY);
    if (isOfEmergency && uiState_Emergency() != UI_EMERGENCY_NONE) return;
    const Ending* ending = find(failed, cause);
    if (!ending) {
        sysErr_Record(294, cause);
        return;
    }
    call_SignalAndRefresh(ending->event, isQuiet());
    const bool isLost = isMessage() && ending->text == TEXT_CALL_FAILED;
    if (isShown()) popup_ShowTextFor(isLost ? TEXT_NOT_DELIVERED : ending->text, LONG_POPUP_MS);
}

void onCleared(uint32_t cause, bool silent) {
    if (const Ending* ending = find(cleared, cause)) {
        self.isSending = false;
        self.isOver = true;
        if (cause == TRUNK_JOB_CANCELLED && isMessage()) call_MarkLastCall(false);
        call_SignalAndRefresh(ending->event, silent);
        const bool isReport = ending->text == TEXT_MESSAGE_SENT || ending->text == TEXT_STATUS_SENT;
        if (isShown() || !isReport) popup_ShowText(ending->text);
    } else if (cause == TRUNK_JOB_QUEUED) {
        start(EVENT_QUEUED, silent);
        if (isShown()) call_ShowText(TEXT_CALL_QUEUED);
    } else if (cause == TRUNK_JOB_DIVERTED) {
        uiState_SetAnswerLatch(true);
    } else if (cause == TRUNK_JOB_CANCELLING) {
        call_ShowText(TEXT_CALL_CANCELLED);
    }
}

void call_OnIdleUpdate(const JobResult& job) {  // an outgoing call
    const bool silent = isSilent();
    if (isShown()) home_PrepareCall();
    if (job.jobClass == JOB_CHANNEL_STATE) return onCalling(silent);
    if (job.jobClass == JOB_FAILED) return onFailed(job.code);
    if (job.jobClass == JOB_CLEARED) return onCleared(job.code, silent);
    if (job.jobClass != JOB_PRESENTED) return;
    start(EVENT_RINGS_THERE, silent);
    call_ShowText18();
}

bool isApplications(const DialAnswer& answer) {
    const uint8_t host = pers_RequesterOf(answer).host;
    return host == TALK_HOST_APPLICATION || host == TRUNK_HOST_API || host == TRUNK_HOST_API_TEXTS;
}

UiText textOfRefusal() {
    const bool isCancelled = home_GetContentCode() == HOME_PREEMPTED;  // by the user
    if (isCancelled && uiState_Emergency() == UI_EMERGENCY_NONE) return TEXT_CALL_CANCELLED;
    return self.isUnderWay ? TEXT_NOT_DURING_CALL : TEXT_NOT_AVAILABLE;
}

void call_OnStatusNote() {
    if (!std::exchange(self.staysOnChannel, false)) return;
    status_ClearOutcomeCallback();
    start(EVENT_REQUEST_DONE, false);
    popup_ShowTextFor(TEXT_USES_ALL_CHANNELS, LONG_POPUP_MS);
}

bool beginsWithLetter(const char* text) {
    return text[0] != '\0' && (text[0] < '0' || text[0] > '9');
}

// A call's record keeps prefix and ident in the two halves of a word.
TrunkAddressParts partyOf(uint32_t scheme, uint32_t word) {
    return {TrunkScheme{scheme}, static_cast<uint16_t>(word >> 16), static_cast<uint16_t>(word)};
}

}  // namespace

bool call_IndicationAllowed() { return uiState_Emergency() != UI_EMERGENCY_SILENT; }

bool call_IsToGroup(uint32_t number) {
    const UiCallRecord& call = uiState_Call();
    const TrunkAddressParts called = partyOf(call.addressScheme, call.addressValue);
    // Elsewhere a unit may have the same number as a group.
    const bool isMpt = called.scheme != TRUNK_SCHEME_LONG;
    return isMpt && has(CALL_FLAG_GROUP) && trunkAddr_Join(called).value == number;
}

void call_OnProgress(const JobNotice& notice) {
    const JobResult& job = notice.result;
    const uint32_t source = uiState_Call().source;
    const bool isOver = job.jobClass == JOB_CLEARED;
    self.isUnderWay = uiState_UiModeNot0();
    uiDial_Answered();
    if (job.jobClass == JOB_CONNECTED) return call_OnConnected();
    if (isOver && job.code >= TRUNK_JOB_OVER && job.code <= TRUNK_JOB_OUTRANKED) {
        call_OnEnded(job.code);
        return home_OnAwaitedEnd();
    }
    if (!isOver && (source == STATUS_KIND_ALERT || source == STATUS_KIND_ALARM))
        return call_OnNotice(job.code);
    if (uiState_Call().incoming) {
        call_OnActiveUpdate(job);
    } else {
        call_OnIdleUpdate(job);
    }
    // Whatever has ended it, its rows and its ringing mustn't outlast it.
    if (!uiMode_Is0() || uiState_AnswerLatch()) return;
    if (uiEvt_IsRepeating()) uiEvt_StopCurrent();
    ui_Signal(SIGNAL_REFRESH_HOME);
    home_OnAwaitedEnd();
}

void call_OnRecord(const CallNotice&) {
    const UiCallRecord& call = uiState_Call();
    self.isSending = !call.incoming && isMessage();
    self.isUnderWay = true;
    if (isShown() && !uiState_Key23Blocked()) {
        if (call.incoming) screen_MarkCall();
        // The user has hardly seen that his message is lost, and reads it behind the call.
        if (call.incoming && hasLostMessage()) home_StopHoldTimer();
        screen_PostSignal805A();
        // Whoever rang for somebody until this call took his place is still to be told of.
        if (!uiState_UnreadIsNew()) uiState_EndPending();
        self.lastPending = false;
    }
    storeCaller(call);
    // Nobody repeats that by PTT. The key itself may have begun it, behind the status of an alarm.
    const bool isEmergency = has(TRUNK_CALL_EXTENDED) || (isOwnEmergency() && !isMessage());
    if (!call.incoming && isShown()) {
        if (!isEmergency) {
            home_StopHoldTimer();
            self.lastPending |= call_StoreLastCall(call);
        }
        home_ClearDialText();
    }
    home_ResetServiceLatch();
}

void call_OnOutcome(const DialAnswer& answer) {
    const bool isObeyed = answer.result == TRUNK_ACCEPTED && answer.tag == DialAnswer::HOW_IT_ENDED;
    if (isObeyed && screen_FindWindow(SCREEN_DIAL)) screen_ScheduleRefresh();
    const Ending* outcome = find(outcomes, answer.result);
    // Why a message hasn't arrived is told by its call. An application hears itself what has become
    // of its requests: the user, who may dial or be called just then, has asked for nothing.
    const bool isToldByCall =
        self.isSending && answer.result == TRUNK_REFUSED && answer.tag == DialAnswer::HOW_IT_ENDED;
    if (!outcome || isToldByCall || isApplications(answer)) return home_Refresh();
    const uint32_t code = outcome->code;
    const UiText text = code == TRUNK_REFUSED ? textOfRefusal() : outcome->text;
    if (text == TEXT_NOT_DURING_CALL) {
        home_AwaitEnd();  // the user may have just ended it, and talk already
        uiEvt_Post(EVENT_START, outcome->event);  // the call that stands may still be ringing
    } else {
        start(outcome->event, code == TRUNK_REPORT_SENT);
    }
    if (code == TRUNK_SETTING_MADE) self.staysOnChannel = true;
    if (code == TRUNK_SETTING_CLEARED) self.staysOnChannel = false;
    if (code == TRUNK_SETTING_DROPPED) status_SetOutcomeCallback(call_OnStatusNote);
    home_ClearDialText();
    // What the user has typed stays, and he can mend it.
    if (PwWindow* entry = screen_FindWindow(SCREEN_DIAL); entry && refusesNumber(code)) {
        uiDial_Answered();
        // Behind "Send", PTT is still meant for the one who was dialled, not for the group.
        digitEntry_Record(entry).answered =
            code == TRUNK_INVALID && key_GetLastKey() == UI_KEY_TALK;
        return popup_PostRequest(SCREEN_POPUP,
                                 {.fromText = true,
                                  .text = text,
                                  .timeoutMs = LONG_POPUP_MS,
                                  .closeHook = [](PwWindow* popup) { return popup; }});
    }
    uiState_ClearPending();
    if (code != TRUNK_SHOWS_OWN_NUMBER) screen_ScheduleRefresh();
    home_Refresh();
    if (namesNetwork(code)) return status_ShowText(text);
    if (text != TEXT_NONE) popup_ShowTextFor(text, LONG_POPUP_MS);
}

void call_OnRecordCleared(const StatusRead& read) {
    const bool isSaved =
        read.status == self.saved.slot.number && read.radioId == self.saved.calling.number;
    if (uiState_MatchesNotice(read) || !self.hasNotice || !isSaved) return;
    self.hasNotice = false;
    home_Refresh();
}

PartyTextKind call_PartyText(char* out, size_t size, const UiCallRecord& call, bool force,
                             bool preferAlias) {
    const PartyRecord& party = call.incoming ? call.calling : call.called;
    const CountedText<115>& dialled = party.longAddress;
    PartyTextKind kind = PARTY_NONE;
    const char* text = "";
    if (preferAlias && party.name.length != 0) {
        kind = PARTY_ALIAS;
        text = party.name.text;
    } else if (dialled.length != 0 && (force || dialled.length < size)) {
        kind = PARTY_DIALLED;
        text = dialled.text;
    } else if (dialled.length == 0 && party.address.length != 0) {
        kind = PARTY_NUMBER;
        text = party.address.text;
    }
    baseLib_StrlcpyUtf8(out, text, size);
    if (kind != PARTY_NONE) {
        // What has been dialled without a code before it is called again by its address.
        const bool isRadio =
            call.lineType != TRUNK_PARTY_PABX && call.lineType != TRUNK_PARTY_PSTN &&
            call.lineType != TRUNK_PARTY_NONE && call.lineType <= TRUNK_PARTY_ANONYMOUS;
        return kind == PARTY_DIALLED && isRadio && !beginsWithLetter(dialled.text) ? PARTY_NUMBER
                                                                                   : kind;
    }
    constexpr struct {
        uint32_t line;
        UiText text;
        PartyTextKind kind;
    } lines[] = {
        {TRUNK_PARTY_PABX, TEXT_EXTENSION, PARTY_EXTENSION},
        {TRUNK_PARTY_PSTN, TEXT_PHONE, PARTY_PHONE},
        {TRUNK_PARTY_UNNAMED, TEXT_UNKNOWN_PARTY, PARTY_UNKNOWN},
        {TRUNK_PARTY_ANONYMOUS, TEXT_ANONYMOUS_CALLER, PARTY_ANONYMOUS},
    };
    for (const auto& line : lines) {
        if (line.line != call.lineType) continue;
        uiSvc_GetText(line.text, out, size);
        return line.kind;
    }
    return PARTY_NONE;
}

PartyTextKind call_PartyText2(char* out, size_t size, const PartyRecord& party) {
    const bool isDialled = party.longAddress.length != 0;
    if (baseLib_StrlcpyUtf8(out, isDialled ? party.longAddress.text : party.address.text, size) ==
        0) {
        return PARTY_NONE;
    }
    return isDialled ? PARTY_DIALLED : PARTY_NUMBER;
}

void call_ShowPresent() {
    if (uiCall_IsOnHome() || uiState_Key23Blocked()) return;
    if (uiMode_Is4()) return call_ShowConnected();
    if (uiState_Call().incoming) return call_ShowPartyRows(uiState_HoldIs5());
    if (isShown()) call_ShowSetup();
}

void call_ShowState() {
    if (uiState_Key23Blocked()) return;
    if (uiState_Call().incoming) {
        call_StateText();
    } else if (!textStatus_ShowsValue()) {
        setCaption(call_SetupText());
    }
    call_KeysForCall();
}

void call_ShowTimer(uint16_t seconds) {
    char time[6];
    baseLib_Snprintf(time, sizeof time, "%02d:%02d", seconds / 60 % 100, seconds % 60);
    if (uiState_CallIsGroupKind()) {
        char row[UI_TEXT_SIZE];
        uiText_Format(row, sizeof row, "%s %s", {Wording(TEXT_OUTGOING_EMERGENCY).text, time});
        widget_SetRowA(row, ROW_CAPTION);
    } else {
        widget_SetRowA(time, ROW_CAPTION);
    }
    call_KeysForCall();
}

void call_ShowEnded(bool clearA) {
    if (clearA) widget_ClearRowBufferA();
    widget_SetRowBText(TEXT_CALL_ENDS_SOON);
}

UiText call_EmergencyHint() {
    const bool waits = uiState_UnitChannelMode() == CHANNEL_NO_SERVICE;
    return waits ? TEXT_NO_SERVICE : TEXT_EMERGENCY_HINT;
}

void call_AddPartyRow(bool preferAlias, const UiCallRecord& call) {
    call_PartyText(self.partyText, sizeof self.partyText, call, true, preferAlias);
    if (isOwnEmergency()) uiSvc_GetText(call_EmergencyHint(), self.partyText, PARTY_TEXT_SIZE);
    const bool isOfOneInNeed = (call.flags & CALL_FLAG_PRIORITY) == CALL_FLAG_URGENT;
    if (uiCfg_TextHoldOff() && uiCfg_TextCountdown() && call.incoming &&
        (call.flags & CALL_FLAG_GROUP) && !isOfOneInNeed) {
        textStatus_Release();
        strcpy(self.partyText, " ");
    }
    widget_SetRowB(self.partyText);
}

size_t call_GetPartyText(char* out, size_t size) {
    const size_t length = baseLib_StrlcpyUtf8(out, self.partyText, size);
    if (length < strlen(self.partyText)) sysErr_Record(1801, size);
    return length;
}
void call_ForgetPartyText() { self.partyText[0] = '\0'; }

bool call_HasNotice() { return self.hasNotice; }
bool call_IsSending() { return self.isSending; }
bool call_IsOver() { return self.isOver; }
void call_GiveUp() {
    self.isUnderWay = false;
    if (std::exchange(self.isSending, false)) call_MarkLastCall(false);
}
const UiCallRecord& call_SavedRecord() { return self.saved; }

void call_AckNotice() {
    pers_Post(StatusRead{.status = static_cast<uint16_t>(self.saved.slot.number),
                         .radioId = self.saved.calling.number});
    self.hasNotice = false;
}

void call_EndLastCall(bool withTone) {
    if (withTone) start(EVENT_DISMISSED, false);
    home_StopHoldTimer();
    if (uiCfg_LastCallMode() == LAST_CALL_BY_TALK_KEY) return home_ClearLastCallShown();
    storeLastCall({}, true);
}

void call_EndParty(bool withTone) {
    home_StopPartyTimer();
    if (withTone) start(EVENT_DISMISSED, false);
    uiState_SetUnitCallRecord({});
    uiReq_StoreCallRecord({});
}

void call_ForgetLast() {
    call_EndLastCall(false);
    call_EndParty(false);
}

void call_EndPartyHold() {
    if (!home_PartyTimerExists()) return;
    call_EndParty(false);
    ui_Signal(SIGNAL_REFRESH_LATE);
}

void call_DialText(const char* text, size_t length, bool listed) {
    baseLib_StrlcpyUtf8(self.dialText, text, std::min(length + 1, sizeof self.dialText));
    screen_DialString(SCREEN_NO_TARGET, text, length, listed);
}
void home_ClearDialText() { self.dialText[0] = '\0'; }

void call_CallParty(const UiCallRecord& call, uint16_t flags) {
    const uint16_t* choice = call.addressNumbers;
    uiReq_CallAddress(partyOf(call.addressScheme, call.addressValue),
                      {choice[0], choice[1], choice[2]}, flags);
}

void call_CallBackLast() {
    if (uiState_UnitLastCallEmpty()) return uiEvt_RefuseToTalk();
    const UiLastCallRecord& last = uiState_LastCall();
    const auto half = [&](size_t word, int shift) {
        return static_cast<uint16_t>(last.address[word] >> shift);
    };
    const TrunkChoice choice{half(2, 16), half(2, 0), half(3, 16)};
    if (last.numberLength != 0 &&
        (last.textKind == PARTY_ALIAS || last.textKind == PARTY_DIALLED)) {
        baseLib_StrlcpyUtf8(self.dialText, last.number, sizeof self.dialText);
        return screen_DialString(SCREEN_NO_TARGET, last.number, strlen(last.number), true, choice);
    }
    uiReq_CallAddress(partyOf(last.address[0], last.address[1]), choice, last.flags);
}

void call_PostCallBackLast() { home_PostStep<call_CallBackLast>(); }
