#include "ui/screens/screenTable.h"

#include <algorithm>

#include "platform/osHeap.h"
#include "ui/engine/uiLink.h"
#include "ui/engine/uiState.h"
#include "ui/home/home.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeNames.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"
#include "ui/screens/screenSets.h"

namespace {

template <class Value>
struct ScreensWith {
    Value value;
    std::initializer_list<Screens> screens;
};

template <class Value, size_t Count>
const Value* valueOf(const ScreensWith<Value> (&rows)[Count], ScreenId screen) {
    for (const ScreensWith<Value>& row : rows) {
        if (screens_Have(row.screens, screen)) return &row.value;
    }
    return nullptr;
}

// clang-format off
constinit const ScreensWith<ScreenKind> kinds[] = {
    {SCREEN_KIND_HOME, {1, 267}},
    {SCREEN_KIND_RESERVED, {303}},
    {SCREEN_KIND_PAGE, {2, 3, {7, 9}, {12, 15}, {61, 70}, 76, 77, 91, 92, 95, 209, 251, 275, 288,
                        385, 386, 401}},
    {SCREEN_KIND_DIGITS, {102, 129, 130, 208}},
    {SCREEN_KIND_POPUP, {49, 71, 72, 74, 75, 78, 81, 82, 84, 100, 116, {125, 127}, {141, 146}, 150,
                         151, 153, 190, 191, 198, 199, {202, 205}, 207, 244, 245, 248, 252, 265, 266,
                         {272, 274}, 276, 277, 279, 280, 286, 296, 300, 302, 314, 315, 317, 350, 378,
                         {380, 382}, 398, 399, 423}},
    {SCREEN_KIND_STATUS_BAR, {138}},
    {SCREEN_KIND_SOFT_KEY_BAR, {139}},
    {SCREEN_KIND_TITLE_BAR, {140}},
    {SCREEN_KIND_CLOCK, {283, 284, 287}},
};

struct FixedMenu {
    uint16_t screen;
    uint8_t menuId;
    uint8_t items[5];
};
constexpr FixedMenu fixedMenus[] = {
    {16, 39, {1, 2}},    {17, 22, {1, 2}},     {18, 32, {1, 2}},    {19, 7, {1, 2}},
    {20, 13, {1, 2}},    {22, 8, {1, 2}},      {23, 10, {1, 2}},    {25, 12, {1, 2}},
    {26, 43, {18, 19}},  {30, 33, {1, 2}},     {31, 34, {1, 2}},    {32, 35, {1, 2}},
    {33, 3, {4, 6}},     {34, 16, {1, 2}},     {35, 6, {1, 4, 6}},  {36, 2, {1, 2}},
    {37, 1, {1, 2}},     {38, 5, {4, 5, 6}},   {39, 4, {1, 84, 85}}, {41, 31, {1, 2}},
    {99, 20, {1, 2}},    {101, 37, {1, 2}},    {108, 54, {1, 2}},   {119, 17, {1, 2}},
    {152, 41, {14, 15}}, {184, 26, {1, 2}},    {196, 29, {1, 2}},   {222, 38, {1, 2}},
    {278, 44, {1, 2}},   {285, 48, {25, 26}},  {310, 49, {32, 33}}, {311, 50, {34, 35}},
    {312, 52, {18, 19}}, {313, 53, {18, 19}},  {318, 51, {106, 107, 108}},
    {388, 57, {18, 19}}, {406, 58, {1, 2}},    {407, 59, {81, 83, 79, 80, 82}},
    {425, 60, {1, 2}},
};

struct ItemText {
    uint8_t item;
    UiText text;
};
constexpr ItemText itemTexts[] = {
    {1, TEXT_OFF}, {2, TEXT_ON}, {3, TEXT_LOWEST}, {4, TEXT_LOW}, {5, TEXT_MEDIUM}, {6, TEXT_HIGH},
    {7, TEXT_HIGHEST}, {8, TEXT_ALL}, {9, TEXT_NOTHING}, {10, TEXT_AUTOMATIC}, {11, TEXT_SELECTED},
    {12, TEXT_MANUAL}, {13, TEXT_DEFAULT}, {14, TEXT_TIGHT}, {15, TEXT_LOOSE}, {17, TEXT_ALWAYS},
    {18, TEXT_YES}, {19, TEXT_NO}, {20, TEXT_UP}, {21, TEXT_DOWN}, {22, TEXT_CONNECT},
    {23, TEXT_DISCONNECT}, {24, TEXT_FORGET}, {25, TEXT_12_HOURS}, {26, TEXT_24_HOURS},
    {27, TEXT_LOCKED}, {28, TEXT_UNLOCKED}, {32, TEXT_NO_CHOICE}, {33, TEXT_ANY_DEVICE},
    {34, TEXT_HIDDEN}, {35, TEXT_VISIBLE}, {36, TEXT_ITEM_CALL}, {37, TEXT_ITEM_DETAILS},
    {38, TEXT_ITEM_REPLY}, {39, TEXT_ITEM_REPLY}, {40, TEXT_ITEM_DELETE}, {41, TEXT_ITEM_DELETE_ALL},
    {42, TEXT_ITEM_DELETE_ALL}, {43, TEXT_ITEM_DELETE_ALL}, {56, TEXT_ALL}, {57, TEXT_TRACKED},
    {58, TEXT_MANUAL}, {59, TEXT_ITEM_TRACK}, {60, TEXT_ITEM_STOP_TRACKING},
    {61, TEXT_ITEM_SEND_POSITION}, {62, TEXT_ITEM_SHOW}, {63, TEXT_ITEM_REMOVE},
    {64, TEXT_ITEM_LOCATE}, {65, TEXT_ITEM_DETAILS}, {66, TEXT_ITEM_DELETE_ALL},
    {71, TEXT_ITEM_NEXT}, {72, TEXT_ITEM_PREVIOUS}, {79, TEXT_SCHEME_DARK}, {80, TEXT_SCHEME_NIGHT},
    {81, TEXT_SCHEME_DAY}, {82, TEXT_SCHEME_CONTRAST}, {83, TEXT_SCHEME_LIGHT}, {84, TEXT_TIMED},
    {85, TEXT_ALWAYS_ON}, {97, TEXT_ITEM_FORWARD}, {105, TEXT_ITEM_RECONNECT},
    {106, TEXT_ACCEPT_NONE}, {107, TEXT_ACCEPT_ASK}, {108, TEXT_ACCEPT_ALL},
};

constinit const ScreensWith<LabelText> labelsA[] = {
    {LABEL_BACK, {49, 75, 81, 82, 84, 100, 190, 191, 194, 207, 208, 211, {213, 215}, 219, 221, 223,
                  224, 248, 252, 272, 276, 279, 280, 296, 302, 325}},
    {LABEL_CANCEL, {{12, 15}, 95, 116, 145, 188, 202, 203, 205, 210, 220, 244, 245, 273, 277, 350,
                    381, 398}},
    {LABEL_CLEAR, {143, 144, 150, 204}},
    {LABEL_END, {102}},  // of the call
    {LABEL_NO, {71, 286, 300}},
    {LABEL_EXIT, {74}},
    {LABEL_LATER, {380, 382}},
};

constinit const ScreensWith<LabelText> labelsB[] = {
    {LABEL_NONE, {63}},
    {LABEL_BACK, {210}},
    {LABEL_CANCEL, {221}},
    {LABEL_CALL, {95, 182, 204}},
    {LABEL_DELETE, {66}},
    {LABEL_OPTIONS, {{12, 15}, 124, 275}},
    {LABEL_SELECT, {{67, 69}, 223, 224}},
    {LABEL_SEND, {91, 145, 277}},
    {LABEL_LOCATE, {272, 385}},
    {LABEL_YES, {71, 194, 286, 300, {380, 382}}},
    {LABEL_OK, {125, 188, 190, 191, 198, 378}},
    {LABEL_SEARCH, {214, 219}},
    {LABEL_CONTINUE, {398}},
    {LABEL_REPLACE, {350}},
    {LABEL_ADD, {65, 386}},
};

constinit const ScreensWith<ShortText> titles[] = {
    {TITLE_PRESET_CALLS, {12}},     {TITLE_LOCAL_CALLS, {13}},    {TITLE_GROUP_CALLS, {14}},
    {TITLE_STATUS_CALLS, {15}},     {TITLE_HANDS_FREE, {16}},     {TITLE_SCANNING, {17, 70}},
    {TITLE_SCRAMBLER, {23}},        {TITLE_SQUELCH_OVERRIDE, {31}}, {TITLE_QUIET, {32}},
    {TITLE_EXTERNAL_ALERT, {41}},   {TITLE_CONTROL_HEAD, {49}},   {TITLE_PRESETS, {61, 76, 77}},
    {TITLE_MEMBERS, {64}},          {TITLE_POSITION, {74, 75}},
    {TITLE_STORED_CALLS, {91}},     {TITLE_NETWORKS, {92}},       {TITLE_CALL_BACK, {95}},
    {TITLE_DO_NOT_DISTURB, {99}},   {TITLE_IDENTITY, {100}},      {TITLE_CALL_QUEUING, {101}},
    {TITLE_GROUP_SCAN, {108}},      {TITLE_SCROLL_KEYS, {119}},   {TITLE_DIAL_PATTERN, {129}},
    {TITLE_DIAL, {130}},            {TITLE_SEND_TO, {158, 159}},  {TITLE_RADIO_CHECK, {164}},
    {TITLE_RADIO_MONITOR, {166}},   {TITLE_CALL_ALERT, {168}},    {TITLE_INHIBIT, {170}},
    {TITLE_UNINHIBIT, {172}},       {TITLE_SEND_STATUS, {174}},   {TITLE_STATUS_REQUEST, {178}},
    {TITLE_CALL_UNIT, {181}},       {TITLE_PHONE_NUMBER, {208}},  {TITLE_SITE_LOCK, {222}},
    {TITLE_TIME_FORMAT, {285}},     {TITLE_ADD_UNIT, {386}},
};
constinit const std::initializer_list<Screens> titledByMenuRow = {
    {18, 20}, 22, 25, 26, 30, {33, 40}, 62, 63, {65, 69}, 82, 152, 182, 184, 185, 188, {190, 192},
    {194, 196}, 207, 210, 214, {219, 221}, {223, 225}, 239, 244, 245, 251, 275, 278, 288, 296, 302,
    {310, 313}, 318, 385, 388, 406, 407, 425};
constinit const std::initializer_list<Screens> scrollable = {SCREEN_POSITION_WAIT, SCREEN_POSITION, SCREEN_POSITION_TEXTS, SCREEN_IO_LINES, SCREEN_LINE_STATES, SCREEN_HEARD_POSITION, SCREEN_UNIT_POSITION};

struct LeftKey {
    uint32_t setting;
    ScreenId target;
    LabelText label;
};
constexpr LeftKey conventionalLeftKeys[] = {
    {0, SCREEN_ZONES, LABEL_ZONES},              {2, SCREEN_CONTACTS, LABEL_CONTACTS},
    {3, SCREEN_CHANNELS, LABEL_CHANNELS},        {4, SCREEN_CHANNEL_CALLS, LABEL_STORED_CALLS},
    {7, SCREEN_CALL_GROUP, LABEL_CALL_GROUP},    {8, SCREEN_STATUSES, LABEL_STATUS},
    {9, SCREEN_NEW_TEXT, LABEL_MESSAGE},          {10, SCREEN_CALL_UNIT, LABEL_CALL_UNIT},
    {11, SCREEN_CALL_LOG, LABEL_RECENT_CALLS},     {12, SCREEN_REQUEST_SENT, LABEL_UPDATE},
    {13, SCREEN_CALL_LOG, LABEL_CALL_LOG},       {14, SCREEN_SITE_LOCK, LABEL_SITES},
    {15, SCREEN_SCAN_LISTS, LABEL_EDIT},         {16, SCREEN_PHONE_CALL, LABEL_CALL_UNIT},
    {17, SCREEN_NEXT_SITE, LABEL_REFRESH},          {18, SCREEN_HOME, LABEL_HOLD},
};
// clang-format on

// By the setting of the scroll keys.
constexpr ScreenId trunkedScrollTargets[] = {
    SCREEN_STORED_CALLS, SCREEN_TRUNK_STATUSES, SCREEN_HOME,
    SCREEN_TRUNK_GROUPS, SCREEN_TRUNK_ZONES,    SCREEN_TRUNK_GROUPS,
    SCREEN_TRUNK_ZONES,  SCREEN_TRUNK_GROUPS,   SCREEN_CONTACTS,
};
constexpr ScreenId conventionalScrollTargets[] = {
    SCREEN_CHANNELS,
    SCREEN_ZONES,
    SCREEN_CHANNEL_CALLS,
    SCREEN_CONTACTS,
};

constexpr ScreenId LAST_WITH_ESCAPE = SCREEN_PROGRESS;

struct ScreenTableEntry {
    ScreenKind kind;
    ScreenId escapeScreen;
    ScreenHandler handler;
    MenuParams* menu;  // from osHeap_: it has been written since the table was filled
};

constinit struct {
    ScreenTableEntry entries[SCREEN_LAST + 1];
    HomeParams home;
    bool ready;
} self{};

ScreenTableEntry& entryOf(ScreenId screen) {
    if (screen > SCREEN_LAST) sysErr_Trap(screen);
    return self.entries[screen];
}

MenuParams menuOf(ScreenId screen) {
    if (entryOf(screen).menu) return *entryOf(screen).menu;
    MenuParams menu{.screen = screen};
    const FixedMenu* fixed = std::ranges::find(fixedMenus, screen, &FixedMenu::screen);
    if (fixed == std::end(fixedMenus)) return menu;
    menu.menuId = fixed->menuId;
    const uint32_t lowest = screen == SCREEN_LEVEL_MENU ? uiSvc_GetMenu38Base() + 3 : 1;
    for (const uint8_t item : fixed->items) {
        if (item != 0 && item >= lowest) menu_AddEntry(menu, item, TEXT_NONE);
    }
    return menu;
}

void writeMenu(ScreenId screen, const MenuParams& menu) {
    ScreenTableEntry& entry = entryOf(screen);
    if (!entry.menu) entry.menu = osHeap_New<MenuParams>();
    *entry.menu = menu;
}

ScreenId defaultEscape(ScreenKind kind, UiStartMode mode) {
    const bool isList =
        kind == SCREEN_KIND_RESERVED || kind == SCREEN_KIND_MENU || kind == SCREEN_KIND_PAGE;
    if (mode == UI_START_BARE || mode == UI_START_CONVENTIONAL) {
        return isList ? menu_GetDefaultEscapeScreen() : SCREEN_NONE;
    }
    return isList || kind == SCREEN_KIND_DIGITS ? SCREEN_DIAL : SCREEN_NONE;
}

PwWindow* openLinkAction(PwWindow*, ScreenId screen, uintptr_t, uint32_t) {
    uiLink_ScreenAction(screen);
    return nullptr;
}

void installHandlers() {
    constexpr ScreenHandlerRow own[] = {
        {SCREEN_HOME_GROUP, home_OnScreen107},
        {SCREEN_LINK_ACTION_4, openLinkAction},
        {SCREEN_LINK_ACTION_5, openLinkAction},
        {SCREEN_LINK_ACTION_6, openLinkAction},
    };
    menu_InstallHandlers(own);
    selPage_InstallHandlers();
    infoPage_InstallHandlers();
    statusPages_InstallHandlers();
    devPage_InstallHandlers();
    msgPage_InstallHandlers();
    callLog_InstallHandlers();
    contactScreens_InstallHandlers();
    scanScreens_InstallHandlers();
    dlg_InstallHandlers();
    valuePopup_InstallHandlers();
    digitEntry_InstallHandlers();
    msgEntry_InstallHandlers();
}

void setTitle(ScreenDescriptor& descriptor, ScreenId screen) {
    if (screen >= SCREEN_LINK_ACTION_4 && screen <= SCREEN_LINK_ACTION_6) return;
    if (screens_Have(titledByMenuRow, screen)) {
        return screen_GetMenuLabel(screen, descriptor.title, sizeof descriptor.title);
    }
    const ShortText* title = valueOf(titles, screen);
    uiSvc_GetShortText(title ? *title : TITLE_NONE, descriptor.title, sizeof descriptor.title);
}

}  // namespace

