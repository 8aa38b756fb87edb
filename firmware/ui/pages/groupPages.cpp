#include "ui/pages/groupPages.h"

#include <algorithm>
#include <cstring>

#include "pers/interface/textMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/home/home.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeNames.h"
#include "ui/pages/infoPage.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/screens/menu.h"
#include "ui/screens/menuActions.h"
#include "ui/screens/screenBuilders.h"
#include "ui/screens/widgets.h"
#include "ui/window/icons.h"

namespace {

// Of an entry of the followed groups.
enum EntryFlag : uint8_t {
    IS_ON = 0x01,
    IS_CATEGORY = 0x02,
    IS_PAIR = 0x04,
    IS_FIXED = 0x08,
    IS_ASSIGNED = 0x10,
    IS_OVERRIDE = 0x20,
    IS_HOME = 0x40,
    HAS_PRIORITY = 0x80,
};

// The option word of the lists of zones and groups. Its low byte is an entry, or a purpose.
enum ListOption : uint32_t {
    FOR_HOME = 1,
    TO_CALL = 32,
    TO_BROADCAST,
    TO_ADD,
    FOR_TEXT,
    FOR_STATUS,
    TO_CALL_TOO,
    OF_CURRENT = 0x100,
    OF_ZONE = 0x200,  // the zone or group in the upper half
    OF_GROUP = 0x400,
    OTHER_LEVEL_FOLLOWS = 0x800,
    HAS_MENU = 0x1000,
    IN_ANY_ZONE = 0x2000,
};

constexpr uintptr_t SWITCHES_AT_ONCE = 1;  // the mode of the followed groups' page
constexpr uint32_t SWITCH_MS = 3000;
constexpr uint32_t LONGEST_SECONDS = 3600;
constexpr uint32_t AT_ONCE = 1, AFTER_A_WHILE = 3;  // a request's delay, and its commit

constinit struct {
    TrunkEntryDetail entry;  // whose menu is open
    uint8_t status;          // that the user has chosen
} self{};

bool has(uint8_t flags) { return self.entry.entryFlags & flags; }

// --- The followed groups

// What a group is, behind its name. That it is on can be seen from its check mark.
struct GroupMark {
    EntryFlag flag;
    Icon sign;
    UiText word;
    bool mayHaveMore;
};
constexpr GroupMark groupMarks[] = {
    {IS_HOME, ICON_HOME_GROUP, TEXT_MARK_HOME, true},
    {IS_OVERRIDE, ICON_OVERRIDE_GROUP, TEXT_MARK_OVERRIDE, true},
    {HAS_PRIORITY, ICON_PRIORITY, TEXT_MARK_PRIORITY, false},
    {IS_ASSIGNED, ICON_ASSIGNED_GROUP, TEXT_MARK_ASSIGNED, false},
    {IS_FIXED, ICON_FIXED_GROUP, TEXT_MARK_FIXED, false},
};

void msgPage_DecorateRow(ScreenPage& page) {
    PageRow& row = page.rows[page.callbackRow];
    const bool isOverride = row.value & IS_OVERRIDE;
    if (row.text.text[0] == '\0')
        page_SetRowText(row, Wording(isOverride ? TEXT_NO_GROUP : TEXT_NO_NAME));
    if (row.value & (IS_HOME | IS_ON)) row.flags |= LIST_ROW_MARKED;
    if (page.screenId == SCREEN_TRUNK_GROUPS && !(page.openArg & HAS_MENU)) return;
    const bool inWords = !names_Present() || uiCfg_GroupMarksAreWords();
    const char startOfSigns[] = {WIDGET_SYMBOL_PART, '\0'};
    char marks[16] = "";
    for (const GroupMark& mark : groupMarks) {
        if (!(row.value & mark.flag)) continue;
        const char sign[] = {static_cast<char>(mark.sign), '\0'};
        const bool isFirst = marks[0] == '\0';
        if (inWords && !isFirst) baseLib_StrlcatUtf8(marks, " ", sizeof marks);
        if (!inWords && isFirst) baseLib_StrlcatUtf8(marks, startOfSigns, sizeof marks);
        baseLib_StrlcatUtf8(marks, inWords ? Wording(mark.word) : sign, sizeof marks);
        if (!mark.mayHaveMore) break;
    }
    page_SetRowText(row, row.text.text, marks);
}

// Of the page of followed groups, like the next two.
ScreenAnswer msgPage_MessagesCallback(PwWindow* window, PageRequest request, uint8_t*) {
    ScreenPage& page = page_Get(window);
    if (request == PAGE_ROW_ARRIVED) msgPage_DecorateRow(page);
    if (request == PAGE_DESTROYED) uiKey_IndicateOffForUnit(INDICATOR_MY_GROUPS);
    if (request != PAGE_RIGHT_KEY && request != PAGE_TALK_KEY && request != PAGE_TIMEOUT)
        return ANSWER_NONE;
    // Whoever has only looked keeps his groups.
    if (request == PAGE_TIMEOUT && page.position == 0) {
        screen_ScheduleRefresh();
    } else {
        page_SendCommand(window, 0);
    }
    return ANSWER_QUIET;
}

void onEntry(PwWindow* page, const TrunkEntryDetail& entry) {
    if (names_Present()) {
        self.entry = entry;
        self.entry.text.text[sizeof entry.text.text - 1] = '\0';
        screen_OpenForKey(page, SCREEN_GROUP_MENU);
    } else if (!entry.switchable) {
        uiEvt_RejectWithText(TEXT_GROUP_NOT_SWITCHABLE);
    } else {
        const auto mode = static_cast<uint32_t>(screen_GetOpenArg(page));
        uiReq_Send({.operation = TRUNK_ENTRY_TOGGLE,
                    .exclusive = mode,
                    .entry = entry.entry,
                    .entryFlags = entry.entryFlags,
                    .delay = AFTER_A_WHILE});
        if (mode == SWITCHES_AT_ONCE) screen_ScheduleRefresh();
    }
}

bool msgPage_MessageEvents(const PwEvent& event) {
    if (const auto* entry = page_MessageOf<TrunkEntryDetail>(event)) {
        onEntry(event.window, *entry);
        return true;
    }
    if (page_MessageOf<TrunkListShown>(event)) {
        uiEvt_Post(EVENT_START, EVENT_SWITCHED_OFF);
        page_Close(event.window);
        return true;
    }
    const auto* result = page_MessageOf<TrunkSelectResult>(event);
    return result && result->resultKind == TRUNK_SWITCHES_ENTRY &&
           result->code == TRUNK_SELECT_DONE;
}

// --- Zones and groups

TrunkOperation operationOf(const TrunkPairChosen& pair) {
    constexpr TrunkOperation byPurpose[] = {TRUNK_CALL_PAIR,      TRUNK_BROADCAST_TO_PAIR,
                                            TRUNK_ENTRY_ADD,      TRUNK_TEXT_TO_PAIR,
                                            TRUNK_STATUS_TO_PAIR, TRUNK_CALL_PAIR};
    if (pair.entry >= TO_CALL && pair.entry <= TO_CALL_TOO) return byPurpose[pair.entry - TO_CALL];
    const bool ofMenu = pair.operation >= TRUNK_PAIR_SELECT && pair.operation <= TRUNK_PAIR_AS_HOME;
    return ofMenu ? pair.operation : TRUNK_SELECT_PAIR;
}

// PERS has taken the zone or group under the cursor, and says what pair that makes: the other half
// is asked for next, or the page's purpose is served.
void msgPage_OnSendAnswer(PwWindow* page, const TrunkPairChosen& pair) {
    if (!pair.reached) return;
    const uint32_t options =
        pair.entry | OF_CURRENT | (pair.otherLevelOpen ? OTHER_LEVEL_FOLLOWS : 0u);
    const bool isComplete = pair.entry == 0 && pair.pairExists;
    if (!isComplete && pair.operation == TRUNK_SELECT_ZONE) {
        screen_MapAndFocus(msgPage_OpenTexts(page, uint32_t{pair.zone} << 16 | OF_ZONE | options,
                                             SCREEN_OWN_UNIT));
        return;
    }
    if (!isComplete && pair.entry == 0 && pair.operation == TRUNK_SELECT_GROUP &&
        !home_RequestWaits()) {
        screen_MapAndFocus(msgPage_OpenStatus(page, uint32_t{pair.group} << 16 | OF_GROUP | options,
                                              SCREEN_OWN_UNIT));
        return;
    }

    const TrunkOperation operation = operationOf(pair);
    const bool adds = operation == TRUNK_ENTRY_ADD;
    if (pair.entry == FOR_HOME && operation != TRUNK_SELECT_PAIR) names_ClearAltTexts();
    if (pair.isDuplicate && (adds || (operation != TRUNK_SELECT_PAIR && pair.entry > FOR_HOME))) {
        return popup_ShowText(TEXT_GROUP_IS_THERE);
    }
    const bool changesList = adds || operation == TRUNK_PAIR_ADD || operation == TRUNK_PAIR_AS_HOME;
    home_SendRequest(operation, {.entry = adds ? self.entry.entry : pair.entry,
                                 .zone = pair.zone,
                                 .group = pair.group,
                                 .delay = pair.otherLevelFilled ? AFTER_A_WHILE : AT_ONCE,
                                 .commit = changesList ? AFTER_A_WHILE : AT_ONCE});
    PwWindow* menu = screen_FindWindow(SCREEN_GROUP_MENU);
    if (pair.otherLevelOpen && menu) return screen_Close(menu);
    screen_ScheduleRefresh();
}

bool msgPage_SendEvents(const PwEvent& event) {
    const auto* pair = page_MessageOf<TrunkPairChosen>(event);
    if (!pair || pair->slot != page_Get(event.window).query.slot) return false;
    msgPage_OnSendAnswer(event.window, *pair);
    return true;
}

// Of the lists of zones and of groups.
ScreenAnswer msgPage_TextsCallback(PwWindow* window, PageRequest request, uint8_t*) {
    ScreenPage& page = page_Get(window);
    const bool ofGroups = page.screenId == SCREEN_TRUNK_GROUPS;
    if (request == PAGE_ROW_ARRIVED && ofGroups) msgPage_DecorateRow(page);
    if (request == PAGE_TIMEOUT) {
        page_SendCommand(window, 0);
        return ANSWER_QUIET;
    }
    if (request != PAGE_RIGHT_KEY && request != PAGE_TALK_KEY) return ANSWER_NONE;
    if (ofGroups && (page.openArg & HAS_MENU)) {
        menu_OpenTextReply(static_cast<uint8_t>(page_SelectedRow(window).value));
    } else {
        // PTT calls this group then, also if it was chosen already and another one has just called.
        const bool isForTalk = static_cast<uint8_t>(page.openArg) == 0;
        if (ofGroups && isForTalk) call_ForgetLast();
        page_CommandOrBusy(window, 0);
    }
    return ANSWER_QUIET;
}

// Zones first, if there are several.
PwWindow* choosePair(PwWindow* parent, uint32_t purpose, bool zonesFirst) {
    if (zonesFirst) return msgPage_OpenStatus(parent, purpose, SCREEN_OWN_UNIT);
    return msgPage_OpenTexts(parent, purpose | OF_CURRENT, SCREEN_OWN_UNIT);
}

// --- A system without a directory: its followed groups are called and written to

ScreenAnswer msgPage_List9Callback(PwWindow* window, PageRequest request, uint8_t* levels) {
    if (request != PAGE_RIGHT_KEY && request != PAGE_TALK_KEY) return ANSWER_NONE;
    const PageRow& row = page_SelectedRow(window);
    const TrunkDestination to{
        .address = {TrunkScheme{uiState_UnitAddressValue()}, static_cast<uint16_t>(row.value),
                    static_cast<uint16_t>(row.extra)},
        .flags = CALL_FLAG_GROUP};
    const DialMode mode = uiDial_Mode();
    if (mode == DIAL_STATUS) {
        pers_Post(TrunkStatusRequest{.to = to, .status = self.status});
    } else if (mode == DIAL_STORED_TEXT || mode == DIAL_NEW_TEXT) {
        TrunkTextRequest text{.to = to};
        char written[sizeof text.text.text + 1];
        text.text.length = static_cast<uint16_t>(listScreen_CurrentText(written, sizeof written));
        memcpy(text.text.text, written, text.text.length);
        pers_Post(text);
    } else if (uiDial_Begin(DIAL_TARGET)) {
        listQuery_SendSelect(page_Get(window).query.slot, 0, 0, uiDial_Value(0));
    } else {
        uiEvt_PostEvent6();
    }
    uiState_ClearPending();
    return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
}

PwWindow* msgPage_OpenList9(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    constexpr ScreenId BROADCAST_MENU{430}, CALL_MENU{431};
    if (names_Present()) {
        const ScreenId menu = screen_GetWindowScreenId(parent);
        uint32_t purpose = menu == CALL_MENU ? TO_CALL : TO_CALL_TOO;
        if (menu == BROADCAST_MENU) purpose = TO_BROADCAST;
        return choosePair(parent, purpose, names_SideAOffered());
    }
    const bool sends = uiDial_Mode() >= DIAL_STATUS && uiDial_Mode() <= DIAL_NEW_TEXT;
    PwWindow* page = page_Create(parent, screen, argument, unit);
    screen_SetLabelB(page, sends ? LABEL_SEND : LABEL_CALL);
    page_Show(page, PAGE_TITLE_GIVEN, sends ? TITLE_MY_GROUPS : TITLE_CALL_TARGET,
              LIST_TRUNK_TARGETS, msgPage_List9Callback);
    return page;
}

// Which group the status or the text goes to.
PwWindow* msgPage_OpenStatusOrText(PwWindow* parent, ScreenId, uintptr_t, uint32_t) {
    uiEvt_AnswerKey(names_Present());
    if (!names_Present()) return nullptr;
    return choosePair(parent, uiDial_Mode() == DIAL_STATUS ? FOR_STATUS : FOR_TEXT,
                      names_AnnounceMask());
}

// --- Stored statuses and texts, which begin a number

void sendStatus(PwWindow* page) {
    if (screen_GetOpenArg(page) != COMPOSE_FOR_CONTACT) {
        screen_OpenForKey(page, SCREEN_SEND_TO_MENU);
        return;
    }
    const DirectoryDetails& contact = infoPage_Data();
    pers_Post(DirectoryStatusRequest{
        .entry = contact.entry, .list = contact.list, .status = self.status});
    screen_ScheduleRefresh();
}

bool onStoredItem(const PwEvent& event) {
    const auto* notice = page_MessageOf<TextNotice>(event);
    if (!notice || notice->option != page_Get(event.window).query.slot) return false;
    const size_t length = std::min<size_t>(notice->text.length, sizeof notice->text.text);
    uint32_t status;
    if (!uiDial_SetDigits(notice->text.text, length)) {
        uiEvt_PostEvent6();
    } else if (notice->textKind == LIST_TEXT_TO_SEND) {
        msgEntry_ComposeFromList(SCREEN_TRUNK_NEW_TEXT, notice->text.text, length, notice->word,
                                 page_SelectedRow(event.window).text.text);
    } else if (baseLib_ParseDecimal(&status, length, notice->text.text)) {
        self.status = static_cast<uint8_t>(status);
        sendStatus(event.window);
    } else {
        sysErr_Record(449);
    }
    return true;
}

// The page of statuses, or that of texts.
PwWindow* selPage_OpenNumberList15(PwWindow* parent, ScreenId screen, uintptr_t tag,
                                   uint32_t unit) {
    constexpr uintptr_t TO_ANYBODY = 2;
    const bool ofStatuses = screen == SCREEN_TRUNK_STATUSES;
    const bool begun = uiDial_Begin(ofStatuses ? DIAL_STATUS : DIAL_STORED_TEXT);
    uiEvt_AnswerKey(begun);
    if (!begun) return nullptr;
    PwWindow* page = page_Create(parent, screen, tag != 0 ? tag : TO_ANYBODY, unit);
    page_Get(page).dialOpen = true;
    if (ofStatuses) screen_SetLabelB(page, LABEL_SEND);
    screen_SetDescriptorCallback(page, onStoredItem);
    page_Show(page, PAGE_TITLE_GIVEN, ofStatuses ? TITLE_TRUNK_STATUSES : TITLE_STORED_TEXTS,
              ofStatuses ? LIST_TRUNK_STATUSES : LIST_STORED_TEXTS,
              [](PwWindow* window, PageRequest request, uint8_t*) {
                  if (request != PAGE_RIGHT_KEY && request != PAGE_TALK_KEY) return ANSWER_NONE;
                  page_SendCommand(window, static_cast<uint32_t>(screen_GetOpenArg(window)));
                  return ANSWER_QUIET;
              });
    return page;
}

// --- The menu of a followed group

enum ChooseBy : uint32_t { BY_ZONE = 29, BY_GROUP, BY_GROUP_IN_ANY_ZONE };

PwWindow* openChoice(PwWindow* parent, uint32_t by, uint32_t options) {
    if (by == BY_ZONE) return msgPage_OpenStatus(parent, options, SCREEN_OWN_UNIT);
    return msgPage_OpenTexts(parent, options | (by == BY_GROUP ? 0u : IN_ANY_ZONE),
                             SCREEN_OWN_UNIT);
}

// By zone, or by group?
void msgPage_ReplyMenu(uint32_t preselected, uint32_t options) {
    MenuParams menu;
    menu_InitMenuDescriptor(
        menu, SCREEN_CHOOSE_GROUP_BY, TITLE_GROUP_BY, [](PwWindow* window, uint32_t by) {
            uiEvt_PostEvent5();
            openChoice(window, by, static_cast<uint32_t>(screen_GetOpenArg(window)));
            return MENU_STAYS;
        });
    menu_AddEntry(menu, BY_ZONE, TEXT_ITEM_ZONE);
    menu_AddEntry(menu, BY_GROUP, TEXT_GROUP);
    if (names_FlagH()) menu_AddEntry(menu, BY_GROUP_IN_ANY_ZONE, TEXT_ITEM_ANY_ZONE);
    menu_Preselect(menu, preselected);
    menu_SetMenuEntry(menu, options);
}

// Adds a followed group, or puts another one in its place.
PwWindow* msgPage_Reply(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t) {
    const bool adds = screen == SCREEN_ADD_GROUP;
    const bool ofHome =
        screen == SCREEN_CHANGE_HOME_GROUP || (!adds && self.entry.entry == FOR_HOME);
    uint32_t options = adds ? uint32_t{TO_ADD} : self.entry.entry;
    TrunkZoneKind kind = adds ? TRUNK_ZONE_FIXED : self.entry.zoneKind;
    bool asks = kind != TRUNK_ZONE_FIXED || !self.entry.editForm;
    if (ofHome) {
        options = FOR_HOME;
        kind = names_Word();
        asks = names_FlagG();
    }
    options |= OTHER_LEVEL_FOLLOWS;
    uint32_t by = kind == TRUNK_ZONE_ANY ? BY_GROUP_IN_ANY_ZONE : BY_GROUP;
    if (kind == TRUNK_ZONE_FIXED) by = BY_ZONE;
    uiEvt_PostEvent5();
    if (!names_AnnounceMask() && (asks || by == BY_ZONE))
        return openChoice(parent, BY_GROUP, options);
    if (!asks) return openChoice(parent, by, options);
    msgPage_ReplyMenu(by, options);
    return nullptr;
}

// Switches a followed group on or off, or gives it priority.
PwWindow* msgPage_Act297(PwWindow* menu, ScreenId screen, uintptr_t, uint32_t) {
    const bool on = screen == SCREEN_GROUP_ON;
    if (screen == SCREEN_GROUP_PRIORITY) {
        home_SendRequest(TRUNK_ENTRY_PRIORITY, {.entry = self.entry.entry});
    } else {
        uiReq_Send({.operation = on ? TRUNK_ENTRY_ON : TRUNK_ENTRY_OFF,
                    .entry = self.entry.entry,
                    .entryFlags = self.entry.entryFlags,
                    .commit = on && has(HAS_PRIORITY) ? AT_ONCE : AFTER_A_WHILE});
    }
    uiEvt_PostEvent5();
    if (screen_GetWindowKind(menu) == SCREEN_KIND_MENU) screen_Close(menu);
    return nullptr;
}

// --- Its details

void stateLine(char* line, size_t size) {
    constexpr std::pair<EntryFlag, UiText> states[] = {{IS_HOME, TEXT_IS_HOME_GROUP},
                                                       {IS_OVERRIDE, TEXT_IS_OVERRIDE_GROUP},
                                                       {IS_FIXED, TEXT_IS_FIXED_GROUP},
                                                       {IS_ASSIGNED, TEXT_IS_ASSIGNED_GROUP},
                                                       {IS_CATEGORY, TEXT_IS_CATEGORY}};
    const auto* state =
        std::ranges::find_if(states, [](const auto& row) { return has(row.first); });
    uiSvc_GetText(state != std::end(states) ? state->second : TEXT_IS_OWN_CHOICE, line, size);
}
void switchLine(char* line, size_t size) {
    line[0] = '\0';
    if (has(IS_PAIR | IS_OVERRIDE | IS_CATEGORY))
        uiSvc_GetText(has(IS_ON) ? TEXT_GROUP_IS_ON : TEXT_GROUP_IS_OFF, line, size);
}
void priorityLine(char* line, size_t size) {
    uiSvc_GetText(has(HAS_PRIORITY) ? TEXT_HAS_PRIORITY : TEXT_NONE, line, size);
}
// The entry's text names the zone and the group, or the group alone.
bool isInAnyZone() { return self.entry.zoneKind == TRUNK_ZONE_ANY; }
void firstNameLine(char* line, size_t size) {
    const Wording anyZone(TEXT_ITEM_ANY_ZONE);
    baseLib_StrlcpyUtf8(line, isInAnyZone() ? anyZone : self.entry.text.text, size);
    line[strcspn(line, "\n")] = '\0';
}
void secondNameLine(char* line, size_t size) {
    const char* text = self.entry.text.text;
    const char* end = strchr(text, '\n');
    baseLib_StrlcpyUtf8(line, end ? end + 1 : isInAnyZone() ? text : "", size);
}

}  // namespace

