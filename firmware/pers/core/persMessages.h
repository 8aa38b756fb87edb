// Messages between PERS and those who ask it: user interface, API, keys and ports.
#pragma once
#include "platform/BaseLibrary/textCodec.h"
#include "platform/osMsg.h"
#include "platform/osVersion.h"

struct PersMessage : TaskMessageBody {  // units of the radio, and the host that each belongs to
    uint8_t senderUnit;
    uint8_t senderHost;
    uint8_t receiverUnit;
    uint8_t receiverHost;
};
static_assert(sizeof(PersMessage) == 12);

// Sends a message to PERS in the name of the radio's own unit.
template <class M>
[[gnu::always_inline]] inline void pers_Post(M message) {
    message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
    message.senderHost = message.receiverHost = baseLib_HostUnitAddress();
    osMsg_Send(TASK_ID_PERS, message);
}

// On whose behalf a module acts: the first two bytes of the request that made it act.
struct Requester {
    uint8_t unit;
    uint8_t host;
};
constexpr Requester REQUESTER_UI = {4, 2};
constexpr Requester pers_RequesterOf(const PersMessage& message) {
    return {message.senderUnit, message.senderHost};
}

template <class M>
[[gnu::always_inline]] inline void pers_PostFor(Requester requester, M message) {
    message.senderUnit = requester.unit;
    message.senderHost = requester.host;
    message.receiverUnit = baseLib_OwnUnitAddress();
    message.receiverHost = baseLib_HostUnitAddress();
    osMsg_Send(TASK_ID_PERS, message);
}

// --- What the messages carry

template <size_t Size>
struct CountedText {
    uint8_t length;
    char text[Size];

    void set(const char* from) { length = baseLib_StrlcpyUtf8(text, from, Size); }
};
template <size_t Size>
struct PaddedText {  // zeros behind it
    uint16_t length;
    char text[Size];
};

struct NameRecord {
    CountedText<99> name;
    uint32_t number;
    CountedText<35> shortName;
};

struct PartyRecord {  // somebody who calls or is called
    CountedText<99> name;
    uint32_t numberKind;
    uint32_t number;
    CountedText<33> address;
    CountedText<115> longAddress;
};

enum CallRecordFlags : uint16_t {
    CALL_FLAG_PRIORITY = 0x000E,
    CALL_FLAG_GROUP = 0x0020,
    CALL_FLAG_EMERGENCY = 0x2000,
};
struct CallRecord {
    uint32_t unused;
    uint32_t entryKind;
    uint32_t state;
    uint32_t style;
    uint32_t callType;
    uint32_t source;
    uint32_t lineType;  // 1, 2, 7: telephone
    uint16_t flags;     // CallRecordFlags
    uint32_t incoming;  // 0: the outcome that follows counts as a request
    uint8_t holdsRequestLock;
    uint16_t setting;
    uint8_t option;
    uint8_t answerNeeded;
    uint32_t addressScheme;
    uint32_t addressValue;
    uint16_t addressNumbers[3];
    PartyRecord calling;
    PartyRecord called;
    NameRecord slot;
    NameRecord own;
    uint16_t channel;
    uint32_t bearer;
    uint8_t emergency;
    uint32_t callClass;
};

struct LastCallRecord {
    uint32_t status;
    uint32_t textKind;
    uint16_t flags;
    uint32_t address[4];
    CountedText<99> name;
    uint16_t numberLength;
    char number[115];
    uint8_t valid;
};

// How a job goes that somebody has asked for.
enum JobClass : uint32_t {
    JOB_CLEARED = 1,
    JOB_CHANNEL_STATE = 3,
    JOB_PRESENTED = 5,
    JOB_ANSWERED = 6,
    JOB_FAILED = 7,
};
struct JobResult {
    JobClass jobClass;
    uint32_t code;
    uint32_t value;
};

// A way to send on a channel, or to dial in a system.
struct DialRequest;
struct DialLimits {
    uint8_t longestText;
    uint32_t target;
    uint32_t listKind;
    uint8_t options[7];
    char text[64];
};
struct DialService {
    uint32_t service;  // 1: to an address; 2: a list; 3: a status
    uint32_t method;
    uint32_t (*dial)(const DialRequest& request);  // null: it only tells what is possible
    DialLimits limits;
};

// --- Start, power and modes

// To the user interface: the radio starts, after a crash.
struct StartNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C00;
    uint32_t code;
    uint8_t unused[11];
    uint8_t hardwareVariant;
};
static_assert(sizeof(StartNotice) == 28);

enum PersRequest : uint16_t {  // without fields
    PERS_REQUEST_STANDBY_RESTART = 0x1C01,
    PERS_REQUEST_BOOT_LOADER = 0x1C02,
    PERS_REQUEST_FIRST_REPORT = 0x1C07,
    PERS_REQUEST_ANSWER_CALL = 0x1C28,
    PERS_REQUEST_TONES_OVER = 0x1C44,
    PERS_REQUEST_ZONE_QUERY = 0x1D06,
    PERS_REQUEST_AVAILABILITY = 0x1D08,
    PERS_REQUEST_REFRESH = 0x1D40,
};