void menu_InitTable(UiStartMode mode) {
    for (ScreenId screen = SCREEN_NONE; screen <= SCREEN_LAST; screen = ScreenId{screen + 1}) {
        ScreenTableEntry& entry = self.entries[screen];
        osHeap_Free(entry.menu);
        const ScreenKind* kind = valueOf(kinds, screen);
        entry = {.kind = kind ? *kind : SCREEN_KIND_NONE};
        if (std::ranges::count(fixedMenus, screen, &FixedMenu::screen))
            entry.kind = SCREEN_KIND_MENU;
        if (screen <= LAST_WITH_ESCAPE) entry.escapeScreen = defaultEscape(entry.kind, mode);
    }
    menu_InitHomeEntry(mode);
    installHandlers();
    self.ready = true;
}

void menu_InitHomeEntry(UiStartMode mode) {
    HomeParams& home = self.home;
    home = {.labelATarget = SCREEN_HOME, .labelBTarget = SCREEN_HOME, .scrollTarget = SCREEN_HOME};
    std::span<const ScreenId> targets = conventionalScrollTargets;
    uint32_t setting;
    if (mode == UI_START_TRUNKED) {
        targets = trunkedScrollTargets;
        setting = home.scrollMode = uiSvc_GetSettingA();
        home.entryScreen = SCREEN_DIAL;
    } else {
        setting = uiCfg_ConventionalScroll();
        const bool opensNothing = setting >= targets.size() && setting < HOME_SCROLLS_NOTHING;
        home.conventionalScroll = opensNothing ? uint32_t{HOME_SCROLLS_NOTHING} : setting;
        home.entryScreen = menu_GetDefaultEscapeScreen();
    }
    if (setting < targets.size()) home.scrollTarget = targets[setting];
}

