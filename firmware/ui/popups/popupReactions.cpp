#include "ui/popups/popupReactions.h"

#include <algorithm>
#include <utility>

#include "dmr/conventional/dmrMessages.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/directoryMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/notificationMessages.h"
#include "pers/interface/serviceMessages.h"
#include "pers/interface/trunkMessages.h"
#include "pers/interface/trunkNotices.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiNotices.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/digitScreens.h"
#include "ui/entry/msgEntry.h"
#include "ui/entry/partyRequests.h"
#include "ui/entry/textEntry.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeComposer.h"
#include "ui/pages/groupPages.h"
#include "ui/pages/listQuery.h"
#include "ui/pages/posPage.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/notifications.h"
#include "ui/popups/outcomes.h"
#include "ui/popups/popupContents.h"
#include "ui/popups/popupLayout.h"
#include "ui/popups/textWrap.h"
#include "ui/screens/widgets.h"

namespace {

enum CallAnswer : uint32_t { MAKE_THE_CALL = 1, NO_CALL = 2 };
constexpr bool FINISHED = false, CANCELLED = true;  // for widget_PostPersCommand
constexpr size_t POSITION_TEXT_LINES = 20;

// For which of the radio's events a popup gives way without a key.
enum Yields : uint8_t {
    TO_ITS_TIMER = 0x01,  // returns to the default screen, not to the one below
    TO_CALL_NOTICE = 0x02,
    TO_SCANNING = 0x04,
    TO_CALL_BEGINNING = 0x08,  // cancels what is being sent
    NOT_TO_TIMEOUT = 0x10,
    TO_ANY_CALL = TO_CALL_NOTICE | TO_SCANNING | TO_CALL_BEGINNING | NOT_TO_TIMEOUT,
    TO_TRUNKED_CALL = TO_SCANNING | TO_CALL_BEGINNING | NOT_TO_TIMEOUT,
};
constexpr struct Yielding {
    ScreenId screen;
    int yields;
} yielding[] = {
    {SCREEN_CHANGE_MODE, TO_ITS_TIMER},
    {SCREEN_POSITION_WAIT, NOT_TO_TIMEOUT},
    {SCREEN_POSITION, NOT_TO_TIMEOUT},
    {SCREEN_TEST_CALL, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_TEST_SIGNAL, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_TEST_CHANNEL, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_TEST_END, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_STATUS_RECEIVED, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_CALL_DONE, TO_CALL_NOTICE},
    {SCREEN_REQUEST_DONE, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_REQUEST_FAILED, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_STATUS_REQUESTED, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_REQUEST_REFUSED, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_LAST_STATUS, TO_ANY_CALL},
    {SCREEN_REGROUPING, TO_TRUNKED_CALL},
    {ScreenId{213}, TO_ITS_TIMER | TO_TRUNKED_CALL},
    {SCREEN_SITE_CHOICE, TO_ITS_TIMER | TO_TRUNKED_CALL},
    {SCREEN_NEXT_SITE, TO_TRUNKED_CALL},
    {SCREEN_NEIGHBOURS, TO_SCANNING},
    {SCREEN_SITE_LOCK, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_REQUEST_SENT, TO_ITS_TIMER | TO_ANY_CALL},
    {SCREEN_SITE_SEARCH, TO_ITS_TIMER | TO_CALL_NOTICE | TO_SCANNING | NOT_TO_TIMEOUT},
    {ScreenId{223}, TO_ITS_TIMER | TO_SCANNING | TO_CALL_BEGINNING},
    {SCREEN_LOOPBACK, NOT_TO_TIMEOUT},
    {SCREEN_TEST_TONE, NOT_TO_TIMEOUT},
    {SCREEN_OWN_SPEAKER, NOT_TO_TIMEOUT},
    {SCREEN_POSITION_TEXTS, NOT_TO_TIMEOUT},
    {SCREEN_LINE_STATES, NOT_TO_TIMEOUT},
    {SCREEN_HEARD_POSITION, NOT_TO_TIMEOUT},
    {SCREEN_UNIT_POSITION, NOT_TO_TIMEOUT},
    {SCREEN_ITEM_DETAILS, NOT_TO_TIMEOUT},
    {SCREEN_COPYING_CONTACT, NOT_TO_TIMEOUT},
    {SCREEN_PROGRESS, NOT_TO_TIMEOUT},
};
static_assert(table_IsSortedBy(&Yielding::screen, yielding));

bool yields(ScreenId screen, Yields to) {
    const Yielding* row = std::ranges::find(yielding, screen, &Yielding::screen);
    return row != std::end(yielding) && (row->yields & to) != 0;
}

constinit struct {
    bool suppresses;
    char positionTexts[572];
} self{};

bool is(PwWindow* popup, std::initializer_list<uint32_t> screens) {
    return screen_IsOneOf(screen_GetWindowScreenId(popup), screens);
}

bool isStandardWith(PwWindow* popup, std::initializer_list<uint32_t> texts) {
    return is(popup, {SCREEN_POPUP}) && std::ranges::count(texts, popup_GetRecord(popup).text) != 0;
}

const PwWindow* screenUnder(const PwWindow* popup) {
    const PwWindow* below = popup->parent;
    while (screen_GetWindowKind(below) == SCREEN_KIND_POPUP) below = below->parent;
    return below;
}

bool showsPosition(PwWindow* popup) {
    return is(popup, {SCREEN_POSITION, SCREEN_HEARD_POSITION, SCREEN_UNIT_POSITION});
}

// --- Keys

// What is left to do after a screen's own reaction to a soft key.
enum Then { THEN_AS_USUAL, THEN_STAYS, THEN_CLOSES_QUIETLY, THEN_REFUSED };
struct KeyReaction {
    ScreenId screen;
    Then (*run)(PwWindow* popup);
};

void answerCall(PwWindow* popup, CallAnswer answer) {
    PopupRecord& record = popup_GetRecord(popup);
    screen_NoteUnitStatus(screen_GetCallTarget(popup), record.screenValue, answer);
    record.screenFlag = true;
}

Then closeStandard(PwWindow* popup) {
    popup_CloseStandard(popup);
    return THEN_STAYS;
}

Then goHome(PwWindow*) {
    screen_ScheduleRefresh();
    return THEN_STAYS;
}

Then finishAndGoHome(PwWindow* popup) {
    widget_PostPersCommand(FINISHED);
    return goHome(popup);
}

Then closeParent(PwWindow* popup) {
    screen_CloseLevels(popup, 2);
    return THEN_STAYS;
}

template <NotificationResult Result>
Then answerNotification(PwWindow* popup) {
    const bool hasLabel =
        Result == NOTIFICATION_LEFT_KEY ? screen_LabelAIsSet(popup) : screen_LabelBIsSet(popup);
    if (!hasLabel) return THEN_REFUSED;
    popup_AnswerNotification(*static_cast<NotificationShow*>(screen_GetAttached(popup)), Result);
    return THEN_AS_USUAL;
}

template <void (*Action)(), Then Next = THEN_AS_USUAL>
Then just(PwWindow*) {
    Action();
    return Next;
}

// clang-format off
constexpr KeyReaction leftKey[] = {
    {SCREEN_POSITION, [](PwWindow*) {
        posPage_SetUpdates(false);
        ui_Signal(SIGNAL_POSITION_OFF);
        return THEN_AS_USUAL;
    }},
    {SCREEN_CALL_TAKEN, just<dmrConv_PostHelpCleared>},
    {SCREEN_RETRY, closeStandard},
    {SCREEN_CALL_QUESTION, [](PwWindow* popup) {
        answerCall(popup, NO_CALL);
        return THEN_CLOSES_QUIETLY;
    }},
    {SCREEN_POPUP, closeStandard},
    {SCREEN_WARNING, closeStandard},
    {SCREEN_REQUEST_DONE, finishAndGoHome},
    {SCREEN_REQUEST_FAILED, finishAndGoHome},
    {SCREEN_STATUS_REQUESTED, goHome},
    {SCREEN_REQUEST_SENT, [](PwWindow*) {
        widget_PostPersCommand(CANCELLED);
        return THEN_STAYS;
    }},
    {SCREEN_SITE_SEARCH, [](PwWindow*) {
        screen_ScheduleRefresh();
        popup_LeaveSelection();
        return THEN_AS_USUAL;
    }},
    {SCREEN_KEEP_TIME_ZONE, [](PwWindow* popup) {
        PwWindow* zones = screen_FindWindow(SCREEN_TIME_ZONES);
        if (zones == nullptr) return closeParent(popup);
        screen_Close(zones);
        return THEN_STAYS;
    }},
    {SCREEN_REPLACE_CONTACT, closeParent},
    {SCREEN_NOTIFICATION, answerNotification<NOTIFICATION_LEFT_KEY>},
};
// clang-format on

// Of several control heads, the one whose key is pressed next takes the radio over. Here there is
// only this one, which has it already.
bool dlg_BindCheck(UiKey) {
    popup_Dismiss(screen_FindWindow(SCREEN_CONTROL_HEAD));
    return true;
}

Then sendPosition(PwWindow* popup) {
    if (!screen_LabelBIsSet(popup)) return THEN_REFUSED;
    if (uiSvc_LabelIs(LABEL_SEND_AS_TEXT, popup_GetRecord(popup).labelB)) {
        msgEntry_ComposeFromPosition();
        return THEN_STAYS;
    }
    popup_Show(SCREEN_SENDING_POSITION, TEXT_SENDING_POSITIONS);
    uiState_PositionReset();
    return THEN_AS_USUAL;
}

Then openLoggedItem(PwWindow* popup) {
    if (!screen_LabelBIsSet(popup)) return THEN_REFUSED;
    if (!uiSvc_LabelIs(LABEL_CALL, popup_GetRecord(popup).labelB)) screen_Close(popup);
    screen_OpenNow(nullptr, SCREEN_CALL_LOG);
    return THEN_STAYS;
}

TextEntryAnswer onAliasEntry(PwWindow*, const TextEntryState& state, TextEntryOp op,
                             uint8_t* levels) {
    if (op != TEXT_ENTRY_LEFT_KEY && op != TEXT_ENTRY_RIGHT_KEY) return TEXT_ENTRY_GO_ON;
    if (op == TEXT_ENTRY_RIGHT_KEY) {  // without a name he has the programmed one again
        TrunkAliasRequest request{.clear = state.text[0] == '\0'};
        request.alias.set(state.text);
        pers_Post(request);
    }
    *levels = 1;
    return TEXT_ENTRY_USED;
}

Then widget_UnitMenuAction(PwWindow* popup) {
    if (!screen_LabelBIsSet(popup)) return THEN_REFUSED;
    screen_Close(popup);
    PwWindow* entry = textEntry_Create(popup->parent, false);
    textEntry_OpenWith(entry, TITLE_CONTACT_NAME, nullptr, uiState_UnitAlias(),
                       uiState_AliasLimit(), TEXT_UNIT_CHARACTERS, LABEL_BACK, LABEL_SAVE,
                       onAliasEntry);
    return THEN_STAYS;
}

Then callBackUnlessInCall(PwWindow*) {
    if (uiState_UiModeNot0()) popup_ShowText(TEXT_END_CALL_FIRST);
    return THEN_STAYS;
}

Then holdSite(PwWindow* popup) {
    popup_RequestNeighbours(NEIGHBOUR_PREVIOUS);
    if (popup_SelectionPending()) {
        popup_ForgetSelection();
    } else {
        popup_RememberSelection();
    }
    popup_FillSelection(popup);
    screen_Redraw(popup);
    return THEN_STAYS;
}

// Closes the popup and opens a screen in its place.
Then goOnWith(PwWindow* popup, ScreenId screen) {
    const PopupRecord& record = popup_GetRecord(popup);
    screen_Close(popup);
    screen_OpenWith(popup->parent, screen, record.openArg, record.unitAddress);
    return THEN_STAYS;
}

template <uint32_t Mode, Then Next>
Then measure(PwWindow*) {
    uiReq_MeasureMode(Mode);
    return Next;
}

void popup_SendNoticeAckA() { osMsg_Send(TASK_ID_FS_CLIENT, OtapOperation{.code = OTAP_ACTIVATE}); }
void popup_SendNoticeAckB() {
    osMsg_Send(TASK_ID_FS_CLIENT, OtapOperation{.code = OTAP_ROLL_BACK});
}

// clang-format off
constexpr KeyReaction rightKey[] = {
    {SCREEN_CONTROL_HEAD, [](PwWindow* popup) {
        if (screen_LabelBIsSet(popup)) key_SetSlotHandler(dlg_BindCheck);
        return THEN_STAYS;
    }},
    {SCREEN_CHANGE_MODE, [](PwWindow*) {
        if (uiState_ServiceFlag()) uiReq_Service(uiState_UiVariantNot1(), false);
        return THEN_AS_USUAL;
    }},
    {SCREEN_POSITION, sendPosition},
    {SCREEN_UNIT_ALIAS, widget_UnitMenuAction},
    {SCREEN_RETRY, just<call_PostCallBackLast>},
    {SCREEN_LOGGED_ITEM, openLoggedItem},
    {SCREEN_CALL_QUESTION, [](PwWindow* popup) {
        answerCall(popup, MAKE_THE_CALL);
        return THEN_CLOSES_QUIETLY;
    }},
    {SCREEN_TEST_CALL, measure<1, THEN_STAYS>},
    {SCREEN_TEST_SIGNAL, measure<7, THEN_AS_USUAL>},
    {SCREEN_TEST_CHANNEL, measure<2, THEN_AS_USUAL>},
    {SCREEN_TEST_END, [](PwWindow* popup) {
        popup_ShowText(TEXT_TEST_ENDED);
        return measure<0, THEN_AS_USUAL>(popup);
    }},
    {SCREEN_STATUS_RECEIVED, [](PwWindow* popup) {
        notice_Clear();
        return goHome(popup);
    }},
    {SCREEN_STATUS_REQUESTED, callBackUnlessInCall},
    {SCREEN_SITE_CHOICE, holdSite},
    {SCREEN_SITE_LOCK, holdSite},
    {SCREEN_SITE_SEARCH, [](PwWindow* popup) {
        popup_RequestNeighbours(NEIGHBOUR_SEARCH_ENDS);
        return goHome(popup);
    }},
    {SCREEN_UNIT_HEARD, [](PwWindow* popup) {
        uiReq_Code14(static_cast<uint32_t>(screen_GetOpenArg(popup)));
        return goOnWith(popup, SCREEN_HEARD_POSITION);
    }},
    {SCREEN_HEARD_POSITION, [](PwWindow* popup) {
        if (uiState_UnitModeBit()) uiState_PositionSelect(static_cast<uint32_t>(screen_GetOpenArg(popup)));
        return THEN_AS_USUAL;
    }},
    {SCREEN_SEND_TRACKED, [](PwWindow* popup) {
        if (!uiState_UnitEntryAllowed()) return THEN_REFUSED;
        uiState_PositionEntry();
        return goOnWith(popup, SCREEN_SENDING_TRACKED);
    }},
    {SCREEN_REMOVE_GROUP, [](PwWindow*) {
        msgPage_SendAgain();
        return THEN_STAYS;
    }},
    {SCREEN_REPLACE_CONTACT, [](PwWindow* popup) {
        listQuery_SendSelect(static_cast<uint8_t>(screen_GetOpenArg(popup)), 0, DIR_COPY_REPLACING);
        return THEN_AS_USUAL;
    }},
    {SCREEN_UPDATE_ACTIVATE, just<popup_SendNoticeAckA, THEN_STAYS>},
    {SCREEN_UPDATE_ROLL_BACK, just<popup_SendNoticeAckB, THEN_STAYS>},
    {SCREEN_UPDATE_READY, [](PwWindow* popup) {
        popup_OpenNoticeList(popup);
        return THEN_STAYS;
    }},
    {SCREEN_LEAVE_QUESTION, just<mmi_PageEnter>},
    {SCREEN_NOTIFICATION, answerNotification<NOTIFICATION_RIGHT_KEY>},
};
// clang-format on

void onSoftKey(PwWindow* popup, std::span<const KeyReaction> reactions, bool hasLabel,
               void (*close)(PwWindow* popup)) {
    const auto row =
        std::ranges::find(reactions, screen_GetWindowScreenId(popup), &KeyReaction::screen);
    const Then then = row != reactions.end() ? row->run(popup) : THEN_AS_USUAL;
    const bool closes = then == THEN_AS_USUAL || then == THEN_CLOSES_QUIETLY;
    if (closes && hasLabel && !popup->destroyed) close(popup);
    if (then != THEN_CLOSES_QUIETLY) uiEvt_AnswerKey(hasLabel && then != THEN_REFUSED);
}

bool popup_ShowMessageItems(PwWindow* popup, const StatusTexts* message, int step, bool restarts) {
    PopupRecord& record = popup_GetRecord(popup);
    if (message != nullptr) {
        *self.positionTexts = 0;
        for (const auto& counted : message->texts) {
            char text[sizeof counted.text];
            uiText_Copy(text, counted.text);
            popup_AppendLine(self.positionTexts, sizeof self.positionTexts, text);
        }
    }
    char lines[POSITION_TEXT_LINES][POPUP_LINE_SIZE];
    const size_t count =
        text_WrapLines(self.positionTexts, record.font, record.font, popup_Layout(popup), lines)
            .lines;
    const size_t visible = std::min(popup_VisibleLines(popup), count);
    const int last = static_cast<int>(count - visible);
    const int position = (restarts ? 0 : static_cast<int>(record.scrollPosition)) + step;
    if (position < 0 || position > last) return false;
    record.scrollPosition = static_cast<uint32_t>(position);
    popup_ClearLines(popup);
    for (size_t i = 0; i < visible; i++) popup_SetLine(popup, i, lines[position + i]);
    record.upMark = position != 0;
    record.downMark = position != last;
    return true;
}

// --- Messages

bool closeIf(PwWindow* popup, bool closes) {
    if (closes) screen_CloseLevels(popup, 1);
    return closes;
}

bool redraw(PwWindow* popup) {
    screen_Redraw(popup);
    return true;
}

bool onActivity(PwWindow* popup, const TaskMessageBody&) {
    closeIf(popup, is(popup, {SCREEN_POWER_DOWN_WARNING}));
    return true;
}

bool onCall(PwWindow* popup, const CallNotice& notice) {
    if (!yields(screen_GetWindowScreenId(popup), TO_CALL_NOTICE)) return false;
    screen_FlushRefresh();
    if (popup->destroyed) screen_ForwardSignal(notice);
    return true;
}

bool onAcknowledgement(PwWindow* popup, const CallFlag& answer) {
    if (!is(popup, {SCREEN_REQUEST_SENT})) return false;
    mmi_RestartIdleTimerDefault();
    if (answer.on) {
        screen_ScheduleRefresh();
    } else {
        uiEvt_PostEvent6();
        screen_OpenNow(popup, SCREEN_REQUEST_FAILED);
    }
    return false;
}

bool onCallDetail(PwWindow* popup, const ListItemDetail& detail) {
    constexpr uint32_t ASKED_ANEW = 2, SETTLED = 3;
    if (!is(popup, {SCREEN_CALL_QUESTION})) return false;
    const bool isOver = detail.options[0] != 0;
    if (detail.detailKind == SETTLED || (detail.detailKind == ASKED_ANEW && isOver)) {
        popup_GetRecord(popup).screenFlag = true;
    }
    closeIf(popup, detail.detailKind == SETTLED && isOver);
    return false;
}

bool onSystem(PwWindow* popup, const NetworkTexts&) {
    // On a channel it follows every call, whose outcome has to be read. It comes at the start, too.
    if (!uiState_IsTrunked()) return false;
    closeIf(popup,
            !popup_GetRecord(popup).locked && !is(popup, {SCREEN_WELCOME, SCREEN_UPDATE_RESULT}));
    return false;
}

bool onMode(PwWindow* popup, const ModeEntered&) {
    if (!is(popup, {SCREEN_FAULT})) return true;
    popup_FillFault(popup);
    return redraw(popup);
}

bool onPositionUpdates(PwWindow* popup, const PositionUpdatesState& state) {
    if (state.subject != 0 || state.on) return true;
    // What lies beneath the place or covers it is the user's.
    popup_Dismiss(screen_FindWindow(SCREEN_POSITION));
    if (!is(popup, {SCREEN_POSITION_WAIT, SCREEN_SATELLITES})) return true;
    screen_ScheduleRefresh();
    position_Refresh();
    ui_Signal(SIGNAL_POSITION_OFF, 1);
    return true;
}

bool onPosition(PwWindow* popup, const OwnPosition& position) {
    if (is(popup, {SCREEN_POSITION_WAIT})) {
        screen_Close(popup);
        popup = screen_OpenNow(popup->parent, SCREEN_POSITION);
        ui_Signal(SIGNAL_POSITION_ON);
        uiEvt_PostEvent5();
    } else if (!is(popup, {SCREEN_POSITION})) {
        // Another radio's place isn't replaced by that of the popup below.
        return showsPosition(popup) && !position.isFirst;
    }
    position_Update(position);
    return popup == nullptr || redraw(popup);
}

bool onInventory(PwWindow* popup, const InventoryAnswer& answer) {
    if (!uiState_MatchesNotice(answer)) return false;
    char first[sizeof answer.first.text.text], second[sizeof first];
    uiText_Copy(first, answer.first.text.text);
    uiText_Copy(second, answer.second.text.text);
    if (is(popup, {SCREEN_PERSONALITY}) && answer.item == INVENTORY_OF_PERSONALITY) {
        popup_SetTextByIdAppend(popup, TEXT_PERSONALITY, first, nullptr, POPUP_TITLED);
    } else if (is(popup, {SCREEN_DIRECTORY_VERSION}) && answer.item == INVENTORY_OF_DIRECTORY) {
        popup_SetTextAppend(popup, first, second, POPUP_TITLED);
    } else if (is(popup, {SCREEN_SERIAL_NUMBER}) && answer.item == INVENTORY_OF_SERIAL_NUMBER) {
        popup_SetTitleFromMenu(popup);
        popup_SetTextAppend(popup, uiText_Format(first, sizeof first, "%d", {answer.number}),
                            nullptr, POPUP_TITLED);
    } else {
        return false;
    }
    return redraw(popup);
}

bool onNetworkState(PwWindow* popup, const NetworkState& network) {
    const bool ends = is(popup, {SCREEN_SITE_SEARCH}) && network.bearerActive &&
                      network.state == NETWORK_IN_SERVICE;
    if (ends) screen_ScheduleRefresh();
    return ends;
}

bool onScanning(PwWindow* popup, const ScanDetails&) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (record.returnOnSignal || yields(record.screenId, TO_SCANNING)) screen_ScheduleRefresh();
    return false;
}