enum PowerDownReason : uint32_t {
    POWER_DOWN_USER,
    POWER_DOWN_IGNITION_OFF,
    POWER_DOWN_SUPPLY,
    POWER_DOWN_INACTIVE,
    POWER_DOWN_RESTART,
};
struct SpeakerTakenNotice : PersMessage {  // by somebody who plays through the radio's speaker
    static constexpr uint16_t ID = 0x1CC6;
    uint32_t unused;
    uint8_t taken;
};

struct PowerDownRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C66;
    PowerDownReason reason;
};

struct RestartRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C67;
    uint32_t reason;  // 0: off; 3: off until a line wakes the radio; else the radio starts again
};

// A unit has finished what it does before the power goes.
struct PowerDownReady : PersMessage {
    static constexpr uint16_t ID = 0x1C69;
    uint8_t confirmed;
    uint8_t unused[3];
};

struct UserInterfaceStarted : PersMessage {
    static constexpr uint16_t ID = 0x1C6D;
    uint32_t result;  // 0: ready
};

// Which mode a radio starts in. Item 57 remembers it over the restart.
enum StartMode : uint32_t {
    START_MODE_NONE = 0,
    START_MODE_CHANNEL = 3,
    START_MODE_CHANNEL_HELD = 4,
    START_MODE_TRUNKED = 5,
    START_MODE_CONVENTIONAL = 6,
    START_MODE_TRUNKED_OTHER = 7,
};
struct SystemChoice : PersMessage {
    static constexpr uint16_t ID = 0x1C64;
    uint32_t trunked;
    uint32_t otherSystem;
};
struct RestartNotice : PersMessage {  // the radio restarts into another mode
    static constexpr uint16_t ID = 0x1D38;
};

enum RadioState : uint32_t {  // 0 to 3: the transmitter's temperature, 3 the normal one
    RADIO_HEAT_1,
    RADIO_HEAT_2,
    RADIO_HEAT_3,
    RADIO_HEAT_NORMAL,
    RADIO_TX_SENSE_ALARM,
    RADIO_TX_SENSE_ALARM_OVER,
    RADIO_SUPPLY_LOW,
    RADIO_DATA_IDLE = 10,
    RADIO_DATA_BUSY = 11,
};
struct RadioStateNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C65;
    RadioState state;
    uint16_t value;
};

enum ModeStatus : uint32_t {
    MODE_STATUS_CONVENTIONAL,
    MODE_STATUS_TRUNKED,
    MODE_STATUS_TRUNKED_OTHER,
    MODE_STATUS_MINIMAL,
    MODE_STATUS_OTHER,
    MODE_STATUS_RESTRICTED,
};
struct ModeNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C6A;
    ModeStatus mode;
    uint32_t heldLine;
    uint32_t stunKill;
    uint32_t reportPending;
    uint32_t startInfo;
    uint8_t final;
    uint8_t startFlag;
};
struct ModeEntered : PersMessage {
    static constexpr uint16_t ID = 0x1C6B;
    uint32_t modeIndex;
    uint8_t detail;
    uint32_t status;
    uint32_t systemType;
    uint8_t trunkStart;
};
constexpr uint32_t MODE_READY = 7;  // the status of a mode that works
struct ModeReady : PersMessage {
    static constexpr uint16_t ID = 0x1C6C;
};

struct UnitNotice : PersMessage {  // the radio is disabled, or enabled again
    static constexpr uint16_t ID = 0x1C0B;
    uint32_t subject;  // 1: monitor; 2: stunned or killed
    uint32_t value;
    uint32_t secondValue;
};
struct MonitorRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C0A;
    uint32_t subject;  // 1
    uint32_t on;
};
struct CapabilityNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CCE;
    uint32_t mask;
};

// --- Keys and functions

struct KeyPress : PersMessage {
    static constexpr uint16_t ID = 0x1CCF;
    uint32_t key;
    uint8_t pressed;
    uint8_t unused[3];
};
struct KeyPressRecord : PersMessage {  // for the event records
    static constexpr uint16_t ID = 0x1CD0;
    uint32_t pressKind;
    uint32_t key;
};

enum TalkSource : uint32_t { TALK_SOURCE_ACCESSORY = 1, TALK_SOURCE_HEADSET = 2 };
struct TalkRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D5D;
    uint32_t released;
    TalkSource source;
};