bool menu_IsTableReady() { return self.ready; }
bool menu_HasScreen(ScreenId screen) {
    if (screen == SCREEN_SITE_SEARCH_ALIAS) screen = SCREEN_SITE_SEARCH;
    const ScreenTableEntry& entry = entryOf(screen);
    return entry.handler || (entry.kind != SCREEN_KIND_NONE && entry.kind != SCREEN_KIND_RESERVED);
}

void menu_InstallHandlers(std::span<const ScreenHandlerRow> rows) {
    for (const ScreenHandlerRow& row : rows) entryOf(row.screen).handler = row.handler;
}

bool menu_CallEntryHandler(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit,
                           PwWindow** opened) {
    const ScreenHandler handler = entryOf(screen).handler;
    PwWindow* window = handler ? handler(parent, screen, argument, unit) : nullptr;
    if (opened) *opened = window;
    return handler != nullptr;
}

ScreenKind menu_GetEntryKind(ScreenId screen) { return entryOf(screen).kind; }
bool menu_EntrySuppressesEvent5(ScreenId screen) {
    return screen != SCREEN_CHANNEL_CALLS && screen != SCREEN_SEND_TONES;
}

ScreenId menu_GetDefaultEscapeScreen() {
    constexpr uint32_t DIALS_CALL = 1, DIALS_CHANNEL = 3;
    const uint32_t setting = uiCfg_DigitKey();
    if (setting == DIALS_CALL) return SCREEN_CALL_BY_DIGIT;
    return setting == DIALS_CHANNEL && uiState_NoFlagsB() ? SCREEN_CHANNEL_NUMBER : SCREEN_NONE;
}

