#include "ui/home/homeList.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "hal/power/boardStart.h"
#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiKeys.h"
#include "ui/engine/uiState.h"
#include "ui/home/home.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeContent.h"
#include "ui/home/homeNames.h"
#include "ui/popups/popupReactions.h"

namespace {

constexpr uint32_t PAUSE_MS = 500;
constexpr int MOST_STEPS = 1000;
constexpr uint32_t COMMAND_SHOW = 0, COMMAND_CHOOSE_NUMBER = 4;

constinit struct {
    // A read moves the list's cursor, a command doesn't: for zones and groups the steps add up.
    int16_t pendingMove;
    int16_t sentMove;
    bool deferred;  // until the call has ended
    bool chosen;    // the item is selected; it stays on the screen until its name has come
    SoftTimer* timer;
} self{};

ListQuery& query() { return home_Record().query; }
bool isPair(ListType list) { return list == LIST_TRUNK_ZONES || list == LIST_TRUNK_GROUPS; }
bool isOwn(uint8_t slot) { return slot != LIST_NO_SLOT && slot == query().slot; }

bool mayStep(ListType list) {
    PwWindow* top = screen_GetTopWindow();
    if (screen_GetWindowKind(top) != SCREEN_KIND_HOME && !popup_PassNavigationKey(top)) {
        return false;
    }
    if (!uiState_IsTrunked()) {
        const bool hearsCallForHelp =
            uiState_HomeContent() == CONTENT_CALL && uiState_CallIsGroupKind();
        return !uiState_StartupFlag() && uiState_HomeContent() != CONTENT_EMERGENCY &&
               !hearsCallForHelp;
    }
    // He may have knocked against the selector as he talks, before he answers, or amid a call with
    // one partner, where the scroll keys do nothing either.
    const bool keepsCall = uiState_UnitBusy() || uiState_UnitInCall() || uiState_CallScrollOff();
    if (uiState_NoticeB() || keepsCall) return false;
    const HomeContentCode shown = home_GetContentCode();
    const bool isNews = shown == HOME_UNREAD || shown == HOME_OWN_NAME || shown == HOME_NOTICE;
    if (isNews && uiMode_Is0()) return false;  // a call hides it
    if (list == LIST_TRUNK_ZONES) return names_SideAOffered();
    return list != LIST_TRUNK_GROUPS || names_SideBOffered();
}

void refuse() {
    uiEvt_PostEvent6();
    widget_StopWaitTimer();
}

void sendCommand(uint32_t command) {
    listQuery_SendCommand(query(), self.pendingMove, command);
    query().state = QUERY_READING;
}

// The answer has come: the next steps go out, or it is over.
void goOnOrClose() {
    listQuery_EndRead(query());
    if (!homeList_SendPending()) homeList_Close();
}

// --- Messages

void onStep(const BrowseStep& step) {
    const ListType list{step.listType};
    const uint32_t option = isPair(list) ? HOME_LIST_OF_CURRENT : list == LIST_TRUNK_NUMBERS;
    homeList_Step(list, step.step, option);
}

void onCallOver() {
    if (std::exchange(self.deferred, false)) homeList_SendPending();
}

void onNumber(const TextNotice& notice) {
    if (hal_HasSideKeys()) {
        uiEvt_AnswerKey(notice.flag);
        uiSvc_ApplySideKey(notice.value);
    }
    if (notice.word != COMMAND_CHOOSE_NUMBER) return;
    const HomeContentCode shown = home_GetContentCode();
    if (shown == HOME_LAST_CALL || shown == HOME_LAST_CALLER) {
        call_ForgetLast();
    }
    home_Update();
    if (isOwn(notice.option)) goOnOrClose();
}

void onOpened(const ListOpenAnswer& answer) {
    if (!listQuery_IsAnswerTo(query(), answer)) {
        listQuery_CloseUnwanted(answer);
    } else if (listQuery_TakeAnswer(query(), answer)) {
        if (!homeList_SendPending() && !self.deferred) homeList_Close();
    } else {
        refuse();
        homeList_Cancel();
    }
}

void onRows(const ListReadAnswer& answer) {
    if (!isOwn(answer.slot)) return;
    listQuery_EndRead(query());
    if (answer.rowCount == 0) {
        refuse();
        if (!homeList_SendPending()) homeList_OnClearKey();
        return;
    }
    char name[sizeof BrowsedItem::text];
    uiText_Copy(name, answer.rows[0].text.text);
    uiState_SetBrowsedItem(name, answer.rows[0].extra, query().listType);
    uiEvt_Post(EVENT_START, answer.moved != 0 ? EVENT_KEY_USED : EVENT_END_OF_LIST);
    home_Update();
    const bool mayStepOn = homeList_TimerRunning() && !key_AwaitsChoice();
    const bool goesOn = homeList_SendPending() || mayStepOn;
    if (!goesOn) homeList_Finish();
}

// It reports a failure also when the last step met the list's end: the item is chosen all the same.
void onSelected(const ListSelectAnswer& answer) {
    if (!isOwn(answer.slot) || answer.operation != 0) return;
    if (!self.chosen) return;  // the user has stepped on meanwhile
    homeList_Close();
    homeList_StartTimer();
}

void onEntry(const TrunkEntryDetail& detail) {
    if (query().listType != LIST_TRUNK_BROWSE || !isOwn(detail.slot)) return;
    if (detail.entry != 0) home_SendRequest(TRUNK_SELECT_ENTRY, {.entry = detail.entry});
    uiEvt_AnswerKey(detail.entry != 0);
    goOnOrClose();
}

void onPair(const TrunkPairChosen& pair) {
    if (!isOwn(pair.slot)) return;
    if (!pair.reached) {
        refuse();
        homeList_DeleteTimer();
        homeList_CloseAfterStatus();
        return;
    }
    names_SetOverride(query().listType, pair);
    uiEvt_PostEvent5();
    homeList_StartTimer();
    listQuery_EndRead(query());
    homeList_SendPending();
}

void onPause() {
    if (!self.timer || homeList_TimerRunning()) return;
    if (uiState_IsTrunked()) {
        homeList_CloseAfterStatus();
    } else if (self.chosen) {  // no name has come: the channel stays as it was
        homeList_OnClearKey();
    } else if (uiState_BrowseAllowed() && query().state == QUERY_OPEN) {
        homeList_Finish();
    }
}

void onNewName() {
    if (self.chosen && query().state == QUERY_IDLE) homeList_Cancel();
}

constexpr MsgRow ownMessages[] = {
    on<TextNotice::ID, onNumber>,      on<ListOpenAnswer::ID, onOpened>,
    on<ListReadAnswer::ID, onRows>,    on<ListSelectAnswer::ID, onSelected>,
    on<TrunkEntryDetail::ID, onEntry>, on<TrunkPairChosen::ID, onPair>,
    on<SIGNAL_BROWSE_TIMER, onPause>,  on<SIGNAL_CALL_BEGINS, screen_OnSignal805A>,
    on<BrowseStep::ID, onStep>,
};
constexpr MsgRow overheardMessages[] = {
    // the home screen needs them too
    on<RequestLockFree::ID, onCallOver>,
    on<ZoneName::ID, onNewName>,
    on<ScanDetails::ID, onNewName>,
};

}  // namespace

