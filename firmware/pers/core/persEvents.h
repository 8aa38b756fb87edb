// What PERS's modules, their timers and the radio's inputs tell PERS.
#pragma once
#include "pers/interface/callMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/trunkMessages.h"
#include "storage/config/channelNumbers.h"
#include "trunking/groups/groupMessages.h"

enum PersEvent : uint16_t {  // without fields, or with the one byte of a TaskEvent
    PERS_MONITOR_OFF = 0x1400,
    PERS_MONITOR_TIMER = 0x1401,
    PERS_REPLY_ACTIVE = 0x1407,
    PERS_REPLY_REFUSED = 0x1408,
    PERS_REPLY_FINISHED = 0x1409,
    PERS_REPLY_RELEASED = 0x140A,
    PERS_REQUEST_ACTIVE = 0x140B,
    PERS_REQUEST_REFUSED = 0x140C,
    PERS_REQUEST_FINISHED = 0x140D,
    PERS_REQUEST_RELEASED = 0x140E,
    PERS_DATA_ANSWER_LATE = 0x1411,
    PERS_SERIAL_LINK_ANSWER = 0x1412,
    PERS_EMERGENCY_START = 0x1413,
    PERS_EMERGENCY_ON_CHANNEL = 0x1414,
    PERS_EMERGENCY_CLEARED = 0x1415,
    PERS_EMERGENCY_REPEAT = 0x1416,
    PERS_EMERGENCY_PAUSE_OVER = 0x1417,
    PERS_EMERGENCY_TX_OVER = 0x1418,
    PERS_EMERGENCY_ABORTED = 0x1419,
    PERS_CHANNEL_RELEASE = 0x141C,
    PERS_KEY_PERIOD_OVER = 0x141F,
    PERS_POSITION_SEND = 0x1422,
    PERS_SENTENCE_DELAY_OVER = 0x1424,
    PERS_SENTENCE_LATE = 0x1425,
    PERS_SENTENCE_READY = 0x1426,
    PERS_POSITION_CYCLE = 0x1427,
    PERS_TRUNK_START = 0x1429,
    PERS_PRESET_NEXT = 0x142C,
    PERS_PRESET_END = 0x142D,
    PERS_STACK_CHECK = 0x142E,
    PERS_DATA_IDLE = 0x1438,
    PERS_BEARER_AUTOMATIC = 0x143B,  // 1: on

    PERS_ALERT_NEXT = 0x2000,
    PERS_ALARM_TIMER = 0x2001,
    PERS_MOTION_TICK = 0x2002,
    PERS_INPUT_REMINDER = 0x2004,
    PERS_ACTIVITY_REPORT = 0x2005,
    PERS_FUNCTION_8_ON = 0x2008,
    PERS_FUNCTION_8_OFF = 0x2009,
    PERS_SERVICE_MODE_1 = 0x200A,
    PERS_SERVICE_MODE_OTHER = 0x200B,

    PERS_ACCESSORY_RESEND = 0x2401,
    PERS_SENTENCE_FORGET = 0x2408,

    PERS_STARTUP_CHANNEL = 0x2814,
    PERS_SERIAL_COUNTERS = 0x281D,
    PERS_INBOX_HAS_ENTRIES = 0x281F,  // 1: it has
    PERS_CALL_QUEUING_ON = 0x2823,    // of a trunked system
    PERS_CALL_QUEUING_OFF = 0x2824,
    PERS_ALARM_CALL = 0x2827,  // to the number of a trunked system; how often it will be repeated
    PERS_DRIVER_PRESENT = 0x282D,  // 1: he is
    PERS_SCAN_STATE_QUERY = 0x282F,
    PERS_CALL_END = 0x2830,
    PERS_REMOTE_VOLUME_OFF = 0x2832,
    PERS_START_NORMAL = 0x2839,
    PERS_START_RESTRICTED = 0x283A,
    PERS_START_MINIMAL = 0x283B,
    PERS_ALERT_PATTERN_OVER = 0x283D,
    PERS_MODE_SERVICES = 0x2842,
    PERS_SERIAL_LINK_DIRECT = 0x2844,
    PERS_SERIAL_LINK_BY_CHANNEL = 0x2845,
    PERS_SIGNALLING_HEARD = 0x2846,
    PERS_SIGNALLING_IGNORED = 0x2847,
    PERS_KEYS_HELD = 0x2848,
    PERS_KEYS_FREE = 0x2849,
    PERS_SCAN_ZONE_CHOSEN = 0x284A,  // these two are only offered to the open lists
    PERS_ZONE_CHOSEN = 0x284B,
};

