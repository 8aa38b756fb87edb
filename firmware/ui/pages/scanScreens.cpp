// Scan lists: choosing one, looking at its members, and changing them.
#include <algorithm>

#include "pers/interface/scanMessages.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiNotices.h"
#include "ui/engine/uiState.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"

namespace {

constexpr uint8_t JUST_ASKS = 1;  // 0: a list was chosen, whose menu opens

struct ScanPage {
    ScreenId row;  // that opens it from the list's menu
    ScreenId screen;
    ListType list;
    ScanEditOperation operation;
    uint8_t ScanListInfo::*allowed;
    UiText whenEmpty = TEXT_NO_ENTRIES;
};
// clang-format off
constexpr ScanPage pages[] = {
    {SCREEN_SCAN_LISTS,         SCREEN_SCAN_LISTS,           LIST_SCAN_LISTS,          {}, nullptr},
    {SCREEN_SCAN_LIST_TO_START, SCREEN_SCAN_LIST_TO_START,   LIST_SCAN_LISTS_TO_START, {}, nullptr},
    {SCREEN_SCAN_VIEW,          SCREEN_SCAN_MEMBERS,         LIST_SCAN_MEMBERS,        {}, nullptr},
    {SCREEN_SCAN_CHOOSE_ZONE,   SCREEN_SCAN_ZONE_PAGE,       LIST_SCAN_ZONES,          {}, &ScanListInfo::editable},
    {SCREEN_SCAN_ADD,           SCREEN_SCAN_ADD_PAGE,        LIST_SCAN_NON_MEMBERS,    SCAN_EDIT_ADD,              &ScanListInfo::hasRoom, TEXT_NOTHING_TO_ADD},
    {SCREEN_SCAN_DELETE,        SCREEN_SCAN_DELETE_PAGE,     LIST_SCAN_REMOVABLE,      SCAN_EDIT_REMOVE,           &ScanListInfo::canSpareOne, TEXT_NOTHING_TO_DELETE},
    {SCREEN_SCAN_TALK_BACK,     SCREEN_SCAN_TALK_BACK_PAGE,  LIST_SCAN_TALK_CHANNEL,   SCAN_EDIT_SET_TALK_CHANNEL, &ScanListInfo::choosesTalkChannel},
    {SCREEN_SCAN_PRIORITY_1,    SCREEN_SCAN_PRIORITY_1_PAGE, LIST_SCAN_PRIORITY1,      SCAN_EDIT_SET_PRIORITY_1,   &ScanListInfo::choosesPriority1},
    {SCREEN_SCAN_PRIORITY_2,    SCREEN_SCAN_PRIORITY_2_PAGE, LIST_SCAN_PRIORITY2,      SCAN_EDIT_SET_PRIORITY_2,   &ScanListInfo::choosesPriority2},
};

struct Outcome {
    ScanEditResult result;
    UiText text;
};
constexpr Outcome outcomes[] = {
    {SCAN_EDIT_ADDED, TEXT_MEMBER_ADDED},            {SCAN_EDIT_REMOVED, TEXT_MEMBER_REMOVED},
    {SCAN_EDIT_REMOVED_BUT_LAST, TEXT_MEMBER_REMOVED}, {SCAN_EDIT_PRIORITY_1_SET, TEXT_PRIORITY_SET},
    {SCAN_EDIT_PRIORITY_2_SET, TEXT_PRIORITY_SET},   {SCAN_EDIT_TALK_CHANNEL_SET, TEXT_TALK_CHANNEL_SET},
    {SCAN_EDIT_FULL, TEXT_LIST_FULL},                {SCAN_EDIT_TOO_SHORT, TEXT_CHANNEL_NEEDED},
    {SCAN_EDIT_IS_PRIORITY_1, TEXT_CHANNEL_NEEDED},  {SCAN_EDIT_IS_TALK_CHANNEL, TEXT_CHANNEL_NEEDED},
    {SCAN_EDIT_NOT_REMOVABLE, TEXT_CHANNEL_NEEDED},
};
// clang-format on

const ScanPage& pageOf(ScreenId screen) {
    return *std::ranges::find_if(
        pages, [=](const ScanPage& page) { return page.row == screen || page.screen == screen; });
}

void widget_FormatValue(uint32_t roles, char* buffer, size_t size) {
    constexpr std::pair<ScanMemberRole, UiText> names[] = {
        {SCAN_ROLE_PRIORITY1, TEXT_ROLE_PRIORITY_1},
        {SCAN_ROLE_PRIORITY2, TEXT_ROLE_PRIORITY_2},
        {SCAN_ROLE_TALK_CHANNEL, TEXT_ROLE_TALK_CHANNEL}};
    buffer[0] = '\0';
    for (const auto& [role, name] : names) {
        if (!(roles & role)) continue;
        if (buffer[0] != '\0') baseLib_StrlcatUtf8(buffer, " ", size);
        baseLib_StrlcatUtf8(buffer, Wording(name), size);
    }
}

ScreenAnswer onRequest(PwWindow* window, PageRequest request, uint8_t* levels) {
    ScreenPage& page = page_Get(window);
    const ListType list = page.query.listType;
    if (request == PAGE_ROW_ARRIVED && list >= LIST_SCAN_REMOVABLE && list <= LIST_SCAN_MEMBERS) {
        PageRow& row = page.rows[page.callbackRow];
        char roles[16];
        widget_FormatValue(row.value, roles, sizeof roles);
        page_SetRowText(row, row.text.text, roles);
    }
    if (request != PAGE_RIGHT_KEY) return ANSWER_NONE;
    if (list == LIST_SCAN_LISTS_TO_START) {
        uiNotice_ExpectScan();
        page_SendCommand(window, 0);
        return popup_Answer(ANSWER_USED, levels, CLOSE_TO_DEFAULT);
    }
    if (list != LIST_SCAN_ZONES) {
        page_SendCommand(window, 0);
        return ANSWER_USED;
    }
    listQuery_SelectCurrent(page.query);
    return popup_Answer(ANSWER_USED, levels, 1);
}

void widget_OnTalkgroupMessage(PwWindow* window, const ScanMembersChanged& changed) {
    const Outcome* outcome = std::ranges::find(outcomes, changed.result, &Outcome::result);
    const UiText text = outcome != std::end(outcomes) ? outcome->text : TEXT_LIST_UNCHANGED;
    if (!scanEdit_HasChanged(changed.result)) return uiEvt_RejectWithText(text);
    // The menu below offers what can be done with the list as it is now.
    pers_Post(ScanListQuery{.list = changed.list, .value = JUST_ASKS});
    page_Close(window);
    popup_ShowText(text);
}

void widget_OnSelectionMessage(PwWindow* window, const ScanMemberNotice& notice) {
    constexpr uint32_t MEMBER_CHOSEN = 0;
    if (notice.subject != MEMBER_CHOSEN) return screen_ScheduleRefresh();
    const ScanEditOperation operation = pageOf(screen_GetWindowScreenId(window)).operation;
    pers_Post(
        ScanMembersRequest{.list = notice.list, .channel = notice.member, .operation = operation});
}

bool onEvent(const PwEvent& event) {
    if (!screen_HasFocus(event.window)) return false;
    if (const auto* info = page_MessageOf<ScanListInfo>(event)) {
        if (info->value != 0 || screen_GetWindowScreenId(event.window) != SCREEN_SCAN_LISTS)
            return false;
        screen_OpenForKey(event.window, SCREEN_SCAN_LIST_MENU, info->list);
    } else if (const auto* notice = page_MessageOf<ScanMemberNotice>(event)) {
        widget_OnSelectionMessage(event.window, *notice);
    } else if (const auto* changed = page_MessageOf<ScanMembersChanged>(event)) {
        widget_OnTalkgroupMessage(event.window, *changed);
    } else {
        return false;
    }
    return true;
}

PwWindow* open(PwWindow* parent, ScreenId screen, uintptr_t list, uint32_t unit) {
    const ScanPage& scan = pageOf(screen);
    if (screen == SCREEN_SCAN_LIST_TO_START) list = uiState_TalkgroupArg();
    PwWindow* page = page_Create(parent, scan.screen, list, unit);
    if (menu_GetScreenRow(screen) != 0) screen_SetTitleMenuLabel(page, screen);
    screen_SetEscapeScreen(page, SCREEN_NONE);
    screen_SetDescriptorCallback(page, onEvent);
    page_Get(page).emptyTextId = scan.whenEmpty;
    uiEvt_PostEvent5();
    page_Show(page, PAGE_TITLE_KEPT, TITLE_MEMBERS, scan.list, onRequest);
    return page;
}

}  // namespace

void scanScreens_InstallHandlers() {
    for (const ScanPage& page : pages) {
        const ScreenHandlerRow rows[] = {{page.row, open}, {page.screen, open}};
        menu_InstallHandlers(rows);
    }
}

bool scanScreens_Offers(ScreenId screen) {
    const ScanListInfo& info = uiState_ScanListInfo();
    const ScanPage& page = pageOf(screen);
    return !page.allowed || (info.editable && info.*page.allowed);
}
