// What others ask of the CP task, and its own timers.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/interface/persMessage.h"
#include "platform/osMsg.h"
#include "storage/config/channelNumbers.h"

struct DeviceObject;

enum CpMessage : uint16_t {  // without fields, or with the one byte of a TaskEvent
    // From the RF section.
    CP_MSG_SYNTHESIZER_UNLOCKED = 0x0801,
    CP_MSG_SYNTHESIZER_LOCKED = 0x0802,
    CP_MSG_TX_SENSE_ALARM = 0x0803,
    CP_MSG_TX_SENSE_ALARM_OVER = 0x0804,
    CP_MSG_BOARD_TEST = 0x0805,

    // To itself.
    CP_MSG_RF_STEP_DONE = 0x1000,
    CP_MSG_PATH_DELAY_OVER = 0x1003,  // which path
    CP_MSG_DEKEYED = 0x1005,
    CP_MSG_SUB_AUDIBLE_REQUEST = 0x1006,
    CP_MSG_SUB_AUDIBLE_STOP = 0x1007,
    CP_MSG_DATA_RX_HOLD = 0x1009,
    CP_MSG_DATA_TX_WATCHDOG = 0x100A,
    CP_MSG_SELCALL_EVALUATE = 0x1010,
    CP_MSG_SELCALL_END = 0x1011,
    CP_MSG_GATE_STOP = 0x1015,
    CP_MSG_QUALIFY_WAIT_OVER = 0x1016,
    CP_MSG_SCAN_RESUME_TIMER = 0x1017,
    CP_MSG_SCAN_PRIORITY_TIMER = 0x1018,
    CP_MSG_SCAN_DWELL_TIMER = 0x1019,
    CP_MSG_VOTE_CHECK_TIMER_A = 0x101A,
    CP_MSG_VOTE_HOLD_TIMER = 0x101B,
    CP_MSG_VOTE_STEP_TIMER = 0x101C,
    CP_MSG_VOTE_CHECK_TIMER_B = 0x101D,
    CP_MSG_SCAN_UNUSED = 0x101E,
    CP_MSG_VOTE_DECAY_TIMER = 0x101F,
    CP_MSG_VOTE_FORGET = 0x1020,
    CP_MSG_SCAN_TRACE_TIMER = 0x1021,
    CP_MSG_CHANNEL_ENTERED = 0x1029,
    CP_MSG_SELCALL_EVENT_TIMER = 0x102D,
    CP_MSG_DTMF_KEY_UP = 0x1030,
    CP_MSG_TONE_BURST_TIMER = 0x1052,
    CP_MSG_TONE_BURST_SENT = 0x1053,
    CP_MSG_DIAL_TONE_NEXT = 0x1054,
    CP_MSG_DIAL_TONE_CANCEL = 0x1055,
    CP_MSG_DIAL_TONE_GAP_OVER = 0x1056,
    CP_MSG_DIAL_TONE_HANG_OVER = 0x1057,
    CP_MSG_CALIBRATE = 0x105C,
    CP_MSG_LINK_PORT_EVENTS = 0x105D,
    CP_MSG_LINK_PORT_IDLE = 0x105F,

    // From PERS and others.
    CP_MSG_CHANNEL_DESELECT = 0x1801,
    CP_MSG_RESERVED_CHANNEL_REQUEST = 0x1803,  // taken and ignored
    CP_MSG_TX_ABORT_ALL = 0x1805,
    CP_MSG_DATA_STOP = 0x1815,  // 1: transmissions stay allowed
    CP_MSG_DATA_MODE = 0x1816,  // taken and ignored
    CP_MSG_DATA_RX_CHECK_ON = 0x181A,
    CP_MSG_DATA_RX_CHECK_OFF = 0x181B,
    CP_MSG_DATA_RX_HOLD_ON = 0x181C,
    CP_MSG_DATA_RX_HOLD_OFF = 0x181D,
    CP_MSG_SCAN_CALL_BEGINS = 0x1820,
    CP_MSG_SCAN_CALL_ENDS = 0x1821,
    CP_MSG_SCAN_END = 0x1824,
    CP_MSG_SCAN_DELETE = 0x1827,
    CP_MSG_SCAN_HOLD = 0x1828,
    CP_MSG_SCAN_RELEASE = 0x1829,
    CP_MSG_SCAN_RELEASE_NOW = 0x182A,
    CP_MSG_SCAN_SUSPEND = 0x182B,
    CP_MSG_SCAN_RESUME = 0x182C,
    CP_MSG_SCAN_FREE_CHANNEL = 0x182D,
    CP_MSG_ENTER_TEST_MODE = 0x1834,
    CP_MSG_TONE_BURST_GATE = 0x183C,  // 1: received audio may open
    CP_MSG_AUX_ROUTE_ON = 0x183D,
    CP_MSG_AUX_ROUTE_OFF = 0x183E,
    CP_MSG_DECODE_ROUTE_ON = 0x183F,
    CP_MSG_DECODE_ROUTE_OFF = 0x1840,
    CP_MSG_VOICE_DETECTOR_START = 0x1841,
    CP_MSG_VOICE_DETECTOR_STOP = 0x1842,
    CP_MSG_TONE_END = 0x1844,
    CP_MSG_TONE_ABORT = 0x1845,
    CP_MSG_VOICE_DETECTOR_REPORT = 0x1846,
    CP_MSG_VOICE_DETECTOR_REPEAT = 0x1848,
    CP_MSG_RESERVED_NOTICE = 0x1849,  // taken and ignored
    CP_MSG_STOP = 0x184D,             // 1: the radio is switched off
    CP_MSG_SECOND_SPEAKER = 0x1854,
    CP_MSG_TRUNK_CHANNEL_STATUS = 0x1857,  // 1: of the other kind
    CP_MSG_MODEM_BORROW = 0x185A,
    CP_MSG_MODEM_RETURN = 0x185B,

