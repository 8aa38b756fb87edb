// Messages of PERS: talk groups on a trunked system, and calls to them. The directory has two
// levels, zones and groups; the selection list holds the pairs that the radio follows.
#pragma once
#include "pers/interface/persMessage.h"
#include "trunking/system/trunkAddress.h"

// --- Addresses

enum TrunkCallFlags : uint16_t {
    TRUNK_CALL_KIND = 0x0E,  // 2, 4 or 6: with priority; 8: an emergency
    TRUNK_CALL_PRIORITY = 0x02,
    TRUNK_CALL_EMERGENCY = 0x08,
    TRUNK_CALL_BROADCAST = 0x10,
    TRUNK_CALL_GROUP = 0x20,
};
enum TrunkCallKind : uint32_t { TRUNK_KIND_ORDINARY, TRUNK_KIND_PRIORITY, TRUNK_KIND_EMERGENCY };
constexpr TrunkCallKind trunkCall_KindOf(uint16_t flags) {
    const unsigned kind = flags & TRUNK_CALL_KIND;
    if (kind == TRUNK_CALL_EMERGENCY) return TRUNK_KIND_EMERGENCY;
    return kind != 0 && kind < TRUNK_CALL_EMERGENCY ? TRUNK_KIND_PRIORITY : TRUNK_KIND_ORDINARY;
}

struct TrkDialRecord {  // a dialled number, taken apart; directories store it like this
    uint8_t origin;
    uint16_t prefix;
    uint16_t ident;
    bool isBroadcast;
    TrunkCallKind callKind;
    uint16_t extra;
    uint8_t extraByte;
    bool isGroup;
    bool valid;
};
enum TrkDialOutcome : uint32_t { TRK_DIAL_NUMBER, TRK_DIAL_TEXT, TRK_DIAL_INVALID };

constexpr void trkCall_DecodeExtras(TrkDialRecord* record, uint16_t flags) {
    record->callKind = trunkCall_KindOf(flags);
    record->isGroup = flags & TRUNK_CALL_GROUP;
    record->isBroadcast = record->isGroup && (record->isBroadcast || flags & TRUNK_CALL_BROADCAST);
}

struct TrunkChoice {  // where the user has found an address; each 0 when it wasn't there
    uint16_t zone;
    uint16_t group;
    uint16_t positionWord;  // of an entry in a directory of contacts
};

// --- Requests

struct TrunkCallRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C45;
    uint16_t flags;  // TrunkCallFlags
    TrunkAddressParts address;
    TrunkChoice choice;
};

enum TrunkOperation : uint32_t {  // "the entry" is that of the request; 0 is the current one
    TRUNK_ALL_OFF = 0,
    TRUNK_ALL_ON = 1,
    TRUNK_ENTRY_TOGGLE = 2,
    TRUNK_ENTRY_ON = 3,
    TRUNK_ENTRY_OFF = 4,
    TRUNK_SELECT_ZONE = 5,
    TRUNK_SELECT_GROUP = 6,
    TRUNK_SELECT_PAIR = 7,
    TRUNK_SELECT_HOME = 8,
    TRUNK_TOGGLE_HOME = 9,
    TRUNK_MAKE_HOME = 10,
    TRUNK_ENTRY_ADD = 11,
    TRUNK_ENTRY_REMOVE = 12,
    TRUNK_CALL_PAIR = 13,
    TRUNK_BROADCAST_TO_PAIR = 14,
    TRUNK_CATEGORY_REMOVE = 15,
    TRUNK_CLEAR_CHOICES = 16,
    TRUNK_ENTRY_PRIORITY = 17,
    TRUNK_TEXT_TO_PAIR = 18,    // this and the next one only within the user interface, which
    TRUNK_STATUS_TO_PAIR = 19,  // sends a TrunkTextRequest or TrunkStatusRequest for them
    TRUNK_LIST_EDIT_BEGINS = 20,
    TRUNK_PAIR_SELECT = 21,  // these four: the choices of a group's menu
    TRUNK_PAIR_ADD = 22,
    TRUNK_PAIR_REMOVE = 23,
    TRUNK_PAIR_AS_HOME = 24,
    TRUNK_REPAIR_ZONE = 25,  // these two: when the current pair doesn't exist
    TRUNK_REPAIR_GROUP = 26,
    TRUNK_SELECT_ZONE_BY_PLACE = 29,
    TRUNK_SELECT_GROUP_BY_PLACE = 30,
    TRUNK_SELECT_ENTRY = 31,
    TRUNK_SELECT_GROUP_IN_ANY_ZONE = 32,
    TRUNK_LIST_EDIT_ENDS = 33,
};
struct TrunkSelectRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CD6;
    TrunkOperation operation;
    uint32_t exclusive;  // 1: the entry is switched on, and all others off; else 2
    uint8_t entry;       // of the selection list
    uint8_t entryFlags;  // as in its TrunkEntryDetail
    uint16_t zone;
    uint16_t group;
    uint32_t delay;
    bool byChoice;  // the level stays as the user has chosen it
    uint32_t commit;
};

struct TrunkDestination {
    TrunkAddressParts address;  // ident 0: the pair counts
    uint16_t flags;             // TrunkCallFlags
    uint8_t entry;
    uint16_t zone;
    uint16_t group;
};
struct TrunkTextRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D24;
    TrunkDestination to;
    PaddedText<160> text;
};
struct TrunkStatusRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D25;
    TrunkDestination to;
    uint8_t status;
};

