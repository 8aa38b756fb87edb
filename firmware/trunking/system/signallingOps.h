// What a trunked signalling (MPT1327, DMR tier III, an outside bearer) offers to the call manager:
// three tables of operations, the records that they take, and the events that it answers with.
// The operations are called in PERS, and queue the work for the signalling's own task.
#pragma once
#include <cstddef>
#include <span>

#include "gps/receiver/gpsFix.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/trunkAddress.h"

// --- The other party

enum TrunkForm : uint32_t {
    TRUNK_FORM_NONE,
    TRUNK_FORM_ADDRESS,
    TRUNK_FORM_UNNAMED,  // an address that isn't to be shown
    TRUNK_FORM_PSTN,
    TRUNK_FORM_EXTENSION,
    TRUNK_FORM_PABX,
    TRUNK_FORM_IP,
    TRUNK_FORM_ANONYMOUS,  // a call that was joined late
};

struct TrunkIpAddress {
    bool isV6;
    uint8_t octets[16];  // else the first four
};

struct TrunkAddressBlock {  // the form says which members count
    TrunkForm form;
    TrunkAddress address;
    uint8_t digitCount;   // PSTN, PABX: without the 0 that was dialled first
    uint8_t digits[46];   // two in a byte, the first in the high half
    uint8_t digitFormat;  // how many of them are the dialling prefix: 0 or 2
    uint16_t extension;
    uint8_t exchange;
    TrunkIpAddress ip;

    constexpr uint8_t digit(size_t index) const {
        return index % 2 == 0 ? digits[index / 2] >> 4 : digits[index / 2] & 0xF;
    }
};
constexpr TrunkAddressBlock trunkAddr_Block(TrunkAddress address) {
    return {.form = TRUNK_FORM_ADDRESS, .address = address};
}

enum TrunkFlags : uint16_t {  // the bits of every `callFlags`
    TRUNK_FLAG_PRIORITY = 0x0003,
    TRUNK_FLAG_KEYED = 0x0004,             // the PTT key that set the call up is still down
    TRUNK_FLAG_DURING_EMERGENCY = 0x0008,  // of a report
    TRUNK_FLAG_STEALTH = 0x0010,           // an emergency that the hook doesn't end
    TRUNK_FLAG_GUARDED = 0x0020,           // ambient listening
    TRUNK_FLAG_GROUP = 0x0040,
    TRUNK_FLAG_ALL = 0x0080,
    TRUNK_FLAG_BROADCAST = 0x0100,  // with GROUP
    TRUNK_FLAG_DATA_OPTION = 0x0200,
    TRUNK_FLAG_INCLUDE = 0x0400,
    TRUNK_FLAG_ALERT_LEVEL = 0x1800,  // of what is received: sounds the outside alert
    TRUNK_FLAG_EMERGENCY = 0x2000,
    TRUNK_FLAG_LATE_ENTRY = 0x4000,
    TRUNK_FLAG_URGENT = 0x8000,
};

// --- Data

enum TrunkDataType : uint32_t {
    TRUNK_DATA_BITS = 0,
    TRUNK_DATA_DIGITS = 1,
    TRUNK_DATA_TEXT_5 = 2,  // bits a character
    TRUNK_DATA_TEXT_7 = 3,
    TRUNK_DATA_TEXT_8 = 4,
    TRUNK_DATA_TEXT_16 = 5,
    TRUNK_DATA_BINARY = 6,
    TRUNK_DATA_NMEA = 7,
    TRUNK_DATA_GROUP_LIST = 8,
    TRUNK_DATA_IP_ADDRESS = 9,
    TRUNK_DATA_ADDRESSES = 10,
    TRUNK_DATA_POSITION_COARSE = 11,
    TRUNK_DATA_SPEECH_A1 = 12,  // positions that came beside speech, each in two parts
    TRUNK_DATA_SPEECH_A2 = 13,
    TRUNK_DATA_SPEECH_B1 = 14,
    TRUNK_DATA_SPEECH_B2 = 15,
    TRUNK_DATA_POSITION_ALTITUDE = 16,
    TRUNK_DATA_SPEECH_C1 = 17,
    TRUNK_DATA_SPEECH_C2 = 18,
    TRUNK_DATA_BOARD_NAME = 20,
    TRUNK_DATA_VERSION_TEXT = 21,
    TRUNK_DATA_DATABASE_NUMBER = 22,
    TRUNK_DATA_ALIAS = 23,
    TRUNK_DATA_VERSION = 24,
    TRUNK_DATA_RF_STATUS = 25,
    TRUNK_DATA_NAMED_ADDRESS = 27,
    TRUNK_DATA_SPEECH_GPS_INFO = 28,
    TRUNK_DATA_LOCATION = 29,  // of the location protocol
    TRUNK_DATA_POSITION_FINE = 30,
    TRUNK_DATA_UNKNOWN = 31,
};

