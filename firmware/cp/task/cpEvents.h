// What the CP task, the RF section and the sensors tell PERS.
#pragma once
#include "platform/osMsg.h"
#include "storage/config/channelNumbers.h"

enum CpEvent : uint16_t {  // without fields, or with the one byte of a TaskEvent
    CP_SUPPLY_FAILS = 0x0401,
    CP_SUPPLY_LOW = 0x0402,
    CP_SUPPLY_TOO_HIGH = 0x0403,

    CP_TX_TIMEOUT_NEAR = 0x0C00,
    CP_TX_TIMEOUT = 0x0C02,
    CP_OUT_OF_LOCK = 0x0C04,
    CP_LOCKED = 0x0C05,
    CP_TX_OFF = 0x0C06,
    CP_NOTHING_TO_ABORT = 0x0C0D,
    CP_TX_POWER_LIMITED = 0x0C0F,  // 1: still limited
    CP_CHANNEL_ENTERED = 0x0C10,
    CP_CHANNEL_CHANGES = 0x0C11,
    CP_MODEM_RELEASED = 0x0C13,
    CP_MODEM_TAKEN = 0x0C14,
    CP_SCAN_CHANNEL_DELETED = 0x0C1E,
    CP_SCAN_GOES_ON = 0x0C21,
    CP_VOTE_PASS = 0x0C23,
    CP_DATA_SENT = 0x0C24,
    CP_DATA_ARRIVES = 0x0C26,
    CP_DATA_OVER = 0x0C27,
    CP_SUB_AUDIBLE_CHANGED = 0x0C30,
    CP_CHANNEL_BUSY = 0x0C33,
    CP_CHANNEL_FREE = 0x0C34,
    CP_RADIO_STARTED = 0x0C36,  // 0: its calibration failed
    CP_SELCALL_SENT = 0x0C38,   // to a group
    CP_STOPPED = 0x0C3A,
    CP_CALL_FLAG_SET = 0x0C3D,
    CP_CALL_FLAG_CLEARED = 0x0C3E,
    CP_CALL_FLAG_REFUSED = 0x0C3F,
    CP_VOICE_BEGINS = 0x0C41,  // of somebody who talks hands-free
    CP_VOICE_ENDS = 0x0C42,
    CP_TONE_SENDER_STOPPED = 0x0C45,
    CP_TX_SENSE_ALARM = 0x0C46,
    CP_TX_SENSE_ALARM_OVER = 0x0C47,
};

enum TxLockoutPhase : uint32_t { TX_LOCKOUT_BEGINS, TX_LOCKOUT_ENDS };
struct TxLockout : TaskMessageBody {  // after a transmission that timed out
    static constexpr uint16_t ID = 0x0C03;
    TxLockoutPhase phase;
};

struct TxOn : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C07;
    uint8_t atConfiguredPower;
    uint8_t value;
};

// What speaks against a transmission, added up.
enum TxRefusal : uint32_t {
    TX_NO_OBJECTION = 0,
    TX_REFUSED_OUT_OF_LOCK = 0x01,
    TX_REFUSED_BLOCKED = 0x02,  // too hot, or by a test
    TX_REFUSED_OUT_OF_BAND = 0x04,
    TX_REFUSED_INHIBITED = 0x08,
    TX_REFUSED_FOREIGN_SIGNAL = 0x10,  // somebody transmits, not with the channel's signal
    TX_REFUSED_BUSY = 0x20,
    TX_REFUSED_NO_CHANNEL = 0x40,  // or it changes
    TX_REFUSED_PATH_IN_USE = 0x80,
    TX_REFUSED_BY_DMR = 0x100,
    TX_REFUSED_DISABLED = 0x200,  // stunned, killed, or muted by the user
    TX_REFUSED_NO_SIGNALLING = 0x400,
    TX_REFUSED_BAD_NUMBER = 0x800,
    TX_REFUSED_SENDER_BUSY = 0x1000,
    TX_REFUSED_OWN_SIGNAL = 0x2000,  // somebody transmits with the channel's signal
    TX_REFUSED_OTHER = 0x4000,
    TX_REFUSED_NO_FREQUENCY = 0x8000,
    TX_NOT_CHECKED = 0x20000,  // no refusal: the channel's own check took too long
    TX_REFUSED_BAD_MESSAGE = 0x40000,
    TX_REFUSED_EMPTY = 0x80000,
    TX_REFUSED_BY_RECEIVER = 0x200000,
    // On DMR channels.
    TX_FAILED_NO_REPEATER = 0x20000,
    TX_FAILED_NO_ANSWER = 0x40000,
    TX_FAILED_REJECTED = 0x100000,
};