// --- Between the modules of a call

struct SessionEnded : TaskMessageBody {
    static constexpr uint16_t ID = 0x1402;
    uint32_t session;  // SessionKind
};
struct SessionRequestFinished : TaskMessageBody {
    static constexpr uint16_t ID = 0x1403;
};

// How its request or reply has gone.
struct CallAnswer {
    bool isStatus;
    ChannelEntry channel;
    uint8_t level;
    uint8_t statusDigits;
    uint8_t status[2];
};
struct SessionTxDone : TaskMessageBody {
    static constexpr uint16_t ID = 0x1404;
    uint32_t session;
    bool answered;
    CallAnswer answer;
};
struct SessionTxCancelled : TaskMessageBody {
    static constexpr uint16_t ID = 0x1405;
    uint32_t session;
};
struct SessionTxFailed : TaskMessageBody {
    static constexpr uint16_t ID = 0x1406;
    uint32_t session;
    uint32_t reason;  // CallFailure
};

struct OutputActionDue : TaskMessageBody {
    static constexpr uint16_t ID = 0x140F;
    uintptr_t action;  // its owner's record
};
struct EmergencyGranted : TaskMessageBody {
    static constexpr uint16_t ID = 0x141A;
    ChannelEntry channel;
};
struct EmergencyCondition : TaskMessageBody {
    static constexpr uint16_t ID = 0x141B;
    uint32_t mask;
    uint8_t holds;
};
struct ProfileChanged : TaskMessageBody {
    static constexpr uint16_t ID = 0x141D;
    uint32_t flag;
};
struct QueuedTxRefused : TaskMessageBody {  // as the CP task would have answered it
    static constexpr uint16_t ID = 0x141E;
    uint8_t key;
    uint32_t reasons;
};
struct SendJobLate : TaskMessageBody {
    static constexpr uint16_t ID = 0x142A;
    struct SendJob* job;
};
struct TalkKeyEnded : PersMessage {
    static constexpr uint16_t ID = 0x142F;
    uint32_t source;
    KeyEnd value;
};
struct CallTypeRequest : PersMessage {
    static constexpr uint16_t ID = 0x1435;
    uint32_t callType;
    ChannelEntry channel;
    uint32_t number;
    uint8_t group;
    uint16_t status;  // or for how many units of time to monitor
};
enum ChannelActionKind : uint32_t {  // where the radio is to go by itself; what the value is
    CHANNEL_ACTION_NONE,
    CHANNEL_ACTION_NUMBER,  // in the user's zone
    CHANNEL_ACTION_ENTRY,
    CHANNEL_ACTION_SCAN_LIST,
    CHANNEL_ACTION_TRUNK_NUMBER,
    CHANNEL_ACTION_TRUNK_ZONE,
    CHANNEL_ACTION_TRUNKED,
    CHANNEL_ACTION_CONVENTIONAL,
    CHANNEL_ACTION_DEFAULT,  // as the personality says
};
struct ChannelActionRequest : TaskMessageBody {
    static constexpr uint16_t ID = 0x1436;
    uint32_t enabled;  // ZoneListReason; 0: only what the last run has left
    ChannelActionKind action;
    bool run;
    ZoneNumbers values;  // several only of zones

