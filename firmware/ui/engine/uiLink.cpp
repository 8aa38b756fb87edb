#include "ui/engine/uiLink.h"

#include <utility>

#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "ui/engine/mmi.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/popups/linkDialogs.h"
#include "ui/screens/screen.h"

namespace {

constinit struct {
    bool present;
    BtReport report;
    BtLinkState linkState;
    char peer[33];
} self{};

void ask() {
    if (mmi_GetState() == MMI_OPERATING) dlg_OnLinkRequest(self.report, self.peer);
}

void onStatus(const BluetoothStatus& status) {
    self.present = true;
    self.linkState = status.linkState;
    uiText_Copy(self.peer, status.name);
    const bool isNew = std::exchange(self.report, status.report) != status.report;
    if (mmi_GetState() != MMI_OPERATING) return;
    if (isNew && self.report == BT_REPORT_NOTHING) dlg_EndLinkRequest();
    if (status.detail != BT_NEWS_NONE)
        dlg_ShowLinkEvent(status.detail, self.peer, status.value, self.linkState);
    if (isNew) ask();
    uiDev_Refresh();
}

void onEvent(const BluetoothEvent& event) {
    self.present = true;
    char name[sizeof self.peer];
    uiText_Copy(name, event.name);
    if (mmi_GetState() != MMI_OPERATING) return;
    dlg_ShowLinkEvent(event.code, name, event.value, self.linkState);
}

void answer(BtMenuOperation operation) {
    if (self.report != BT_REPORT_ASKS_USER) return;
    self.report = BT_REPORT_NOTHING;  // the next device is a new question
    uiReq_DeviceAction(operation);
}

// A question that has left the display without an answer is asked again, and one that had to wait
// for the end of a call's ringing or of an emergency is asked then.
void recheck() {
    const PwEventScope scope;
    if (mmi_GetState() != MMI_OPERATING) return;
    dlg_RepeatPairQuestion();
    if (self.report == BT_REPORT_ASKS_USER) ask();
}

constexpr MsgRow messages[] = {
    on<JobNotice::ID, recheck>,
    on<EmergencyNotice::ID, recheck>,
    on<BluetoothStatus::ID, onStatus>,
    on<BluetoothEvent::ID, onEvent>,
};

}  // namespace

bool uiLink_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }

bool uiLink_OffersScreen(ScreenId screen) {
    if (!self.present) return false;
    if (screen == SCREEN_LINK_ACTION_5) return !uiLink_StateIs2();  // connects
    return screen != SCREEN_LINK_ACTION_6 || uiLink_StateIs2();     // disconnects
}

bool uiLink_StateIs2() { return self.linkState == BT_LINK_CONNECTED; }
bool uiLink_StateIs11Or12() {
    return self.report == BT_REPORT_SEEKS_CODE || self.report == BT_REPORT_WANTS_CODE;
}
void uiLink_GetPeerName(char* buffer, size_t size) { baseLib_StrlcpyUtf8(buffer, self.peer, size); }

void uiLink_SendAnswer7() { answer(BT_MENU_WALK_NO); }
void uiLink_SendAnswer8() { answer(BT_MENU_WALK_YES); }

void uiLink_ScreenAction(ScreenId screen) {
    if (screen == SCREEN_LINK_CONFIRM) screen = SCREEN_LINK_ACTION_5;
    const bool known = screen >= SCREEN_LINK_ACTION_4 && screen <= SCREEN_LINK_ACTION_6;
    if (known) {
        constexpr BtMenuOperation operations[] = {BT_MENU_WALK, BT_MENU_CONNECT_LAST,
                                                  BT_MENU_DROP_ALL};
        uiReq_DeviceAction(operations[screen - SCREEN_LINK_ACTION_4]);
    } else {
        sysErr_Record(530, screen);
    }
    uiEvt_AnswerKey(known);
}

void uiLink_PostRecheck() { osMsg_Call<recheck>(TASK_ID_UIMMI_ENGINE); }

void uiDev_Refresh() {
    const ScreenId top = screen_GetTopScreenId();
    const bool showsMark = top == SCREEN_BLUETOOTH_SEARCH || top == SCREEN_BLUETOOTH_DEVICES;
    if (showsMark) screen_Redraw(screen_GetTopWindow());
}
bool uiDev_Indicator() { return self.report != BT_REPORT_NOTHING; }
