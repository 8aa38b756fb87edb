// Messages of PERS: lists that the user interface and the API browse. A client opens a list and
// gets a slot, reads rows around the list's cursor, acts on an item, and closes the slot. A list
// belongs to the sender's unit and host; requests for one list are served in the order in which
// they came.
#pragma once
#include "pers/interface/persMessage.h"
#include "storage/config/channelNumbers.h"

// What a list holds. "Channel" is the parameter of the open request, "option" its option word; the
// numbers that are missing here are refused.
enum ListType : uint32_t {
    LIST_ZONES = 0,
    LIST_CHANNELS = 1,            // and scan lists, of the selected zone; extra: the number
    LIST_CHANNEL_NUMBERS = 2,     // the same, each shown as its number
    LIST_CHANNEL_CALLS = 3,       // the stored calls of a channel
    LIST_SIGNALLING_CALLS = 4,    // those of its signalling
    LIST_STORED_CALLS = 6,        // both, and those of its profile; command: ListItemDetail
    LIST_TRUNK_TARGETS = 9,       // the followed groups, to call or write to
    LIST_TRUNK_SELECTION = 10,    // the followed groups; command: TrunkEntryDetail
    LIST_TRUNK_SWITCHABLE = 11,   // those of them that the user can switch on and off
    LIST_CALL_LEVELS = 12,        // status digits of selective calls; command: ListValueAnswer
    LIST_PLAIN_CALL_LEVELS = 13,  // those that ask for no service
    LIST_TRUNK_NUMBERS = 14,      // stored numbers; command: TextNotice
    LIST_TRUNK_STATUSES = 15,     // command: TextNotice
    LIST_STORED_TEXTS = 16,       // command: TextNotice
    LIST_TONE_PRESETS = 17,       // pairs of CTCSS or DCS; command: TonePresetNotice
    LIST_PRESET_CHANNELS = 18,    // the channels that may take one; command: TonePresetNotice
    LIST_SCAN_LISTS = 19,         // command: ScanListInfo

    // Of the scan list in the option word. Value: ScanMemberRole; command: ScanMemberNotice.
    LIST_SCAN_NON_MEMBERS = 20,
    LIST_SCAN_REMOVABLE = 21,
    LIST_SCAN_PRIORITY1 = 22,  // the members, beginning on the one that has this role
    LIST_SCAN_PRIORITY2 = 23,
    LIST_SCAN_TALK_CHANNEL = 24,
    LIST_SCAN_MEMBERS = 25,
    LIST_SCAN_ZONES = 26,  // the zone that LIST_SCAN_NON_MEMBERS offers

    LIST_SCAN_LISTS_TO_START = 27,
    LIST_SCAN_LISTS_TO_EDIT = 28,  // command: ScanListInfo
    LIST_TRUNK_SYSTEMS = 29,       // command: TextNotice
    LIST_GROUPS = 30,              // of a DMR channel
    LIST_CONTACTS = 31,            // command: ContactChosen
    LIST_STATUSES = 32,
    LIST_SHORT_NAMES = 39,
    LIST_TRACKED_UNITS = 40,
    LIST_BLUETOOTH_FOUND = 41,   // opening it searches; value 1: the row that says so
    LIST_BLUETOOTH_PAIRED = 42,  // command: BluetoothDeviceDetails
    LIST_TRUNK_ZONES = 45,       // command: TrunkPairChosen
    LIST_TRUNK_GROUPS = 46,      // the same; extra: zone << 16 | group

    // Option: dirList_Options(); select: DirectoryOperation; command: DirectoryDetails.
    LIST_DIRECTORY = 49,
    LIST_DIRECTORY_TEAMS = 50,  // value 0: all of them
    LIST_USER_DIRECTORY = 52,   // value 1: the row that says that it is empty

    LIST_UNTRACKED_UNITS = 53,
    LIST_HEARD_UNITS = 54,
    LIST_IO_LINES = 55,
    LIST_TIME_ZONES = 56,
    LIST_TRUNK_BROWSE = 57,  // the followed groups, to step through; command: TrunkEntryDetail
    LIST_LAUNCHERS = 58,
    LIST_NO_ITEMS = 59,
    LIST_NO_TEXTS = 62,
    LIST_NONE = 255,
};

constexpr uint8_t LIST_NO_SLOT = 255;
constexpr uint16_t LIST_MOST_ROWS = 5;
constexpr uint32_t LIST_CONTACTS_WITH_ALL = 6;    // option: a first row without text, with value 1
constexpr uint32_t LIST_CONTACTS_BEHIND_ALL = 7;  // the same, but the cursor begins on a contact

// Sends a request in the name of a client, which both of its addresses name.
template <class M>
[[gnu::always_inline]] inline void pers_PostListRequest(Requester client, M message) {
    message.senderUnit = message.receiverUnit = client.unit;
    message.senderHost = message.receiverHost = client.host;
    osMsg_Send(TASK_ID_PERS, message);
}

// --- Opening and closing

struct ListOpenRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C50;
    ListType type;
    bool wraps;  // behind the last item comes the first one
    bool hasKeypad;
    uint32_t option;
    ChannelEntry channel;  // for which the list is made
};
struct ListOpenAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C51;
    bool opened;
    uint8_t slot;
    ListType type;
    uint32_t listValue;     // LIST_STATUSES only: that of the channel's statusRoot
    uint32_t currentIndex;  // the same: of the cursor, from 1 on
};
struct ListPendingNotice : PersMessage {  // the open answer takes a while
    static constexpr uint16_t ID = 0x1D11;
};
struct ListCloseRequest : PersMessage {  // its receiver's address names the list's owner
    static constexpr uint16_t ID = 0x1C54;
    uint8_t slot;
};
struct ListChangedNotice : PersMessage {  // the items are others now, and the search text is gone
    static constexpr uint16_t ID = 0x1C55;
    uint8_t slot;
};