PwWindow* msgPage_OpenMessages(PwWindow* parent, uintptr_t mode, uint32_t unit) {
    const bool atOnce = mode == SWITCHES_AT_ONCE;
    PwWindow* page = page_Create(parent, SCREEN_MY_GROUPS, mode, unit);
    const LabelText switches = atOnce ? LABEL_ON_OFF : LABEL_CHANGE;
    screen_SetLabelB(page, names_Present() ? LABEL_OPTIONS : switches);
    screen_SetDescriptorCallback(page, msgPage_MessageEvents);
    if (atOnce) {
        uiKey_IndicateOnForUnit(INDICATOR_MY_GROUPS);
        page_SetTimeout(page, SWITCH_MS);
    }
    page_Show(page, PAGE_TITLE_OF_MENU, TITLE_MY_GROUPS,
              atOnce ? LIST_TRUNK_SWITCHABLE : LIST_TRUNK_SELECTION, msgPage_MessagesCallback);
    return page;
}

PwWindow* msgPage_OpenStatus(PwWindow* parent, uintptr_t argument, uint32_t unit) {
    PwWindow* page = page_Create(parent, SCREEN_TRUNK_ZONES, argument, unit);
    screen_SetDescriptorCallback(page, msgPage_SendEvents);
    page_Show(page, PAGE_TITLE_GIVEN, TITLE_TRUNK_ZONES, LIST_TRUNK_ZONES, msgPage_TextsCallback);
    return page;
}