enum TransmitKeyKind : uint32_t {
    TRANSMIT_KEY_PRESS,  // or release
    TRANSMIT_KEYS_BARRED,
    TRANSMIT_KEY_AUDIO,  // the radio's own speaker plays, whatever is plugged in
    TRANSMIT_KEYS_ON_HOOK = 4,
    TRANSMIT_KEYS_DEFERRED = 5,  // what is pressed meanwhile counts afterwards, with a unit
};
struct TransmitKey : PersMessage {
    static constexpr uint16_t ID = 0x1C71;
    TransmitKeyKind keyKind;
    uint8_t pressed;
    uint32_t source;
    uint8_t unit;          // 0: any; else only this one's presses count
    uint8_t secondSwitch;  // of the accessory: either holds the key down
};
struct TransmitKeyState : PersMessage {
    static constexpr uint16_t ID = 0x1C70;
    uint32_t source;
    uint32_t value;
    uint8_t flag;
    uint32_t state;  // 2: in use; 3: free again
};
struct TransmitNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C72;
    uint8_t profile;
    uint32_t on;
    uint8_t value;
};
struct TalkRouteNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CCB;
    uint32_t source;  // the transmit key in use; 3: none
    uint32_t route;   // 0 to 8
};
struct ActivityNotice : PersMessage {  // somebody uses the radio
    static constexpr uint16_t ID = 0x1C04;
    uint32_t value;
};

enum FunctionAction : uint32_t {
    FUNCTION_ON,
    FUNCTION_OFF,
    FUNCTION_ON_AGAIN = 3,
    FUNCTION_TOGGLE = 5
};
struct FunctionQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C59;
    uint32_t function;
};
struct FunctionRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C5B;
    uint32_t function;
    FunctionAction action;
    uint8_t parameter;
};
struct FunctionIndication : PersMessage {
    static constexpr uint16_t ID = 0x1C5C;
    uint32_t function;
    uint32_t state;  // 0: on
    uint8_t value;
    uint8_t flag;
};
struct FunctionState : PersMessage {  // the API's functions
    static constexpr uint16_t ID = 0x1C08;
    uint8_t state;
};
struct DetectorRequest : PersMessage {  // of those who talk hands-free
    static constexpr uint16_t ID = 0x1CD1;
    uint32_t operation;
    uint16_t value;
};
struct CallControlBlock : PersMessage {
    static constexpr uint16_t ID = 0x1D60;
    uint32_t words[2];
    uint8_t blocked;
};

// The radio's outputs, by function.
struct OutputRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C9C;
    uint8_t requestKind;
    uint32_t function;
    uint8_t active;
    uint32_t origin;
    uint8_t flag;
};
struct MotionConfig : PersMessage {
    static constexpr uint16_t ID = 0x2843;
    uint32_t detector;  // 0: motion; 1: tilt
    uint8_t firstAngle;
    uint8_t secondAngle;
};

struct ChannelPair : PersMessage {
    static constexpr uint16_t ID = 0x1CF9;
    uint8_t first;
    uint8_t second;
};

struct DataLinkNotice : PersMessage {  // IP over a serial port
    static constexpr uint16_t ID = 0x1CF7;
    uint32_t up;
    uint32_t kind;  // 1
    uint32_t peerAddress;
};
static_assert(sizeof(DataLinkNotice) == 24);

// --- Volume and audio

struct VolumeRequest : PersMessage {  // the level that is to be heard
    static constexpr uint16_t ID = 0x1CBF;
    uint32_t subject;  // 0
    uint8_t unit;
    uint8_t level;
    uint8_t unused[2];
};
struct VolumeState : PersMessage {
    static constexpr uint16_t ID = 0x1CC0;
    uint8_t level;
    uint32_t code;  // 0: taken; 1: from now on by remote control; 3: refused
};
struct AudioSetting : PersMessage {
    static constexpr uint16_t ID = 0x1CC1;
    uint32_t source;  // AudioSource
    uint32_t on;
};
struct VolumeNotice : PersMessage {  // to those who watch the volume
    static constexpr uint16_t ID = 0x1D12;
    uint32_t level;
};

enum AlertAction : uint32_t { ALERT_START, ALERT_STOP, ALERT_STOP_ALL };
struct AlertRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CA0;
    uint32_t requestKind;  // 1: an event of the user interface; 2: a record
    uint32_t recordType;
    uint16_t event;
    uint16_t subEvent;
    AlertAction action;
};
struct AlertCommand : PersMessage {
    static constexpr uint16_t ID = 0x1CA1;
    uint32_t command;
};
constexpr uint32_t ALERT_DONE_FOR_REQUESTER = 8;
struct AlertDone : PersMessage {
    static constexpr uint16_t ID = 0x1CA2;
    uint16_t event;
    uint32_t code;
    uint32_t requestKind;
};
struct AlertSuppress : PersMessage {
    static constexpr uint16_t ID = 0x1CC5;
    uint8_t suppress;
};
struct AlertSettings : PersMessage {
    static constexpr uint16_t ID = 0x1C6E;
    uint32_t enabled;
    uint32_t levelSelector;
    uint32_t keysEnabled;
    uint32_t keysMode;
    uint8_t alternate;
    uint8_t restricted;
    uint8_t onHook;  // the microphone
};

