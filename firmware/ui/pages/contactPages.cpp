#include "ui/pages/contactPages.h"

#include <utility>

#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/pages/contactEditor.h"
#include "ui/pages/infoPage.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/screens/screenBuilders.h"

namespace {

constexpr uint32_t ASK_PLAIN = 0, ASK_EXTENDED = 1;

constinit struct {
    PwWindow* directory;
    bool byTalkKey;  // who is chosen is called at once
} self{};

void onResult(PwWindow* page, const ListSelectAnswer& answer) {
    if (answer.result == LIST_NAME_IN_USE) {
        return screen_RequestOpen(SCREEN_REPLACE_CONTACT, page_Get(page).query.slot);
    }
    if (answer.result == LIST_DONE && (answer.operation == DIR_NEW || answer.operation == DIR_EDIT))
        return;
    contactEditor_CloseAbove(page);
    if (answer.result != LIST_DONE) {
        return uiEvt_RejectWithText(answer.result == LIST_FULL ? TEXT_DIRECTORY_FULL
                                                               : TEXT_CONTACT_NOT_SAVED);
    }
    UiText done = TEXT_CONTACT_COPIED;
    if (answer.operation == DIR_DELETE) done = TEXT_CONTACT_DELETED;
    if (answer.operation == DIR_DELETE_ALL) done = TEXT_CONTACTS_DELETED;
    popup_ShowText(done);
}

bool infoPage_ResultCallback(const PwEvent& event) {
    const auto* result = page_MessageOf<ListSelectAnswer>(event);
    if (result && result->slot == page_Get(event.window).query.slot) {
        onResult(event.window, *result);
        return true;
    }
    const auto* stored = page_MessageOf<DirectoryStoreAnswer>(event);
    if (stored) contactEditor_OnAnswer(*stored);
    return stored != nullptr;
}

// Of the user's own directory, and of the radio's.
ScreenAnswer infoPage_List49Callback(PwWindow* window, PageRequest request, uint8_t*) {
    ScreenPage& page = page_Get(window);
    const bool isOwn = page.screenId != SCREEN_CONTACTS;
    const bool isEmpty = isOwn && page_SelectedRow(window).value != 0;
    PageRow& row = page.rows[page.callbackRow];
    if (request == PAGE_ROW_ARRIVED && isOwn) {
        if (row.value != 0) page_SetRowText(row, Wording(TEXT_NO_CONTACTS_YET));
        page.query.searchFlag = row.value == 0;
    }
    const LabelText chooses = (page.openArg & 0xFF) == DIR_CALL_TEXT ? LABEL_SEND : LABEL_OPTIONS;
    if (request == PAGE_ROWS_CHANGED) screen_SetLabelB(window, isEmpty ? LABEL_ADD : chooses);
    if (request == PAGE_DESTROYED && window == self.directory) {
        uiState_ClearFlag(UI_FLAG_DIRECTORY);
        self.directory = nullptr;
    }
    if (request == PAGE_RIGHT_KEY && isEmpty) {
        listQuery_SendSelect(page.query.slot, 0, DIR_NEW);
        return ANSWER_USED;
    }
    if (!page_Chooses(request) || isEmpty) return ANSWER_NONE;
    self.byTalkKey = request == PAGE_TALK_KEY;
    page_SendCommand(window, self.byTalkKey ? ASK_EXTENDED : ASK_PLAIN);
    return ANSWER_USED;
}

// Of the teams. Without any, the contacts open at once.
ScreenAnswer infoPage_List50Callback(PwWindow* window, PageRequest request, uint8_t*) {
    ScreenPage& page = page_Get(window);
    PageRow& row = page.rows[page.callbackRow];
    if (request == PAGE_ROW_ARRIVED && row.value == 0)
        page_SetRowText(row, Wording(TEXT_ALL_CONTACTS));
    if (request == PAGE_ROWS_CHANGED && page.firstAnswer && !page.multiRow) {  // nothing to choose
        screen_RequestOpen(SCREEN_CONTACTS, page.query.argument);
        page_Close(window);
        return ANSWER_SPECIAL;
    }
    if (!page_Chooses(request)) return ANSWER_NONE;
    page_SendCommand(window, ASK_PLAIN);
    return ANSWER_USED;
}

// A fleet may have a menu for each kind of trunked call: its contacts are called that way.
DirectoryCallType callTypeOf(const PwWindow* menu) {
    if (screen_GetWindowKind(menu) != SCREEN_KIND_MENU) return DIR_CALL_DEFAULT;
    switch (screen_Descriptor(menu).params.menuRowKind) {
        case MENU_KIND_BROADCAST:
            return DIR_CALL_BROADCAST;
        case MENU_KIND_CONFERENCE:
            return DIR_CALL_CONFERENCE;
        case MENU_KIND_PRIORITY:
            return DIR_CALL_PRIORITY;
        case MENU_KIND_EMERGENCY:
            return DIR_CALL_EMERGENCY;
        case MENU_KIND_PLAIN:
        case MENU_KIND_UPDATE:
        case MENU_KIND_BLUETOOTH:
        case MENU_KIND_OWN_NETWORK:
            break;
    }
    return DIR_CALL_DEFAULT;
}

PwWindow* open(PwWindow* parent, ScreenId screen, uintptr_t options, uint32_t unit) {
    const bool ofTeams = screen == SCREEN_TEAMS || screen == SCREEN_TEAMS_TOO;
    const bool isOwn = screen == SCREEN_MY_CONTACTS || screen == SCREEN_MY_CONTACTS_TOO;
    if (options == 0) options = uiState_DefaultInfoArg() | callTypeOf(parent);
    PwWindow* page = page_Create(parent, screen, options, unit);
    PageSubject subject = isOwn ? PAGE_OF_USER_DIRECTORY : PAGE_OF_DIRECTORY;
    if (ofTeams) subject = PAGE_OF_TEAMS;
    if (screen != SCREEN_CONTACTS) infoPage_Clear();
    if (!uiState_IsTrunked() && !page_EnsureMode(page, subject, 0)) return nullptr;
    screen_SetEscapeScreen(page, SCREEN_NONE);
    if (ofTeams) {
        page_Show(page, PAGE_TITLE_GIVEN, TITLE_TEAMS, LIST_DIRECTORY_TEAMS,
                  infoPage_List50Callback);
        return page;
    }
    self.directory = page;
    uiState_SetFlag(UI_FLAG_DIRECTORY);
    screen_SetTitleMenuLabel(page, screen);
    char(&title)[UI_TITLE_SIZE] = page_Get(page).title;
    if (options >> 24 != 0) uiText_Copy(title, infoPage_Data().teamName.text);
    if (title[0] == '\0') screen_SetTitleText(page, TEXT_ALL_CONTACTS);
    screen_SetDescriptorCallback(page, infoPage_ResultCallback);
    page_Show(page, PAGE_TITLE_KEPT, TITLE_NONE, isOwn ? LIST_USER_DIRECTORY : LIST_DIRECTORY,
              infoPage_List49Callback);
    return page;
}

}  // namespace

