// Messages of PERS: scanning and voting. A list is a record of table scanList.
#pragma once
#include "pers/interface/persMessage.h"
#include "storage/config/channelNumbers.h"

enum ScanRequestKind : uint32_t {
    SCAN_REQUEST_END,  // back to the user's channel
    SCAN_REQUEST_START,
    SCAN_REQUEST_TOGGLE,  // starts the list, or ends it if it runs
};
struct ScanRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CA9;
    uint16_t list;
    ScanRequestKind operation;
};
enum ScanOutcome : uint32_t { SCAN_OUTCOME_DONE, SCAN_OUTCOME_REFUSED, SCAN_OUTCOME_QUEUED };
struct ScanResult : PersMessage {
    static constexpr uint16_t ID = 0x1CAA;
    uint16_t list;
    uint32_t started;  // 0: it is about the scan's end
    ScanOutcome outcome;
    uint32_t reason;  // a ScanRefusal or an ActivityFailure
    uint8_t final;
};
struct ScanDetails : PersMessage {
    static constexpr uint16_t ID = 0x1CAB;
    uint16_t list;
    uint32_t listKind;
    uint32_t voting;
    uint32_t priorities;
    uint8_t option;
    NameRecord listName;
    NameRecord channel;
    NameRecord secondChannel;
    uint8_t inList;
    NameRecord zone;
    uint8_t flag;
    uint8_t byUser;
    ChannelEntry entry;
};
enum ScanEditOperation : uint32_t {
    SCAN_EDIT_ADD,
    SCAN_EDIT_REMOVE,
    SCAN_EDIT_TOGGLE,  // one or the other; keeps what the personality protects
    SCAN_EDIT_SET_PRIORITY_1,
    SCAN_EDIT_SET_PRIORITY_2,
    SCAN_EDIT_SET_TALK_CHANNEL,
};
enum ScanEditResult : uint32_t {
    SCAN_EDIT_ADDED,
    SCAN_EDIT_REMOVED,
    SCAN_EDIT_REMOVED_BUT_LAST,  // the list had no other channel
    SCAN_EDIT_PRIORITY_1_SET,
    SCAN_EDIT_PRIORITY_2_SET,
    SCAN_EDIT_TALK_CHANNEL_SET,
    SCAN_EDIT_FULL,
    SCAN_EDIT_TOO_SHORT,
    SCAN_EDIT_BUSY,  // with another change
    SCAN_EDIT_NO_MEMBER,
    SCAN_EDIT_IS_PRIORITY_1,
    SCAN_EDIT_IS_TALK_CHANNEL,
    SCAN_EDIT_NOT_REMOVABLE,
    SCAN_EDIT_NOT_ALLOWED,
    SCAN_EDIT_FAILED = 16,
};
constexpr bool scanEdit_HasChanged(uint32_t result) { return result <= SCAN_EDIT_TALK_CHANNEL_SET; }
struct ScanMembersRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CAC;
    uint16_t list;
    ChannelEntry channel;
    uint32_t operation;  // a ScanEditOperation
    uint8_t value;
};
struct ScanMembersChanged : PersMessage {
    static constexpr uint16_t ID = 0x1CAD;
    uint16_t list;
    uint32_t result;  // a ScanEditResult
    uint32_t operation;
};
enum ScanStateKind : uint32_t {
    SCAN_STATE_GOES_ON,
    SCAN_STATE_STANDS,          // on the channel
    SCAN_STATE_VOTED,           // for the channel
    SCAN_STATE_DELETED,         // the channel that it stood on is left out from now on
    SCAN_STATE_DELETE_REFUSED,  // the value is a ScanDeleteRefusal
    SCAN_STATE_TALKS_ON,        // the channel is where PTT would go
};
struct ScanState : PersMessage {
    static constexpr uint16_t ID = 0x1CAE;
    ScanStateKind stateKind;
    NameRecord channel;
    NameRecord zone;
    uint32_t words[2];
    uint16_t value;
};
struct ScanMemberNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CB0;
    uint32_t subject;
    ChannelEntry member;
    uint16_t list;
};
struct ScanListMark : PersMessage {
    static constexpr uint16_t ID = 0x1CA8;
    uint8_t inList;
};
struct ScanListInfo : PersMessage {  // what the user may do with a scan list
    static constexpr uint16_t ID = 0x1CAF;
    uint16_t list;
    uint8_t editable;
    uint8_t ownMembers;  // not those that go with a channel
    uint8_t hasRoom;
    uint8_t canSpareOne;
    uint8_t choosesPriority1;
    uint8_t choosesPriority2;
    uint8_t choosesTalkChannel;
    uint8_t value;  // the question's
};
struct ScanListQuery : PersMessage {
    static constexpr uint16_t ID = 0x1D4E;
    uint16_t list;
    uint8_t value;
};