PwWindow* msgPage_OpenTexts(PwWindow* parent, uintptr_t argument, uint32_t unit) {
    const uint8_t purpose = argument & 0xFF;
    PwWindow* page = page_Create(parent, SCREEN_TRUNK_GROUPS, argument, unit);
    if (argument & HAS_MENU) screen_SetLabelB(page, LABEL_OPTIONS);
    if (purpose == TO_CALL || purpose == TO_BROADCAST || purpose == TO_CALL_TOO)
        screen_SetLabelB(page, LABEL_CALL);
    screen_SetDescriptorCallback(page, msgPage_SendEvents);
    page_SetTimeout(page, std::min(uiCfg_GroupsSeconds(), LONGEST_SECONDS) * 1000);
    page_Show(page, PAGE_TITLE_GIVEN, TITLE_GROUPS, LIST_TRUNK_GROUPS, msgPage_TextsCallback);
    return page;
}

void msgPage_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {
        {SCREEN_TRUNK_STORED_TEXTS, selPage_OpenNumberList15},
        {SCREEN_TRUNK_TARGETS, msgPage_OpenList9},
        {SCREEN_TRUNK_STATUSES, selPage_OpenNumberList15},
        {SCREEN_MY_GROUPS, [](PwWindow* parent, ScreenId, uintptr_t,
                              uint32_t unit) { return msgPage_OpenMessages(parent, 0, unit); }},
        {SCREEN_TRUNK_ZONES,
         [](PwWindow* parent, ScreenId, uintptr_t, uint32_t unit) {
             return msgPage_OpenStatus(parent, names_SideBOffered() ? 0u : OF_CURRENT, unit);
         }},
        {SCREEN_TRUNK_GROUPS,
         [](PwWindow* parent, ScreenId, uintptr_t, uint32_t unit) {
             const bool ofAll = names_SideAOffered() && !uiCfg_GroupsOfZone();
             return msgPage_OpenTexts(parent, ofAll ? 0u : OF_CURRENT, unit);
         }},
        {SCREEN_CHANGE_HOME_GROUP, msgPage_Reply},
        {SCREEN_SEND_TO_GROUP, msgPage_OpenStatusOrText},
        {SCREEN_SEND_TO_TARGET, msgPage_OpenList9},
        {SCREEN_GROUP_ON, msgPage_Act297},
        {SCREEN_GROUP_OFF, msgPage_Act297},
        {SCREEN_ADD_GROUP, msgPage_Reply},
        {SCREEN_CHANGE_GROUP, msgPage_Reply},
        {SCREEN_GROUP_PRIORITY, msgPage_Act297},
    };
    menu_InstallHandlers(rows);
}