struct NeighbourRequest : PersMessage {  // the user wants to see the sites around
    static constexpr uint16_t ID = 0x1CDA;
    uint32_t value;
};

// --- Answers and notices

enum TrunkSelectKind : uint32_t {  // what was switched, or was to be selected
    TRUNK_SWITCHES_ENTRY = 0,
    TRUNK_SWITCHES_ALL = 2,
    TRUNK_SELECTS_ENTRY = 5,
};
enum TrunkSelectCode : uint32_t {
    TRUNK_SELECT_DONE,
    TRUNK_SELECT_IS_FIXED,
    TRUNK_SELECT_IS_FROM_SYSTEM,
    TRUNK_SELECT_IS_HOME,  // or its user may not leave his zone or group for it
    TRUNK_SELECT_LIST_FULL,
    TRUNK_SELECT_REFUSED,
};
struct TrunkSelectResult : PersMessage {
    static constexpr uint16_t ID = 0x1CD3;
    TrunkSelectKind resultKind;
    TrunkSelectCode code;
    bool on;
};
struct TrunkListShown : PersMessage {  // a function key opens the selection list, or closes it
    static constexpr uint16_t ID = 0x1CD8;
    uint16_t value;
};

enum TrunkZoneKind : uint32_t {
    TRUNK_ZONE_NONE,
    TRUNK_ZONE_FIXED,
    TRUNK_ZONE_CURRENT,
    TRUNK_ZONE_ANY,
};

// An entry of the selection list, for a command on a list of them.
struct TrunkEntryDetail : PersMessage {
    static constexpr uint16_t ID = 0x1CD7;
    uint8_t slot;
    uint8_t entry;
    uint8_t entryFlags;  // as the row's value
    uint8_t listFlags;   // the rest of the bytes: what the list allows its user
    uint8_t mayEdit;
    bool maySwitchOn;
    uint8_t maySwitchOff;
    bool mayPrioritise;
    uint8_t editForm;
    TrunkZoneKind zoneKind;
    CountedText<67> text;
    bool switchable;
};

// A zone or a group, for a command on a list of them.
struct TrunkPairChosen : PersMessage {
    static constexpr uint16_t ID = 0x1D1D;
    uint8_t slot;
    uint8_t entry;  // the low byte of the list's option word
    TrunkOperation operation;
    uint16_t zone;
    CountedText<33> zoneName;
    uint16_t group;
    CountedText<33> groupName;
    bool reached;  // the whole move was possible
    bool pairExists;
    bool otherLevelOpen;  // bit 11 of the option word
    bool isDuplicate;     // in the selection list
    bool otherLevelFilled;
    bool atFirst;  // these two: never when lists wrap
    bool atLast;
};

enum TrunkStatusType : uint32_t {
    TRUNK_SHOWS_NOTHING,
    TRUNK_SHOWS_NO_GROUP,
    TRUNK_SHOWS_GROUP,
    TRUNK_SHOWS_CATEGORY,
    TRUNK_SHOWS_ALL_GROUPS,
    TRUNK_SHOWS_SOME_GROUPS,
    TRUNK_SHOWS_UNIT,
    TRUNK_SHOWS_DIAL_TEXT,
    TRUNK_SHOWS_BROADCAST_GROUP,
    TRUNK_SHOWS_OWN_ADDRESS,  // an entry outside the directory
};
struct TrunkStatus : PersMessage {  // what the home screen shows
    static constexpr uint16_t ID = 0x1CD9;
    TrunkStatusType type;
    CountedText<99> text;  // the group's name
    TrunkAddressParts address;
    uint8_t category;
    bool hasDirectory;  // without one, only the three flags of the selection list follow
    CountedText<33> zoneName;
    uint16_t zone;
    uint16_t group;
    bool zoneIsFirst;  // these four: never when lists wrap
    bool zoneIsLast;
    bool groupIsFirst;
    bool groupIsLast;
    TrunkZoneKind homeZoneKind;
    CountedText<33> homeZoneName;
    CountedText<33> homeGroupName;
    bool homeDialable;
    bool onHome;
    bool announces;  // a change is to be told to the user
    bool groupNotDialled;
    uint8_t currentEntry;
    bool zoneChoosable;
    bool preferredOption;
    bool hasSeveralZones;
    bool groupChoosable;
    bool homeAgrees;  // with the current pair
    bool callManagerFlag;
    bool pairMissing;
};

struct SiteStatus : PersMessage {  // answers MEASURE_TRUNK_CHANNEL
    static constexpr uint16_t ID = 0x1CE8;
    bool valid;
    uint32_t network;
    uint16_t system;
    uint16_t area;
    uint16_t subArea;
    uint16_t code;
    uint16_t zone;
    uint16_t areaPart;
    bool isWide;
    uint16_t zonePart;
    uint16_t channel;
};
struct NeighbourList : PersMessage {
    static constexpr uint16_t ID = 0x1CE9;
    uint16_t count;
    uint16_t current;
    struct {
        uint16_t system;
        uint16_t channel;
        uint16_t level;  // tenths of a dB below 0 dBm
    } entries[6];
};
