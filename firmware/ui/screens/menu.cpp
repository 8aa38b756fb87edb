#include "ui/screens/menu.h"

#include <algorithm>
#include <functional>
#include <span>

#include "settings/screens.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/popups/popup.h"
#include "ui/screens/menuActions.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/settingMenus.h"
#include "ui/screens/widgets.h"
#include "ui/window/icons.h"

namespace {

constexpr int MOST_DEPTH = 8;
constexpr uint32_t REREAD_PERIOD_MS = 100;

constinit struct { SoftTimer* rereadTimer; } self{};

// --- The personality's rows

uint16_t rowCount() { return paramDb_RecordCount(table_menuRow); }
uint32_t rowValue(ParamField field, uint16_t row) {
    return row < rowCount() ? paramDb_ReadField(field, row) : 0;
}

uint16_t findRow(ParamField field, uint32_t value, uint16_t after = 0) {
    const uint16_t count = rowCount();
    for (uint16_t row = after + 1; row < count; row++) {
        if (paramDb_ReadField(field, row) == value) return row;
    }
    return 0;
}
uint16_t nextUnder(uint16_t head, uint16_t after) { return findRow(menuRow_under, head, after); }

struct Way {  // the menus that lead to a row, from the nearest on
    uint16_t head;
    const Way* before;
};

bool leadsSomewhere(uint16_t row, const Way& way) {
    const uint32_t shownIn = rowValue(menuRow_shownIn, row);
    const uint32_t operation =
        uiState_IsTrunked() ? MENU_ROW_SHOWN_IN_TRUNKED : MENU_ROW_SHOWN_IN_CONVENTIONAL;
    if (shownIn != MENU_ROW_SHOWN_IN_ALWAYS && shownIn != operation) return false;
    const ScreenId screen = menu_ItemScreen(row);
    if (screen == SCREEN_NONE || !menu_IsScreenAvailable(screen, row, true)) return false;
    if (!menu_IsUserMenuId(screen)) return menu_HasScreen(screen);
    const uint16_t head = screen == SCREEN_SUBMENU ? row : menu_GetUserMenu(screen);
    int depth = 0;
    for (const Way* passed = &way; passed; passed = passed->before) {
        if (passed->head == head || ++depth == MOST_DEPTH) return false;  // in a circle
    }
    if (head == 0) return false;
    for (uint16_t under = 0; (under = nextUnder(head, under)) != 0;) {
        if (leadsSomewhere(under, {head, &way})) return true;
    }
    return false;
}

// --- The lines

bool isUserMenu(const MenuRecord& menu) { return menu_IsUserMenuId(menu.screenId); }
bool isOfTable(const MenuRecord& menu) { return menu.params.menu.menuId != 0; }

void readUserRows(MenuRecord& menu) {
    const uint16_t head = menu.params.menuRow;
    for (uint16_t row = 0; menu.count < MENU_MOST_ROWS && (row = nextUnder(head, row)) != 0;) {
        if (!leadsSomewhere(row, {head, nullptr})) continue;
        MenuLine& line = menu.lines[menu.count++];
        line = {.target = menu_ItemScreen(row), .itemId = row};
        uiSvc_GetMenuRowText(row, line.text, sizeof line.text);
    }
}

void readItems(MenuRecord& menu) {
    const MenuParams& params = menu.params.menu;
    if (isOfTable(menu) && !menu_IsScreenAvailable(params.screen)) return;
    for (const MenuItem& item : std::span(params.items, params.count)) {
        MenuLine& line = menu.lines[menu.count++];
        line = {.itemId = item.itemId};
        if (item.extra != 0) {
            baseLib_StrlcpyUtf8(line.text, reinterpret_cast<const char*>(item.extra),
                                sizeof line.text);
        } else if (item.value != 0) {
            uiSvc_GetText(UiText{item.value}, line.text, sizeof line.text);
        } else {
            menu_GetItemText(item.itemId, line.text, sizeof line.text);
        }
    }
}

// The cursor goes to that item, or stays near where it was.
void readLines(MenuRecord& menu, uint32_t itemId) {
    menu.count = 0;
    if (isUserMenu(menu)) {
        readUserRows(menu);
    } else {
        readItems(menu);
    }
    const MenuLine* end = menu.lines + menu.count;
    const MenuLine* line = std::ranges::find(+menu.lines, end, itemId, &MenuLine::itemId);
    const int nearest = std::max(std::min<int>(menu.selected, menu.count - 1), 0);
    menu.selected = static_cast<uint8_t>(line != end ? line - menu.lines : nearest);
}

// --- The window

void paint(PwGc& gc) {
    auto& menu = screen_GetPrivate<MenuRecord>(gc.window);
    const MenuParams& params = menu.params.menu;
    if (params.reload && !params.reload(gc.window)) return;
    const PwRect area = widget_RowArea(gc.window);
    const int step = disp_GetFontHeight(FONT_TEXT) + disp_Profile().rowGap;
    const int visible = std::min<int>(disp_Profile().visibleLines, menu.count);
    const int lowest = std::max(menu.selected + 1 - visible, 0);
    const int highest = std::min<int>(menu.selected, menu.count - visible);
    menu.first = static_cast<uint8_t>(std::max(lowest, std::min<int>(menu.first, highest)));

    screen_FillBackground(gc, menu.colourA);
    for (int i = 0; i < visible; i++) {
        const MenuLine& line = menu.lines[menu.first + i];
        const bool isSetting = params.marked && line.itemId == params.current;
        widget_DrawListLine(gc, area.y + i * step, line.text, menu.first + i == menu.selected,
                            isSetting ? uint16_t{ICON_CHOSEN} : uint16_t{0});
    }
    if (params.getTitle) params.getTitle(menu.title, sizeof menu.title);
    widget_SetTitleBar(menu.title);
    widget_SetSoftKeyBar(menu.labelA, menu.labelB, menu.count > 1, menu.count > 1);
}

bool followsRadio(const MenuRecord& menu) { return isUserMenu(menu) || isOfTable(menu); }

void reread(PwWindow* window) {
    auto& menu = screen_GetPrivate<MenuRecord>(window);
    const uint32_t chosen = menu.lines[menu.selected].itemId;
    if (isOfTable(menu)) settingMenu_Prepare(menu.params.menu);
    readLines(menu, menu.wanted);
    if (menu.lines[menu.selected].itemId != chosen) screen_MarkNews(window);
}

// Whatever the radio has just learned may make rows come and go: while it scans, say, each channel
// has its own. A setting may change, or go with the channel.
void followRadio(PwWindow* window) {
    auto& menu = screen_GetPrivate<MenuRecord>(window);
    if (!followsRadio(menu) || !screen_HasFocus(window) || menu.count == 0) return;
    const auto rows = [&] { return std::span(menu.lines, menu.count); };
    uint32_t shown[MENU_MOST_ROWS];
    const auto end = std::ranges::transform(rows(), shown, std::identity{}, &MenuLine::itemId).out;
    const uint32_t setting = menu.params.menu.current;
    reread(window);
    const bool hasSameRows =
        std::ranges::equal(rows(), std::span(shown, end), {}, &MenuLine::itemId);
    if (hasSameRows && menu.params.menu.current == setting) return;
    if (menu.count == 0) screen_PostResult(menu.screenId, 1);
    screen_Redraw(window);
}

// That takes long beside a notice, and they may come by the hundred.
void followRadioSoon(PwWindow* window) {
    if (!followsRadio(screen_GetPrivate<MenuRecord>(window)) || !screen_HasFocus(window)) return;
    if (!self.rereadTimer) self.rereadTimer = osTimer_CreateEvent(SIGNAL_REREAD_MENU);
    if (!osTimer_IsRunning(self.rereadTimer)) osTimer_Start(self.rereadTimer, REREAD_PERIOD_MS);
}

void move(PwWindow* window, UiKey key) {
    auto& menu = screen_GetPrivate<MenuRecord>(window);
    uiEvt_AnswerKey(menu.count > 1);
    if (menu.count <= 1) return widget_StopWaitTimer();
    menu.selected = (menu.selected + (key == UI_KEY_DOWN ? 1 : menu.count - 1)) % menu.count;
    menu.wanted = menu.lines[menu.selected].itemId;
    screen_Redraw(window);
}

void choose(PwWindow* window) {
    auto& menu = screen_GetPrivate<MenuRecord>(window);
    menu.wanted = menu.lines[menu.selected].itemId;
    followRadio(window);
    const bool isThere = menu.count != 0 && menu.lines[menu.selected].itemId == menu.wanted;
    if (!isThere) return uiEvt_PostEvent6();
    if (isUserMenu(menu)) return menu_ActivateItem(window);
    const MenuCallback callback = menu.params.menu.callback;
    if (!callback) return uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
    const MenuResult result = callback(window, menu.lines[menu.selected].itemId);
    if (result == MENU_CLOSES) uiEvt_PostEvent5();
    if (result != MENU_STAYS && !window->destroyed) screen_Close(window);
}

bool onKey(PwWindow* window, uint32_t value) {
    const UiKey key = widget_Mask25(value);
    if (key == UI_KEY_TALK) {  // the user wants to talk, not to choose
        screen_ScheduleRefresh();
    } else if (key == UI_KEY_LEFT) {
        uiEvt_PostEvent5();
        screen_Close(window);
    } else if (key == UI_KEY_RIGHT) {
        choose(window);
    } else if (key == UI_KEY_UP || key == UI_KEY_DOWN) {
        move(window, key);
    } else if (key_IsDigit(key) && screen_Descriptor(window).escapeScreen != SCREEN_NONE) {
        screen_EscapeToScreen(window, value);
    } else {
        uiEvt_PostEvent6();
    }
    return true;
}

bool onMessage(PwWindow* window, const TaskMessageBody& message) {
    if (message.id == PopupRequest::ID) {
        popup_OnRequest(static_cast<const PopupRequest&>(message), window);
        return true;
    }
    if (message.id == ScreenResult::ID) {
        const auto& result = static_cast<const ScreenResult&>(message);
        if (result.screen != screen_GetWindowScreenId(window)) return false;
        screen_Close(window);
        return true;
    }
    if (message.id == SIGNAL_REREAD_MENU) {
        followRadio(window);
        return true;
    }
    if (message.id != SIGNAL_KEY_REPEAT) {
        followRadioSoon(window);
        return false;
    }
    const UiKey key = key_GetLastKey();
    if (screen_HasFocus(window) && (key == UI_KEY_UP || key == UI_KEY_DOWN)) move(window, key);
    return true;
}

// What has been done above it may have changed what is available.
void onFocus(PwWindow* window) {
    auto& menu = screen_GetPrivate<MenuRecord>(window);
    statusBanner_ShowAlternate();
    widget_ShowSoftKeyBar();
    if (followsRadio(menu)) reread(window);
    if (menu.count == 0) screen_PostResult(menu.screenId, 1);
    if (menu.params.menu.onFocus) menu.params.menu.onFocus();
    screen_Redraw(window);
}

bool onEvent(const PwEvent& event) {
    PwWindow* window = event.window;
    ScreenDescriptor& menu = screen_Descriptor(window);
    if (menu.callback && menu.callback(event)) return true;
    switch (event.kind) {
        case PW_EVENT_KEY:
            return onKey(window, event.value);
        case PW_EVENT_MESSAGE:
            return onMessage(window, *event.message);
        case PW_EVENT_REFRESH:
            if (screen_IsReturn(event)) Pw_WindowDestroy(window);
            break;
        case PW_EVENT_FOCUS_IN:
            onFocus(window);
            break;
        case PW_EVENT_DESTROY:
            screen_DestroyWindow(window);
            break;
        case PW_EVENT_COLOURS:
            menu.colourA = disp_GetColour(COLOUR_MENU_BACKGROUND);
            menu.colourB = disp_GetColour(COLOUR_MENU_TEXT);
            break;
        case PW_EVENT_KEY_RELEASE:
        case PW_EVENT_FOCUS_OUT:
            break;
    }
    return true;
}

ScreenDescriptor describe(uintptr_t argument, uint32_t unit) {
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, argument, unit);
    descriptor.colourA = disp_GetColour(COLOUR_MENU_BACKGROUND);
    descriptor.colourB = disp_GetColour(COLOUR_MENU_TEXT);
    descriptor.titleBar = descriptor.softKeyBar = true;
    uiSvc_SetLabelText(LABEL_BACK, descriptor.labelA);
    uiSvc_SetLabelText(LABEL_SELECT, descriptor.labelB);
    return descriptor;
}

