#include "ui/home/homeUnread.h"

#include "dmr/formats/dmrCodes.h"
#include "pers/core/persEvents.h"
#include "pers/records/inbox.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"
#include "trunking/codewords/mptTemplates.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/home/home.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeNames.h"
#include "ui/home/homeRows.h"

namespace {

void step(bool forward) {
    pers_Post(SelectionStep{.wraps = uiCfg_ListsWrap(), .forward = forward});
}

bool isCall(const CallLogSnapshot& log) {
    return log.itemKind == CALL_LOG_CALL || log.itemKind == CALL_LOG_ALERT;
}

bool isCallForHelp(const CallLogSnapshot& log) {
    return isCall(log) && (log.flags & CALL_LOG_URGENT);
}

// The user may have left it since. It has no signalling where it no longer exists.
void callBackOnHisChannel(const CallLogSnapshot& log) {
    ChannelEntry channel = uiState_UnitListParam();
    ChannelSignalling signalling = uiState_UnitWord656();
    if (log.signalling != CHANNEL_SIGNALS_NOT) {
        // A scan that stands nowhere calls on any of its channels. It would refuse all others.
        const ScanView& scan = uiState_Scan();
        const bool isScanned = scan.on && dbGet_IsMember(scan.list, log.channelEntry);
        const bool isThere = scan.on && !scan.stands ? isScanned : log.channelEntry == channel;
        channel = log.channelEntry;
        signalling = log.signalling;
        if (!isThere) pers_Post(ChannelRequest{.entry = channel, .viaScan = isScanned});
    }
    mmi_CallBack(log.sender.number, log.sender.shortName.text, channel, signalling);
}

// The call log calls him back. Whoever talks, also right behind "Clear", means his group.
void forgetAsLastCaller() {
    if (uiState_IsTrunked() && !(uiState_StoredCall().flags & CALL_FLAG_GROUP))
        call_EndParty(false);
}

bool isFromGateway(const CallLogAddress& from, uint16_t mptIdent, DmrGateway dmrGateway) {
    if (!uiState_IsTrunked()) return false;
    const uint32_t number =
        trunkAddr_Join({TrunkScheme{from.scheme}, from.prefix, from.ident}).value;
    return number == dmrGateway || (from.scheme != TRUNK_SCHEME_LONG && from.ident == mptIdent);
}
bool isOutside(const CallLogAddress& from) {
    return isFromGateway(from, MPT_IDENT_PSTN, DMR_GATEWAY_PSTN);
}

// Its number can't be called: the site hasn't told it.
bool isTelephone(const CallLogAddress& from) {
    return isOutside(from) || isFromGateway(from, MPT_IDENT_PABX, DMR_GATEWAY_PABX);
}

UiText captionOf(const CallLogSnapshot& log) {
    if (log.flags & CALL_LOG_URGENT) return TEXT_EMERGENCY_CALL_FROM;
    return log.itemKind == CALL_LOG_ALERT ? TEXT_CALL_ALERT_FROM : TEXT_MISSED_CALL;
}

}  // namespace

void uiState_OnMessage1C94(const CallLogSnapshot& log) {
    if (log.isNew && log.itemKind == CALL_LOG_CALL && !isCallForHelp(log)) forgetAsLastCaller();
    const bool hasMoved = log.state == CALL_LOG_SHOWN || log.state == CALL_LOG_AT_END;
    if (hasMoved && uiState_ScrollOverride() && screen_HasFocus(home_Window())) {
        uiEvt_Post(EVENT_START, log.state == CALL_LOG_SHOWN ? EVENT_KEY_USED : EVENT_END_OF_LIST);
    }
    // Whoever hurries home from a menu, or clears the former item, hasn't read this one yet. The
    // call log shows it by itself.
    const bool isHidden = screen_FindWindow(SCREEN_CALL_LOG) == nullptr;
    if (log.isNew && isHidden && uiState_HasUnread() && uiMode_Is0())
        screen_MarkNews(home_Window());
    home_Update();
}