// --- Channels, zones and scanning. An entry is a record of table 07, a list one of table 10.

struct ChannelStatusQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C10;
    uint32_t firstWord;
    uint32_t subject;
    uint32_t tag;
    uint32_t subMode;
    uint32_t argument;
    uint32_t option;
};
struct ChannelStatusAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C11;
    uint32_t tag;
    uint32_t result;
    uint16_t value;
    uint16_t channel;
};
struct ChannelInUse : PersMessage {
    static constexpr uint16_t ID = 0x1C12;
    uint32_t subject = 2;
    uint16_t channel;
    uint32_t words[2] = {4, 3};
};
struct ChannelName : PersMessage {
    static constexpr uint16_t ID = 0x1C7F;
    uint16_t entry;
    uint8_t inScanList;
    CountedText<99> name;
    uint32_t position;
    uint8_t flags[2];
    uint8_t starting;
    uint8_t options[2];
};
struct ZoneName : PersMessage {
    static constexpr uint16_t ID = 0x1C81;
    uint8_t starting;
    uint8_t option;
    NameRecord zone;
};
struct CallProgress : PersMessage {  // of a request for a channel
    static constexpr uint16_t ID = 0x1C80;
    uint32_t progressClass;
    uint8_t slot;
    uint32_t progress;
    uint32_t flagged;
};
struct SelectionNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C84;
    uint16_t channel;  // 0xFFFE: a trunked system's
    uint32_t signalling;
    uint32_t features;
    uint32_t word;
    uint8_t forced;
    uint8_t inScanList;
    uint8_t returnsToLast;  // at switch-on
};
struct NetworkState : PersMessage {
    static constexpr uint16_t ID = 0x1C86;
    uint32_t bearer;
    uint8_t bearerActive;
    uint32_t state;
};
struct NetworkDetails : PersMessage {
    static constexpr uint16_t ID = 0x1C82;
    uint32_t bearer;
    uint32_t networkKind;
    uint16_t number;
    uint8_t flag;
    uint32_t status;
    NameRecord network;
    uint16_t value;
    uint32_t modeWord;
    uint8_t mode;
    uint8_t option;
    uint8_t bearerActive;
    CountedText<51> name;
    uint16_t lastValue;
};
enum BearerEvent : uint32_t {
    BEARER_AVAILABLE = 1,
    BEARER_GONE,
    BEARER_IN_USE,  // from now on, or what is told of it has changed
    BEARER_SWITCH_FAILED,
    BEARER_SWITCH_BEGINS,
    BEARER_CHOICE_AUTOMATIC,
    BEARER_CHOICE_BY_USER,
};
struct BearerNotice : PersMessage {  // who carries calls, or could
    static constexpr uint16_t ID = 0x1D5F;
    BearerEvent event;
    uint32_t value;
    uint32_t bearer;  // 0: the radio itself
    uint32_t status;
    char name[51];
    uint8_t nameLength;
    uint32_t networkKind;
};
struct RadioStatus : PersMessage {  // the signal
    static constexpr uint16_t ID = 0x1C83;
    uint32_t bearer;
    uint32_t mode;
    uint8_t rssiValid;
    uint8_t option;
    int16_t rssi;  // dBm
    CountedText<11> label;
    uint16_t quality;
    uint8_t qualityValid;
    uint8_t flags;
    uint32_t frequency;
    uint8_t recording;
    uint8_t lastOption;
};
struct BatteryNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C6F;
    uint32_t batteryKind;  // 1 to 3; 0: another one
    uint32_t batteryType;  // 0 to 5; 6: another one
    uint16_t reservedValue;
    uint8_t reservedFlag;
    uint8_t percentage;
    uint8_t present;
    uint8_t one;
    uint8_t bars;  // 0 to 5
};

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
struct ConsoleTextPart : PersMessage {  // from a unit that has no console of its own
    static constexpr uint16_t ID = 0x1D4D;
    uint8_t isFinal;
    uint8_t unused[3];
    char text[341];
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
struct ListLookup : PersMessage {
    static constexpr uint16_t ID = 0x1D1A;
    uint16_t zone;
    uint16_t position;
};
struct SelectionRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C7E;
    uint32_t subject;
    uint16_t value;
    uint16_t secondValue;
};
struct PresetRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CED;
    uint32_t subject;
    uint16_t preset;
    uint16_t entry;
};
struct SelectionStep : PersMessage {
    static constexpr uint16_t ID = 0x1C8B;
    uint32_t wraps;
    uint32_t forward;
};
struct ChannelDial : PersMessage {  // by zone and number; answered with the same as 0x1D27
    static constexpr uint16_t ID = 0x1D26;
    uint32_t zone;
    uint32_t channel;
};
struct ChannelDialAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1D27;
    uint32_t zone;
    uint32_t channel;
};

