#include "ui/pages/infoPage.h"

#include <algorithm>

#include "pers/interface/trunkMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/pages/contactEditor.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/popups/popupContents.h"
#include "ui/screens/screenBuilders.h"

namespace {

constexpr ScreenId SCREEN_TEAMS_TOO{337}, SCREEN_MY_CONTACTS_TOO{338};
constexpr uint32_t ASK_PLAIN = 0, ASK_EXTENDED = 1;
constexpr uint16_t NO_LEVEL = 100;

constinit struct {
    DirectoryDetails details;
    PwWindow* directory;
} self{};

template <size_t Size>
void end(CountedText<Size>& field) {
    field.text[field.length == 0 ? 0 : Size - 1] = '\0';
}

void infoPage_Store(const DirectoryDetails& details) {
    DirectoryDetails& kept = self.details = details;
    for (auto* name :
         {&kept.name, &kept.teamName, &kept.statusName, &kept.functionName, &kept.referenceName}) {
        end(*name);
    }
    end(kept.addressText);
    end(kept.code);
    end(kept.partyName);
}

// --- The details in words

struct Lines {
    char* text;
    size_t size;

    void add(const char* line) const {
        if (line[0] != '\0') popup_AppendLine(text, size, line);
    }
    void add(UiText format, std::initializer_list<TextArgument> values) const {
        char line[UI_TEXT_SIZE];
        add(uiText_Format(line, sizeof line, Wording(format), values));
    }
    void add(UiText title, const char* value) const {
        char line[2 * UI_TEXT_SIZE];
        if (value[0] != '\0')
            add(uiText_Format(line, sizeof line, "%s: %s", {Wording(title).text, value}));
    }
    void addNumber(UiText title, uint32_t value) const {
        char number[11];
        baseLib_U32ToDecimalString(value, number, sizeof number);
        add(title, number);
    }
    void addFrequency(UiText format, uint32_t hz) const {
        if (hz != 0) add(format, {unsigned{hz / 1'000'000}, unsigned{hz % 1'000'000}});
    }
};

void addAddress(const Lines& lines, const DirectoryDetails& contact) {
    const DirectoryItemClass item = contact.itemClass;
    const char* address = contact.addressText.text;
    if (item == DIR_ITEM_UNIT || item == DIR_ITEM_GROUP) {
        const UiText title = item == DIR_ITEM_UNIT ? TEXT_DETAIL_UNIT : TEXT_DETAIL_GROUP;
        if (address[0] != '\0') return lines.add(title, address);
        if (contact.addressing != DIR_BY_BINDING) return lines.addNumber(title, contact.number);
        lines.addNumber(TEXT_DETAIL_PREFIX, contact.prefix);
        return lines.addNumber(TEXT_DETAIL_IDENT, contact.number);
    }
    const bool hasTones = item == DIR_ITEM_TONES || item == DIR_ITEM_TONES_AND_CODE;
    if (hasTones || item == DIR_ITEM_DIAL_TEXT)
        lines.add(hasTones ? TEXT_DETAIL_TONES : TEXT_DETAIL_DIALS, address);
    lines.add(TEXT_DETAIL_STATUS, contact.statusName.text);
    lines.add(TEXT_DETAIL_FUNCTION, contact.functionName.text);
    lines.add(TEXT_DETAIL_CODE, contact.code.text);
    if (item >= DIR_ITEM_STATUS_TO_GROUP && item != DIR_ITEM_FUNCTION_TO_CODE) {
        const bool named = contact.partyName.text[0] != '\0';
        lines.add(TEXT_DETAIL_TO, named ? contact.partyName.text : Wording(TEXT_EVERYBODY).text);
    }
}

void addKindOfCall(const Lines& lines, const DirectoryDetails& contact) {
    if (contact.isOwnNumber) lines.add(Wording(TEXT_DETAIL_OWN_NUMBER));
    if (contact.addressing != DIR_BY_BINDING) return;
    if (contact.flagOption) lines.add(Wording(TEXT_DETAIL_BROADCAST));
    if (contact.callKind == TRUNK_KIND_PRIORITY) lines.add(Wording(TEXT_DETAIL_PRIORITY));
    if (contact.callKind == TRUNK_KIND_EMERGENCY) lines.add(Wording(TEXT_DETAIL_EMERGENCY));
}

void addPlace(const Lines& lines, const DirectoryDetails& contact) {
    if (contact.staysOnChannel) lines.add(Wording(TEXT_DETAIL_STAYS));
    lines.addNumber(contact.isScanList ? TEXT_DETAIL_SCAN_LIST : TEXT_DETAIL_CHANNEL,
                    contact.referenceNumber);
    lines.add(contact.referenceName.text);
    lines.addFrequency(TEXT_DETAIL_RECEIVE, contact.receiveHz);
    lines.addFrequency(TEXT_DETAIL_TRANSMIT, contact.transmitHz);
}

// --- The pages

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
    page_SendCommand(window, request == PAGE_TALK_KEY ? ASK_EXTENDED : ASK_PLAIN);
    return ANSWER_USED;
}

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

