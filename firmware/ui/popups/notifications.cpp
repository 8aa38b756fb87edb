#include "ui/popups/notifications.h"

#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"

namespace {

constexpr uint8_t ANSWERED = 12;  // in place of the sender's unit

Requester requesterOf(const PersMessage& message) {
    return {message.senderUnit, message.senderHost};
}

NotificationShow* noteOf(PwWindow* window) {
    if (screen_GetWindowScreenId(window) != SCREEN_NOTIFICATION) return nullptr;
    return static_cast<NotificationShow*>(screen_GetAttached(window));
}

template <class Notice>
bool isAbout(const Notice& notice, const NotificationShow* note) {
    return note != nullptr && note->handle == notice.handle &&
           note->senderUnit == notice.senderUnit && note->senderHost == notice.senderHost;
}

void dlg_OpenNotification(NotificationShow note) {
    const PwEventScope scope;
    screen_FlushPendingRefresh();
    const bool opens = mmi_GetState() == MMI_OPERATING &&
                       popup_OpenAndFocus(nullptr, SCREEN_NOTIFICATION,
                                          reinterpret_cast<uintptr_t>(&note), note.senderUnit);
    if (mmi_GetState() != MMI_OPERATING) popup_AnswerNotification(note, NOTIFICATION_UNANSWERED);
    if (!opens) return;
    mmi_RestartIdleTimerDefault();
    if (!note.announced) return;
    if (note.severity == NOTIFICATION_FAILURE) return uiEvt_PostEvent195();
    uiEvt_PostEvent5();
}

void popup_AnswerCancel(const NotificationClose& close, NotificationCloseResult result) {
    pers_PostFor(
        requesterOf(close),
        NotificationClosed{.handle = close.handle, .manner = close.manner, .result = result});
}

}  // namespace

bool popup_OnMessage1D57(PwWindow* window, const TaskMessageBody& notice) {
    NotificationShow note = static_cast<const NotificationShow&>(notice);
    if (screen_GetWindowScreenId(window) != SCREEN_HOME) return false;
    if (isAbout(note, noteOf(screen_GetTopWindow()))) {
        sysErr_Record(400, note.handle);  // it is on the screen already
        return true;
    }
    const bool isBlocked = uiState_UiModeNot0() || !uiState_NoticeFlag();
    const bool isKnown = note.severity <= NOTIFICATION_TITLED;
    if (!isKnown) sysErr_Record(401, note.severity);
    if (!isKnown || (isBlocked && !note.forced)) {
        popup_AnswerNotification(note, NOTIFICATION_NOT_SHOWN);
        return true;
    }
    screen_RefreshUnlessTyping();
    osMsg_Call<dlg_OpenNotification>(TASK_ID_UIMMI_ENGINE, note);
    popup_AnswerNotification(note, NOTIFICATION_SHOWN);
    return true;
}

bool popup_OnMessage1D59(PwWindow* window, const TaskMessageBody& notice) {
    const auto& close = static_cast<const NotificationClose&>(notice);
    if (screen_GetWindowScreenId(window) == SCREEN_HOME) {
        popup_AnswerCancel(close, NOTIFICATION_UNKNOWN);
    } else if (!isAbout(close, noteOf(window))) {
        return false;
    } else if (close.manner != 0) {
        popup_AnswerCancel(close, NOTIFICATION_STAYS);
    } else {
        screen_Close(window);
        popup_AnswerCancel(close, NOTIFICATION_CLOSED);
    }
    return true;
}

void popup_AnswerNotification(NotificationShow& note, NotificationResult result) {
    pers_PostFor(requesterOf(note), NotificationStatus{.handle = note.handle, .result = result});
    if (result == NOTIFICATION_LEFT_KEY || result == NOTIFICATION_RIGHT_KEY)
        note.senderUnit = ANSWERED;
}

void popup_ReleaseNotification(PwWindow* popup) {
    NotificationShow* note = noteOf(popup);
    if (note == nullptr) sysErr_FatalStop();
    if (note->senderUnit != ANSWERED) popup_AnswerNotification(*note, NOTIFICATION_UNANSWERED);
}