struct TrunkDataBlock {
    TrunkDataType dataType;
    uint8_t data[200];
    uint16_t dataLength;
    uint8_t dataLastBits;  // that count in its last byte
};

// --- Reports

struct RadioSnapshot {  // the radio's state, as a report to the dispatcher tells it
    uint64_t timeMs;
    bool emergencyCall;
    uint8_t reportByte;
    uint8_t signalLevel;  // dBm + 120, 0 to 63
    uint8_t statusSubState;
    uint16_t channelValue;
    uint8_t managerValues[2];
    uint16_t lastSystem;
    uint16_t lastChannel;
    uint32_t identity[9];
    uint8_t version[3];
    uint8_t triggerValue;
    uint16_t errorRate;
    uint16_t average;
    uint16_t homePosition;
    uint32_t reportNumber;  // that was dialled; else 0
};

struct ReportBlock {
    PositionFix fix;
    RadioSnapshot snapshot;
};

enum ReportClass : uint32_t {  // of a report over an outside bearer
    CLASS_HISTORY,
    CLASS_ANSWER,
    CLASS_TRIGGERED,
    CLASS_OWN_WISH,
};

struct TrunkReport {
    // A TrunkDataType of positions; any other: as the personality says. Over an outside bearer a
    // ReportClass.
    uint32_t reportKind;
    PositionBlock reportSummary;
    RadioSnapshot reportSnapshot;
    bool alarm;
    uint8_t reportFixFlag;
    uint64_t reportTime;  // of the fix, in ms
};

// --- The arguments of table A. With `priorityIndicator` the radio's position goes along.

enum TrunkExtension : uint8_t {  // `displayFlagsA`
    TRUNK_EXTENSION_DIGIT = 0x3F,
    TRUNK_EXTENSION_ON = 0x40,
};

struct CallSetupRequest {
    TrunkAddressBlock calledAddress;
    uint16_t callFlags;
    uint8_t displayFlagsA;
    bool priorityIndicator;
};

struct ShortDataRequest {  // also what has been received: the address is then the sender's
    TrunkAddressBlock calledAddress;
    uint16_t callFlags;
    TrunkDataBlock dataBlock;
    uint32_t senderValue;  // 0 when sending
    bool priorityIndicator;
};

struct TwoPartyRequest {
    TrunkAddressBlock calledAddress;
    uint16_t callFlags;
    TrunkAddressBlock secondAddress;
    uint32_t secondAddressValid;
    uint8_t secondAddressTag;
};

struct AddressedDataRequest {  // asks a unit for data
    TrunkAddress address;
    TrunkDataType dataType;
    bool priorityIndicator;
};

struct StatusRequest {
    TrunkAddressBlock calledAddress;
    uint16_t callFlags;
    uint8_t statusNumber;
    bool priorityIndicator;
    uint32_t statusWord;  // the bearer
    char statusText[16];
    uint32_t statusClass;
};

struct StoredAddressRequest {  // "call me back", or its cancellation
    TrunkAddress address;
    uint32_t useDialledAddress;
    bool priorityIndicator;
    uint32_t statusWord;  // the bearer
};

struct ValueDataRequest {  // group lists, and other supplementary services
    TrunkAddressBlock calledAddress;
    uint32_t dataWord;  // which service
    TrunkDataBlock dataBlock;
    bool priorityIndicator;
};

enum DiversionOptions : uint8_t {
    DIVERT_OWN = 0x01,  // the request names no third party
    DIVERT_SPEECH = 0x02,
    DIVERT_DATA = 0x04,
    DIVERT_TEXTS = 0x08,
    DIVERT_STATUSES = 0x10,
    DIVERT_KINDS = 0x1E,
    DIVERT_DIAL_CODES = 0x80,  // only in the start record
};
struct ServiceRequest {  // sets or cancels a diversion
    bool noAddress;      // cancels
    uint8_t serviceOptions;
    TrunkAddress thirdAddress;
    TrunkAddressBlock calledAddress;
    uint16_t callFlags;
};

struct SettingRequest {  // holds the radio on one channel, or lets it hunt again
    bool cleared;
    uint16_t settingValue;
};

struct GasCallRequest {  // carries a report
    TrunkAddressBlock calledAddress;
    uint16_t callFlags;
    TrunkReport report;
    uint32_t statusWord;
};