LabelText menu_LeftKeyDefault267(ScreenDescriptor& home) {
    home.params.home.labelATarget = SCREEN_HOME;
    const uint32_t setting = uiCfg_ConventionalLeftKey();
    const LeftKey* key = std::ranges::find(conventionalLeftKeys, setting, &LeftKey::setting);
    if (key == std::end(conventionalLeftKeys)) return LABEL_NONE;
    if (key->target == SCREEN_ZONES && !uiState_NoFlagsA()) return LABEL_NONE;
    if (key->target == SCREEN_CHANNELS && !uiState_NoFlagsB()) return LABEL_NONE;
    if (key->target == SCREEN_CONTACTS && !menu_IsScreenAvailable(key->target)) return LABEL_NONE;
    home.params.home.labelATarget = key->target;
    return key->label;
}

void screen_FillDescriptor(ScreenDescriptor& descriptor, ScreenId screen) {
    if (screen == SCREEN_NONE) sysErr_Record(2245);
    if (screen >= SCREEN_SUBMENU && screen <= SCREEN_LAST) sysErr_Record(2246, screen);
    const ScreenTableEntry& entry = entryOf(screen);
    descriptor.screenId = screen;
    descriptor.kind = entry.kind;
    descriptor.escapeScreen = entry.escapeScreen;
    descriptor.entryFlag = screens_Have(scrollable, screen);
    descriptor.params = {.popupOption = screen == SCREEN_BLANK};
    if (entry.kind == SCREEN_KIND_MENU) descriptor.params.menu = menuOf(screen);
    if (entry.kind == SCREEN_KIND_HOME) descriptor.params.home = self.home;
    screen_SetLabelAByScreen(descriptor, screen);
    screen_SetLabelBByScreen(descriptor, screen);
    setTitle(descriptor, screen);
}

