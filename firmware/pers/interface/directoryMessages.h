// Messages of PERS: the programmed directory and the user's own one (contacts). An entry is a
// record of table entry or userEntry, as the message's list type says; a team is a group of
// entries.
#pragma once
#include "pers/interface/listMessages.h"
#include "storage/config/channelNumbers.h"

// What an entry is wanted for. On a trunked system, a list shows only those that can do it.
enum DirectoryCallType : uint32_t {
    DIR_CALL_DEFAULT = 0,
    DIR_CALL_CHOSEN = 1,  // from its details
    DIR_CALL_INDIVIDUAL = 2,
    DIR_CALL_TEXT = 3,
    DIR_CALL_STATUS = 4,
    DIR_CALL_BROADCAST = 5,  // this and the next three: on a trunked system only
    DIR_CALL_CONFERENCE = 6,
    DIR_CALL_PRIORITY = 7,
    DIR_CALL_EMERGENCY = 8,
    DIR_CALL_STATUS_REQUEST = 9,  // this and those up to 16: on a DMR channel only
    DIR_CALL_ALERT = 10,
    DIR_CALL_CHECK = 11,
    DIR_CALL_MONITOR = 12,
    DIR_CALL_INHIBIT = 13,
    DIR_CALL_UNINHIBIT = 14,
    DIR_CALL_PREPARED = 16,  // of the type that the user has chosen before
    DIR_CALL_NONE_17 = 17,   // these three call nobody on a DMR channel
    DIR_CALL_NONE_18 = 18,
    DIR_CALL_NONE_19 = 19,
    DIR_CALL_BY_KEY = 20,
};

// Which entries a list shows on a conventional channel.
enum DirectoryFlags : uint32_t {
    DIR_SHOW_CHANNELS = 0x001,  // and scan lists, of the channel's zone
    DIR_SHOW_UNITS = 0x002,
    DIR_SHOW_GROUPS = 0x004,
    DIR_SHOW_OTHER_ZONES = 0x008,
    DIR_SHOW_SHORT_NAMES = 0x010,
    DIR_SHOW_AS_ON_DMR = 0x020,  // whatever the channel is
    DIR_SHOW_CODES = 0x040,
    DIR_SHOW_STATUSES = 0x080,
    DIR_SHOW_FUNCTIONS = 0x100,
    DIR_SHOW_ALL = 0x1DF,
};

// The option word that opens a directory list. Team 0: those of all teams.
constexpr uint32_t dirList_Options(uint32_t flags = DIR_SHOW_ALL,
                                   DirectoryCallType type = DIR_CALL_DEFAULT, uint8_t team = 0) {
    return uint32_t{team} << 24 | (flags & 0xFFFF) << 8 | type;
}

// An entry in one word, as calls carry it; 0: none.
constexpr uint16_t DIR_POSITION_OF_USER = 0x4000;
constexpr uint16_t dirList_PositionWord(ListType list, uint16_t entry) {
    return (entry + 1) | (list == LIST_USER_DIRECTORY ? DIR_POSITION_OF_USER : 0);
}

// --- Details

// The operation of a ListSelectRequest, on the entry at the cursor.
enum DirectoryOperation : uint32_t {
    DIR_COPY = 1,  // from the programmed directory; all others are of the user's own one
    DIR_DELETE,
    DIR_NEW,             // answered with DIR_DETAILS_NEW
    DIR_EDIT,            // answered with DIR_DETAILS_EDIT
    DIR_COPY_REPLACING,  // a namesake; answered as DIR_COPY
    DIR_DELETE_ALL,
};

enum DirectoryDetailMode : uint32_t {
    DIR_DETAILS_TEAM,
    DIR_DETAILS_PLAIN,     // for a ListCommandRequest with command 0
    DIR_DETAILS_EXTENDED,  // with any other command
    DIR_DETAILS_NEW,       // of a free entry
    DIR_DETAILS_EDIT,
    DIR_DETAILS_UNKNOWN,  // of a free entry, with the address that was looked up
};
enum DirectoryDisplayClass : uint32_t { DIR_SHOWN_ONLY, DIR_TO_CALL, DIR_TO_SEND };
enum DirectoryAddressing : uint32_t {
    DIR_BY_BINDING,  // on a trunked system
    DIR_BY_PRESET,
    DIR_BY_ADDRESS,
};
enum DirectoryItemClass : uint32_t {  // what an entry leads to
    DIR_ITEM_NONE = 0,
    DIR_ITEM_UNIT = 2,
    DIR_ITEM_GROUP,
    DIR_ITEM_DIAL_TEXT,
    DIR_ITEM_CHANNEL,
    DIR_ITEM_SCAN_LIST,
    DIR_ITEM_TONES,  // a selective call, or DTMF
    DIR_ITEM_CODE,
    DIR_ITEM_TONES_AND_CODE,
    DIR_ITEM_STATUS_TO_GROUP,  // number 0: to all
    DIR_ITEM_STATUS_TO_UNIT,
    DIR_ITEM_FUNCTION_TO_CODE,
    DIR_ITEM_FUNCTION_TO_GROUP,
    DIR_ITEM_FUNCTION_TO_UNIT,
};