// Answers to a request to transmit; the key is the one that it carried.
struct TxAborted : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C08;
    uint8_t key;
    uint32_t reasons;
};
struct TxEnded : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C09;
    uint8_t key;
};
struct TxRefused : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C0A;
    uint8_t key;
    uint8_t report;  // as the request had it
    uint32_t reasons;
};
struct TxAccepted : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C0B;
    uint8_t key;
};
struct TxReleased : TaskMessageBody {  // what stood in the way of a refused one is gone
    static constexpr uint16_t ID = 0x0C0E;
    uint8_t key;
};

struct TxTemperature : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C0C;
    uint32_t level;  // 0 (normal) to 3
};

enum ChannelRefusal : uint32_t { CHANNEL_BUSY_CHANGING, CHANNEL_TRANSMITS, CHANNEL_UNUSABLE };
struct ChannelRefused : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C12;
    ChannelRefusal reason;
};

// --- Scanning. A list is a record of table scanList.

struct ScanStarted : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C17;
    uint16_t list;
    ChannelEntry channel;  // to which the radio returns
    ChannelEntry startValue;
};

enum ScanRefusal : uint32_t {
    SCAN_REFUSED_NO_VOTE,  // there is nothing to choose from
    SCAN_REFUSED_BUSY = 2,
    SCAN_REFUSED_NO_LIST = 10,
    SCAN_REFUSED_TOO_SHORT = 11,
    SCAN_REFUSED_RUNNING = 15,
};
struct ScanRefused : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C18;
    uint32_t list;
    ScanRefusal reason;
};
struct ScanEnded : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C19;
    uint32_t list;
};
struct ScanSuspended : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C1A;
    uint32_t list;
};
struct ScanResumed : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C1B;
    uint32_t list;
};
struct ScanMemberTaken : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C1C;
    ChannelEntry channel;
};
struct ScanCallProgress : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C1D;
    ChannelEntry channel;
    uint32_t reason;
};

enum ScanDeleteRefusal : uint32_t {
    SCAN_KEEPS_AS_SEARCHING,
    SCAN_KEEPS_AS_INACTIVE,
    SCAN_KEEPS_AS_BUSY = 3,
    SCAN_KEEPS_LAST_MEMBER = 4,
    SCAN_KEEPS_PRIORITY_MEMBER = 5,
    SCAN_KEEPS_SELECTED = 6,
    SCAN_KEEPS_AS_NOT_STOPPED = 7,
    SCAN_KEEPS_NO_MEMBER = 9,
};
struct ScanDeleteRefused : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C1F;
    ScanDeleteRefusal reason;
};

enum ScanMemberClass : uint32_t {
    SCAN_MEMBER_OTHER,
    SCAN_MEMBER_PRIORITY_1,
    SCAN_MEMBER_PRIORITY_2,
    SCAN_MEMBER_SELECTED,
};
struct ScanStands : TaskMessageBody {  // on a channel with activity
    static constexpr uint16_t ID = 0x0C20;
    ChannelEntry channel;
    ScanMemberClass memberClass;
    uint32_t changed;  // 0: it stays there to talk back
    uint8_t value;
};
struct ScanHeardBefore : TaskMessageBody {  // PTT answers there again: only a report has come since
    static constexpr uint16_t ID = 0x0C28;
    ChannelEntry channel;
};
struct VoteChannel : TaskMessageBody {  // scan and vote has found a better one
    static constexpr uint16_t ID = 0x0C22;
    ChannelEntry channel;
};

// --- Signalling and data

struct DataReceived : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C25;
    uint16_t words[26];  // sync, length, data and check
    uint16_t count;
    RadioChannel channel;
};

// Whether the user has changed a channel's sub-audible signalling: answers to those who ask.
struct SubAudibleState : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C31;
    uint32_t senderUnit;  // the question's
    uint32_t senderHost;
    ChannelEntry entry;
    uint8_t flag;  // the question's
    uint8_t overridden;
};
struct SubAudibleCodes : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C32;
    uint8_t senderUnit;
    uint8_t senderHost;
    uint8_t overridden;
    ChannelEntry channel;
    uint16_t txType;
    uint16_t txCode;
    uint16_t rxType;
    uint16_t rxCode;
};

