// Messages of PERS: scanning and voting. A list is a record of table scanList.
#pragma once
#include "pers/interface/persMessage.h"

struct ScanRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CA9;
    uint16_t list;
    uint32_t operation;  // 0: back to the channel; 1: start; 2: start with the linked list
};
struct ScanResult : PersMessage {
    static constexpr uint16_t ID = 0x1CAA;
    uint16_t list;
    uint32_t started;
    uint32_t outcome;
    uint32_t reason;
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
    uint16_t entry;
};
struct ScanMembersRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CAC;
    uint16_t list;
    uint16_t channel;
    uint32_t operation;
    uint8_t value;
};
struct ScanMembersChanged : PersMessage {
    static constexpr uint16_t ID = 0x1CAD;
    uint16_t list;
    uint32_t operation;
    uint32_t result;
};
struct ScanState : PersMessage {
    static constexpr uint16_t ID = 0x1CAE;
    uint32_t stateKind;  // 0: goes on; 1, 2, 5: stands on a channel; 3: held; 4: a command's result
    NameRecord channel;
    NameRecord zone;
    uint32_t words[2];
    uint16_t value;
};
struct ScanMemberNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CB0;
    uint32_t subject;
    uint16_t member;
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