    uint16_t value() const { return values.empty() ? 0 : values[0]; }
};
struct ChannelActionEntry : TaskMessageBody {
    static constexpr uint16_t ID = 0x1437;
    ChannelEntry entry;
};

// --- Positions

struct PositionResult : TaskMessageBody {
    static constexpr uint16_t ID = 0x1420;
    uint16_t slot;
    uint32_t code;
};
struct SentenceQuery : TaskMessageBody {
    static constexpr uint16_t ID = 0x1423;
    char text[14];
    uint16_t textLength;
};
struct TextsForwarded : TaskMessageBody {
    static constexpr uint16_t ID = 0x1431;
    uint32_t on;
};
struct EmbeddedText : TaskMessageBody {
    static constexpr uint16_t ID = 0x1432;
    char text[39];
};
struct PositionFixWanted : TaskMessageBody {
    static constexpr uint16_t ID = 0x2405;
    uint16_t slot;
    void (*deliver)(uint16_t slot, const struct PositionFix& fix);
};
struct PositionFrames : TaskMessageBody {
    static constexpr uint16_t ID = 0x2406;
    uint8_t on;
    uint32_t frameKind;
};
struct SentenceWanted : TaskMessageBody {
    static constexpr uint16_t ID = 0x2407;
    char name[5];  // talker and type: GPGGA
    void (*listener)(const char* sentence);
};
struct PositionFrameRequest : PersMessage {
    static constexpr uint16_t ID = 0x2820;
    uint32_t frameKind;
};

// --- The radio's inputs and an accessory's link

struct InputFunctionEvent : TaskMessageBody {
    static constexpr uint16_t ID = 0x2003;
    uint32_t function;
    uint8_t active;
    uint16_t parameters[2];
};
struct AccessoryValue : TaskMessageBody {
    static constexpr uint16_t ID = 0x2402;
    uint32_t value;
};
struct AccessoryConfig : TaskMessageBody {
    static constexpr uint16_t ID = 0x2403;
    uint32_t task;
    uint16_t eventId;
    uint16_t value;
};
struct InputFunctionRequest : TaskMessageBody {
    static constexpr uint16_t ID = 0x280F;
    uint32_t function;
    uint8_t active;
    uint16_t parameters[2];
};

// --- Requests between PERS's modules

