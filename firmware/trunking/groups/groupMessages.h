// Messages within PERS about the talk groups of a trunked system: requests to the selection list,
// and what it tells the lists and the home screen.
#pragma once
#include "pers/interface/trunkMessages.h"
#include "platform/BaseLibrary/boundedList.h"

// --- The selection list's entries

constexpr uint8_t SELECTION_MOST_STORED = 32;
constexpr uint8_t SELECTION_HOME = 0;      // whose zone counts for entries without one
constexpr uint8_t SELECTION_OVERRIDE = 1;  // takes the current one's place while it is active
constexpr uint8_t SELECTION_FIRST_FREE = 2;

enum SelectionFlags : uint8_t {
    SEL_CHOSEN = 0x01,        // the radio follows it
    SEL_CHOSEN_EXTRA = 0x02,  // with priority
    SEL_CURRENT = 0x04,
    SEL_EVENT = 0x08,  // for as long as its short code is the one in use
};
enum SelectionKind : uint8_t {  // without any of them but SEL_NO_LABEL, it can't be switched
    SEL_CATEGORY = 0x0F,        // 1 to 8: it is switched together with others
    SEL_KIND_ADDRESS = 0x10,    // given by the system
    SEL_NO_LABEL = 0x20,
    SEL_KIND_OPTIONAL = 0x40,
    SEL_KIND_HOME = 0x80,
    SEL_KIND_OWN_SWITCH = SEL_KIND_HOME | SEL_KIND_OPTIONAL,
};

struct SelectionEntry {
    TrunkAddressParts address;  // ident 0: none
    char label[16];             // as it is dialled
    uint8_t flags;              // SelectionFlags
    uint8_t kind;               // SelectionKind
    uint16_t dirA;              // zone and group of the directory; 0: none
    uint16_t dirB;
    uint8_t sysLinkFlag;
    uint8_t sysLinkMode;  // a unit, which is never followed as a group
    uint8_t optionA;      // these two: how a call to it alerts
    uint8_t optionB;
    uint8_t countFlag;  // it takes one of the places that the system has for a radio's groups

    bool isFixed() const { return (kind & ~SEL_NO_LABEL) == 0; }
    uint8_t category() const { return kind & SEL_CATEGORY; }
};

constexpr uint8_t GAS_GROUPS = 16;
struct GasGroup {               // one that the system has given the radio over the air
    TrunkAddressParts address;  // ident 0: an empty place
    char name[42];
};

// --- Requests

constexpr Requester REQUESTER_LISTS = {3, 0};  // for the user, who has chosen from a list

enum SelectionEvent : uint16_t {  // with the byte of a TaskEvent
    SELECTION_EVENT_NOTICE = 0x282A,
    SELECTION_BEING_EDITED = 0x282B,  // 1: the groups aren't told to the system meanwhile
};

enum SelectionCommit : uint32_t {
    SEL_COMMIT_ANNOUNCES = 0x01,
    SEL_COMMIT_MUST_FIT = 0x02,  // into what the system takes
};
constexpr uint32_t SEL_EXCLUSIVE = 1;  // all others are switched off

struct SelectionChoose : PersMessage {
    static constexpr uint16_t ID = 0x280B;
    uint8_t index;
    bool set;
    uint32_t exclusive;
    uint32_t commitFlags;
};
struct SelectionChooseCategory : PersMessage {
    static constexpr uint16_t ID = 0x280C;
    uint8_t category;
    bool set;
    uint32_t exclusive;
};
struct SelectionChooseAll : PersMessage {
    static constexpr uint16_t ID = 0x280D;
    bool set;
};
struct SelectionCall : PersMessage {
    static constexpr uint16_t ID = 0x280E;
    uint16_t flags;  // TrunkCallFlags
    TrunkAddressParts address;
    uint16_t zone;
    uint16_t group;
};