bool onNeighbours(PwWindow* popup, const TaskMessageBody&) {
    if (!is(popup, {SCREEN_SITE_CHOICE, SCREEN_SITE_LOCK})) return false;
    popup_FillSelection(popup);
    return redraw(popup);
}

bool onValues(PwWindow* popup, const StatusValues& values) {
    constexpr uint32_t SITE = 13, SITE_SIGNAL = 14;
    if (values.measurement == SITE) {
        uiState_SetSelection(static_cast<uint16_t>(values.values[0]));
        popup_RememberSelection();
        onNeighbours(popup, values);
        return true;
    }
    if (values.measurement == SITE_SIGNAL && is(popup, {SCREEN_SITE_SEARCH})) {
        if (!popup_ConfirmSelection()) screen_ScheduleRefresh();
        return redraw(popup);
    }
    return values.measurement == MEASURE_TEST_CALL ||
           values.measurement == MEASURE_SIGNAL_REPORTS ||
           values.measurement == MEASURE_RECEIVER_REPORT;
}

bool onUnitPosition(PwWindow* popup, const UnitPositionNotice& notice) {
    if (notice.reason == POSITION_RECEIVED && is(popup, {SCREEN_UNIT_HEARD})) {
        popup_FillByScreen(popup);  // it names the last one
        popup_StartTimer(popup);
        return redraw(popup);
    }
    if (notice.reason == POSITION_RECEIVED) return false;
    if (notice.reason != POSITION_REFRESHED) return true;
    if (!showsPosition(popup)) return false;  // nor does another popup stay longer for it
    if (is(popup, {SCREEN_POSITION})) return true;
    posPage_StoreRecord(notice.position);
    widget_StopTimeout();
    return redraw(popup);
}

