// What PERS's modules tell the relay, which makes notifications of it for user interface and API.
#pragma once
#include "pers/interface/keyMessages.h"
#include "storage/config/channelNumbers.h"

enum PersNotice : uint16_t {  // without fields, or with the one byte of a TaskEvent
    NOTICE_SERIAL_COUNTERS = 0x2C02,
    NOTICE_TELL_CHANNEL = 0x2C0D,  // to the serial port
    NOTICE_TELL_CHANNEL_NAME = 0x2C0E,
    NOTICE_CONNECTION_ON_CHANNEL = 0x2C1E,
    NOTICE_STARTED = 0x2C2E,
    NOTICE_POWER_LIMITED = 0x2C31,
    NOTICE_OUTSIDE_ALERT_TOGGLE = 0x2C32,
    NOTICE_CHANNEL_BUSY = 0x2C35,
    NOTICE_CHANNEL_FREE = 0x2C36,
    NOTICE_POSITION_BUSY = 0x2C39,  // a request for a frame came too soon
    NOTICE_SPEAKER_ON = 0x2C3B,
    NOTICE_SPEAKER_OFF = 0x2C3C,
    NOTICE_FUNCTIONS_LISTED = 0x2C3F,
    NOTICE_PUBLIC_ADDRESS_ON = 0x2C42,
    NOTICE_PUBLIC_ADDRESS_OFF = 0x2C43,
    NOTICE_DATA_ARRIVES = 0x2C4F,
    NOTICE_DATA_OVER = 0x2C50,
    NOTICE_LISTS_46 = 0x2C46,  // as the two below: offered to the open lists; none follows it
    NOTICE_TONE_BURST_OPENS = 0x2C51,  // received audio
    NOTICE_TONE_BURST_CLOSES = 0x2C52,
    NOTICE_TONE_BURST = 0x2C53,
    NOTICE_POSITION_RECEIVED = 0x2C54,
    NOTICE_TALK_PERMITTED = 0x2C55,
    NOTICE_TALK_ENDED = 0x2C56,
    NOTICE_ANSWER_DUE = 0x2C57,  // to a short message
    NOTICE_ANSWER_OVER = 0x2C58,
    NOTICE_LISTS_5A = 0x2C5A,
    NOTICE_LISTS_5B = 0x2C5B,
    NOTICE_MOTION_TIMER = 0x2C5C,
    NOTICE_MOTION = 0x2C5D,  // MotionState
};

struct ChannelChosen : PersMessage {
    static constexpr uint16_t ID = 0x2C00;
    ChannelEntry entry;  // ENTRY_NONE: it is lost
    uint8_t flag;
    uint8_t overridden;  // its sub-audible signalling
    uint8_t announced;
    uint8_t option;
};
struct ChannelLost : PersMessage {
    static constexpr uint16_t ID = 0x2C03;
    ChannelEntry channel;
    uint32_t reason;
};
struct TalkKeyNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C05;
    uint32_t source;
    KeyEnd value;
};
struct CallRequestProgress : PersMessage {
    static constexpr uint16_t ID = 0x2C06;
    uint8_t option;
    uint32_t progress;
    uint8_t textLength;
    ChannelEntry channel;
};
struct AudioStateNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C09;
    uint32_t silent;
};
struct CallLevelNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C0F;
    uint8_t level;
    ChannelEntry channel;
};

// Scanning: a list is a record of table 10.
struct ScanBegins : PersMessage {
    static constexpr uint16_t ID = 0x2C16;
    uint16_t list;
    ChannelEntry entry;
    ChannelEntry scanEntry;
};
struct ScanEnds : PersMessage {
    static constexpr uint16_t ID = 0x2C17;
    uint16_t list;
};
struct ScanChannelChosen : PersMessage {
    static constexpr uint16_t ID = 0x2C18;
    uint16_t list;
    ChannelEntry entry;
};
struct ScanOnChannel : PersMessage {
    static constexpr uint16_t ID = 0x2C19;
    ChannelEntry entry;
    uint32_t words[2];
    uint8_t flag;
};
struct ScanGoesOn : PersMessage {
    static constexpr uint16_t ID = 0x2C1A;
};
struct ScanPriorityChannel : PersMessage {
    static constexpr uint16_t ID = 0x2C1B;
    ChannelEntry entry;
};
struct ScanCurrentChannel : PersMessage {
    static constexpr uint16_t ID = 0x2C1C;
    ChannelEntry entry;
};
struct ScanReset : PersMessage {
    static constexpr uint16_t ID = 0x2C1D;
    ChannelEntry entry;
};

