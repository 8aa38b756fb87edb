// What the rows of a contact's menu do with infoPage_Data().
#include <algorithm>

#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/pages/contactEditor.h"
#include "ui/pages/contactPages.h"
#include "ui/pages/infoPage.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/popups/textDialog.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"

namespace {

void call(DirectoryCallType type) {
    const DirectoryDetails& contact = infoPage_Data();
    if (contact.itemClass >= DIR_ITEM_FUNCTION_TO_CODE) {
        // Whoever sends this text learns whether it has arrived.
        return msgEntry_SendFunction(contact.channel, contact.entry, contact.list);
    }
    pers_Post(DirectoryCallRequest{.callType = type,
                                   .list = contact.list,
                                   .entry = contact.entry,
                                   .addressing = contact.addressing,
                                   .channel = contact.channel,
                                   .reportsFailure = true});
    screen_ScheduleRefresh();
}

void write(PwWindow*) {
    const DirectoryDetails& contact = infoPage_Data();
    msgEntry_ComposeToContact(contact.entry, contact.list, contact.name.text);
}

void sendStatus(PwWindow* menu) {
    if (!uiState_IsTrunked()) {
        screen_OpenNow(menu, SCREEN_STATUS_TO_CONTACT);
        return;
    }
    screen_OpenNow(menu, SCREEN_TRUNK_STATUSES, COMPOSE_FOR_CONTACT);
}

void operate(DirectoryOperation operation) {
    if (infoPage_Directory())
        listQuery_SendSelect(page_Get(infoPage_Directory()).query.slot, 0, operation);
}

template <DirectoryOperation Operation>
ScreenAnswer onDeleteQuestion(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_RIGHT_KEY) operate(Operation);
    return event <= POPUP_RIGHT_KEY ? popup_Answer(ANSWER_USED, levels, 1) : ANSWER_NONE;
}

template <DirectoryOperation Operation>
void askToDelete(PwWindow* menu) {
    PwWindow* popup = popup_CreateWindow(menu, SCREEN_BUILT_POPUP, 0, SCREEN_OWN_UNIT);
    popup_SetMode(popup, POPUP_UNTIMED);
    screen_SetLabelA(popup, LABEL_NO);
    screen_SetLabelB(popup, LABEL_YES);
    const UiText question =
        Operation == DIR_DELETE ? TEXT_DELETE_CONTACT_QUESTION : TEXT_DELETE_CONTACTS_QUESTION;
    popup_SetTextFormatEx(popup, question, {infoPage_Data().name.text}, POPUP_ATTENTION,
                          POPUP_NO_STYLE);
    popup_SetCallback(popup, onDeleteQuestion<Operation>);
}

void showDetails(PwWindow* menu) {
    char text[POPUP_TEXT_SIZE];
    text[0] = '\0';
    for (const PopupItem writeLine : infoPage_BuildLines()) {
        char line[UI_TEXT_SIZE] = "";
        writeLine(line, sizeof line);
        if (line[0] != '\0') popup_AppendLine(text, sizeof text, line);
    }
    PwWindow* dialog = dialog_Create(menu, ScreenId{324}, false);
    screen_SetLabelA(dialog, LABEL_BACK);
    dialog_SetText(dialog, text, 0, [](PwWindow*, DialogEvent event, uint8_t* levels) {
        if (event == DIALOG_TALK_KEY) return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
        return event == DIALOG_LEFT_KEY ? popup_Answer(ANSWER_USED, levels, 1) : ANSWER_NONE;
    });
}

// --- What a contact is good for

bool always() { return true; }
bool canBeCalled() {
    return infoPage_Data().itemClass != DIR_ITEM_NONE && !infoPage_Data().isOwnNumber;
}
bool isUnit() { return infoPage_Data().itemClass == DIR_ITEM_UNIT && !infoPage_Data().isOwnNumber; }
// On a channel a group's number isn't one that can be typed.
bool hasNumberToChange() {
    return uiState_IsTrunked() || infoPage_Data().itemClass == DIR_ITEM_UNIT;
}
bool isOnDmr() { return !uiState_IsTrunked() && uiState_SelectionMode(); }
bool hasAddress() { return infoPage_IsKind2or3() && !infoPage_Data().isOwnNumber; }
bool takesText() {
    return hasAddress() && (isOnDmr() || uiState_IsTrunked()) && uiState_List16Allowed();
}
template <uint32_t Feature>
bool allows() {
    return isUnit() && isOnDmr() && uiState_UnitPermits(Feature);
}
bool takesStatus() { return uiState_IsTrunked() ? hasAddress() : allows<CHANNEL_HAS_STATUS>(); }

