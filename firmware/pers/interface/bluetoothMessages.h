// Messages of PERS: Bluetooth devices, as its menu works them and as the user hears of them.
#pragma once
#include "pers/interface/persMessage.h"

enum BtMenuOperation : uint32_t {  // "device" is a device's number, or the new value
    BT_MENU_START = 1,
    BT_MENU_SET_MODE,
    BT_MENU_SET_NO_PREFERENCES,
    BT_MENU_WALK,
    BT_MENU_CONNECT_LAST,
    BT_MENU_DROP_ALL,
    BT_MENU_WALK_NO,
    BT_MENU_WALK_YES,
    BT_MENU_CONNECT,
    BT_MENU_DROP,
    BT_MENU_PREFER,
    BT_MENU_PREFER_NOT,
    BT_MENU_MOVE_UP,
    BT_MENU_MOVE_DOWN,
    BT_MENU_FORGET,
    BT_MENU_FORGET_ALL,
    BT_MENU_CANCEL,
    BT_MENU_CODE,
    BT_MENU_IDENTIFY,
    BT_MENU_RENAME,
    BT_MENU_ANSWER_CALLER,
    BT_MENU_SET_LINK_STATE_MODE,
    BT_MENU_DISCOVERABLE,
    BT_MENU_CONNECTABLE,
};

struct BluetoothRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D23;
    BtMenuOperation operation;
    uint32_t device;
    CountedText<33> text;
};

// The value of a device's row in the list of paired ones.
enum BtRowMarks : uint32_t { BT_ROW_PREFERRED = 1, BT_ROW_CONNECTED = 2, BT_ROW_CONNECTING = 4 };

enum BtNews : uint32_t {  // what has just happened
    BT_NEWS_NONE,
    BT_NEWS_NOT_FOUND = 2,
    BT_NEWS_CONNECTED = 4,
    BT_NEWS_FAILED,
    BT_NEWS_TURNED_AWAY,
    BT_NEWS_LOST,
    BT_NEWS_FORGOTTEN = 9,
    BT_NEWS_RECONNECTED,
    BT_NEWS_DISCONNECTED,
    BT_NEWS_CONNECTED_AT_START = 13,
    BT_NEWS_FAULT = 15,
    BT_NEWS_SEVERAL_DISCONNECTED,
    BT_NEWS_ALL_FORGOTTEN,
    BT_NEWS_REFUSED,
    BT_NEWS_NO_ROOM,
    BT_NEWS_PASSKEY,
    BT_NEWS_RENAMED,
    BT_NEWS_NAME_EXISTS,
    BT_NEWS_CALLS,        // a device that isn't paired
    BT_NEWS_PORT_IN_USE,  // the device API has the controller's serial port
    BT_NEWS_COUNT,
};

enum BtReport : uint32_t {  // what the manager is at
    BT_REPORT_NOTHING,
    BT_REPORT_SEARCHES,
    BT_REPORT_CONNECTS_COMPUTER = 4,
    BT_REPORT_ASKS_SERVICES = 9,
    BT_REPORT_PAIRS,
    BT_REPORT_SEEKS_CODE,
    BT_REPORT_WANTS_CODE,
    BT_REPORT_CONNECTS_HEADSET,
    BT_REPORT_ASKS_USER,  // whether to connect this device
    BT_REPORT_FORGETS,
    BT_REPORT_STARTS,
    BT_REPORT_STOPS,
    BT_REPORT_IS_PAIRED,  // by the other side
};

enum BtLinkState : uint32_t { BT_LINK_NONE, BT_LINK_CHANGES, BT_LINK_CONNECTED };

struct BluetoothStatus : PersMessage {
    static constexpr uint16_t ID = 0x1D22;
    uint32_t status;
    BtReport report;
    BtNews detail;
    BtLinkState linkState;
    uint32_t value;
    char name[33];
    uint8_t nameLength;
    uint32_t mode;
    bool noPreferences;
};
static_assert(sizeof(BluetoothStatus) == 76);

struct BluetoothEvent : PersMessage {
    static constexpr uint16_t ID = 0x1D61;
    BtNews code;
    uint32_t value;
    char name[33];
    uint8_t nameLength;
};
static_assert(sizeof(BluetoothEvent) == 56);