PwWindow* create(PwWindow* parent, const ScreenDescriptor& descriptor) {
    PwWindow* window = screen_CreateWindowLike(parent, descriptor, sizeof(MenuRecord));
    auto& menu = screen_GetPrivate<MenuRecord>(window);
    readLines(menu, descriptor.params.menu.current);
    menu.wanted = menu.lines[menu.selected].itemId;
    if (menu.count == 0) {
        Pw_WindowDestroy(window);
        const bool isForCall = uiState_IsTrunked() && uiMode_Is4();
        uiEvt_RejectWithText(isForCall ? TEXT_NOT_DURING_CALL : TEXT_NOT_AVAILABLE);
        return nullptr;
    }
    screen_SetCallbacks(window, paint, onEvent);
    return window;
}

void append(MenuParams& menu, const MenuItem& item) {
    if (menu.count == MENU_MOST_ITEMS) {
        sysErr_Record(2690, item.itemId);
        return;
    }
    if (menu.count == 0) menu.current = item.itemId;
    menu.items[menu.count++] = item;
}

}  // namespace

PwWindow* menu_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    ScreenDescriptor descriptor = describe(argument, unit);
    screen_FillDescriptor(descriptor, screen);
    MenuParams& params = descriptor.params.menu;
    if (params.menuId != 0) settingMenu_Prepare(params);
    if (params.title != TITLE_NONE) {
        uiSvc_GetShortText(params.title, descriptor.title, sizeof descriptor.title);
    }
    return create(parent, descriptor);
}

