// Lists to choose from on a conventional channel (selPage_): channels and zones, whom to call or to
// write to, stored calls and texts, applications.
#include <algorithm>

#include "pers/interface/channelMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/textMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/screens.h"
#include "settings/zones.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/entry/partyRequests.h"
#include "ui/home/homeComposer.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/screens/screenBuilders.h"

namespace {

enum RowType : uint32_t { ROW_ITEM, ROW_EVERYBODY, ROW_NUMBER };

constinit struct {
    uint32_t takeMs;  // until the channel under the cursor is taken
} self{};

void select(PwWindow* page) { listQuery_SelectCurrent(page_Get(page).query); }

ScreenAnswer confirmsIf(bool allowed) { return allowed ? ANSWER_QUIET : ANSWER_SPECIAL; }

// --- Channels and zones

ScreenAnswer selPage_MainListCallback(PwWindow* window, PageRequest request, uint8_t* levels) {
    ScreenPage& page = page_Get(window);
    if (request == PAGE_LEFT_KEY || request == PAGE_SCREEN_TIMEOUT) {
        if (page.timedOut) listQuery_SelectMoved(page.query, static_cast<int16_t>(-page.position));
        return request == PAGE_LEFT_KEY ? ANSWER_NONE : ANSWER_QUIET;
    }
    if (request == PAGE_RIGHT_KEY && uiState_UnitBusy()) {
        popup_ShowText(TEXT_NOT_DURING_CALL);
        return ANSWER_REFUSED;
    }
    if (request == PAGE_RIGHT_KEY || request == PAGE_TALK_KEY) {
        // A zone that is chosen begins with its first channel. Whoever only looks at the list talks
        // as he would without it: on his own channel, or to whom a scan has heard. The radio may
        // have left the row where the cursor began, and the cursor come back to it.
        const bool isThere =
            page.screenId == SCREEN_ZONES || (page_SelectedRow(window).flags & LIST_ROW_MARKED);
        const bool onlyLooks = page.position == 0 && isThere;
        const bool talkKeyChooses = !page.timeoutSelect && !onlyLooks;
        if (request == PAGE_RIGHT_KEY || talkKeyChooses) {
            mmi_ForgetTexts();  // of whoever talks on the former channel
            select(window);
        }
        return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
    }
    if (request == PAGE_TIMEOUT && (page.position != 0 || page.timedOut) && !uiState_UnitBusy()) {
        select(window);
        return ANSWER_QUIET;
    }
    if (request == PAGE_LIST_OPENED && uiState_StartupFlag()) {
        uiEvt_RejectStartup();
        return ANSWER_SPECIAL;
    }
    PageRow& row = page.rows[page.callbackRow];
    if (request == PAGE_ROW_ARRIVED && uiState_ShowUnitNumbers() && row.extra != 0) {
        char number[11];
        baseLib_U32ToDecimalString(row.extra, number, sizeof number);
        page_SetRowText(row, row.text.text, number);
    }
    const bool refusesKey = request == PAGE_ESCAPE && page.escapeScreen != SCREEN_CHANNEL_NUMBER;
    return refusesKey ? ANSWER_REFUSED : ANSWER_NONE;
}

// The tick goes with the radio, also where the list has taken the channel by itself.
void markChannel(PwWindow* window, uint32_t number) {
    for (PageRow& row : page_Get(window).rows) {
        const bool isIt = row.attribute == LIST_ITEM_KIND_CHANNEL && row.extra == number;
        row.flags =
            static_cast<uint8_t>(isIt ? row.flags | LIST_ROW_MARKED : row.flags & ~LIST_ROW_MARKED);
    }
    screen_Redraw(window);
}

// Somebody else has the choice: the selector's lines, or an application.
bool leaveWhenHeld(const PwEvent& event) {
    const auto* unit = page_MessageOf<UnitNotice>(event);
    const auto* channel = page_MessageOf<ChannelName>(event);
    if ((unit && unit->subject == UNIT_CHOOSES_BY_LINE && unit->secondValue == UNIT_BEGINS) ||
        (channel && channel->held)) {
        screen_ScheduleRefresh();
        uiEvt_RejectStartup();
    } else if (channel && screen_GetWindowScreenId(event.window) == SCREEN_CHANNELS) {
        // Whoever hasn't moved talks where the radio is, not where it was.
        if (page_Get(event.window).position == 0) {
            page_Reopen(event.window);
        } else {
            markChannel(event.window, channel->position);
        }
    }
    return false;
}

PwWindow* selPage_OpenMainList(PwWindow* parent, ScreenId screen, uintptr_t argument,
                               uint32_t unit) {
    PwWindow* page = page_Create(parent, screen, argument, unit);
    screen_SetDescriptorCallback(page, leaveWhenHeld);
    if (screen == SCREEN_ZONES) {
        page_Get(page).holdEscape = true;
        page_Show(page, PAGE_TITLE_GIVEN, TITLE_ZONES, LIST_ZONES, selPage_MainListCallback);
    } else {
        screen_SetEscapeScreen(page, SCREEN_CHANNEL_NUMBER);
        page_SetTimeout(page, self.takeMs);
        page_Show(page, PAGE_TITLE_GIVEN, TITLE_CHANNELS, LIST_CHANNELS, selPage_MainListCallback);
    }
    return page;
}

// --- Units. Each page has a screen for a number that isn't in the list.

struct UnitPage {
    ScreenId screen;
    ScreenId entry;
    RequestedCallType callType;  // nothing: the page is asked for by a text or a status
    ShortText title;
};
constexpr UnitPage unitPages[] = {
    {SCREEN_RADIO_CHECK, SCREEN_RADIO_CHECK_NUMBER, REQUESTED_CHECK, TITLE_RADIO_CHECK},
    {SCREEN_RADIO_MONITOR, SCREEN_RADIO_MONITOR_NUMBER, REQUESTED_MONITOR, TITLE_RADIO_MONITOR},
    {SCREEN_CALL_ALERT, SCREEN_CALL_ALERT_NUMBER, REQUESTED_ALERT, TITLE_CALL_ALERT},
    {SCREEN_INHIBIT, SCREEN_INHIBIT_NUMBER, REQUESTED_INHIBIT, TITLE_INHIBIT},
    {SCREEN_UNINHIBIT, SCREEN_UNINHIBIT_NUMBER, REQUESTED_UNINHIBIT, TITLE_UNINHIBIT},
    {SCREEN_STATUS_TO, SCREEN_STATUS_TO_NUMBER, REQUESTED_NOTHING, TITLE_SEND_STATUS},
    {SCREEN_STATUS_REQUEST, SCREEN_STATUS_REQUEST_NUMBER, REQUESTED_ITS_STATUS,
     TITLE_STATUS_REQUEST},
    {SCREEN_CALL_UNIT, SCREEN_CALL_UNIT_NUMBER, REQUESTED_SPEECH, TITLE_CALL_UNIT},
    {SCREEN_TEXT_TO, SCREEN_TEXT_TO_NUMBER, REQUESTED_NOTHING, TITLE_SEND_TO},
};
const UnitPage& unitPageOf(ScreenId screen) {
    return *std::ranges::find(unitPages, screen, &UnitPage::screen);
}

LabelText labelOf(ScreenId screen) { return screen == SCREEN_CALL_UNIT ? LABEL_CALL : LABEL_SEND; }

void chooseUnit(PwWindow* window, bool byTalkKey) {
    const ScreenPage& page = page_Get(window);
    const UnitPage& units = unitPageOf(page.screenId);
    const uint32_t type = page_SelectedRow(window).value;
    const ChannelEntry channel = uiState_UnitListParam();
    if (type == ROW_NUMBER) {
        screen_OpenNow(window, units.entry);
    } else if (page.screenId == SCREEN_TEXT_TO) {
        if (type == ROW_EVERYBODY) return msgEntry_SendCurrent(channel, TEXT_TARGET_ALL, 0);
        page_SendCommand(window, 0);
    } else if (page.screenId == SCREEN_STATUS_TO) {
        if (type == ROW_EVERYBODY) {
            uiReq_FirstEntry(0, 1, channel);
        } else {
            select(window);
        }
        screen_ScheduleRefresh();  // the home screen tells how it goes
    } else {
        screen_SendIdentityFull(page.callTarget, 0, units.callType, CALL_REQUEST_PREPARES, 0,
                                byTalkKey);
        select(window);
        screen_ScheduleRefresh();
    }
}

ScreenAnswer selPage_CategoryCallback(PwWindow* window, PageRequest request, uint8_t*) {
    ScreenPage& page = page_Get(window);
    const bool calls = page.screenId == SCREEN_CALL_UNIT;
    const bool isNumber = page_SelectedRow(window).value == ROW_NUMBER;
    if (request == PAGE_RIGHT_KEY || (request == PAGE_TALK_KEY && calls && !isNumber)) {
        chooseUnit(window, request == PAGE_TALK_KEY);
        return request == PAGE_RIGHT_KEY ? ANSWER_USED : ANSWER_QUIET;
    }
    if (request == PAGE_MODE_CONFIRMED) {
        if (calls) uiState_SetFlag(UI_FLAG_CALLS_UNIT);
        return confirmsIf(menu_IsScreenAvailable(page.screenId));
    }
    if (request == PAGE_ROWS_CHANGED)
        screen_SetLabelB(window, isNumber ? LABEL_SELECT : labelOf(page.screenId));
    if (request == PAGE_DESTROYED && calls) uiState_ClearFlag(UI_FLAG_CALLS_UNIT);
    if (request == PAGE_ESCAPE) return ANSWER_REFUSED;  // the search has no use for * and #
    PageRow& row = page.rows[page.callbackRow];
    if (request == PAGE_ROW_ARRIVED && row.value != ROW_ITEM) {
        page_SetRowText(row, Wording(row.value == ROW_NUMBER ? TEXT_ENTER_NUMBER : TEXT_EVERYBODY));
    }
    return ANSWER_NONE;
}

bool onContactChosen(const PwEvent& event) {
    const auto* contact = page_MessageOf<ContactChosen>(event);
    if (contact) msgEntry_SendCurrent(contact->channel, TEXT_TARGET_UNIT, contact->unit);
    return contact != nullptr;
}

PwWindow* selPage_OpenCategory(PwWindow* parent, ScreenId screen, uintptr_t argument,
                               uint32_t unit) {
    const UnitPage& units = unitPageOf(screen);
    const bool calls = screen == SCREEN_CALL_UNIT;
    if (calls && uiState_UiModeNot0()) {
        uiEvt_RejectWithText(TEXT_END_CALL_FIRST);
        return nullptr;
    }
    PwWindow* page = page_Create(parent, screen, argument, unit);
    if (units.callType != REQUESTED_NOTHING &&
        !page_EnsureMode(page, calls ? PAGE_OF_UNIT_CALLS : PAGE_OF_SERVICES, 1))
        return nullptr;
    screen_SetEscapeScreen(page, SCREEN_NONE);  // digits search
    if (screen == SCREEN_TEXT_TO) screen_SetDescriptorCallback(page, onContactChosen);
    page_Show(page, units.callType != REQUESTED_NOTHING ? PAGE_TITLE_OF_MENU : PAGE_TITLE_GIVEN,
              units.title, LIST_CONTACTS, selPage_CategoryCallback);
    return page;
}

// --- Groups, stored calls and stored texts

// The groups of a DMR channel.
ScreenAnswer selPage_List30Callback(PwWindow* page, PageRequest request, uint8_t* levels) {
    if (request == PAGE_MODE_CONFIRMED) return confirmsIf(uiState_List30Allowed());
    if (request != PAGE_RIGHT_KEY && request != PAGE_TALK_KEY) return ANSWER_NONE;
    select(page);
    return popup_Answer(ANSWER_USED, levels, CLOSE_TO_DEFAULT);
}

PwWindow* selPage_OpenList30(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    PwWindow* page = page_Create(parent, screen, argument, unit);
    if (!page_EnsureMode(page, PAGE_OF_GROUPS, 1)) return nullptr;
    page_Show(page, PAGE_TITLE_OF_MENU, TITLE_CHOOSE_GROUP, LIST_GROUPS, selPage_List30Callback);
    return page;
}

// Of stored texts and stored calls. The page's argument is its command.
ScreenAnswer selPage_List16Callback(PwWindow* window, PageRequest request, uint8_t*) {
    const ScreenPage& page = page_Get(window);
    if (request == PAGE_MODE_CONFIRMED)
        return confirmsIf(page.screenId == SCREEN_CHANNEL_CALLS || uiState_List16Allowed());
    if (request != PAGE_RIGHT_KEY) return ANSWER_NONE;
    page_SendCommand(window, static_cast<uint32_t>(page.openArg));
    return ANSWER_USED;
}

PwWindow* selPage_OpenSelectList6(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                  uint32_t unit) {
    PwWindow* page = page_Create(parent, screen, argument, unit);
    if (!page_EnsureMode(page, PAGE_OF_STORED_CALLS, 0)) return nullptr;
    screen_SetLabelB(page, LABEL_SEND);
    page_Get(page).emptyTextId = TEXT_NO_STORED_CALLS;
    page_Show(page, PAGE_TITLE_OF_MENU, TITLE_STORED_CALLS, LIST_STORED_CALLS,
              selPage_List16Callback);
    return page;
}

bool onStoredText(const PwEvent& event) {
    const auto* notice = page_MessageOf<TextNotice>(event);
    if (!notice) return false;
    msgEntry_ComposeFromList(SCREEN_TEXT_TO_CONTACT, notice->text.text,
                             std::min<size_t>(notice->text.length, sizeof notice->text.text),
                             notice->word, page_SelectedRow(event.window).text.text);
    return true;
}

PwWindow* selPage_OpenList16(PwWindow* parent, ScreenId screen, uintptr_t tag, uint32_t unit) {
    constexpr uintptr_t TO_ANYBODY = 2, TO_CONTACT = 5;
    const bool toContact = screen == SCREEN_STORED_TEXT_TO_CONTACT;
    if (toContact || tag == 0) tag = toContact ? TO_CONTACT : TO_ANYBODY;
    PwWindow* page = page_Create(parent, screen, tag, unit);
    if (!toContact && !page_EnsureMode(page, PAGE_OF_TEXTS, 1)) return nullptr;
    screen_SetDescriptorCallback(page, onStoredText);
    page_Show(page, PAGE_TITLE_GIVEN, TITLE_STORED_TEXTS, LIST_STORED_TEXTS,
              selPage_List16Callback);
    return page;
}

// --- Applications

// What applications offer to start.
ScreenAnswer selPage_List58Callback(PwWindow* page, PageRequest request, uint8_t*) {
    if (request != PAGE_RIGHT_KEY) return ANSWER_NONE;
    select(page);
    popup_ShowTextFor(TEXT_ONE_MOMENT, POPUP_LONG_MS);
    return ANSWER_USED;
}

bool onLaunched(const PwEvent& event) {
    const auto* answer = page_MessageOf<ListSelectAnswer>(event);
    if (!answer) return false;
    if (answer->done) {
        screen_ScheduleRefresh();
    } else {
        uiEvt_PostEvent195();
        popup_ShowTextToDefault(TEXT_NOT_POSSIBLE);
    }
    return true;
}

PwWindow* selPage_OpenList58(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    PwWindow* page = page_Create(parent, screen, argument, unit);
    screen_SetDescriptorCallback(page, onLaunched);
    page_Show(page, PAGE_TITLE_OF_MENU, TITLE_NONE, LIST_LAUNCHERS, selPage_List58Callback);
    return page;
}

PwWindow* selPage_OpenPlainList(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    PwWindow* page = page_Create(parent, screen, 0, unit);
    screen_SetLabelB(page, LABEL_NONE);
    page_Get(page).query.wrap = false;
    page_Show(page, PAGE_TITLE_OF_MENU, TITLE_NONE, LIST_NO_TEXTS, nullptr);
    return page;
}

}  // namespace

void selPage_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {
        {SCREEN_CHANNELS, selPage_OpenMainList},
        {SCREEN_ZONES, selPage_OpenMainList},
        {SCREEN_CHANNEL_CALLS, selPage_OpenSelectList6},
        {SCREEN_STORED_TEXTS, selPage_OpenList16},
        {SCREEN_CALL_GROUP, selPage_OpenList30},
        {SCREEN_STORED_TEXT_TO_CONTACT, selPage_OpenList16},
        {SCREEN_APPLICATIONS, selPage_OpenList58},
        {SCREEN_PLAIN_LIST, selPage_OpenPlainList},
    };
    menu_InstallHandlers(rows);
    for (const UnitPage& page : unitPages) {
        const ScreenHandlerRow row[] = {{page.screen, selPage_OpenCategory}};
        menu_InstallHandlers(row);
    }
}

void selPage_LoadMainListTimeout() {
    if (paramDb_RecordCount(table_display) != 0)
        self.takeMs = paramDb_ReadField(display_listSeconds) * 1000;
}