enum SelectionOp : uint32_t {
    SEL_OP_SELECT = 0,  // gives the entry a pair
    SEL_OP_ADD = 1,
    SEL_OP_REMOVE = 2,
    SEL_OP_REMOVE_CATEGORY = 3,
    SEL_OP_TOGGLE_OVERRIDE = 4,
    SEL_OP_CALL = 5,  // no edit: the pair is called
    SEL_OP_GO_TO_POSITION = 6,
    SEL_OP_PRIORITY = 7,
    SEL_OP_ENTRY_ON = 8,  // these six: only in replies
    SEL_OP_ENTRY_OFF = 9,
    SEL_OP_CATEGORY_ON = 10,
    SEL_OP_CATEGORY_OFF = 11,
    SEL_OP_ALL_ON = 12,
    SEL_OP_ALL_OFF = 13,
    SEL_OP_SELECT_PAIR = 14,
    SEL_OP_ADD_PAIR = 15,
    SEL_OP_REMOVE_PAIR = 16,
    SEL_OP_SET_OVERRIDE = 17,
    SEL_OP_REFRESH = 18,
};
enum SelectionDelay : uint32_t {  // before a pair that leads to another mode or system is obeyed
    SEL_DELAY_NONE = 0,
    SEL_DELAY_NONE_TOO = 1,
    SEL_DELAY_2_S = 2,
    SEL_DELAY_4_S = 3,
    SEL_DELAY_10_S = 4,
    SEL_DELAY_NOT_BY_USER = 5,
};
struct SelectionEdit : PersMessage {
    static constexpr uint16_t ID = 0x2825;
    SelectionOp op;
    uint8_t index;
    uint16_t dirValue;  // the zone that dirA stands for now
    uint16_t dirA;      // may be 0, the home entry's, or 1, any preferred one
    uint16_t dirB;
    uint32_t delayKind;  // SelectionDelay
    uint32_t commitFlags;
};

// --- Notices

constexpr uint8_t SELECTION_POSITION_CATEGORY = 254;
constexpr uint8_t SELECTION_POSITION_NONE = 255;
struct SelectionListOptions {  // what the personality lets the user do with the list
    bool mayEdit;
    bool maySwitch;
    bool mayPrioritise;
    bool keepsZone;
};
struct SelectionListNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C10;
    uint8_t count;
    uint8_t storedCount;
    SelectionEntry* entries;  // from osHeap_; trkScan_Install takes them over
    const GasGroup* groups;   // GAS_GROUPS of them
    bool announces;
    bool overrideActive;
    bool noSave;  // the current pair leads to another mode or system, which is about to begin
    bool full;
    SelectionListOptions options;
    uint8_t position;  // of the entry that has changed
    uint8_t currentIndex;
};

enum SelResult : uint32_t {
    SEL_DONE,
    SEL_CHANGE_PENDING,  // of the mode or the system
    SEL_NOT_SELECTABLE,
    SEL_NO_SUCH_CATEGORY,
    SEL_NOTHING_SELECTABLE,
    SEL_FULL,
    SEL_BAD_POSITION,
    SEL_NO_HOME_ZONE,
    SEL_NO_SUCH_GROUP,
    SEL_REFUSED,
};
struct SelectionReply : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C11;
    SelectionOp op;
    SelResult result;
    uint8_t index;
};

struct SelectionDialled : PersMessage {
    uint16_t prefix;
    uint16_t ident;
    bool individual;
};
struct OverrideDialled : SelectionDialled {  // *67*
    static constexpr uint16_t ID = 0x2C12;
};
struct HomeDialled : SelectionDialled {  // *66*
    static constexpr uint16_t ID = 0x2C13;
};

constexpr size_t ZONE_LIST_MOST = 20;
using ZoneNumbers = BoundedList<uint16_t, ZONE_LIST_MOST>;

struct CandidateZonesNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C14;
    uint32_t listKind;  // ChannelActionKind
    uint8_t status;     // of the last report of the location zones
    ZoneNumbers zones;
};

enum HomeMode : uint32_t {  // which group goes with an assigned zone
    HOME_MODE_CURRENT_GROUP,
    HOME_MODE_OVERRIDE_GROUP,
    HOME_MODE_FIXED_GROUP,
};
struct HomeAssignmentNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C15;
    HomeMode mode;
    uint16_t group;  // the fixed one
    bool arePlaces;  // in the system's zones, from 1 on; else records
    ZoneNumbers zones;
};