struct ChannelRequest : PersMessage {
    static constexpr uint16_t ID = 0x2800;
    ChannelEntry entry;
    uint8_t viaScan;  // a running scan may take it
};
struct ChannelValue : PersMessage {
    static constexpr uint16_t ID = 0x2801;
    uint16_t value;
    ChannelEntry channel;
};
struct CallTypeStart : PersMessage {
    static constexpr uint16_t ID = 0x2802;
    uint32_t callType;
    uint32_t value;
    uint32_t words[2];
    ChannelEntry channel;
    void (*done)(CallOutcome outcome,
                 CallFailure result);  // of a PTT key that waits for the call; or null
};
struct LinkCallRequest : PersMessage {
    static constexpr uint16_t ID = 0x2803;
    ChannelEntry channel;
    char text[37];
};
struct StatusChoice : PersMessage {
    static constexpr uint16_t ID = 0x2806;
    uint16_t entry;
    ChannelEntry channel;
};
struct CallLevelChange : TaskMessageBody {
    static constexpr uint16_t ID = 0x2810;
    ChannelEntry channel;
    uint8_t level;
};
struct InboxState : PersMessage {
    static constexpr uint16_t ID = 0x2811;
    bool callsFull;  // and statuses
    bool textsFull;
    bool takesNoMessages;
};
struct InboxStarted : PersMessage {
    static constexpr uint16_t ID = 0x2812;
    bool tellsMode;
};
struct InboxRoom : PersMessage {
    static constexpr uint16_t ID = 0x2813;
    bool hasRoom;
    bool atStart;
};
struct PresetQuery : PersMessage {
    static constexpr uint16_t ID = 0x2815;
    ChannelEntry channel;
};
struct ScanListChosen : PersMessage {  // to be started
    static constexpr uint16_t ID = 0x2821;
    uint16_t list;
};
struct EmergencyInput : PersMessage {
    static constexpr uint16_t ID = 0x2822;
    uint32_t inputType;
};
struct TrunkDialText : PersMessage {
    static constexpr uint16_t ID = 0x2826;
    char text[35];
    TrunkChoice choice;
};
enum TextAddressKind : uint32_t {
    TEXT_TO_NUMBER = 1,
    TEXT_TO_GROUP = 2,
    TEXT_TO_ALL = 3,
    TEXT_TO_TEXT = 4,
    TEXT_TO_TRUNK_ADDRESS = 5,
    TEXT_TO_TRUNK_PAIR = 6,
    TEXT_TO_PRESET = 7,  // its sequence sends the text, to the address
};
enum TextPath : uint32_t { TEXT_BY_CHANNEL = 1, TEXT_BY_TRUNKED_SYSTEM = 2 };
struct TextSendRequest : PersMessage {
    static constexpr uint16_t ID = 0x2828;
    ChannelEntry channel;
    uint32_t addressKind;
    TextPath subject;
    uint32_t number;
    CountedText<33> address;
    PaddedText<160> text;
    uint16_t reference;
    uint16_t preset;
    uint16_t trunkFlags;  // TrunkCallFlags
    TrunkAddressParts trunkAddress;
    TrunkChoice choice;
};
struct TrunkStatusSend : PersMessage {
    static constexpr uint16_t ID = 0x2829;
    uint16_t flags;  // TrunkCallFlags
    TrunkAddressParts address;
    TrunkChoice choice;
    uint8_t status;
};
struct DirectoryChanged : PersMessage {  // the user's own one, for those who remember an entry
    static constexpr uint16_t ID = 0x282C;
    bool all;
    uint16_t positionWord;
    bool addressChanged;
    bool nameChanged;
};
struct SerialDialRequest : PersMessage {
    static constexpr uint16_t ID = 0x282E;
    uint32_t commandKind;
    uint16_t textLength;
    char text[182];
};
struct RemoteVolume : PersMessage {  // the senderHost's, from now on
    static constexpr uint16_t ID = 0x2831;
};
struct SerialConnectionOpen : PersMessage {
    static constexpr uint16_t ID = 0x2833;
    uint16_t connection;
};
struct SerialConnectionData : PersMessage {
    static constexpr uint16_t ID = 0x2834;
    uint16_t size;  // 0: none
    uint16_t connection;
    uint8_t data[128];
};
struct SerialConnectionClose : PersMessage {
    static constexpr uint16_t ID = 0x2835;
    uint16_t connection;
};
struct SerialDataReady : PersMessage {
    static constexpr uint16_t ID = 0x2836;
    const uint8_t* bytes;  // read from the port already; they stay until the last answer
    uint8_t count;
    const struct ChannelUserOps* ops;
};
struct SerialKey : PersMessage {
    static constexpr uint16_t ID = 0x2837;
    uint32_t pressed;
};
struct SerialAudio : PersMessage {
    static constexpr uint16_t ID = 0x2838;
    uint32_t choice;  // 0, 1: silence off, on; 2, 3: sound off, on
};
struct SendRequest : PersMessage {
    static constexpr uint16_t ID = 0x283E;
    ChannelEntry channel;
    uint16_t textLength;
    char text[64];
    uint32_t sendKind;  // DialServiceKind
    uint8_t parameter;
    uint8_t value;
};
struct ApiChannelHold : PersMessage {
    static constexpr uint16_t ID = 0x283F;
    uint16_t value;
    ChannelEntry entry;
};
struct ApiChannelRelease : PersMessage {
    static constexpr uint16_t ID = 0x2840;
    uint16_t slot;
};
struct StunKillRestored : PersMessage {
    static constexpr uint16_t ID = 0x2841;
    uint32_t state;
};