bool uiState_ComposeRows() {
    if (!uiState_ScrollOverride()) return false;
    const CallLogSnapshot& log = uiState_CallLog();
    char sender[UI_TEXT_SIZE];
    uiState_WriteSender(log, sender);

    const bool isText = log.itemKind == CALL_LOG_TEXT;
    char status[UI_TEXT_SIZE];
    const char* content = isText ? log.text : log.label.text;
    if (content[0] == '\0' && !isText && !isCall(log)) {
        content = uiText_Format(status, sizeof status, Wording(TEXT_LOGGED_STATUS),
                                {unsigned{log.reference}});
    }
    if (content[0] != '\0' || isText) {
        names_ShowCaption(sender);
        widget_SetRowB(content);
    } else {
        widget_SetSingleTextRow(captionOf(log), ROW_CAPTION);
        widget_SetRowB(sender);
    }
    home_Record().emphasis = isCallForHelp(log);
    if (uiState_ScrollsUnread()) uiState_SetScroll(true, true);
    return true;
}

void uiState_WriteSender(const CallLogSnapshot& log, std::span<char> text) {
    const char* name = uiState_NameOf(log.sender);
    if (isTelephone(log.address)) {
        uiSvc_GetText(isOutside(log.address) ? TEXT_PHONE : TEXT_EXTENSION, text.data(),
                      text.size());
    } else if (name[0] != '\0') {
        baseLib_StrlcpyUtf8(text.data(), name, text.size());
    } else {
        uiSvc_GetText(TEXT_UNKNOWN_CALLER, text.data(), text.size());
    }
}

bool uiState_ScrollsUnread() { return uiState_ScrollOverride() && uiState_CallLog().count > 1; }
void uiState_ScrollUp() { step(false); }
void uiState_ScrollDown() { step(true); }

bool uiState_CallListReady() {
    const CallLogSnapshot& log = uiState_CallLog();
    if (log.count == 0) return false;
    if (uiState_IsTrunked()) return log.address.ident != 0 && !isTelephone(log.address);
    // MDC1200 says who talks, but can't call him.
    return log.sender.shortName.text[0] != '\0' &&
           dbGet_KindOfChannel(log.channelEntry) != PROFILE_KIND_MDC_PROFILE;
}

void uiState_OpenCallList() {
    if (!uiState_CallListReady()) return uiEvt_PostEvent6();
    if (uiState_IsTrunked() && !uiMode_Is0()) return uiEvt_RejectWithText(TEXT_NOT_DURING_CALL);
    const CallLogSnapshot& log = uiState_CallLog();
    if (uiState_IsTrunked()) {
        const CallLogAddress& from = log.address;
        uiReq_CallAddress({TrunkScheme{from.scheme}, from.prefix, from.ident},
                          {from.numbers[0], from.numbers[1], from.numbers[2]}, 0);
    } else {
        callBackOnHisChannel(log);
    }
    uiState_CloseCallList();
}

void uiState_OpenCallMenu() { screen_OpenNow(nullptr, SCREEN_CALL_LOG); }

void uiState_CloseCallList() {
    uiState_SetUnread(false);
    recQueue_PostSeen(uiState_CallLog().edition);
    ui_Signal(SIGNAL_REFRESH_HOME);
}

void uiState_EndPending() {
    // Its user may have been led to another channel before he had looked.
    const bool isUrgent = uiState_HasUnread() && isCallForHelp(uiState_CallLog());
    const bool isKept = uiCfg_KeepsPopups();
    if (isUrgent) uiState_ShowUnread();
    if (!isUrgent && !isKept) uiState_HideUnread();
    if (isUrgent || !isKept) mmi_ForgetTexts();  // an ordinary call may cover it
    ui_Signal(SIGNAL_REFRESH_HOME);
}
