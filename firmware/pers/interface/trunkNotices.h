// Messages of PERS: what the call manager of a trunked system tells of calls and of the service.
#pragma once
#include "pers/interface/trunkMessages.h"

// What the TrunkCallFlags of requests and notices have beyond those of a dialled number.
enum TrunkDisplayFlags : uint16_t {
    TRUNK_CALL_OPTION = 0x0001,  // a data call
    TRUNK_CALL_EXTENDED = 0x0040,
    TRUNK_CALL_ALL = 0x0080,
    TRUNK_CALL_INCLUDE = 0x0100,
    TRUNK_CALL_PURPOSE = 0x0600,  // one of these two, or none
    TRUNK_CALL_FOR_POSITION = 0x0200,
    TRUNK_CALL_FOR_GROUPS = 0x0400,
    TRUNK_CALL_KEYED = 0x0800,  // a broadcast that lasts while the PTT key is held
    TRUNK_CALL_LATE_ENTRY = 0x1000,
    TRUNK_CALL_GUARDED = 0x2000,
    TRUNK_CALL_HOLDS_SLOT = 0x4000,
    TRUNK_CALL_STEALTH = 0x8000,
};

enum TrunkOutcome : uint32_t {  // of a request: the result of a DialAnswer
    TRUNK_INVALID = 0,
    TRUNK_FAILED = 1,
    TRUNK_REFUSED = 2,
    TRUNK_QUEUING_ON = 3,
    TRUNK_QUEUING_OFF = 4,
    TRUNK_QUIET_ON = 5,  // do not disturb
    TRUNK_QUIET_OFF = 6,
    TRUNK_SETTING_MADE = 7,  // the radio stays on one control channel
    TRUNK_SETTING_CLEARED = 8,
    TRUNK_SETTING_DROPPED = 9,  // since another network takes over
    TRUNK_NO_SERVICE = 10,
    TRUNK_ACCEPTED = 11,
    TRUNK_NOT_POSSIBLE = 12,
    TRUNK_SHOWS_OWN_NUMBER = 14,
    TRUNK_REPORT_QUEUED = 15,
    TRUNK_REPORT_SENT = 17,
    TRUNK_REPORT_FAILED = 18,
    TRUNK_TEXT_SENT = 19,
    TRUNK_STATUS_SENT = 20,
    TRUNK_LACKS_SETTING = 21,  // these: the signalling has no such operation
    TRUNK_LACKS_SHORT_DATA = 22,
    TRUNK_LACKS_STATUS = 23,
    TRUNK_LACKS_TWO_PARTY = 24,
    TRUNK_LACKS_STORED_ADDRESS = 25,
    TRUNK_LACKS_REPORTS = 26,
    TRUNK_LACKS_GUARDED_CALLS = 27,
    TRUNK_LACKS_DATA_CALLS = 28,
    TRUNK_LACKS_DIVERSION = 29,
    TRUNK_LACKS_DATA_MODE = 30,
    TRUNK_NOT_SUPPORTED = 31,
    TRUNK_GROUP_BARRED = 32,  // these three: of a group that the user has chosen
    TRUNK_GROUP_NOT_IN_ZONE = 33,
    TRUNK_GROUP_NOT_CALLED = 34,
};

// --- The course of a call

enum TrunkJobCode : uint32_t {  // the codes of JobNotice, for a trunked call
    TRUNK_JOB_WILL_CALL_BACK = 1,
    TRUNK_JOB_QUEUED = 2,
    TRUNK_JOB_DIVERTED = 3,
    TRUNK_JOB_CANCELLED = 4,
    TRUNK_JOB_OVER = 5,
    TRUNK_JOB_REPLACED = 6,   // by the next call
    TRUNK_JOB_OUTRANKED = 7,  // likewise, by a more urgent one
    TRUNK_JOB_ANSWERED = 8,   // and waits for its channel
    TRUNK_JOB_DATA_SENT = 9,
    TRUNK_JOB_STATUS_SENT = 10,
    TRUNK_JOB_DIVERSION_SET = 12,
    TRUNK_JOB_INCOMING_DIVERSIONS_CANCELLED = 13,
    TRUNK_JOB_DIVERSION_CANCELLED = 14,
    TRUNK_JOB_CLEARED = 15,
    TRUNK_JOB_CANCELLING = 16,
    TRUNK_JOB_ABORTED = 20,
    TRUNK_JOB_FAILED = 21,
    TRUNK_JOB_SYSTEM_BUSY = 22,
    TRUNK_JOB_PARTY_BUSY = 23,
    TRUNK_JOB_NO_SERVICE = 24,
    TRUNK_JOB_NOT_SUPPORTED = 25,
    TRUNK_JOB_UNOBTAINABLE = 26,
};