struct ChannelDialResult : PersMessage {
    static constexpr uint16_t ID = 0x1D28;
    uint16_t found;
};

// --- Calls and messages

struct ClockShown : PersMessage {
    static constexpr uint16_t ID = 0x1C0C;
    uint32_t shown;
};
struct JobNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C0F;
    JobResult result;
    uint32_t value;
    uint8_t flag;
};
struct CallNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C13;
    CallRecord call;
    uint8_t shown = 1;
};
struct RequestLockFree : PersMessage {
    static constexpr uint16_t ID = 0x1C14;
    uint8_t value;
};
struct CallControl : PersMessage {
    static constexpr uint16_t ID = 0x1C15;
    uint32_t operation;
    uint16_t value;
    uint8_t option;
};
struct StoredSendRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C16;
    uint16_t channel;
    uint8_t option;
    uint32_t subject;  // 1: a call or number; else a position
    uint32_t mode;
    uint8_t textLength;
    uint8_t lastOption;
    char text[100];
};
struct SendOutcome : PersMessage {
    static constexpr uint16_t ID = 0x1C17;
    uint32_t outcome;
    uint32_t value;
    uint32_t route;  // 1: a call; 2: tones
};
struct TextSettings : PersMessage {
    static constexpr uint16_t ID = 0x1C18;
    uint32_t words[3];
    uint16_t maxTextLength;
    uint32_t statusEncoding;
    uint32_t textEncoding;
    NameRecord own;
    uint8_t options[2];
    uint32_t features;  // 0x10: emergency calls
    uint32_t moreWords[2];
    CountedText<4> prefix;
    CountedText<32> alias;
    uint8_t flags[3];
    uint16_t value;
    uint8_t flag;
    uint32_t lastWord;
};
constexpr uint32_t FEATURE_EMERGENCY = 0x10;
struct AliasNotice : PersMessage {  // what the radio's user is called
    static constexpr uint16_t ID = 0x1D4B;
    uint8_t flag;  // one of the first two is set: there is an alias
    uint8_t options[2];
    CountedText<32> alias;
    uint32_t aliasKind;
};
struct StatusAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C19;
    uint32_t words[2];
    uint16_t channel;
};
struct CallStored : PersMessage {
    static constexpr uint16_t ID = 0x1C1B;
    CallRecord call;
};
struct SlotName : PersMessage {
    static constexpr uint16_t ID = 0x1C1C;
    NameRecord slot;
};
struct CallFlag : PersMessage {
    static constexpr uint16_t ID = 0x1C1D;
    uint8_t on;
};
struct CallPresentation : PersMessage {
    static constexpr uint16_t ID = 0x1C20;
    uint32_t shown;
    NameRecord caller;
    PartyRecord party;
    NameRecord slot;
    uint8_t options[2];
    uint32_t mode;
    uint8_t flag;
    uint32_t callClass;
    uint16_t channel;
};
struct TalkerName : PersMessage {
    static constexpr uint16_t ID = 0x1C21;
    uint8_t individual;
    uint8_t option;
    NameRecord talker;
};
struct CallTimer : PersMessage {
    static constexpr uint16_t ID = 0x1C22;
    uint16_t seconds;
    uint8_t countsDown;
    uint8_t warning;
};
struct OutputActionDelayed : PersMessage {
    static constexpr uint16_t ID = 0x1C23;
};
struct CallLevelRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C24;
    uint16_t channel;
    uint8_t level;
};
struct CallLevelAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C25;
    uint8_t result;
};
struct GroupScanStatus : PersMessage {
    static constexpr uint16_t ID = 0x1C26;
    uint32_t status;
    uint32_t words[13];
};
struct GroupChange : PersMessage {
    static constexpr uint16_t ID = 0x1C27;
    uint32_t words[3];
    uint32_t subject;
};
struct ListItemDetail : PersMessage {
    static constexpr uint16_t ID = 0x1C29;
    uint16_t list;
    uint8_t slot;
    uint32_t detailKind;
    uint8_t flags[2];
    uint16_t number;
    uint8_t options[2];
    uint32_t word;
    uint8_t result;
};
struct PowerIndication : PersMessage {
    static constexpr uint16_t ID = 0x1C2A;
};
struct LastCallNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C2B;
    LastCallRecord call;
};
struct DialRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C3C;
    uint16_t channel;
    uint32_t method;
    uint8_t tag;  // comes back in the answer
    uint16_t textLength;
    uint8_t option;
    uint16_t options[3];
    uint8_t lastOption;
    char text[137];
};
struct DialAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C3D;
    uint8_t tag;
    uint32_t result;
};
struct DialServiceQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C3E;
    uint16_t channel;
    uint32_t service;
    uint32_t target;
};
struct DialServiceAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C3F;
    uint8_t target;
    uint8_t method;
    DialLimits limits;
};
constexpr size_t DIAL_MOST_SERVICES = 11;
constexpr uint8_t DIAL_NO_METHOD = 11;
struct DialServices : PersMessage {
    static constexpr uint16_t ID = 0x1C40;
    uint8_t count;
    struct {
        uint32_t service;
        uint32_t method;
    } services[DIAL_MOST_SERVICES];
};
struct StatusReceived : PersMessage {
    static constexpr uint16_t ID = 0x1C42;
    uint32_t addressKind;
    uint16_t status;
    NameRecord text;
    NameRecord sender;
    NameRecord receiver;
    uint8_t flag;
    uint32_t statusKind;
    uint8_t option;
};
struct ToneKey : PersMessage {
    static constexpr uint16_t ID = 0x1C43;
    uint32_t released;
    uint8_t character;
    uint32_t mode;
    uint8_t option;
    uint16_t channel;
};
struct NetworkTexts : PersMessage {  // what the user interface needs to know of a system
    static constexpr uint16_t ID = 0x1C46;
    uint8_t flags[4];
    uint32_t word;
    uint16_t number;
    CountedText<11> name;
    PaddedText<31> ownNumber;
    PaddedText<31> groupNumber;
    CountedText<33> prefixes[2];
    uint16_t numbers[4];
    uint8_t options[2];
    uint16_t lastNumber;
};
struct TextNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C47;
    uint32_t textKind;
    uint32_t word;
    uint8_t option;
    PaddedText<160> text;
    CountedText<33> address;
    uint16_t value;
    uint8_t flag;
};
enum TextTarget : uint32_t {
    TEXT_TARGET_ALL = 1,
    TEXT_TARGET_OF_PROFILE = 2,
    TEXT_TARGET_UNIT = 3,
    TEXT_TARGET_NUMBER = 4,
    TEXT_TARGET_GROUP = 5,
    TEXT_TARGET_NUMBER_OR_ALL = 6,  // all for number 0
    TEXT_TARGET_OTHER_NUMBER = 7,
};
struct TextRequest : PersMessage {  // a text that somebody outside PERS wants to send
    static constexpr uint16_t ID = 0x1D54;
    uint16_t channel;
    TextTarget target;
    uint32_t number;
    uint16_t textLength;
    uint16_t addressLength;  // not 0: the address counts, not the target
    char text[160];
    char address[9];
};
enum TextOutcome : uint32_t { TEXT_ACCEPTED = 1, TEXT_REFUSED = 5 };
enum TextRefusal : uint32_t { TEXT_NO_CHANNEL = 7, TEXT_NO_ADDRESS = 10 };
struct TextResult : PersMessage {
    static constexpr uint16_t ID = 0x1C48;
    uint32_t noticeKind;  // 1: of a text that was to be sent; 2, 3: one has come, to a group
    uint32_t outcome;     // TextOutcome
    uint32_t reason;      // TextRefusal
    NameRecord receiver;
};
struct DialRefusal : PersMessage {
    static constexpr uint16_t ID = 0x1C4A;
    uint32_t code;
};
struct CallTypeEvent : PersMessage {
    static constexpr uint16_t ID = 0x1C49;
    uint32_t phase;
    uint32_t callType;
    uint32_t word;
    uint32_t value;
    uint16_t channel;
    uint16_t flag;
};
struct ToneSendState : PersMessage {
    static constexpr uint16_t ID = 0x1C4B;
    uint32_t state;
};
struct ToneSendNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C4C;
    uint16_t channel;
    uint32_t state;
    uint32_t word;
    uint8_t flag;
};
struct ToneSendRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C4D;
    uint32_t target;
    uint32_t subject;  // 1 and 2: a stored number
    uint32_t value;
};
struct DialEnded : PersMessage {  // by its code
    static constexpr uint16_t ID = 0x1C85;
};
struct SelectedItem : PersMessage {
    static constexpr uint16_t ID = 0x1C7B;
    uint16_t item;
};