enum SignallingPhase : uint32_t {
    SIGNALLING_SELCALL = 0,
    SIGNALLING_TONES = 2,
    SIGNALLING_MDC1200 = 3,
    SIGNALLING_DMR = 4,
};
enum SignallingClass : uint32_t {  // whom it is for
    SIGNALLING_TO_UNIT = 1,
    SIGNALLING_TO_GROUP,
    SIGNALLING_TO_ALL,
    SIGNALLING_TO_NEIGHBOUR,     // his address begins like ours
    SIGNALLING_TO_OTHER_RESETS,  // on a channel where that ends our own call
    SIGNALLING_TO_OTHER,
};
enum SignallingSubClass : uint32_t {
    SIGNALLING_PLAIN,
    SIGNALLING_RESET,  // a selective call that ends the call; of MDC1200 all but answers
    SIGNALLING_URGENT,
    SIGNALLING_ANSWER,
};
enum SignallingEventKind : uint32_t {
    SIGNALLING_OVERHEARD,
    SIGNALLING_FIRST_ADDRESS,  // which of the radio's own was called
    SIGNALLING_SECOND_ADDRESS,
    SIGNALLING_THIRD_ADDRESS,  // only ends calls
    SIGNALLING_CALL_ALERT,
    SIGNALLING_EMERGENCY,
    SIGNALLING_IDENTITY,  // of who talks
    SIGNALLING_KILL,
    SIGNALLING_REVIVE,
};
enum SlotFormat : uint8_t { SLOT_NONE, SLOT_HEXADECIMAL, SLOT_DECIMAL };  // so many status digits
struct SignallingEvent {
    RadioChannel channel;
    uint16_t profile;  // record of table profile
    SignallingPhase phase;
    uint32_t callClass;  // SignallingClass
    uint32_t subClass;   // SignallingSubClass
    uint8_t slotDigits[2];
    uint8_t callerDigits[13];
    uint8_t calledDigits[13];
    SlotFormat slotFormat;
    uint8_t callerLength;
    uint8_t calledLength;
    uint32_t caller;
    uint32_t called;
    uint32_t eventKind;  // SignallingEventKind
};
struct SignallingReceived : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C37;
    SignallingEvent event;
};

enum ToneBurstChange : uint32_t { TONE_BURST_OPENS, TONE_BURST_CLOSES, TONE_BURST_RESET };
struct ToneBurstReport : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C40;
    ToneBurstChange change;
    uint32_t tag;  // of the decoder
};

struct VoiceLevelRange : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C43;
    uint16_t level;
    uint16_t step;
    uint16_t lowest;
    uint16_t highest;
};
enum VoiceDetectorOperation : uint32_t { VOICE_DETECTOR_STARTS, VOICE_DETECTOR_STOPS };
struct VoiceDetectorReport : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C44;
    uint32_t wasSoAlready;
    VoiceDetectorOperation operation;
};

enum LinkPortStatus : uint32_t {
    LINK_PORT_OPENED = 0,
    LINK_PORT_READY = 1,  // it wants the channel
    LINK_PORT_NOT_OPENED = 2,
    LINK_PORT_DETACHED = 3,
    LINK_PORT_CLOSED = 5,
    LINK_PORT_WRITTEN = 6,  // these two are PERS's own
    LINK_PORT_NOT_WRITTEN = 7,
    LINK_PORT_WRONG_LENGTH = 8,
    LINK_PORT_SENT = 9,
};
struct LinkPortReport : TaskMessageBody {  // of a data-link port
    static constexpr uint16_t ID = 0x0C48;
    LinkPortStatus status;
    uint32_t port;
    uint32_t tag;
};
struct LinkPortData : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C49;
    uint16_t size;
    uint8_t bytes[128];
};

enum MotionState : uint32_t {
    MOTION_UNKNOWN,
    MOTION_ALIVE,     // the radio moves, or stands upright
    MOTION_MAN_DOWN,  // it lies still, or has tipped over
};

struct MotionReport : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C4B;
    MotionState state;
};
static_assert(sizeof(MotionReport) == 12);