enum TrunkPartyKind : uint32_t {
    TRUNK_PARTY_NAMED = 0,  // an address, and `name` is its number
    TRUNK_PARTY_PABX = 1,
    TRUNK_PARTY_PSTN = 2,
    TRUNK_PARTY_UNNAMED = 3,
    TRUNK_PARTY_NONE = 5,
    TRUNK_PARTY_ANONYMOUS = 6,
};
enum TrunkCategory : uint32_t {
    TRUNK_CATEGORY_NONE,
    TRUNK_CATEGORY_DIVERSION,
    TRUNK_CATEGORY_STATUS,
    TRUNK_CATEGORY_DATA,
    TRUNK_CATEGORY_CALL,
    TRUNK_CATEGORY_DATA_CALL,
    TRUNK_CATEGORY_DIVERSION_QUERY,
    TRUNK_CATEGORY_POLL,
    TRUNK_CATEGORY_TEXT,
};
struct TrunkCallNotice : PersMessage {
    bool isCaller;
    TrunkPartyKind partyKind;
    TrunkAddressParts address;
    TrunkAddressParts secondAddress;  // the group of an incoming call
    CountedText<138> text;            // as dialled
    CountedText<33> name;
    CountedText<33> secondName;
    TrunkChoice choice;
    uint16_t displayFlags;  // TrunkCallFlags, TrunkDisplayFlags
    TrunkCategory category;
    uint32_t style;  // 3: nothing of it is to be shown
};

enum TrunkOutgoingStatus : uint32_t {
    TRUNK_OUT_STARTED = 1,
    TRUNK_OUT_QUEUED = 2,
    TRUNK_OUT_RINGING = 3,
    TRUNK_OUT_CANCELLING = 4,
    TRUNK_OUT_DIVERTED = 5,
    TRUNK_OUT_ABORTED = 6,
    TRUNK_OUT_CLEARED = 7,
    TRUNK_OUT_CANCELLED = 8,
    TRUNK_OUT_IN_PARTYS_QUEUE = 9,
    TRUNK_OUT_BUSY = 10,
    TRUNK_OUT_FAILED = 11,
    TRUNK_OUT_UNAVAILABLE = 12,
    TRUNK_OUT_UNOBTAINABLE = 13,
    TRUNK_OUT_NOT_SUPPORTED = 14,
    TRUNK_OUT_DATA_SENT = 15,
    TRUNK_OUT_STATUS_SENT = 16,
    TRUNK_OUT_WILL_CALL_BACK = 17,
    TRUNK_OUT_DIVERSION_SET = 18,
    TRUNK_OUT_DIVERSION_CANCELLED = 19,
    TRUNK_OUT_INCOMING_DIVERSIONS_CANCELLED = 20,
    TRUNK_OUT_NO_SERVICE = 21,
};
struct TrunkOutgoingNotice : TrunkCallNotice {
    static constexpr uint16_t ID = 0x2C1F;
    TrunkOutgoingStatus status;
};

enum TrunkIncomingStatus : uint32_t {
    TRUNK_IN_RINGING = 1,  // until the user answers
    TRUNK_IN_ANNOUNCED,    // it will be connected by itself
    TRUNK_IN_UNAVAILABLE,
    TRUNK_IN_FAILED,
    TRUNK_IN_CANCELLED,
    TRUNK_IN_ANSWERED,  // these two: by the user, who isn't connected yet
    TRUNK_IN_QUEUED,
};
struct TrunkIncomingNotice : TrunkCallNotice {
    static constexpr uint16_t ID = 0x2C20;
    TrunkIncomingStatus status;
    uint8_t lastByte;  // the call was under way before this radio joined
};

enum TrunkConnectedStatus : uint32_t {
    TRUNK_UP_AT_ONCE = 1,
    TRUNK_UP_AFTER_PROGRESS,
    TRUNK_UP_ENDED,
    TRUNK_UP_CHANNEL_CHANGED,
    TRUNK_UP_OUTRANKED,
};
struct TrunkConnectedNotice : TrunkCallNotice {
    static constexpr uint16_t ID = 0x2C21;
    TrunkConnectedStatus status;
};