    // Which of its modes the CP task begins; 1: as a stored start mode wants it.
    CP_MSG_START_NORMAL = 0x1837,
    CP_MSG_START_RESTRICTED = 0x1838,
    CP_MSG_START_MPT = 0x1859,
};

struct TxInhibit : TaskMessageBody {
    static constexpr uint16_t ID = 0x1001;
    uint32_t path;  // 0: no longer
};

// Whether a channel is worth staying on, with what was heard.
struct ChannelVerdict : TaskMessageBody {
    uint32_t busy;    // a BusyState
    uint32_t signal;  // a SubSigResult
};
struct ChannelQualified : ChannelVerdict {
    static constexpr uint16_t ID = 0x1013;
};
struct ChannelNotQualified : ChannelVerdict {
    static constexpr uint16_t ID = 0x1014;
};

struct ChannelChangeRefused : TaskMessageBody {  // to a running scan
    static constexpr uint16_t ID = 0x1028;
    ChannelRefusal reason;
};

struct PrioritySample : TaskMessageBody {
    static constexpr uint16_t ID = 0x1076;
    uint32_t member;
    uint8_t squelchOpen;
    int32_t level;
    uint32_t thresholdKey;
};

// --- Channels and scanning. A list is a record of table scanList.

struct ChannelSelect : TaskMessageBody {
    static constexpr uint16_t ID = 0x1800;
    RadioChannel channel;
    uint8_t endPowerHold;
    uint8_t talkAround;
};

struct ScanStart : TaskMessageBody {
    static constexpr uint16_t ID = 0x1822;
    uint16_t list;
    ChannelEntry channel;               // the user's
    ChannelEntry talksOn = ENTRY_NONE;  // this member, until it hears somebody
};
struct ScanStartHold : TaskMessageBody {
    static constexpr uint16_t ID = 0x1823;
    uint16_t list;
    ChannelEntry channel, talksOn = ENTRY_NONE;
};
struct ScanTakeMember : TaskMessageBody {
    static constexpr uint16_t ID = 0x1825;
    ChannelEntry channel;
};
struct ScanTrace : TaskMessageBody {
    static constexpr uint16_t ID = 0x1855;
    uint32_t option;
    uint8_t enabled;
    uint32_t period;
    DeviceObject* output;
};

// --- Transmitting

enum TxRequestFlags : uint8_t {
    TX_REQUEST_REPORT = 0x80,
    TX_REQUEST_EMERGENCY = 0x40,
    TX_REQUEST_PATH = 0x3C,  // a path's number, shifted by two
};
constexpr uint8_t txRequest_PathFlags(unsigned path) { return static_cast<uint8_t>(path << 2); }

// What each request to transmit begins with. The answers carry its key.
struct TxRequestHead : TaskMessageBody {
    uint32_t txKind;
    uint8_t key;
    uint8_t flags;  // TxRequestFlags
};
struct TxRequest : TxRequestHead {  // speech
    static constexpr uint16_t ID = 0x1804;
};
struct TxCancel : TxRequestHead {
    static constexpr uint16_t ID = 0x1806;
};