struct Service {
    DirectoryCallType type;
    bool (*isOffered)();
    ShortText name;
};
constexpr Service services[] = {
    {DIR_CALL_ALERT, allows<CHANNEL_HAS_ALERT>, TITLE_CALL_ALERT},
    {DIR_CALL_CHECK, allows<CHANNEL_HAS_CHECK>, TITLE_RADIO_CHECK},
    {DIR_CALL_MONITOR, allows<CHANNEL_HAS_MONITOR>, TITLE_RADIO_MONITOR},
    {DIR_CALL_INHIBIT, allows<CHANNEL_HAS_INHIBIT>, TITLE_INHIBIT},
    {DIR_CALL_UNINHIBIT, allows<CHANNEL_HAS_INHIBIT>, TITLE_UNINHIBIT},
};

constinit struct { char serviceNames[std::size(services)][UI_TITLE_SIZE]; } self{};

bool hasServices() {
    return std::ranges::any_of(services,
                               [](const Service& service) { return service.isOffered(); });
}

void offerServices(PwWindow*) {
    constexpr ScreenId OWN_SCREEN = SCREEN_DIRECTORY_VERSION;  // which no menu offers
    MenuParams menu;
    menu_InitMenuDescriptor(menu, OWN_SCREEN, TITLE_NONE, [](PwWindow*, uint32_t type) {
        call(DirectoryCallType{type});
        return MENU_CLOSES;
    });
    menu_SetTitleCallback(
        menu, [](char* title, size_t size) { screen_GetMenuLabel(ScreenId{328}, title, size); });
    for (size_t i = 0; i < std::size(services); i++) {
        if (!services[i].isOffered()) continue;
        menu_AddTextEntry(
            menu, services[i].type,
            uiSvc_GetShortText(services[i].name, self.serviceNames[i], UI_TITLE_SIZE));
    }
    menu_SetMenuEntry(menu);
}

template <DirectoryCallType Type>
void calls(PwWindow*) {
    call(Type);
}
template <ContactEdit Edit>
void edits(PwWindow*) {
    contactEditor_Begin(Edit);
}

struct Row {
    uint16_t screens[2];  // in the menu of a programmed contact, and of the user's own
    bool (*isOffered)();
    void (*act)(PwWindow* menu);
};
constexpr Row rows[] = {
    {{321, 339}, canBeCalled, [](PwWindow*) { infoPage_CallContact(); }},
    {{322, 340}, takesText, write},
    {{323, 342}, takesStatus, sendStatus},
    {{324, 343}, always, showDetails},
    {{327}, canBeCalled, [](PwWindow*) { operate(DIR_COPY); }},
    {{328, 341}, hasServices, offerServices},
    {{329}, allows<CHANNEL_HAS_ALERT>, calls<DIR_CALL_ALERT>},
    {{331}, allows<CHANNEL_HAS_CHECK>, calls<DIR_CALL_CHECK>},
    {{332}, allows<CHANNEL_HAS_MONITOR>, calls<DIR_CALL_MONITOR>},
    {{333}, allows<CHANNEL_HAS_INHIBIT>, calls<DIR_CALL_INHIBIT>},
    {{334}, allows<CHANNEL_HAS_INHIBIT>, calls<DIR_CALL_UNINHIBIT>},
    {{344}, always, edits<CONTACT_NEW>},
    {{345}, always, edits<CONTACT_NAME>},
    {{346}, hasNumberToChange, edits<CONTACT_NUMBER>},
    {{347, 351}, always, askToDelete<DIR_DELETE>},
    {{348}, always, askToDelete<DIR_DELETE_ALL>},
};

const Row* rowOf(ScreenId screen) {
    const Row* row = std::ranges::find_if(
        rows, [=](const Row& r) { return std::ranges::count(r.screens, screen) != 0; });
    return row != std::end(rows) ? row : nullptr;
}

PwWindow* act(PwWindow* menu, ScreenId screen, uintptr_t, uint32_t) {
    uiEvt_AnswerKey(infoPage_Directory() != nullptr);
    if (infoPage_Directory()) rowOf(screen)->act(menu);
    return nullptr;
}

}  // namespace

// The menu from which the list of contacts was opened may say how: as a broadcast, say.
void infoPage_CallContact() {
    const DirectoryCallType type = infoPage_Data().callType;
    call(type >= DIR_CALL_BROADCAST && type <= DIR_CALL_EMERGENCY ? type : DIR_CALL_CHOSEN);
}

void contactScreens_InstallHandlers() {
    for (const Row& row : rows) {
        for (const uint16_t screen : row.screens) {
            const ScreenHandlerRow handler[] = {{ScreenId{screen}, act}};
            if (screen != 0) menu_InstallHandlers(handler);
        }
    }
}

bool contactScreens_Offers(ScreenId screen) {
    return rowOf(screen) ? rowOf(screen)->isOffered() : isOnDmr();
}