bool onVolume(PwWindow* popup, const VolumeNotice& notice) {
    widget_OnLevelNotice(popup, notice);
    return true;
}

bool onUpdate(PwWindow* popup, const OtapNotice& notice) {
    dlg_OnLinkStatus(popup, notice);
    return redraw(popup);
}

bool onPositionTexts(PwWindow* popup, const StatusTexts& texts) {
    if (is(popup, {SCREEN_POSITION_TEXTS})) popup_ShowMessageItems(popup, &texts, 0, true);
    return redraw(popup);
}

bool onCallBegins(PwWindow* popup, const TaskMessageBody&) {
    PopupRecord& record = popup_GetRecord(popup);
    if (record.commandOnSignal || yields(record.screenId, TO_CALL_BEGINNING)) {
        widget_PostPersCommand(CANCELLED);
    }
    if (!isStandardWith(popup, {250, 251, 252, 284, 285, 336, TEXT_UNLOCKED, TEXT_LOCKED, 544})) {
        return is(popup, {SCREEN_WELCOME, SCREEN_UPDATE_RESULT});
    }
    record.returnsToDefault = true;
    return true;
}

bool onResult(PwWindow* popup, const ScreenResult& result) {
    if (!is(popup, {result.screen})) return false;
    popup_Dismiss(popup);
    return result.result != 0;
}