struct CallNoticeA : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C26;
    uint8_t value;
    uint8_t code;
};
struct ServiceFlagsNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C27;
    uint8_t value;
    uint8_t flags;
};
struct CallNoticeB : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C28;
    uint8_t value;
    uint8_t code;
};
struct CallModeNotice : PersMessage {  // starts the call log
    static constexpr uint16_t ID = 0x2C2B;
    uint8_t changed;  // another system: only what nobody has seen is kept
    uint8_t flag;     // the log of conventional channels, not that of trunked systems
    uint32_t mode;    // InboxMode
    uint8_t option;   // these two go to the user interface
    uint32_t value;
    uint8_t lastFlag;  // it clears itself
};

struct ModeHandlerReady : TaskMessageBody {  // the radio has its first channel, or its system
    static constexpr uint16_t ID = 0x2C2D;
    uint32_t modeIndex;
};
struct ModeStatusNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C2F;
    uint8_t mode;      // ModeStatus
    uint8_t heldLine;  // an emergency line, at switch-on
    uint8_t stunKill;
    uint8_t reportPending;
    uint8_t startInfo;
    uint8_t final;
    uint8_t startFlag;
};
struct ModeChange : PersMessage {
    static constexpr uint16_t ID = 0x2C30;
    uint32_t modeIndex;
    uint32_t status;
    uint8_t detail;
};

// The tones (CTCSS, DCS) that a channel has now, as in table tonePreset.
struct ChannelTonesNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C34;
    bool overridden;  // by a preset
    ChannelEntry entry;
    uint16_t transmitKind;
    uint16_t transmitTone;
    uint16_t receiveKind;
    uint16_t receiveTone;
};

struct RxCallNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C04;
    uint32_t callType;
    uint32_t callClass;
    ChannelEntry channel;
    uint16_t profile;
    bool isOnlySeen;  // nobody can answer it
};
struct OutsideAlertRequest : PersMessage {
    static constexpr uint16_t ID = 0x2C33;
    uint32_t alertKind;
    uint32_t value;
    uint16_t profile;
};

struct MonitorLevelNotice : PersMessage {
    static constexpr uint16_t ID = 0x2C3A;
    uint32_t level;
};

struct LineOn : PersMessage {
    static constexpr uint16_t ID = 0x2C3D;
};
struct LineOff : PersMessage {
    static constexpr uint16_t ID = 0x2C3E;
};

// --- What the open lists follow

struct PeerSearchNotice : TaskMessageBody {  // of Bluetooth
    static constexpr uint16_t ID = 0x2C44;
    uint8_t found;
    bool searching;
};
struct PairedDevicesNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C45;
    uint8_t device;
    bool locate;  // the list goes to that device
    uint8_t count;
};

struct ListItemsNotice : TaskMessageBody {
    bool locate;  // the list goes to that item
    uint16_t item;
};
struct UserDirectoryNotice : ListItemsNotice {  // the item is a record of table userEntry
    static constexpr uint16_t ID = 0x2C49;
};
struct TrackedUnitsNotice : ListItemsNotice {
    static constexpr uint16_t ID = 0x2C4B;
};
struct HeardUnitsNotice : ListItemsNotice {
    static constexpr uint16_t ID = 0x2C4C;
};

// A call or a message has come, as a serial port and the outside alerts hear of it.
enum CallReportSource : uint32_t {
    CALL_REPORT_OF_DATA = 0,
    CALL_REPORT_OF_SELCALL = 1,
    CALL_REPORT_OF_TONES = 2,
    CALL_REPORT_OF_TONE_SEQUENCE = 3,
    CALL_REPORT_OF_P25 = 4,
    CALL_REPORT_OF_DMR = 5,
};
enum CallReportType : uint32_t {
    CALL_REPORT_CALL = 0,
    CALL_REPORT_STATUS = 1,
    CALL_REPORT_TEXT = 2,
    CALL_REPORT_POLL = 3,
    CALL_REPORT_SHORT_DATA = 4,
    CALL_REPORT_REMOTE_CONTROL = 5,
    CALL_REPORT_ALERT = 6,
    CALL_REPORT_WITH_TEXT = 7,
};
enum CallReportAddressee : uint32_t {
    CALL_REPORT_TO_THIS_RADIO = 0,
    CALL_REPORT_TO_GROUP = 1,
    CALL_REPORT_TO_ALL = 2,
    CALL_REPORT_TO_UNKNOWN = 3,
    CALL_REPORT_TO_OTHERS = 4,
};
struct CallReport : TaskMessageBody {
    static constexpr uint16_t ID = 0x2C48;
    CallReportSource source;
    CallReportType reportType;
    uint32_t emergency;  // 1 and 2 are
    CallReportAddressee addressee;
    uint32_t addressing;
    uint8_t statusDigits;  // 0 to 2
    uint8_t status[2];
    CountedText<13> caller;  // of tones: their codes, 0 to 15; else characters
    CountedText<13> called;
    char text[320];
    uint16_t alertCode;
};
