// Messages of PERS: the call log, the queue of missed calls, statuses and texts. It has a current
// item, and every change or move is answered with a snapshot of it.
#pragma once
#include "pers/interface/channelMessages.h"
#include "pers/interface/clockMessages.h"
#include "storage/config/channelNumbers.h"

enum CallLogMode : uint32_t {
    CALL_LOG_OFF,
    CALL_LOG_NEWEST_ONLY,
    CALL_LOG_STORES,
    CALL_LOG_TELLS_ROOM,
    CALL_LOG_TELLS_ROOM_AND_MODE,
};
enum CallLogState : uint32_t {
    CALL_LOG_STORED,
    CALL_LOG_STORED_LAST,  // it is full now
    CALL_LOG_EMPTY,
    CALL_LOG_REMOVED,  // others are left
    CALL_LOG_SHOWN,    // also after a move
    CALL_LOG_AT_END,   // no move was possible
    CALL_LOG_NO_ROOM,  // for what has come now
};
enum CallLogKind : uint32_t {
    CALL_LOG_CALL,
    CALL_LOG_STATUS,
    CALL_LOG_TEXT,
    CALL_LOG_STATUS_3,  // two more with a label
    CALL_LOG_STATUS_4,
    CALL_LOG_ALERT,
};
constexpr uint32_t CALL_LOG_URGENT = 1;  // a flag of calls and alerts

struct CallLogAddress {  // of the sender, to call him back
    uint32_t scheme;
    uint16_t prefix;
    uint16_t ident;
    uint16_t numbers[4];
};

struct CallLogSnapshot : PersMessage {
    static constexpr uint16_t ID = 0x1C94;
    CallLogMode mode;
    CallLogState state;
    uint8_t option;  // these two: as the log was started
    uint32_t setting;
    uint8_t index;  // of the current item, which all the rest describes
    uint8_t count;
    CallLogKind itemKind;
    uint32_t flags;
    CallLogAddress address;
    NameRecord sender;
    ChannelSignalling signalling;  // of its channel
    CountedText<99> label;
    uint32_t reference;  // the number of a status
    char text[180];
    uint16_t textLength;
    uint8_t tag;  // of the request
    bool anyPermitted;
    bool isNew;
    bool sounds;      // something new hasn't rung, perhaps behind the current item
    bool hasNews;     // that the user hasn't cleared off the display
    uint8_t edition;  // another one with each snapshot, never 0
    ClockTime time;
    ClockDate date;
    bool clockWasSet;
    uint16_t value;
    CountedText<33> channelName;
    CountedText<33> channelNumberText;
    uint32_t channelNumber;
    uint32_t itemByte;
    CountedText<33> zoneName;
    ChannelEntry channelEntry;
};

enum CallLogDeletion : uint32_t { CALL_LOG_DELETE_ALL, CALL_LOG_DELETE_CURRENT };
struct CallLogDelete : PersMessage {
    static constexpr uint16_t ID = 0x1C8C;
    CallLogDeletion what;
    uint8_t edition;  // that the user has seen: a later one refuses the request. 0: any
    uint8_t tag;
};
enum CallLogSubject : uint32_t { CALL_LOG_ASK_CURRENT = 0, CALL_LOG_ASK_STATE = 2 };
struct CallLogQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C8F;
    CallLogSubject subject;
};