struct TrunkTalkerNotice : PersMessage {  // who talks in the call; without an ident, nobody does
    static constexpr uint16_t ID = 0x2C22;
    TrunkAddressParts address;
    CountedText<138> text;
    bool textGiven;  // his alias; else his number
    uint16_t displayFlags;
};

struct TrunkBusyNotice : PersMessage {  // the user takes part in the call, or no longer
    static constexpr uint16_t ID = 0x2C23;
    bool busy;
    bool isCaller;
    bool progressSeen;
    TrunkAddressParts address;
    uint16_t displayFlags;
};

enum TrunkReceivedType : uint32_t {
    TRUNK_RECEIVED_CALL,
    TRUNK_RECEIVED_TEXT,
    TRUNK_RECEIVED_STATUS,
    TRUNK_RECEIVED_UNKNOWN_CALLER,
};
enum TrunkReceivedFlags : uint32_t {
    TRUNK_RECEIVED_EMERGENCY = 1,
    TRUNK_RECEIVED_FOR_GROUP = 2,
    TRUNK_RECEIVED_FOR_ALL = 4,
    TRUNK_RECEIVED_INCLUDE = 8,
};
struct TrunkReceivedNotice : TaskMessageBody {  // for the inbox
    static constexpr uint16_t ID = 0x2C29;
    TrunkAddressParts address;
    bool adds;       // else the caller has taken it back
    bool isUnheard;  // a call that is noted in place of ringing, or a wish to be called back
    TrunkReceivedType type;
    uint8_t data[180];  // a text; or the status, in its first byte
    uint16_t dataLength;
    uint32_t flags;  // TrunkReceivedFlags
    char number[11];
    uint32_t addressValue;
};

// --- The service

enum TrunkNotice : uint16_t {  // without fields, or with the one byte of a TaskEvent
    NOTICE_TRUNK_QUEUE_MODE = 0x2C2A,
    NOTICE_TRUNK_ALERT_STATE = 0x2C2C,  // 0: the call that sounded the outside alert is over
    NOTICE_TRUNK_PLAN = 0x2C47,         // the code of the dialling plan
};

struct TrunkSystemChosen : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C24;
    uint8_t system;
    bool changed;  // since the radio last ran trunked
};

struct TrunkServiceReport : PersMessage {  // after each start of a signalling
    static constexpr uint16_t ID = 0x2C25;
    bool anyOption;
    uint8_t dialServiceB1;
    uint8_t dialServiceB2;
    CountedText<11> fleetNumber;
    bool dialsHomeNumber;
    CountedText<4> ownPrefix;
    CountedText<14> ownNumber;
    CountedText<5> ownFleet;
    uint32_t keyOptions;  // a bit for each PTT key
    CountedText<33> systemName;
    uint8_t system;
    uint8_t operatingKind;
    uint16_t unitMembers[2];  // these two: the lowest and the highest short number
    uint16_t groupMembers[2];
    bool lacksServices;
    uint16_t statusCodeMask;
    PaddedText<31> emergencyText;
    uint8_t dataLimit;
    uint32_t dataClass;
    uint32_t codingClass;
    bool restart;
    bool nameFlag;
    bool numberFormOne;
    bool numberFormTwo;
    char trunkText[32];
    bool hasEmergencyNumber;
};

struct TrunkAliasRequest : PersMessage {  // answered by an AliasNotice
    static constexpr uint16_t ID = 0x1D4A;
    bool clear;
    CountedText<32> alias;
};

enum TrunkChoiceSubject : uint32_t { TRUNK_CHOICE_OF_STORED_NUMBER, TRUNK_CHOICE_OF_SYSTEM };
struct TrunkChoiceRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D1E;
    TrunkChoiceSubject subject;
    uint16_t value;  // the number's record, or the system's number
};

enum TrunkTimer : uint32_t {
    TRUNK_TIMER_EMERGENCY_CYCLE = 1,
    TRUNK_TIMER_ALERT_0_DURATION,
    TRUNK_TIMER_ALERT_0_CADENCE,
    TRUNK_TIMER_ALERT_1_DURATION,
    TRUNK_TIMER_ALERT_1_CADENCE,
};
struct TrunkTimerEvent : TaskMessageBody {
    static constexpr uint16_t ID = 0x1428;
    TrunkTimer timer;
};