bool onGridConverted(PwWindow* popup, const TaskMessageBody& converted) {
    if (!showsPosition(popup)) {
        posPage_ClearPending();
        return true;
    }
    posPage_StoreConverted(converted);
    return redraw(popup);
}

bool onPositionSignal(PwWindow*, const TaskEvent& signal) {
    if (signal.id == SIGNAL_POSITION_ON) {
        uiEvt_IndicatorOn(signal.value == 0);
    } else {
        uiEvt_IndicatorOff(signal.value == 0);
    }
    return true;
}

bool onReturnHome(PwWindow* popup, const TaskMessageBody&) {
    if (!isStandardWith(popup, {TEXT_CALL_OUTRANKED})) return false;
    PopupRecord& record = popup_GetRecord(popup);
    record.returnsToDefault = true;
    for (PwWindow* child = popup->firstChild; child != nullptr; child = child->nextSibling) {
        if (child != record.body && !child->destroyed) screen_Close(child);
    }
    return true;
}

bool namesZoneOrGroup(PwWindow* popup) {
    return isStandardWith(popup, {TEXT_NOW_IN_ZONE, TEXT_NOW_IN_GROUP, TEXT_NOW_IN_ZONE_AND_GROUP});
}

struct MessageReaction {
    uint16_t id;
    uint16_t size;
    bool (*run)(PwWindow* popup, const TaskMessageBody& message);
};