struct BlockRequest {  // binds an IP address to the radio, or lets it go
    uint8_t option;
    TrunkIpAddress ip;
};
enum BlockResult : uint8_t { BLOCK_FAILED, BLOCK_DONE, BLOCK_INTERRUPTED };

struct TerminalAddressForm {
    uint8_t fieldA;
    uint8_t fieldB;
    uint8_t value6;
    uint16_t value16;
    uint8_t count;  // bits in the last byte
};
struct TerminalDataRequest {  // during a call
    TrunkAddress address;
    uint32_t form;
    bool toGroup;  // of a DMR call; else to one of those in it
    uint32_t sizeClass;
    TerminalAddressForm addressForm;
    uint16_t dataLength;
    uint8_t* data;  // from osHeap_; the signalling frees it
};

constexpr size_t TRUNK_GROUP_SET_SIZE = 16;
struct GroupSetAddresses {
    uint32_t values[TRUNK_GROUP_SET_SIZE];  // 0: none
};

enum TrunkKey : uint32_t { TRUNK_KEY_DOWN, TRUNK_KEY_UP };

// --- Table A: requests. An operation that the signalling doesn't offer is null.

struct SignallingOps {
    void (*call)(const CallSetupRequest& request);
    void (*callWithOption)(const CallSetupRequest& request);  // a data call
    void (*incomingBusy)(bool isFree);  // busy: the user answers; free: he declines
    void (*clear)();                    // the user ends the call or request
    void (*terminalData)(const TerminalDataRequest& request);  // in a call
    void (*shortData)(const ShortDataRequest& request);
    void (*twoPartyCall)(const TwoPartyRequest& request);  // a status that names a second party
    void (*addressedData)(const AddressedDataRequest& request);  // polls a unit
    void (*status)(const StatusRequest& request);
    void (*storedAddress)(const StoredAddressRequest& request);  // "call me back"
    void (*dataWithValue)(const ValueDataRequest& request);      // a supplementary service
    void (*serviceRequest)(const ServiceRequest& request);       // a diversion
    void (*serviceOptions)(uint8_t options);                     // cancels diversions to this radio
    void (*setting)(const SettingRequest& request);  // which channel the radio is held on
    void (*serviceFlag)(bool on, uint8_t bits);      // bars messages (1) or calls (2)
    void (*serviceMode)(uint8_t mode);               // 0: calls ring; 1: they queue; 2: no inbox
    void (*indicationFlags)(uint8_t bits);  // no room for a caller (1) or text (2); no texts (4)
    void (*modeFlag)(uint32_t flag);        // 0: the inbox also tells its mode
    void (*key)(TrunkKey key);
    void (*clearOther)();  // the call's time is up
    void (*dtmfKeyDown)(uint8_t character);
    void (*dtmfKeyUp)();
    void (*reportValue)(const char* alias);             // the radio's alias for others
    void (*gasRequest)(const GasCallRequest& request);  // a report to the dispatcher
    void (*blockRequest)(const BlockRequest& request);  // binds an IP address
    void (*query)();                                    // asks the talker to give way
    void (*pair)(bool first, bool second);  // the call's two options of transmit permission
    bool (*checkAddress)(uint8_t status);   // true: the system keeps this status for itself
    void (*notice)(const GroupSetAddresses& groups);  // the groups that are followed
    void (*groupChosen)(TrunkAddress group);          // perhaps again, after its call was left
};

// --- Table B: what short data says about positions

enum TrunkDataClass : uint32_t {
    TRUNK_CLASS_NOT_FOR_THIS,  // about positions, but no question to this radio
    TRUNK_CLASS_ASKS_POSITION,
    TRUNK_CLASS_ASKS_ALARM,
    TRUNK_CLASS_SETS_MODE,  // of the reports
    TRUNK_CLASS_OTHER,
};
struct ReportTarget {
    bool flag;
    TrunkAddress address;
};
constexpr size_t TRUNK_POSITION_MESSAGE_SIZE = 14;

struct SignallingQueryOps {
    TrunkDataClass (*classifyPayload)(std::span<const uint8_t> payload, uint32_t size,
                                      bool withAddress);
    TrunkDataClass (*classifyBlock)(const TrunkDataBlock& block);
    ReportTarget (*blockSender)(const TrunkDataBlock& block);
    ReportTarget (*payloadSender)(std::span<const uint8_t> payload);
    // These two: without a report, they say that there is no position.
    TrunkDataBlock (*buildReport)(const ReportBlock* report, uint32_t type);
    size_t (*buildMessage)(const ReportBlock* report, bool alarm, bool withAddress,
                           uint8_t (&message)[TRUNK_POSITION_MESSAGE_SIZE]);  // its size
    void (*publishStatus)(const RadioSnapshot& snapshot);
};