enum SignallingItemKind : uint32_t {  // what is sent depends on the channel's signalling
    SIGNALLING_ITEM_IDENTITY,         // goes with an over (ANI)
    SIGNALLING_ITEM_REPLY,
    SIGNALLING_ITEM_SINGLE_TONE,
    SIGNALLING_ITEM_STORED_CALL,   // a record of table storedCall
    SIGNALLING_ITEM_DEFINED_CALL,  // of table callDefinition
    SIGNALLING_ITEM_EMERGENCY,
    SIGNALLING_ITEM_TEXT,          // the tones as they are sent
    SIGNALLING_ITEM_DIALLED_CALL,  // a text that must fit a call definition
    SIGNALLING_ITEM_LIVE_TONES,    // as ToneDigit asks for them
    SIGNALLING_ITEM_OWN_ADDRESS,
    SIGNALLING_ITEM_SPEECH,          // behind a tone burst, on any channel
    SIGNALLING_ITEM_CALL_TYPE,       // DMR: of the type in lastWord, to the unit in word
    SIGNALLING_ITEM_PARTNER,         // DMR: PTT calls the unit in word
    SIGNALLING_ITEM_GATEWAY_DIGITS,  // DMR: a telephone call to the number in text
    SIGNALLING_ITEM_GATEWAY_RELEASE,
};
enum SignallingOption : uint16_t {
    SIGNALLING_WITHOUT_AUDIO_PATH = 0x8000,
    SIGNALLING_WITHOUT_LEAD = 0x4000,
    SIGNALLING_WITHOUT_PREAMBLE = 0x2000,
    SIGNALLING_TONE_BURST = 0x0E00,  // which one: sibt_ModeOf
};
struct SignallingItem {
    SignallingItemKind itemKind;
    uint16_t record;
    uint32_t word;
    const char* text;  // null: none
    uint8_t number;    // of so many digits
    uint8_t digits;
    uint16_t options;  // SignallingOption
    uint32_t lastWord;
};
struct TxSignallingRequest : TxRequestHead {
    static constexpr uint16_t ID = 0x1809;
    SignallingItem item;
};

enum DataKind : uint32_t {  // all but frames only on DMR channels
    DATA_FRAME,
    DATA_TIMED,
    DATA_STATUS,
    DATA_DATAGRAM_B,  // to the second port of the DMR profile
    DATA_DATAGRAM_A,
};
struct DataSendBlock {  // what it points to stays until the request has its last answer
    DataKind dataKind;
    const uint8_t* message;  // a short message, sent in blocks; null: none
    uint8_t messageSize;
    const uint8_t* bytes;  // else: sent as they are
    uint16_t size;
    uint16_t status;
    uint16_t leadMs;
    uint16_t tailMs;
    bool portFollows;  // with all that waits there
    bool withChecksum;
    bool waitsElsewhere;  // for its turn: refused while others transmit or have DMR data to send
    // On DMR channels.
    uint32_t destination;
    bool group;
    bool confirmed;
    bool isAnswer;       // whoever has asked listens: it goes out at once, without preambles
    bool yieldsToCalls;  // refused until nobody may be answered any more
    bool isForHelp;      // the place of somebody in need, who waits for no more than a pause
    bool isSentOnce;     // else it waits for others' speech; a datagram also if that covers it
    bool altPreamble;
};
struct TxDataRequest : TxRequestHead {
    static constexpr uint16_t ID = 0x180A;
    DataSendBlock block;
};

enum ToneSendMode : uint32_t { TONE_SEND_TEXT, TONE_SEND_LIVE, TONE_SEND_STORED };
enum ToneSendPart : uint32_t { TONE_PART_CONNECT, TONE_PART_NUMBER, TONE_PART_DISCONNECT };
struct ToneSendBlock {
    ToneSendMode mode;
    ToneSendPart part;  // of the stored digits
    uint32_t target;    // in table dtmfStatus
    const char* text;
    uint16_t options;  // SignallingOption
};
struct TxToneRequest : TxRequestHead {
    static constexpr uint16_t ID = 0x180B;
    ToneSendBlock block;
};

struct SelcallRequest : TaskMessageBody {
    static constexpr uint16_t ID = 0x180C;
    const char* text;
};
struct TxPowerChoice : TaskMessageBody {
    static constexpr uint16_t ID = 0x180D;
    uint32_t level;  // 0 to 5; 7: the channel's own
    uint8_t chosen;
};

// --- Signalling

struct DmrFlags : TaskMessageBody {
    static constexpr uint16_t ID = 0x1802;
    uint8_t emergency;
    uint8_t isShown;  // 0: silent, nobody near the radio may notice it
};

// Sub-audible signalling set by hand; 0: off.
struct ReceiveCtcss : TaskMessageBody {
    static constexpr uint16_t ID = 0x180E;
    uint32_t code;
};
struct TransmitCtcss : TaskMessageBody {
    static constexpr uint16_t ID = 0x180F;
    uint32_t code;
};
struct ReceiveDcs : TaskMessageBody {
    static constexpr uint16_t ID = 0x1811;
    uint32_t code;
};
struct TransmitDcs : TaskMessageBody {
    static constexpr uint16_t ID = 0x1812;
    uint32_t code;
};
struct SubAudiblePreset : TaskMessageBody {
    static constexpr uint16_t ID = 0x184A;
    uint16_t preset;
    ChannelEntry entry;
};
struct SubAudibleQuery : TaskMessageBody {  // answered with SubAudibleState
    static constexpr uint16_t ID = 0x184B;
    uint32_t senderUnit;
    uint32_t senderHost;
    ChannelEntry entry;
    uint8_t flag;
};
struct SubAudibleCodesQuery : TaskMessageBody {  // answered with SubAudibleCodes
    static constexpr uint16_t ID = 0x184C;
    uint32_t senderUnit;
    uint32_t senderHost;
    ChannelEntry channel;
};