template <class M>
M messageOf(bool (*)(PwWindow*, const M&));

template <auto Handler, uint16_t Id = decltype(messageOf(+Handler))::ID>
constexpr MessageReaction react = [] {
    using M = decltype(messageOf(+Handler));
    return MessageReaction{Id, sizeof(M), [](PwWindow* popup, const TaskMessageBody& message) {
                               return Handler(popup, static_cast<const M&>(message));
                           }};
}();

using Any = const TaskMessageBody&;
bool justRedraw(PwWindow* popup, Any) { return redraw(popup); }
bool redrawAndPass(PwWindow* popup, Any) { return !redraw(popup); }
bool swallow(PwWindow*, Any) { return true; }

bool onNotification(PwWindow* popup, Any notice) {
    popup_OnMessage1D57(popup, notice);
    return false;
}

bool onOutputOff(PwWindow* popup, Any) {
    closeIf(popup, is(popup, {SCREEN_OUTPUT_ON}));
    return true;
}

bool onAskCode(PwWindow* popup, Any) {
    uiState_OnSignal801B(false, popup);
    return true;
}

bool onAnimate(PwWindow* popup, Any) {
    popup_AnimateIcon(popup);
    return true;
}

bool onBrowseStep(PwWindow* popup, const BrowseStep&) {
    closeIf(popup, namesZoneOrGroup(popup));
    return false;
}