PwWindow* open(PwWindow* parent, ScreenId screen, uintptr_t options, uint32_t unit) {
    const bool ofTeams = screen == SCREEN_TEAMS || screen == SCREEN_TEAMS_TOO;
    const bool isOwn = screen == SCREEN_MY_CONTACTS || screen == SCREEN_MY_CONTACTS_TOO;
    PwWindow* page =
        page_Create(parent, screen, options != 0 ? options : uiState_DefaultInfoArg(), unit);
    PageSubject subject = isOwn ? PAGE_OF_USER_DIRECTORY : PAGE_OF_DIRECTORY;
    if (ofTeams) subject = PAGE_OF_TEAMS;
    if (!uiState_IsTrunked() && !page_EnsureMode(page, subject, 0)) return nullptr;
    screen_SetEscapeScreen(page, SCREEN_NONE);
    uiState_SetInfoScreen(screen);
    if (ofTeams) {
        page_Show(page, PAGE_TITLE_GIVEN, TITLE_TEAMS, LIST_DIRECTORY_TEAMS,
                  infoPage_List50Callback);
        return page;
    }
    self.directory = page;
    uiState_SetFlag(UI_FLAG_DIRECTORY);
    screen_SetTitleMenuLabel(page, screen);
    char(&title)[UI_TITLE_SIZE] = page_Get(page).title;
    if (options >> 24 != 0) uiText_Copy(title, self.details.teamName.text);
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
    infoPage_Store(details);
    if (details.mode == DIR_DETAILS_TEAM) {
        screen_OpenNow(nullptr, SCREEN_CONTACTS,
                       dirList_Options(details.flags, details.callType, details.team));
    } else if (!self.directory) {
        return;  // the user has left meanwhile
    } else if (details.mode >= DIR_DETAILS_NEW) {
        contactEditor_Open();
    } else if (details.callType == DIR_CALL_TEXT) {  // the text waits for its receiver
        msgEntry_SendStatus(uiState_CurrentParty(), details.entry, details.list);
    } else if (PwWindow* menu = screen_OpenNow(
                   nullptr, infoPage_IsFlagged() ? SCREEN_MY_CONTACT_MENU : SCREEN_CONTACT_MENU)) {
        uiText_Copy(screen_Descriptor(menu).title, self.details.name.text);
    }
}

const DirectoryDetails& infoPage_Data() { return self.details; }
bool infoPage_IsFlagged() { return self.details.list == LIST_USER_DIRECTORY; }
PwWindow* infoPage_Directory() { return self.directory; }

void infoPage_BuildLines(char* text, size_t size) {
    const DirectoryDetails& contact = self.details;
    const Lines lines{text, size};
    text[0] = '\0';
    lines.add(contact.name.text);
    lines.add(TEXT_DETAIL_TEAM, contact.teamName.text);
    addAddress(lines, contact);
    addKindOfCall(lines, contact);
    if (contact.hasReference) addPlace(lines, contact);
    const bool hasLevel = contact.addressing == DIR_BY_PRESET && contact.callLevel != NO_LEVEL;
    if (hasLevel) lines.addNumber(TEXT_DETAIL_LEVEL, contact.callLevel);
}