void screen_SetLabelAByScreen(ScreenDescriptor& descriptor, ScreenId screen) {
    ScreenLabel& label = descriptor.labelA;
    if (const LabelText* text = valueOf(labelsA, screen)) uiSvc_SetLabelText(*text, label);
    if (screen == SCREEN_POPUP && !uiState_Condition(UI_KEY_LEFT)) {
        uiSvc_SetLabelText(LABEL_CLEAR, label);
    }
    if (screen == SCREEN_TIME_ZONES) {
        uiSvc_SetLabelText(uiSvc_IsClockSet() ? LABEL_CANCEL : LABEL_BACK, label);
    }
}

void screen_SetLabelBByScreen(ScreenDescriptor& descriptor, ScreenId screen) {
    ScreenLabel& label = descriptor.labelB;
    if (const LabelText* text = valueOf(labelsB, screen)) uiSvc_SetLabelText(*text, label);
    if (screen == SCREEN_UNIT_ALIAS && uiState_UnitHasEntry() && uiSvc_AnyFlag()) {
        uiSvc_SetLabelText(LABEL_EDIT, label);
    }
    if (screen == SCREEN_RETRY && home_MayRetry()) uiSvc_SetLabelText(LABEL_RETRY, label);
    if (screen == SCREEN_HEARD_POSITION && uiState_UnitModeBit()) {
        uiSvc_SetLabelText(LABEL_ADD, label);
    }
}