constexpr uint16_t LINE_STATES = 0x1D46;
constexpr MessageReaction messages[] = {
    react<onActivity, ActivityNotice::ID>,
    react<onCall>,
    react<onAcknowledgement>,
    react<onCallDetail>,
    react<onSystem>,
    react<onMode>,
    react<onPositionUpdates>,
    react<onPosition>,
    react<onInventory>,
    react<onNetworkState>,
    react<onScanning>,
    react<onValues>,
    react<onNeighbours, NeighbourList::ID>,
    react<onUnitPosition>,
    react<onVolume>,
    react<onUpdate>,
    react<onPositionTexts>,
    react<justRedraw, LINE_STATES>,
    react<onNotification, NotificationShow::ID>,
    react<popup_OnMessage1D59, NotificationClose::ID>,
    react<justRedraw, BoardTestNotice::ID>,
    react<onOutputOff, SIGNAL_OUTPUT_OFF>,
    react<onAskCode, SIGNAL_ASK_CODE_OVER_POPUP>,
    react<onAnimate, SIGNAL_ANIMATE>,
    react<onCallBegins, SIGNAL_CALL_BEGINS>,
    react<onResult>,
    react<redrawAndPass, SIGNAL_REFRESH_LATE>,
    react<onGridConverted, SIGNAL_GRID_CONVERTED>,
    react<onPositionSignal, SIGNAL_POSITION_ON>,
    react<onPositionSignal, SIGNAL_POSITION_OFF>,
    react<onActivity, SIGNAL_WARNING_OVER>,
    react<swallow, SIGNAL_POPUP_HELD>,
    react<onReturnHome, SIGNAL_RETURN_HOME>,
    react<onBrowseStep>,
};
static_assert(table_IsSortedBy(&MessageReaction::id, messages));

}  // namespace