// --- Reading

enum ListOrigin : uint32_t { LIST_FROM_CURSOR, LIST_FROM_FIRST, LIST_FROM_LAST };
enum ListPageMode : uint32_t { LIST_ROWS_FROM_CURSOR, LIST_ROWS_UP_TO_CURSOR };
enum ListMatchMode : uint8_t {
    LIST_MATCH_KEYPAD,  // the digits whose keys carry the first letters
    LIST_MATCH_TEXT,    // the first letters, in either case
};

// Searches, then moves the cursor, then reads; the cursor stays where the move has left it.
struct ListReadRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C52;
    uint8_t slot;
    ListOrigin origin;
    int16_t move;  // negative: towards the first item
    ListPageMode pageMode;
    uint16_t rows;
    bool restart;            // the client reads its rows anew, and doesn't move
    bool feedback;           // only comes back
    CountedText<33> search;  // length 0: all items
    ListMatchMode matchMode;
};

enum ListRowFlags : uint8_t { LIST_ROW_FIRST = 1, LIST_ROW_LAST = 2, LIST_ROW_MARKED = 4 };
enum ScanMemberRole : uint32_t {
    SCAN_ROLE_PRIORITY1 = 1,
    SCAN_ROLE_PRIORITY2 = 2,
    SCAN_ROLE_TALK_CHANNEL = 4,
    SCAN_ROLE_REPEATED = 8,
};
struct ListRow {
    uint8_t attribute;  // of the personality's lists: the kind of the listItem
    uint8_t flags;      // ListRowFlags
    CountedText<71> text;
    uint32_t value;
    uint32_t extra;
};
static_assert(sizeof(ListRow) == 84);

struct ListReadAnswer : PersMessage {  // all but moved and the rows as in the request
    static constexpr uint16_t ID = 0x1C53;
    uint8_t slot;
    bool feedback;
    ListOrigin origin;
    int16_t move;
    int16_t moved;
    ListPageMode pageMode;
    bool restart;
    uint16_t rowCount;  // 0: the list is empty, nothing matches, or it was closed
    ListRow rows[LIST_MOST_ROWS];
};
static_assert(sizeof(ListReadAnswer) == 452);

// --- Acting on the item that is so many moves from the cursor. The cursor stays where it is.

struct ListSelectRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C56;
    uint8_t slot;
    int16_t move;
    uint32_t operation;  // of a directory: DirectoryOperation
    uint32_t argument;   // of LIST_TRUNK_TARGETS
};
enum ListResult : uint32_t {
    LIST_DONE,
    LIST_FAILED,  // also: the last read didn't move, though the item has been chosen
    LIST_FULL,    // this and the next ones: of a directory
    LIST_NOT_STORED,
    LIST_NAME_IN_USE,
};
struct ListSelectAnswer : PersMessage {  // of zones, channels, directories and launchers
    static constexpr uint16_t ID = 0x1C58;
    uint8_t slot;
    bool done;
    uint8_t attribute;  // of the item
    ListType type;
    uint32_t operation;
    ListResult result;
};

struct ListCommandRequest : PersMessage {  // ListType says what answers it
    static constexpr uint16_t ID = 0x1C57;
    uint8_t slot;
    int16_t move;
    uint32_t command;
};

// The textKind of a TextNotice that answers a command; its word is the command, its option the
// slot.
enum ListTextKind : uint32_t { LIST_TEXT_TO_DIAL = 2, LIST_TEXT_STATUS, LIST_TEXT_TO_SEND };

struct ListValueAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C1F;
    uint8_t slot;
    uint8_t value;
};
struct ContactChosen : PersMessage {
    static constexpr uint16_t ID = 0x1D56;
    ChannelEntry channel;
    uint32_t unit;  // 0: all
};

enum TonePresetStage : uint32_t {
    TONE_PRESET_APPLIED,
    TONE_PRESET_FOR_CURRENT_CHANNEL,  // LIST_TONE_PRESETS can be opened now
    TONE_PRESET_CHOSEN,               // to be sent as a PresetRequest
    TONE_PRESET_FOR_CHOSEN_CHANNEL,   // as the second one, after LIST_PRESET_CHANNELS
};
struct TonePresetNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CEC;
    TonePresetStage stage;
    uint16_t preset;
    ChannelEntry entry;
};

enum BluetoothDeviceOffers : uint32_t {  // what can be done with a device
    BLUETOOTH_CAN_CONNECT = 0x02,
    BLUETOOTH_CAN_DISCONNECT = 0x04,
    BLUETOOTH_CAN_BE_PREFERRED = 0x08,
    BLUETOOTH_IS_PREFERRED = 0x10,
    BLUETOOTH_CAN_MOVE_UP = 0x20,
    BLUETOOTH_CAN_MOVE_DOWN = 0x40,
};
struct BluetoothDeviceDetails : PersMessage {
    static constexpr uint16_t ID = 0x1D10;
    uint8_t device;
    uint32_t offers;  // BluetoothDeviceOffers
    CountedText<33> name;
};