void screen_GetMenuLabel(ScreenId screen, char* buffer, size_t size) {
    if (size == 0) {
        sysErr_Record(2580, screen);
        return;
    }
    uiSvc_GetMenuRowText(menu_GetScreenRow(screen), buffer, size);
}

void menu_GetItemText(uint32_t itemId, char* buffer, size_t size) {
    constexpr uint32_t ITEM_TRACKED_UNITS = 73, ITEM_HEARD_UNITS = 74;
    if (itemId == ITEM_TRACKED_UNITS)
        return screen_GetMenuLabel(SCREEN_TRACKED_UNITS, buffer, size);
    if (itemId == ITEM_HEARD_UNITS) return screen_GetMenuLabel(SCREEN_HEARD_UNITS, buffer, size);
    const ItemText* row = std::ranges::find(itemTexts, itemId, &ItemText::item);
    if (row == std::end(itemTexts)) {
        sysErr_Record(2566, itemId);
        return;
    }
    uiSvc_GetText(row->text, buffer, size);
}

void menu_WriteEntryAndOpen(ScreenId screen, bool defer, const MenuParams& menu, uintptr_t argument,
                            void* record) {
    writeMenu(screen, menu);
    entryOf(screen).kind = SCREEN_KIND_MENU;
    entryOf(screen).escapeScreen = SCREEN_NONE;
    if (defer) return screen_RequestOpenWithRecord(screen, argument, record);
    menu_OnSignal8021({.screen = screen, .argument = argument, .record = record});
}