bool msgPage_ActionAllowed(ScreenId screen) {
    const TrunkEntryDetail& entry = self.entry;
    const bool exists = !has(IS_OVERRIDE) || names_HasAltText2();
    const bool isUsers = !has(IS_HOME | IS_ASSIGNED | IS_FIXED);
    if (screen == SCREEN_GROUP_ON) {
        return (entry.maySwitchOn && isUsers && !has(IS_ON) && exists) ||
               (entry.mayPrioritise && has(HAS_PRIORITY));
    }
    if (screen == SCREEN_GROUP_OFF) return entry.maySwitchOff && isUsers && has(IS_ON) && exists;
    if (screen == SCREEN_ADD_GROUP) return entry.mayEdit && !(entry.listFlags & 1);
    if (screen == SCREEN_REMOVE_GROUP) return entry.mayEdit && isUsers && exists;
    if (screen == SCREEN_CHANGE_GROUP) return entry.mayEdit && isUsers && !has(IS_CATEGORY);
    return screen == SCREEN_GROUP_PRIORITY && entry.mayPrioritise &&
           !has(IS_ASSIGNED | HAS_PRIORITY | IS_CATEGORY) && exists;
}

PopupItems msgPage_LineTable() {
    static constexpr PopupItem lines[] = {nullptr,      stateLine,     switchLine,
                                          priorityLine, firstNameLine, secondNameLine};
    return lines;
}

void msgPage_ShowText(PwWindow* popup) {
    popup_SetTextFormatEx(popup, TEXT_REMOVE_GROUP_QUESTION, {self.entry.text.text},
                          POPUP_ATTENTION, POPUP_NO_STYLE);
}

void msgPage_SendAgain() {
    home_SendRequest(has(IS_CATEGORY) ? TRUNK_CATEGORY_REMOVE : TRUNK_ENTRY_REMOVE,
                     {.entry = self.entry.entry});
    if (PwWindow* menu = screen_FindWindow(SCREEN_GROUP_MENU)) screen_Close(menu);
}

uint8_t selPage_LastNumber() { return self.status; }