// --- Emergency and alarms

enum EmergencyRequestCode : uint32_t {
    EMERGENCY_TOGGLE,
    EMERGENCY_SILENT,
    EMERGENCY_CANCEL,
    EMERGENCY_START,
};
struct EmergencyRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C88;
    EmergencyRequestCode code;
};
struct EmergencyChannelNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C87;
    uint32_t code;
};
struct EmergencyNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C89;
    uint32_t code;
    uint16_t value;
    uint8_t flag;
    uint32_t word;
};
struct AlarmState : PersMessage {
    static constexpr uint16_t ID = 0x1C5D;
    uint32_t code;
};
struct AlarmEnable : PersMessage {
    static constexpr uint16_t ID = 0x1C5E;
    uint8_t enabled;
    uint32_t code;
};
struct AlarmRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D8F;
    uint32_t requestKind;
    uint32_t subKind;
    uint32_t words[2];
    uint32_t address;
    uint16_t values[2];
    uint16_t channel;
};

// --- Clock, status values, functions of the API and of ports

struct ClockTime {
    uint8_t hours;
    uint8_t minutes;
    uint8_t seconds;
};
struct ClockDate {
    uint8_t day;
    uint8_t month;  // from 1 on
    uint16_t year;  // from 2000 on
    uint32_t weekday;
};
struct ClockQuery : PersMessage {
    static constexpr uint16_t ID = 0x1D02;
    uint32_t repeats;
    uint32_t everySeconds;
};
struct ClockNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D03;
    ClockTime time;
    ClockDate date;
    uint32_t source;  // TimeSource
    uint8_t valid;
};
enum ClockPart : uint32_t { CLOCK_TIME, CLOCK_DATE, CLOCK_TIME_AND_DATE };
struct ClockSet : PersMessage {
    static constexpr uint16_t ID = 0x1D04;
    ClockPart part;
    ClockTime time;
    ClockDate date;
};
struct ClockSetAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1D05;
    uint8_t done;
};
struct ClockState : PersMessage {
    static constexpr uint16_t ID = 0x1D07;
    uint8_t enabled;
    uint8_t option;
};
struct TimeZoneNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D47;
    uint16_t zone;
    uint8_t zones;  // how many there are to choose from
    uint8_t valid;
    CountedText<33> name;
    uint8_t offset[5];
};
struct AvailabilityNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D09;
    uint32_t firstWord;
    uint32_t available;
    uint32_t defaultMode;
};
struct StatusQuery : PersMessage {
    static constexpr uint16_t ID = 0x1CE5;
    uint32_t value;
    uint32_t on;
};
struct MeasureControl : PersMessage {
    static constexpr uint16_t ID = 0x1CE7;
    uint32_t value;
    uint32_t off;
};
struct RecordControl : PersMessage {
    static constexpr uint16_t ID = 0x1D41;
    uint32_t operation;
};
struct InventoryQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C7C;
    uint32_t item;
};
struct InventoryText {
    uint8_t given;
    CountedText<32> text;
};
struct InventoryAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C7D;
    uint32_t item;
    InventoryText first;
    InventoryText second;
    uint32_t number;
};
struct PositionUpdates : PersMessage {
    static constexpr uint16_t ID = 0x1C73;
    uint32_t subject;
    uint32_t on;
};
struct PositionRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CFD;
    uint32_t subject;
    uint32_t value;
};
struct DmrRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CBE;
    uint32_t operation;
};
struct BluetoothRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D23;
    uint32_t operation;
    uint32_t device;
    CountedText<33> text;
};
struct HandsOver : PersMessage {  // an update waits for the user's word
    static constexpr uint16_t ID = 0x1D13;
    uint8_t asks;
    uint8_t updateReady;
};