void popup_OnLeftKey(PwWindow* popup) {
    onSoftKey(popup, leftKey, screen_LabelAIsSet(popup), popup_CloseByHook);
}

void popup_OnRightKey(PwWindow* popup) {
    onSoftKey(popup, rightKey, screen_LabelBIsSet(popup), screen_Close);
}

void popup_OnScrollKey(PwWindow* popup, bool up) {
    if (showsPosition(popup)) return up ? posPage_Previous(popup) : posPage_Next(popup);
    if (is(popup, {SCREEN_SITE_CHOICE, SCREEN_SITE_LOCK})) {
        return popup_StepSelection(up ? NEIGHBOUR_NEXT : NEIGHBOUR_PREVIOUS);
    }
    const int step = up ? -1 : 1;
    bool moved = false;
    if (is(popup, {SCREEN_POSITION_TEXTS}))
        moved = popup_ShowMessageItems(popup, nullptr, step, false);
    if (is(popup, {SCREEN_LINE_STATES})) moved = popup_SetItemsFromWindow(popup, step, false);
    if (is(popup, {SCREEN_ITEM_DETAILS})) moved = popup_SetItemsFromMessage(popup, step, false);
    uiEvt_AnswerKey(moved);
    if (moved) screen_Redraw(popup);
}

bool popup_PassNavigationKey(PwWindow* popup) {
    if (!namesZoneOrGroup(popup)) return false;
    if (screen_GetWindowKind(popup->parent) != SCREEN_KIND_HOME) return false;
    const HomeParams& home = screen_Descriptor(popup->parent).params.home;
    return (home.conventionalScroll >= HOME_SCROLLS_CHANNELS &&
            home.conventionalScroll <= HOME_SCROLLS_CHANNELS_TOO) ||
           (home.scrollMode >= SCROLL_STEPS_GROUPS && home.scrollMode <= SCROLL_STEPS_ALL_GROUPS);
}

void popup_OnHeldKey(PwWindow* popup, UiKey key) {
    if (showsPosition(popup) && (key == UI_KEY_UP || key == UI_KEY_DOWN)) {
        popup_OnScrollKey(popup, key == UI_KEY_UP);
    } else if (is(popup, {SCREEN_VOLUME}) && (key == UI_KEY_LOUDER || key == UI_KEY_SOFTER)) {
        popup_StartTimer(popup);
        if (key == UI_KEY_LOUDER) {
            widget_LevelUp();
        } else {
            widget_LevelDown();
        }
        screen_Redraw(popup);
    }
}

bool popup_OnTalkKey(PwWindow* popup) {
    if (is(popup, {SCREEN_WARNING, SCREEN_POSITION_TEXTS, SCREEN_IO_LINES, SCREEN_LINE_STATES}))
        return true;
    const bool goesOn = namesZoneOrGroup(popup) ||
                        isStandardWith(popup, {TEXT_CALL_FAILED, 131, 337, TEXT_END_CALL_FIRST});
    if (goesOn || isStandardWith(popup, {TEXT_CALL_QUEUED, TEXT_CHANNEL_BUSY, TEXT_NOT_DIALLED})) {
        popup_CloseStandard(popup);
        return !goesOn;
    }
    bool taken = !popup_LeavesTalkKey();
    if (is(popup, {SCREEN_RETRY})) {
        taken = uiCfg_CallBackLast();
        if (taken) call_PostCallBackLast();
    }
    if (is(popup, {SCREEN_LOGGED_ITEM})) uiState_HideUnread();
    if (is(popup, {SCREEN_STATUS_REQUESTED})) {
        popup_OnRightKey(popup);
        taken = true;
    }
    if (is(popup, {SCREEN_REQUEST_REFUSED, SCREEN_REQUEST_SENT})) widget_PostPersCommand(FINISHED);
    if (popup_GetRecord(popup).mode == POPUP_STAYS_WHILE_TALK) return taken;
    if (taken && !popup_UncoversText(popup)) {
        screen_ScheduleRefresh();
    } else {
        screen_Close(popup);
    }
    return taken;
}

