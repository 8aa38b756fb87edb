#include "ui/screens/menuActions.h"

#include <cstring>

#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/pages/page.h"
#include "ui/popups/outcomes.h"
#include "ui/screens/screenTable.h"

namespace {

constexpr uint32_t IDENTITY_MS = 10'000;
constexpr uintptr_t DIAL_FROM_MENU = UI_KEY_RIGHT;  // its first key is no digit

void dial(DialMode mode, const char* number) {
    const bool accepted = uiDial_Begin(mode) && uiDial_SetDigits(number, strlen(number));
    uiEvt_AnswerKey(accepted);
    if (!accepted) return;
    uiDial_Send();
    uiState_ClearPending();
    screen_ScheduleRefresh();
}

void dialStored(DialMode mode) {
    char number[11];
    if (!uiState_UnitStoredDial(number, sizeof number)) return uiEvt_PostEvent6();
    dial(mode, number);
}

void callBack(ScreenId menu) {
    if (menu == SCREEN_CALL_BACK_MENU) return menu_DialStored();
    if (uiState_UnitHasStoredDial()) return dialStored(DIAL_CALL_BACK_OF);
    uiState_ClearPending();
    dial(DIAL_CALL_BACK, "");
}

void showIdentity(PwWindow* menu) {
    PwWindow* window = popup_CreateWindow(menu, SCREEN_IDENTITY, 0, SCREEN_OWN_UNIT);
    if (!window) return;
    popup_SetTimeout(window, POPUP_TITLED, IDENTITY_MS);
    popup_SetTitleFromMenu(window);
    PopupRecord& popup = popup_GetRecord(window);
    uiState_UnitName(popup.lines[0], sizeof popup.lines[0]);
    uiState_UnitText2(popup.lines[1], sizeof popup.lines[1]);
    popup_SetCallback(window, nullptr);
}

void nameOutput(char (&text)[POPUP_LINE_SIZE], uint32_t index, const char* name) {
    baseLib_StrlcpyUtf8(text, name && name[0] != '\0' ? name : "Fn1 Output", sizeof text);
    if (!name || name[0] == '\0') text[2] = static_cast<char>('1' + index);
}

// --- The menu of a trunked group

constexpr uint32_t ITEM_SELECT = 67, ITEM_ADD = 68, ITEM_REMOVE = 69, ITEM_OVERRIDE = 70;

MenuResult onGroupOption(PwWindow* menu, uint32_t item) {
    if (screen_GetWindowKind(menu->parent) != SCREEN_KIND_PAGE) return MENU_CLOSES;
    const ListQuery& groups = screen_GetPrivate<ScreenPage>(menu->parent).query;
    listQuery_SendCommand(groups, 0, TRUNK_PAIR_SELECT + (item - ITEM_SELECT));
    return MENU_CLOSES;
}

template <void (*Step)()>
void runInScope() {
    const PwEventScope scope;
    Step();
}

}  // namespace

void menu_ActivateItem(PwWindow* window) {
    const auto& menu = screen_GetPrivate<MenuRecord>(window);
    const ScreenId target = menu.lines[menu.selected].target;
    const auto row = static_cast<uint16_t>(menu.lines[menu.selected].itemId);
    if (uiDial_Busy(menu.screenId) && !uiDial_SetDigits(nullptr, 0)) return uiEvt_PostEvent6();
    const ItemPermissions& update = uiState_ItemPermissions();
    if (menu_ItemKind(row) == MENU_KIND_UPDATE && !update.mayActivate && !update.mayRollBack) {
        return uiEvt_RejectWithText(TEXT_NO_UPDATE);
    }
    if (!menu_ItemAllowed(row)) return;

    const uintptr_t argument = target == SCREEN_DIAL ? DIAL_FROM_MENU : menu.openArg;
    PwWindow* opened = nullptr;
    if (menu_CallEntryHandler(window, target, argument, menu.unitAddress, &opened)) {
        if (opened && !opened->destroyed) screen_MapAndFocus(opened);
        return;
    }
    if (target == SCREEN_CALL_BACK) return callBack(menu.screenId);
    if (target == SCREEN_IDENTITY) {
        showIdentity(window);
    } else {
        screen_Open(window, target, argument, menu.unitAddress, row);
    }
    const bool isPosition = target == SCREEN_POSITION_WAIT || target == SCREEN_POSITION;
    const bool hasKeyTone = !isPosition && menu_EntrySuppressesEvent5(target);
    if (hasKeyTone) uiEvt_PostEvent5();
}

void menu_DialStored() { dialStored(DIAL_CANCEL_CALL_BACK); }

void outputs_ShowChange(uint32_t index, bool titled, bool on, bool plain, const char* name) {
    char output[POPUP_LINE_SIZE];
    nameOutput(output, index, name);
    const ScreenId screen = titled && on && plain ? SCREEN_OUTPUT_ON : SCREEN_POPUP;
    popup_Show(screen, TEXT_NONE, Wording(titled && !plain ? TEXT_OUTPUT_CHANGED : TEXT_NONE),
               output, Wording(on ? TEXT_SWITCHED_ON : TEXT_SWITCHED_OFF));
}

void outputs_ShowState(uint32_t index, bool on, const char* name) {
    char output[POPUP_LINE_SIZE];
    const Wording current(TEXT_CURRENT_OUTPUT);
    nameOutput(output, index, index == uiKey_CurrentOutput() ? current.text : name);
    popup_Show(SCREEN_OUTPUT_STATE, TEXT_NONE, "", output, Wording(on ? TEXT_IS_ON : TEXT_IS_OFF));
}

void status_PostTick2() { osMsg_Call<runInScope<notice_OnRepeat>>(TASK_ID_UIMMI_ENGINE); }

void menu_OpenTextReply(uint8_t entryFlags) {
    constexpr uint8_t IS_FOLLOWED = 0x01, IS_FIXED = 0x08, IS_OVERRIDE = 0x20;
    uiEvt_PostEvent5();
    MenuParams menu;
    menu_InitMenuDescriptor(menu, SCREEN_GROUP_OPTIONS, TITLE_GROUP_OPTIONS, onGroupOption);
    menu_AddEntry(menu, ITEM_SELECT, TEXT_ITEM_SELECT_GROUP);
    if (!(entryFlags & IS_FOLLOWED)) {
        menu_AddEntry(menu, ITEM_ADD, TEXT_ITEM_ADD_GROUP);
    } else if (!(entryFlags & IS_FIXED)) {
        menu_AddEntry(menu, ITEM_REMOVE, TEXT_ITEM_REMOVE_GROUP);
    }
    if (!(entryFlags & IS_OVERRIDE)) menu_AddEntry(menu, ITEM_OVERRIDE, TEXT_ITEM_OVERRIDE_GROUP);
    menu_SetMenuEntry(menu, entryFlags);
}