PwWindow* menu_CreateUserMenu(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit,
                              uint16_t menuRow) {
    const uint16_t head = screen == SCREEN_SUBMENU ? menuRow : menu_GetUserMenu(screen);
    ScreenDescriptor descriptor = describe(argument, unit);
    descriptor.screenId = screen;
    descriptor.kind = SCREEN_KIND_MENU;
    descriptor.params.menuRow = head;
    descriptor.params.menuRowKind = menu_ItemKind(head);
    uiSvc_GetMenuRowText(head, descriptor.title, sizeof descriptor.title);
    return create(parent, descriptor);
}

void menu_InitMenuDescriptor(MenuParams& menu, ScreenId screen, ShortText title,
                             MenuCallback callback) {
    menu = {.screen = screen, .callback = callback, .title = title};
}
void menu_AddEntry(MenuParams& menu, uint32_t itemId, UiText text) { append(menu, {itemId, text}); }
void menu_AddTextEntry(MenuParams& menu, uint32_t itemId, const char* text) {
    append(menu, {.itemId = itemId, .extra = reinterpret_cast<uintptr_t>(text)});
}
void menu_SetTitleCallback(MenuParams& menu, void (*getTitle)(char* buffer, size_t size)) {
    menu.getTitle = getTitle;
}
void menu_SetSecondCallback(MenuParams& menu, void (*onFocus)()) { menu.onFocus = onFocus; }
void menu_Preselect(MenuParams& menu, uint32_t itemId) { menu.current = itemId; }
void menu_SetMenuEntry(const MenuParams& menu, uintptr_t argument) {
    menu_WriteEntryAndOpen(menu.screen, false, menu, argument, nullptr);
}