void infoPage_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {{SCREEN_CONTACTS, open},
                                         {SCREEN_TEAMS, open},
                                         {SCREEN_MY_CONTACTS, open},
                                         {SCREEN_TEAMS_TOO, open},
                                         {SCREEN_MY_CONTACTS_TOO, open}};
    menu_InstallHandlers(rows);
}

void uiState_OnMessage1D2B(const DirectoryDetails& details) {
    if (!uiState_MatchesNotice(details)) return;
    if (details.mode >= DIR_DETAILS_NEW) {
        if (self.directory) contactEditor_Open(details);
        return;
    }
    infoPage_Store(details);
    const bool isOwn = details.list == LIST_USER_DIRECTORY;
    if (details.mode == DIR_DETAILS_TEAM) {
        screen_OpenForKey(nullptr, SCREEN_CONTACTS,
                          dirList_Options(details.flags, details.callType, details.team));
    } else if (!self.directory) {
        return;                                      // the user has left meanwhile
    } else if (details.callType == DIR_CALL_TEXT) {  // the text waits for its receiver
        msgEntry_SendStatus(uiState_CurrentParty(), details.entry, details.list);
    } else if (std::exchange(self.byTalkKey, false)) {
        infoPage_CallContact();
    } else if (PwWindow* menu = screen_OpenForKey(
                   nullptr, isOwn ? SCREEN_MY_CONTACT_MENU : SCREEN_CONTACT_MENU)) {
        uiText_Copy(screen_Descriptor(menu).title, infoPage_Data().name.text);
    }
}

PwWindow* infoPage_Directory() { return self.directory; }