void homeList_Init() {
    self.pendingMove = self.sentMove = 0;
    self.deferred = false;
    listQuery_Init(query());
}

void homeList_Step(ListType list, int16_t step, uint32_t option) {
    if (!mayStep(list)) return refuse();
    if (uiState_IsTrunked() && option != 0) home_FlushRequest();
    if (query().state != QUERY_IDLE && query().listType != list) return refuse();
    const int sum = std::clamp(self.pendingMove + step, -MOST_STEPS, MOST_STEPS);
    self.pendingMove = static_cast<int16_t>(sum);
    self.chosen = false;
    if (query().state != QUERY_IDLE) {
        homeList_SendPending();
    } else if (sum != 0) {
        listQuery_Open(query(), list, option, home_Record().callTarget);
    }
}

void homeList_PostSteps(int16_t steps) {
    if (!home_Window()) return;
    const HomeParams& home = home_Record().params.home;
    ListType list = home.conventionalScroll == HOME_SCROLLS_ZONES ? LIST_ZONES : LIST_CHANNELS;
    if (uiState_IsTrunked()) {
        list = home.scrollTarget == SCREEN_TRUNK_ZONES ? LIST_TRUNK_ZONES : LIST_TRUNK_GROUPS;
        home_StopIdleTimer();
    }
    uiState_HideUnread();
    mmi_ForgetTexts();
    screen_FlushRefresh();
    home_Update();
    osMsg_Send(TASK_ID_UIMMI_ENGINE, BrowseStep{.listType = list, .step = steps});
}

