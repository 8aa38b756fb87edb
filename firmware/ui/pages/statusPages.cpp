#include "ui/pages/statusPages.h"

#include "storage/config/persStore.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/partyRequests.h"
#include "ui/pages/infoPage.h"
#include "ui/pages/page.h"
#include "ui/pages/pageText.h"
#include "ui/popups/popup.h"
#include "ui/screens/screenBuilders.h"

namespace {

constinit struct {
    ListItemDetail call;  // that waits for its level
} self{};

// Whom a status goes to: the value of its row.
enum StatusTarget : uint32_t {
    TO_GROUP = 1,
    TO_ALL = 2,
    TO_UNIT = 3,
    TO_UNIT_OR_ALL = 6,
    AS_CHANNEL_SAYS = 7
};

bool offersNextStatus() {
    uint8_t flag = 0;
    return persStore_ReadItem(PERS_ITEM_SCREEN_OPTION, &flag, sizeof flag) && flag == 1;
}

void forgetNextStatus() {
    constexpr uint8_t NONE = 0;
    if (offersNextStatus()) persStore_SaveItem(PERS_ITEM_SCREEN_OPTION, &NONE, sizeof NONE);
}

// The first few statuses are a round: after the last of them comes the first again.
void goToNextStatus(ScreenPage& page) {
    const uint32_t inRound = page.listInfoA, current = page.listInfoB;
    if (inRound == 0 || current > inRound || !offersNextStatus()) return;
    listQuery_EndRead(page.query);
    if (current < inRound) return listQuery_Read(page.query, 1, DIRECTION_DOWN, 1);
    listQuery_Read(page.query, pageText_VisibleLines(), DIRECTION_UP,
                   static_cast<uint16_t>(inRound - 1));
}

ScreenAnswer sendStatus(PwWindow* window, uint8_t* levels) {
    const ScreenPage& page = page_Get(window);
    const auto unit = static_cast<uint32_t>(page.openArg);  // 0: none has been chosen yet
    uint32_t target = page_SelectedRow(window).value;
    if (target == AS_CHANNEL_SAYS) target = uiState_CurrentRowType();
    const bool asks = unit == 0 && (target == TO_UNIT || target == TO_UNIT_OR_ALL);
    if (unit == 0 && !asks && target != TO_GROUP && target != TO_ALL) return ANSWER_REFUSED;
    screen_SendIdentityShort(page.callTarget, unit, REQUESTED_STATUS, CALL_REQUEST_PREPARES);
    listQuery_SelectCurrent(page.query);
    forgetNextStatus();
    if (!asks) return popup_Answer(ANSWER_USED, levels, CLOSE_TO_DEFAULT);
    screen_OpenNow(window, SCREEN_STATUS_TO, target == TO_UNIT ? 0 : LIST_CONTACTS_WITH_ALL);
    return ANSWER_USED;
}

// Of statuses on a DMR channel, of call levels on others.
ScreenAnswer infoPage_List32Callback(PwWindow* window, PageRequest request, uint8_t* levels) {
    const bool onDmr = page_Get(window).query.listType == LIST_STATUSES;
    if (request == PAGE_MODE_CONFIRMED) {
        const bool allowed =
            onDmr ? uiState_List32Allowed() : uiState_UnitWord656() == CHANNEL_SIGNALS_SELCALL;
        return allowed ? ANSWER_QUIET : ANSWER_SPECIAL;
    }
    if (request == PAGE_LIST_OPENED && onDmr) goToNextStatus(page_Get(window));
    if (request != PAGE_RIGHT_KEY) return ANSWER_NONE;
    if (onDmr) return sendStatus(window, levels);
    page_SendCommand(window, 0);
    return ANSWER_USED;
}

// The level or party that was asked for is known.
bool infoPage_List13Result(const PwEvent& event) {
    const auto* answer = page_MessageOf<ListValueAnswer>(event);
    const ScreenPage& page = page_Get(event.window);
    if (!answer || answer->slot != page.query.slot) return false;
    const ListItemDetail& call = self.call;
    if (page.screenId == SCREEN_CALL_LEVEL_QUESTION) {
        uiReq_Reply1C29(page.callTarget, call.flags[0], static_cast<uint8_t>(call.number),
                        StoredCallSource{call.detailKind}, answer->value);
    } else if (page.screenId == SCREEN_CALL_PARTY_QUESTION) {
        screen_Close(event.window);
        screen_ForwardSignal(*answer);  // to the entry under it
    } else {
        uiReq_List13Choice(page.callTarget, answer->value);
        screen_ScheduleRefresh();
    }
    return true;
}

// Statuses, or call levels where there are none.
PwWindow* infoPage_OpenMode7List(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    const bool toContact = screen == SCREEN_STATUS_TO_CONTACT;
    const bool onDmr =
        screen != SCREEN_CALL_LEVELS && (screen != SCREEN_STATUSES || uiState_List32Allowed());
    PwWindow* page = page_Create(parent, screen, toContact ? infoPage_Data().number : 0, unit);
    screen_SetCallTarget(page, uiState_CurrentParty());
    if (!toContact && !page_EnsureMode(page, PAGE_OF_STATUSES, 1)) return nullptr;
    if (onDmr) screen_SetLabelB(page, LABEL_SEND);
    screen_SetDescriptorCallback(page, infoPage_List13Result);
    page_Show(page, PAGE_TITLE_GIVEN, onDmr ? TITLE_SEND_STATUS : TITLE_CALL_LEVELS,
              onDmr ? LIST_STATUSES : LIST_PLAIN_CALL_LEVELS, infoPage_List32Callback);
    return page;
}

}  // namespace

void statusPages_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {
        {SCREEN_CALL_LEVELS, infoPage_OpenMode7List},
        {SCREEN_DMR_STATUSES, infoPage_OpenMode7List},
        {SCREEN_STATUSES, infoPage_OpenMode7List},
        {SCREEN_STATUS_TO_CONTACT, infoPage_OpenMode7List},
    };
    menu_InstallHandlers(rows);
}

void infoPage_OpenList64(const ListItemDetail& call) {
    self.call = call;
    PwWindow* page = page_Create(nullptr, SCREEN_CALL_LEVEL_QUESTION, 0, SCREEN_OWN_UNIT);
    screen_SetCallTarget(page, call.channel);
    screen_SetLabelB(page, LABEL_SEND);
    screen_SetDescriptorCallback(page, infoPage_List13Result);
    page_Show(page, PAGE_TITLE_GIVEN, TITLE_CHOOSE_LEVEL, LIST_CALL_LEVELS,
              infoPage_List32Callback);
}

void infoPage_OpenList65() {
    PwWindow* page = page_Create(nullptr, SCREEN_CALL_PARTY_QUESTION, 0, SCREEN_OWN_UNIT);
    screen_SetCallTarget(page, uiState_CurrentParty());
    screen_SetLabelB(page, LABEL_SEND);
    screen_SetDescriptorCallback(page, infoPage_List13Result);
    page_Show(page, PAGE_TITLE_GIVEN, TITLE_CHOOSE_LEVEL, LIST_CALL_LEVELS,
              infoPage_List32Callback);
}