struct PausableTimerNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D7F;
    uint32_t timer;
    uint8_t runs;
};
struct PausableTimerStatus : PersMessage {
    static constexpr uint16_t ID = 0x1D80;
    uint8_t count;
    struct {
        uint32_t timer;
        uint32_t durationMs;
        uint32_t remainingMs;
    } timers[6];
};
enum PausableTimerOperation : uint32_t { PTMR_START, PTMR_STOP, PTMR_RESTART, PTMR_PAUSE };
struct PausableTimerRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D81;
    uint32_t timer;
    PausableTimerOperation operation;
};

struct BoardTestNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D8D;
};

// To FS_CLIENT: activates or rolls back what came over the air.
struct OtapOperation : TaskMessageBody {
    static constexpr uint16_t ID = 0x1D14;
    uint32_t code;
};
static_assert(sizeof(OtapOperation) == 12);

// --- What PERS's modules tell in these messages, by the message's number:
//     pers_PostRequest1c80(requester, {.slot = slot, .progress = 4});

constexpr auto pers_PostRequest1c0c = pers_Post<ClockShown>;
constexpr auto pers_PostRequest1c11 = pers_PostFor<ChannelStatusAnswer>;
constexpr auto pers_PostRequest1c12 = pers_PostFor<ChannelInUse>;
constexpr auto pers_PostRequest1c14 = pers_PostFor<RequestLockFree>;
constexpr auto pers_PostRequest1c17 = pers_PostFor<SendOutcome>;
constexpr auto pers_PostRequest1c18 = pers_Post<TextSettings>;
constexpr auto pers_PostRequest1c1b = pers_Post<CallStored>;
constexpr auto pers_PostRequest1c1c = pers_PostFor<SlotName>;
constexpr auto pers_PostRequest1c1d = pers_PostFor<CallFlag>;
constexpr auto pers_PostRequest1c20 = pers_PostFor<CallPresentation>;
constexpr auto pers_PostRequest1c21 = pers_Post<TalkerName>;
constexpr auto pers_PostRequest1c22 = pers_Post<CallTimer>;
constexpr auto pers_PostRequest1c23 = pers_PostFor<OutputActionDelayed>;
constexpr auto pers_PostRequest1c25 = pers_Post<CallLevelAnswer>;
constexpr auto pers_PostRequest1c26 = pers_Post<GroupScanStatus>;
constexpr auto pers_PostRequest1c29 = pers_PostFor<ListItemDetail>;
constexpr auto pers_PostRequest1c2a = pers_Post<PowerIndication>;
constexpr auto pers_PostRequest1c2b = pers_Post<LastCallNotice>;
constexpr auto pers_PostRequest1c3d = pers_PostFor<DialAnswer>;
constexpr auto pers_PostRequest1c3f = pers_Post<DialServiceAnswer>;
constexpr auto pers_PostRequest1c42 = pers_Post<StatusReceived>;
constexpr auto pers_PostRequest1c46 = pers_Post<NetworkTexts>;
constexpr auto pers_PostRequest1c4a = pers_Post<DialRefusal>;
constexpr auto pers_PostRequest1c4b = pers_Post<ToneSendState>;
constexpr auto pers_PostRequest1c4c = pers_PostFor<ToneSendNotice>;
constexpr auto pers_PostRequest1c6a = pers_PostFor<ModeNotice>;
constexpr auto pers_PostRequest1c6c = pers_PostFor<ModeReady>;
constexpr auto pers_PostRequest1c71 = pers_Post<TransmitKey>;
constexpr auto pers_PostRequest1c72 = pers_PostFor<TransmitNotice>;
constexpr auto pers_PostRequest1c7b = pers_PostFor<SelectedItem>;
constexpr auto pers_PostRequest1c7f = pers_PostFor<ChannelName>;
constexpr auto pers_PostRequest1c80 = pers_PostFor<CallProgress>;
constexpr auto pers_PostRequest1c81 = pers_PostFor<ZoneName>;
constexpr auto pers_PostRequest1c85 = pers_Post<DialEnded>;
constexpr auto pers_PostRequest1c9c = pers_Post<OutputRequest>;
constexpr auto pers_PostTextRequest1c47 = pers_PostFor<TextNotice>;