bool homeList_SendPending() {
    if (self.pendingMove == self.sentMove || query().state != QUERY_OPEN) return false;
    const ListType list = query().listType;
    if (list == LIST_ZONES || list == LIST_CHANNELS) homeList_StartTimer();
    if (isPair(list)) {
        self.deferred = uiState_LeaveTalkMode();
        if (self.deferred) return false;
        sendCommand(COMMAND_SHOW);
        self.sentMove = self.pendingMove;
        return true;
    }
    if (list == LIST_TRUNK_BROWSE || list == LIST_TRUNK_NUMBERS) {
        sendCommand(list == LIST_TRUNK_NUMBERS ? COMMAND_CHOOSE_NUMBER : COMMAND_SHOW);
    } else {
        const ListDirection direction = self.pendingMove < 0 ? DIRECTION_UP : DIRECTION_DOWN;
        listQuery_Read(query(), 1, direction, static_cast<uint16_t>(std::abs(self.pendingMove)));
    }
    self.pendingMove = self.sentMove = 0;
    return true;
}

bool homeList_HandleMessage(const TaskMessageBody& message) {
    osMsg_Dispatch<overheardMessages>(message);
    return osMsg_Dispatch<ownMessages>(message);
}

void homeList_Close() {
    listQuery_Close(query());
    self.pendingMove = self.sentMove = 0;
    self.deferred = false;
}

void homeList_CloseAfterStatus() {
    names_EndOverride();
    homeList_Close();
}

void homeList_Cancel() {
    homeList_Close();
    homeList_DeleteTimer();
    uiState_ClearBrowsedListType();
    self.chosen = false;
}

void homeList_Finish() {
    listQuery_SelectCurrent(query());
    self.pendingMove = self.sentMove = 0;
    self.chosen = true;
    homeList_DeleteTimer();
}

void homeList_StartTimer() {
    if (!self.timer)
        self.timer = osTimer_CreateEventForTask(SIGNAL_BROWSE_TIMER, TASK_ID_UIMMI_ENGINE);
    osTimer_Start(self.timer, PAUSE_MS);
}
void homeList_DeleteTimer() { ui_DeleteTimer(&self.timer); }
bool homeList_IsChoosing() {
    const ListQueryState state = query().state;
    if (uiState_IsTrunked()) {
        return self.deferred || state == QUERY_OPENING || state == QUERY_READING;
    }
    return state != QUERY_IDLE || homeList_TimerRunning();
}
bool homeList_TimerRunning() { return self.timer && osTimer_IsRunning(self.timer); }

void homeList_OnBackKey() {
    if (uiState_BrowseAllowed() && !self.chosen && homeList_TimerRunning()) homeList_Finish();
}

void homeList_OnClearKey() {
    homeList_Cancel();
    home_Update();
}