// --- Table C: lists of talk groups (GAS)

enum GasKind : uint32_t {
    GAS_SET_GROUPS = 0,  // from the system
    GAS_ASKS_LIST = 1,   // from the system
    GAS_GROUP_LIST = 2,
    GAS_NAMED_GROUP = 3,  // from the system
    GAS_REGISTRATION_LIST = 4,
    GAS_INVALID = 7,
};
constexpr size_t GAS_MOST_GROUPS = 32;
constexpr uint8_t GAS_NO_TAG = 255;
struct GasItem {
    TrunkAddress address;
    uint8_t tag;  // its place in the group set
};
struct GasRequest {
    GasKind gasKind;
    bool flag;     // the group set is replaced, not added to
    bool lowFlag;  // DMR: bit 0 of the type
    uint8_t count;
    uint8_t start;                   // of the groups asked for
    GasItem items[GAS_MOST_GROUPS];  // a named group is the first
    bool wideName;                   // in 16-bit characters
    uint8_t name[44];                // ends with a zero character
};

struct SignallingGasOps {
    bool (*decode)(const TrunkDataBlock& block, GasRequest* out);
    bool (*encode)(const GasRequest& request, TrunkDataBlock* out);
    void (*list)(const TrunkDataBlock& encoded);
    uint8_t (*capacity)();  // in groups
    bool gasAllowed;
};

// --- Who has the radio first

enum TrunkPriority : uint32_t {  // the larger is more urgent
    TRUNK_PRIORITY_NONE = 0,
    TRUNK_PRIORITY_TERMINAL_DMR_CALL = 2,
    TRUNK_PRIORITY_PACKETS = 4,  // the call to a DMR system's gateway
    TRUNK_PRIORITY_BLOCK = 5,
    TRUNK_PRIORITY_ALARM_REPORT = 6,
    TRUNK_PRIORITY_TERMINAL_SERVICE = 7,
    TRUNK_PRIORITY_TERMINAL_POLL = 8,
    TRUNK_PRIORITY_TERMINAL_DATA = 9,
    TRUNK_PRIORITY_TERMINAL_GAS = 10,
    TRUNK_PRIORITY_TERMINAL_STATUS = 11,
    TRUNK_PRIORITY_AUTO_STATUS = 12,
    TRUNK_PRIORITY_POSITION = 13,
    TRUNK_PRIORITY_GROUP_LIST = 14,
    TRUNK_PRIORITY_OWN_RANGE_STATUS = 15,
    TRUNK_PRIORITY_API_MESSAGE = 16,
    TRUNK_PRIORITY_LAST_UNSEEN = 17,  // up to here the user is told nothing of the request
    TRUNK_PRIORITY_TERMINAL_CALL = 18,
    TRUNK_PRIORITY_INCOMING_DATA_CALL = 19,
    TRUNK_PRIORITY_HOME_ASSIGNMENT = 20,
    TRUNK_PRIORITY_IDLE_BEARER_SWITCH = 21,
    TRUNK_PRIORITY_LABEL = 22,
    TRUNK_PRIORITY_CALL_BACK = 23,
    TRUNK_PRIORITY_STATUS = 24,
    TRUNK_PRIORITY_DIVERSION = 25,
    TRUNK_PRIORITY_REQUESTED_REPORT = 26,
    TRUNK_PRIORITY_TEXT = 27,
    TRUNK_PRIORITY_TWO_PARTY = 28,
    TRUNK_PRIORITY_CALL = 29,
    TRUNK_PRIORITY_INCOMING_CALL = 30,
    TRUNK_PRIORITY_URGENT_CALL = 32,
    TRUNK_PRIORITY_EMERGENCY_CALL = 33,
    TRUNK_PRIORITY_EMERGENCY_STATUS = 34,
    TRUNK_PRIORITY_BEARER_SWITCH = 35,
    TRUNK_PRIORITY_ARRIVING_CALL = 36,
};

// --- What happens to a call or request