// On a trunked system it is a screen that calls: the home screen, a list or a number that is typed.
bool popup_LeavesTalkKey() { return uiState_IsTrunked() && uiMode_Is0(); }

bool popup_CoversText(PwWindow* popup) {
    const PwWindow* below = screenUnder(popup);
    return screen_GetWindowKind(below) == SCREEN_KIND_LIST &&
           screen_GetWindowScreenId(below) != SCREEN_CALL_LOG;
}

bool popup_CoversNumber(PwWindow* popup) {
    return popup_GetRecord(popup).closeHook == nullptr &&
           screen_GetWindowKind(screenUnder(popup)) == SCREEN_KIND_DIGITS;
}

bool popup_CoversHome(PwWindow* popup) {
    // A popup beneath it would stand there again, and tell what is over.
    return is(popup, {SCREEN_POPUP}) && popup_GetRecord(popup).mode == POPUP_TIMED &&
           screen_GetWindowKind(popup->parent) == SCREEN_KIND_HOME;
}

// One that stays until a key tells what has become of the text.
bool popup_UncoversText(PwWindow* popup) {
    return popup_GetRecord(popup).mode == POPUP_TIMED && popup_CoversText(popup);
}

uint8_t popup_OnTimer(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (is(popup, {SCREEN_POPUP})) {
        if (record.text == TEXT_NO_SERVICE) self.suppresses = true;
        popup_CloseStandard(popup);
        return 0;
    }
    if (is(popup, {SCREEN_POSITION_TEXTS, SCREEN_LINE_STATES})) {
        if (is(popup, {SCREEN_LINE_STATES})) uiReq_Command(COMMAND_LINE_STATES);
        screen_Redraw(popup);
        popup_StartTimer(popup);
        return 0;
    }
    if (is(popup, {SCREEN_REQUEST_FAILED})) widget_PostPersCommand(FINISHED);
    if (popup_IsReturnOnTimeout(record.screenId)) return CLOSE_TO_DEFAULT;
    return record.mode == POPUP_TIMED && !is(popup, {SCREEN_TEST_TONE, SCREEN_OWN_SPEAKER});
}

bool popup_IsReturnOnTimeout(ScreenId screen) { return yields(screen, TO_ITS_TIMER); }
bool popup_OutlastsScreenTimeout(ScreenId screen) { return yields(screen, NOT_TO_TIMEOUT); }

void popup_OnFocus(PwWindow* popup) {
    if (is(popup, {SCREEN_UNIT_ALIAS})) widget_ShowUnitMenuText(popup);
}

void popup_OnDestroy(PwWindow* popup) {
    if (is(popup, {SCREEN_WELCOME})) {
        widget_WelcomeDone();
        uiNotice_OnWelcomeRead();
    } else if (is(popup, {SCREEN_POSITION})) {
        posPage_Stop();
        posPage_SetUpdates(false);
        uiKey_IndicateOffForUnit(INDICATOR_POSITION);
    } else if (is(popup, {SCREEN_CALL_QUESTION})) {
        if (!popup_GetRecord(popup).screenFlag) answerCall(popup, NO_CALL);
    } else if (is(popup, {SCREEN_TEST_TONE})) {
        uiReq_MeasureControl(MEASURE_TEST_TONE, true);
    } else if (is(popup, {SCREEN_OWN_SPEAKER})) {
        uiReq_MeasureControl(MEASURE_OWN_SPEAKER, true);
    } else if (is(popup, {SCREEN_HEARD_POSITION, SCREEN_UNIT_POSITION})) {
        posPage_Stop();
        uiReq_Code8();
        // That of another unit beneath would go on with this one's place.
        const ScreenId below = screen_GetWindowScreenId(popup->parent);
        if (below == SCREEN_HEARD_POSITION || below == SCREEN_UNIT_POSITION)
            screen_PostResult(below, 1);
    } else if (is(popup, {SCREEN_UPDATE_RESULT})) {
        ui_Signal(SIGNAL_NOTICE_READ);
    } else if (is(popup, {SCREEN_NOTIFICATION})) {
        popup_ReleaseNotification(popup);
    }
}

void popup_WithdrawCallQuestion() {
    PwWindow* question = screen_FindWindow(SCREEN_CALL_QUESTION);
    if (question == nullptr) return;
    popup_GetRecord(question).screenFlag = true;  // it closes without an answer
    popup_Dismiss(question);
}

bool popup_TakeSuppression() { return std::exchange(self.suppresses, false); }

bool popup_OnMessage(PwWindow* popup, const TaskMessageBody& message) {
    const MessageReaction* row = std::ranges::find(messages, message.id, &MessageReaction::id);
    return row != std::end(messages) && message.length >= row->size && row->run(popup, message);
}