// Some know more than their sender, or change with what PERS does.
void pers_PostRequest1c0f(Requester requester, JobNotice message);
void pers_PostRequest1c0fOwn(JobNotice message);
void pers_PostRequest1c13(Requester requester, const CallRecord& call);
void pers_PostRequest1c13Own(const CallRecord& call);
void pers_PostRequest1c40(const DialService* services, size_t count);
void pers_PostRequest1c70(Requester requester, TransmitKeyState message);
void pers_PostRequest1c6b(uint32_t modeIndex, uint32_t status, uint8_t detail);
void pers_PostRequest1c6bTo(uint8_t unit, uint32_t modeIndex, uint32_t status, uint8_t detail);
void pers_PostRequest1c82(NetworkDetails message);
void pers_PostRequest1c83(RadioStatus message);
void pers_PostRequest1c84(SelectionNotice message);
void pers_PostRequest1c86(NetworkState message);
void pers_PostRequest1ccb(TalkRouteNotice message);
void pers_SetActiveBearer(uint32_t bearer);  // filled by whoever switches bearers
uint32_t pers_ActiveBearer();
uint32_t pers_SelectedFeatures();  // of the last SelectionNotice

// The outcome of a job. One that ends a call lets the next one have the request lock.
void pers_PostResultNotice(JobNotice message);
void pers_PostResultNoticeFrom(Requester requester, JobNotice message);

// Who may show a call to the user: one module at a time.
bool pers_TryTakeRequestLock(uint32_t owner, uint8_t* out);
bool pers_HoldsRequestLock(uint32_t owner);
bool pers_IsRequestLockTaken();
void pers_SetLockReleaseCallback(void (*callback)(uint8_t unit));  // runs once

struct RequestCallbacks {  // each may be null
    void (*first)(uint32_t value);
    void (*second)(uint32_t value);
    void (*third)(uint32_t value);
};
void pers_RegisterRequestCallbacks(const RequestCallbacks* callbacks);
bool pers_RunRequestCallback(uint32_t value, uint32_t which);
uint32_t pers_RequestKindCode(uint32_t number);
void pers_CountRequest();
uint16_t pers_ReadRequestCount(bool clear);

// Finds the way to dial that a request asks for, and answers it.
void pers_DispatchRecord(const DialService* services, size_t count, uint32_t service,
                         uint8_t target, bool always);
void pers_AnswerHandler(const DialRequest& request, const DialService* services, size_t count);
void pers_PostAnswer(Requester requester, uint32_t result);