enum TrunkEvent : uint32_t {
    TRUNK_EVENT_INCOMING,  // one is about to be indicated
    TRUNK_EVENT_SETUP,     // the request has gone to the system
    TRUNK_EVENT_QUEUED,
    TRUNK_EVENT_RINGING,
    TRUNK_EVENT_CONNECTED,
    TRUNK_EVENT_CHANNEL_CHANGED,
    TRUNK_EVENT_ON_CHANNEL,
    TRUNK_EVENT_MAY_TALK,  // on the channel, and a PTT key that is held counts
    // All of the following end it.
    TRUNK_EVENT_FAILED,
    TRUNK_EVENT_UNOBTAINABLE,
    TRUNK_EVENT_CANCELLED,
    TRUNK_EVENT_BUSY,         // the called party
    TRUNK_EVENT_UNAVAILABLE,  // the system has no room for it
    TRUNK_EVENT_DIVERTED,     // the request goes out again, to another party
    TRUNK_EVENT_CLEARED,
    TRUNK_EVENT_OUTRANKED,  // by a call that follows
    TRUNK_EVENT_NO_SERVICE,
    TRUNK_EVENT_DATA_SENT,
    TRUNK_EVENT_STATUS_SENT,
    TRUNK_EVENT_WILL_CALL_BACK,
    TRUNK_EVENT_DIVERSION_SET,
    TRUNK_EVENT_DIVERSION_CANCELLED,
    TRUNK_EVENT_INCOMING_DIVERSIONS_CANCELLED,
    TRUNK_EVENT_NOT_SUPPORTED,
    TRUNK_EVENT_EMERGENCY_OVER,  // only within the call manager
};

// --- Start and stop

enum TrunkSignalling : uint32_t { TRUNK_SIGNALLING_DMR, TRUNK_SIGNALLING_MPT };

enum SignallingStartKind : uint32_t { SIGNALLING_STARTS_AGAIN, SIGNALLING_FIRST_START };
struct SignallingStartParams {  // both sides get them; the one that isn't meant stays stopped
    SignallingStartKind startKind;
    uint8_t systemIndex;
    TrunkSignalling signalling;
    uint32_t startOption;
    uint8_t huntBits;   // as for serviceFlag
    uint8_t huntMode;   // as for serviceMode
    uint8_t huntFlags;  // as for indicationFlags
};

enum SignallingFlags : uint16_t {
    SIGNALLING_HAS_REPORTS = 0x02,
    SIGNALLING_HAS_CALL_DATA = 0x10,  // of a data terminal
};
enum MissingServices : uint32_t {
    MISSING_GUARDED_CALLS = 1,
    MISSING_SERVICE_1 = 2,  // speech privacy
    MISSING_SERVICE_2 = 4,  // the scrambler
    MISSING_SERVICE_3 = 8,  // hands-free keying
};
enum SignallingStop : uint32_t {
    SIGNALLING_STOP,
    SIGNALLING_STOP_FOR_AIR,     // an outside bearer gives the calls back to the radio's own
    SIGNALLING_STOP_FOR_BEARER,  // and the other way
    // The site that is in reach speaks the other protocol. The request that nobody has answered is
    // left without a word: the call manager makes it again there.
    SIGNALLING_STOP_FOR_OTHER,
};

enum DataLimitUnit : uint32_t { LIMIT_IN_BITS, LIMIT_IN_CHARACTERS };
struct CallMgrStartRecord {
    uint16_t flags;       // SignallingFlags
    bool traceDirection;  // these four: bits 4, 0, 5 and any other of the system's option word
    bool optionBit0;
    bool positionSource;
    bool traceDump;
    bool statusCallBack;
    uint8_t dialServiceB1;  // either: DTMF can be dialled in a call
    uint8_t dialServiceB2;
    bool optionCalls;
    uint32_t rawDataLimit;  // bits
    uint32_t dataLimit;
    DataLimitUnit dataCoding;
    uint8_t maxStatus;
    uint8_t reservedStatusA;  // "call me back"
    uint8_t reservedStatusB;
    uint8_t diversionOptions;  // DiversionOptions
    bool callControlCapable;   // this is an outside bearer
    uint32_t missingServices;
    bool rangeFlag;
    uint8_t rangeLow;
    uint8_t rangeHigh;
    const SignallingOps* opsA;
    const SignallingQueryOps* opsB;  // these two may be null
    const SignallingGasOps* opsC;
    void (*notifier)(SignallingStop reason);  // stop, then callMgr_PostStopConfirm
};

// Sets the four members that come from a system's option word.
void callMgr_SetOptionWord(CallMgrStartRecord* record, uint32_t optionWord);

// From any task.
void callMgr_PostStartRecord(const CallMgrStartRecord& record);
void callMgr_PostStopConfirm();
// A hunt has found its system on a channel of the other trunk mode.
void callMgr_SwitchSignalling(TrunkMode mode);

struct SignallingClient {  // the call manager; they run in PERS
    void (*started)(const CallMgrStartRecord& record);
    void (*stopped)();
    void (*switchSignalling)(TrunkMode mode);
};
void signalling_SetClient(const SignallingClient* client);
