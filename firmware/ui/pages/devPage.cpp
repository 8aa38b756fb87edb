// Bluetooth's devices (devPage_): those nearby, those that are paired, and what can be done with
// one.
#include <algorithm>

#include "pers/interface/bluetoothMessages.h"
#include "ui/engine/uiLink.h"
#include "ui/engine/uiRequests.h"
#include "ui/pages/page.h"
#include "ui/popups/linkDialogs.h"
#include "ui/popups/popup.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"
#include "ui/screens/widgets.h"

namespace {

constinit struct { BluetoothDeviceDetails device; } self{};

struct Option {
    uint32_t offer;  // 0: always
    BtMenuOperation operation;
    UiText text;
};
constexpr Option options[] = {
    {BLUETOOTH_CAN_CONNECT, BT_MENU_CONNECT, TEXT_CONNECT},
    {BLUETOOTH_CAN_DISCONNECT, BT_MENU_DROP, TEXT_DISCONNECT},
    {0, BT_MENU_RENAME, TEXT_DEVICE_NAME},
    {BLUETOOTH_CAN_BE_PREFERRED, BT_MENU_PREFER, TEXT_ITEM_PREFER},
    {BLUETOOTH_IS_PREFERRED, BT_MENU_PREFER_NOT, TEXT_ITEM_DO_NOT_PREFER},
    {BLUETOOTH_CAN_MOVE_UP, BT_MENU_MOVE_UP, TEXT_ITEM_MOVE_UP},
    {BLUETOOTH_CAN_MOVE_DOWN, BT_MENU_MOVE_DOWN, TEXT_ITEM_MOVE_DOWN},
    {0, BT_MENU_FORGET, TEXT_FORGET},
    {0, BT_MENU_FORGET_ALL, TEXT_ITEM_FORGET_ALL},
};

MenuResult devPage_OptionSelected(PwWindow*, uint32_t operation) {
    if (operation == BT_MENU_RENAME) {
        dlg_EnterLinkKey(self.device.device, self.device.name.text);
        return MENU_STAYS;
    }
    uiReq_DeviceAction(operation, self.device.device);
    return MENU_CLOSES;
}

void offer(const BluetoothDeviceDetails& device) {
    self.device = device;
    self.device.name.text[sizeof device.name.text - 1] = '\0';
    uint32_t offers = device.offers;
    if (offers & BLUETOOTH_CAN_CONNECT) offers &= ~BLUETOOTH_CAN_DISCONNECT;
    if (offers & BLUETOOTH_CAN_BE_PREFERRED) offers &= ~BLUETOOTH_IS_PREFERRED;
    MenuParams menu;
    menu_InitMenuDescriptor(menu, SCREEN_DEVICE_OPTIONS, TITLE_NONE, devPage_OptionSelected);
    menu_SetTitleCallback(menu, [](char* title, size_t size) {
        baseLib_StrlcpyUtf8(title, self.device.name.text, size);
    });
    menu_SetSecondCallback(menu, uiDev_Refresh);
    for (const Option& option : options) {
        if (option.offer == 0 || (offers & option.offer))
            menu_AddEntry(menu, option.operation, option.text);
    }
    menu_SetMenuEntry(menu);
}

bool devPage_DeviceMessages(const PwEvent& event) {
    const auto* status = page_MessageOf<BluetoothStatus>(event);
    if (status && status->detail == BT_NEWS_FAULT)
        page_Get(event.window).emptyTextId = TEXT_LINK_FAULT;
    if (status && status->detail == BT_NEWS_PORT_IN_USE)
        page_Get(event.window).emptyTextId = TEXT_LINK_PORT_IN_USE;
    const auto* changed = page_MessageOf<ListChangedNotice>(event);
    if (changed && changed->slot == page_Get(event.window).query.slot) {
        // An empty list says so, unless its last device has just been connected.
        if (page_SelectedRow(event.window).value != 0) page_Get(event.window).hasRows = false;
        mmi_RestartIdleTimer();
    }
    const auto* device = page_MessageOf<BluetoothDeviceDetails>(event);
    if (device) offer(*device);
    return device != nullptr;
}

ScreenAnswer devPage_DeviceListCallback(PwWindow* window, PageRequest request, uint8_t*) {
    ScreenPage& page = page_Get(window);
    const bool isDevice = page_SelectedRow(window).value == 0;
    PageRow& row = page.rows[page.callbackRow];
    if (request == PAGE_ROWS_CHANGED)
        screen_SetLabelB(window, isDevice ? LABEL_CONNECT : LABEL_NONE);
    if (request == PAGE_ROW_ARRIVED && row.value != 0)
        page_SetRowText(row, Wording(TEXT_SEARCHING_DEVICES));
    if (request == PAGE_FOCUS) uiDev_Refresh();
    if (request == PAGE_PAINT) page.titleMark = uiDev_Indicator();
    if (!page_Chooses(request) || !isDevice) return ANSWER_NONE;
    listQuery_SelectCurrent(page.query);
    return ANSWER_USED;
}

ScreenAnswer devPage_DeviceList42Callback(PwWindow* window, PageRequest request, uint8_t*) {
    PageRow& row = page_Get(window).rows[page_Get(window).callbackRow];
    if (request == PAGE_ROW_ARRIVED) {
        char marks[16] = "";
        if (row.value & BT_ROW_PREFERRED) baseLib_StrlcatUtf8(marks, "+", sizeof marks);
        if (row.value & (BT_ROW_CONNECTED | BT_ROW_CONNECTING)) {
            baseLib_StrlcatUtf8(marks,
                                Wording(row.value & BT_ROW_CONNECTED ? TEXT_DEVICE_CONNECTED
                                                                     : TEXT_DEVICE_CONNECTING),
                                sizeof marks);
        }
        std::ranges::replace(row.text.text, WIDGET_RIGHT_PART, ' ');
        page_SetRowText(row, row.text.text, marks);
    }
    if (request == PAGE_FOCUS) uiDev_Refresh();
    if (!page_Chooses(request)) return ANSWER_NONE;
    page_SendCommand(window, 0);
    return ANSWER_USED;
}

PwWindow* devPage_OpenDeviceList(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    PwWindow* window = page_Create(parent, screen, 0, unit);
    ScreenPage& page = page_Get(window);
    page.query.wrap = false;
    page.escapeScreen = SCREEN_NONE;
    screen_SetDescriptorCallback(window, devPage_DeviceMessages);
    if (screen == SCREEN_BLUETOOTH_DEVICES) {
        page.emptyTextId = TEXT_NO_DEVICES_PAIRED;
        screen_SetLabelB(window, LABEL_OPTIONS);
        page_Show(window, PAGE_TITLE_GIVEN, TITLE_DEVICES, LIST_BLUETOOTH_PAIRED,
                  devPage_DeviceList42Callback);
        return window;
    }
    page.emptyTextId = TEXT_NO_DEVICES_FOUND;
    page.beepOnEmpty = false;
    screen_SetLabelA(window, LABEL_CANCEL);
    page_Show(window, PAGE_TITLE_GIVEN, TITLE_FOUND_DEVICES, LIST_BLUETOOTH_FOUND,
              devPage_DeviceListCallback);
    return window;
}

}  // namespace

void devPage_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {{SCREEN_BLUETOOTH_DEVICES, devPage_OpenDeviceList},
                                         {SCREEN_BLUETOOTH_SEARCH, devPage_OpenDeviceList}};
    menu_InstallHandlers(rows);
}