enum DirTargetType : uint16_t {  // what a preset sends
    DIR_SENDS_NOTHING,
    DIR_SENDS_SELECTIVE_CALL,
    DIR_SENDS_TONE_DIGITS,
    DIR_SENDS_DTMF_STATUS,
    DIR_SENDS_FUNCTION,
};

// Of an entry that isn't shown here, only what stands before the name is filled.
struct DirectoryDetails : PersMessage {
    static constexpr uint16_t ID = 0x1D2B;
    ListType list;
    DirectoryCallType callType;  // this and the flags: of the list
    uint32_t flags;
    uint8_t team;  // the chosen one, or the one that the list is kept to; 0: all
    DirectoryDetailMode mode;
    DirectoryDisplayClass displayClass;
    uint16_t entry;
    uint16_t positionWord;
    DirectoryAddressing addressing;
    ChannelEntry channel;
    uint8_t nameCapacity;     // for the editor, in the user's directory: bytes of a name,
    uint8_t addressCapacity;  // and the most and the least characters of an address
    uint8_t leastDigits;

    CountedText<33> name;
    CountedText<33> teamName;
    DirectoryItemClass itemClass;
    bool complete;
    CountedText<63> addressText;  // number or dial text
    uint32_t number;              // on a trunked system: the ident
    bool isOwnNumber;
    CountedText<9> code;
    CountedText<33> statusName;
    uint16_t statusNumber;
    CountedText<33> functionName;
    CountedText<99> partyName;  // whom the status or function goes to

    uint16_t prefix;  // these four: on a trunked system
    uint32_t callKind;
    bool flagOption;
    bool callOption;

    bool hasReference;  // to a channel or scan list, which the next five describe
    bool isScanList;
    CountedText<33> referenceName;
    uint16_t referenceNumber;  // of a preset without a reference: its operation
    uint32_t receiveHz;
    uint32_t transmitHz;

    DirTargetType presetType;  // DIR_BY_PRESET
    bool staysOnChannel;
    uint16_t callLevel;  // of a selective call, and the preset's own; 100: none
    uint16_t presetLevel;
};

// The details of a programmed entry, without a list.
struct DirectoryEntryQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C27;
    uint32_t options;  // dirList_Options()
    uint16_t entry;
    ChannelEntry channel;
    uint32_t subject;  // DIR_QUERY_DETAILS
};
constexpr uint32_t DIR_QUERY_DETAILS = 2;

// --- Calling and writing; the fields are those of the details

struct DirectoryCallRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D2C;
    DirectoryCallType callType;
    ListType list;
    uint16_t entry;
    DirectoryAddressing addressing;
    ChannelEntry channel;
    uint16_t presetValue;  // these two go to a preset's sequence
    uint32_t presetData;
    bool reportsFailure;  // as a SendOutcome
};
struct DirectoryTextRequest : PersMessage {  // answered with a TextResult
    static constexpr uint16_t ID = 0x1D2D;
    uint16_t entry;
    ListType list;
    ChannelEntry channel;
    PaddedText<160> text;
};
struct DirectoryStatusRequest : PersMessage {  // on a trunked system
    static constexpr uint16_t ID = 0x1D2E;
    uint16_t entry;
    ListType list;
    uint8_t status;
};

// --- Storing in the user's directory

enum DirectoryStoreOperation : uint32_t {
    DIR_CHECK_NAME = 2,
    DIR_STORE_NEW = 3,  // name, address and team, in a free entry
    DIR_STORE_NAME = 4,
    DIR_STORE_ADDRESS = 5,
    DIR_LOOK_UP_ADDRESS = 8,  // unknown: answered with DIR_DETAILS_UNKNOWN
};
struct DirectoryStoreRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D32;
    uint16_t entry;
    uint8_t team;
    DirectoryStoreOperation operation;
    char name[33];
    char address[64];
    uint16_t prefix;  // these three: on a trunked system, in place of a text
    uint16_t ident;
    uint16_t callFlags;
    DirectoryItemClass addressForm;  // on a conventional channel: what the address text is
    bool keepsReference;             // a channel or scan list is refused
    uint8_t slot;                    // of an open directory list
};
enum DirectoryStoreResult : uint32_t {
    DIR_STORED,  // also: the name is free
    DIR_NAME_IN_USE,
    DIR_ADDRESS_UNUSABLE,
    DIR_STORE_FAILED,
    DIR_ADDRESS_KNOWN,  // the user's list stands on its entry
};
struct DirectoryStoreAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1D33;
    DirectoryStoreOperation operation;
    DirectoryStoreResult result;
};