struct DigitCollection : TaskMessageBody {
    static constexpr uint16_t ID = 0x1810;
    uint32_t toneMs;
    uint32_t digits;  // 0: no longer
};
struct SelcallText : TaskMessageBody {
    static constexpr uint16_t ID = 0x1814;
    uint8_t used;
    const char* text;
};
struct ToneDigit : TaskMessageBody {  // plays until CP_MSG_TONE_END
    static constexpr uint16_t ID = 0x1843;
    uint8_t digit;
};

// --- Data

struct DataPort : TaskMessageBody {  // starts the data link
    static constexpr uint16_t ID = 0x1817;
    DeviceObject* device;  // whose bytes it may send; null: nobody's
};
struct DataHeaderOptions : TaskMessageBody {
    static constexpr uint16_t ID = 0x1819;
    uint8_t withHeader;
    uint8_t secondSync;
};
struct ModemRoute : TaskMessageBody {
    static constexpr uint16_t ID = 0x181E;
    uint32_t route;
};

struct LinkPortOpen : TaskMessageBody {
    static constexpr uint16_t ID = 0x184E;
    uint16_t record;  // of table dataLink
    uint32_t tag;
};
struct LinkPortWrite : TaskMessageBody {
    static constexpr uint16_t ID = 0x1850;
    uint32_t port;
    uint16_t size;
    uint8_t data[128];
};
struct LinkPortAttach : TaskMessageBody {
    static constexpr uint16_t ID = 0x1851;
    uint32_t port;
};
struct LinkPortClose : TaskMessageBody {
    static constexpr uint16_t ID = 0x1852;
    uint32_t port;
};
enum LinkControl : uint32_t { LINK_CONTROL_CHANNEL = ')', LINK_CONTROL_KEY = '+' };
struct LinkPortEscape : TaskMessageBody {
    static constexpr uint16_t ID = 0x1853;
    LinkControl control;
    bool on;
    uint32_t port;
};

// --- Audio

enum AudioSource : uint32_t {  // the higher one wins; a silent one wins by being quiet
    AUDIO_SERIAL_REQUEST = 5,
    AUDIO_SERIAL_SILENCE = 6,
    AUDIO_DISABLED = 11,
    AUDIO_EMERGENCY_SILENCE = 15,
};
struct AudioInhibit : TaskMessageBody {
    static constexpr uint16_t ID = 0x182E;
    AudioSource source;
    uint32_t on;
};
struct AudioRequest : TaskMessageBody {
    static constexpr uint16_t ID = 0x182F;
    AudioSource source;
    uint32_t on;
};

// The speaker of a unit, whatever it demands.
struct SpeakerForceOff : PersMessage {
    static constexpr uint16_t ID = 0x1830;
    uint8_t forced;
};
struct SpeakerForceOn : PersMessage {
    static constexpr uint16_t ID = 0x1831;
    uint8_t forced;
};

enum SpeakerLevelKind : uint32_t { LEVEL_OF_USER, LEVEL_HELD, LEVEL_RESTORED };
struct SpeakerLevel : TaskMessageBody {
    static constexpr uint16_t ID = 0x1832;
    uint8_t level;
    uint8_t unitMark;  // 255: the radio's own level; 223: another unit's
    SpeakerLevelKind levelKind;
};

struct TalkSourceInUse : TaskMessageBody {
    static constexpr uint16_t ID = 0x183B;
    uint32_t source;  // 3: none
    uint32_t bearer;
    uint8_t overBluetooth;
};

struct VoiceDetectorLevel : TaskMessageBody {
    static constexpr uint16_t ID = 0x1847;
    uint16_t level;
};
struct ForwardTexts : TaskMessageBody {  // that are embedded in speech
    static constexpr uint16_t ID = 0x1833;
    uint32_t on;
};

// Units tell of themselves and of the audio channels they want open.
struct AudioChannelState : PersMessage {
    static constexpr uint16_t ID = 0x1061;
    uint32_t channel;
    uint8_t on;
    uint8_t awaitsAnswer;
};
struct AudioChannelAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1CC8;
    uint32_t channel;
};
struct AudioUnitPresent : PersMessage {
    static constexpr uint16_t ID = 0x1CC9;
};