bool menu_IsUserMenuId(ScreenId screen) {
    return screen >= SCREEN_SUBMENU && screen <= SCREEN_LAST;
}

uint16_t menu_GetUserMenu(ScreenId screen) {
    const uint16_t head = menu_IsUserMenuId(screen) ? findRow(menuRow_menu, screen) : 0;
    const bool isMainMenu = screen == SCREEN_TRUNKED_MENU || screen == SCREEN_THIRD_MAIN_MENU;
    return head == 0 && isMainMenu ? findRow(menuRow_menu, SCREEN_MAIN_MENU) : head;
}

// Where two rows open it, one for each kind of operation, it is the one that is shown now.
uint16_t menu_GetScreenRow(ScreenId screen) {
    if (screen == SCREEN_NONE) return 0;
    const uint32_t other =
        uiState_IsTrunked() ? MENU_ROW_SHOWN_IN_CONVENTIONAL : MENU_ROW_SHOWN_IN_TRUNKED;
    const uint16_t first = findRow(menuRow_screen, screen);
    uint16_t row = first;
    while (row != 0 && rowValue(menuRow_shownIn, row) == other)
        row = findRow(menuRow_screen, screen, row);
    return row != 0 ? row : first;
}

MenuKind menu_ItemKind(uint16_t menuRow) {
    return static_cast<MenuKind>(rowValue(menuRow_kind, menuRow));
}
ScreenId menu_ItemScreen(uint16_t menuRow) { return ScreenId{rowValue(menuRow_screen, menuRow)}; }
