// Messages of PERS: calls, who makes them and how they go.
#pragma once
#include "pers/interface/persMessage.h"
#include "storage/config/channelNumbers.h"

struct PartyRecord {  // somebody who calls or is called
    CountedText<99> name;
    uint32_t numberKind;
    uint32_t number;
    CountedText<33> address;
    CountedText<115> longAddress;
};

// A call as PERS tells of it. Several fields have values that only a trunked system uses:
// TrunkCategory in entryKind, TrunkPartyKind in lineType, TrunkDisplayFlags in flags.
enum CallType : uint32_t {
    CALL_TYPE_ORDINARY = 1,
    CALL_TYPE_DATA = 2,
    CALL_TYPE_EMERGENCY = 3,
    CALL_TYPE_GROUP = 4,
    CALL_TYPE_PRIORITY = 5,
    CALL_TYPE_BROADCAST = 6,        // of a trunked system; on a channel: CALL_TYPE_ALL
    CALL_TYPE_POSITION = 7,         // asks for one
    CALL_TYPE_SHORT_SERVICE = 8,    // a status, an alert or the like, to be sent on a DMR channel
    CALL_TYPE_INDIVIDUAL = 10,      // to the radio's own address
    CALL_TYPE_SECOND_ADDRESS = 11,  // to its other one
    CALL_TYPE_ALL = 12,
    CALL_TYPE_ALARM = 17,  // a status that says so
    CALL_TYPE_GROUP_EMERGENCY = 18,
};
enum CallStyle : uint32_t {  // how the user hears of it; added up
    CALL_STYLE_SILENT = 0x01,
    CALL_STYLE_HIDDEN = 0x02,
    CALL_STYLE_RINGS = 0x08,  // until somebody answers; else one tone
    CALL_STYLE_ANSWERED_BY_KEY = 0x10,
    CALL_STYLE_ANSWERED_AT_ONCE = 0x20,
    CALL_STYLE_SHOWS_PARTY = 0x40,
    CALL_STYLE_POPUP_WHEN_TAKEN = 0x80,
    CALL_STYLE_SECRET = 0x200,  // sent, though nothing may show it
};
enum CallRecordFlags : uint16_t {
    CALL_FLAG_DATA = 0x0001,
    CALL_FLAG_PRIORITY = 0x000E,  // three bits
    CALL_FLAG_URGENT = 0x0008,    // their value in an emergency
    CALL_FLAG_BROADCAST = 0x0010,
    CALL_FLAG_GROUP = 0x0020,
    CALL_FLAG_ALL = 0x0080,
    CALL_FLAG_JUST_HEARD = 0x4000,  // without a call
};
enum CallLine : uint32_t { CALL_LINE_PABX = 1, CALL_LINE_PSTN, CALL_LINE_PHONE = 7 };
enum CallSignalling : uint32_t {
    CALL_BY_NONE,
    CALL_BY_SELCALL,
    CALL_BY_TONES,
    CALL_BY_TONE_SEQUENCE,
    CALL_BY_P25,
    CALL_BY_DMR,
    CALL_BY_MDC1200,
};
enum StatusKind : uint32_t {  // what one radio signals to another without a conversation
    STATUS_KIND_NONE = 0,
    STATUS_KIND_MESSAGE = 2,
    STATUS_KIND_CHECK = 3,
    STATUS_KIND_MONITOR = 4,
    STATUS_KIND_ALERT = 5,
    STATUS_KIND_ALARM = 6,
    STATUS_KIND_REPLY = 7,  // a status that is asked for
    STATUS_KIND_STATUS = 8,
    STATUS_KIND_INHIBIT = 9,
    STATUS_KIND_UNINHIBIT = 10,
    STATUS_KIND_REQUEST = 11,
    STATUS_KIND_OTHER = 19,
    STATUS_KIND_MESSAGE_AGAIN = 20,  // these two: the reminder of one that hasn't been read
    STATUS_KIND_STATUS_AGAIN = 21,
};
struct CallRecord {
    uint32_t unused;
    uint32_t entryKind;
    uint32_t state;
    uint32_t style;     // CallStyle
    uint32_t callType;  // CallType
    uint32_t source;    // StatusKind; 0: a conversation
    uint32_t lineType;  // CallLine, of telephone calls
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
    ChannelEntry channel;
    uint32_t bearer;
    uint8_t emergency;
    uint32_t callClass;  // CallSignalling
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
    JOB_CONNECTED = 2,
    JOB_CHANNEL_STATE = 3,
    JOB_PRESENTED = 5,
    JOB_ANSWERED = 6,
    JOB_FAILED = 7,
};
enum JobCode : uint32_t {  // of calls on conventional channels
    JOB_NOT_STARTED = 0,
    JOB_CALL_ABORTED = 4,
    JOB_CALL_OVER = 5,
    JOB_CALL_TAKEN = 8,
    JOB_STATUS_SENT = 10,
    JOB_WAITS_FOR_CHANNEL = 17,
    JOB_NOT_SENT = 19,
    JOB_NO_REPEATER = 21,
    JOB_NOT_ALLOWED = 25,
    JOB_CANCELLED = 27,
    JOB_NOT_ANSWERED = 28,
    JOB_ACKNOWLEDGED = 29,
    JOB_CALL_NOT_REACHED = 30,
    JOB_STATUS_DELIVERED = 31,
    JOB_RECEIVER_FULL = 33,
    JOB_STILL_RINGS = 34,
    JOB_CALL_MISSED = 35,
};
struct JobResult {
    static constexpr uint32_t SECRET = 1;  // as value of a sent message: the display says nothing
    JobClass jobClass;
    uint32_t code;
    uint32_t value;
};
struct JobNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C0F;
    JobResult result;
    uint32_t value;
    uint8_t flag;
};
void pers_PostRequest1c0f(Requester requester, JobNotice message);
void pers_PostRequest1c0fOwn(JobNotice message);
// The same; an outcome that ends a call lets the next one have the request lock.
void pers_PostResultNotice(JobNotice message);
void pers_PostResultNoticeFrom(Requester requester, JobNotice message);

struct CallNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C13;
    CallRecord call;
    uint8_t shown = 1;
};
void pers_PostRequest1c13(Requester requester, const CallRecord& call);
void pers_PostRequest1c13Own(const CallRecord& call);

struct RequestLockFree : PersMessage {
    static constexpr uint16_t ID = 0x1C14;
    uint8_t value;
};
constexpr auto pers_PostRequest1c14 = pers_PostFor<RequestLockFree>;

enum CallControlOperation : uint32_t {
    CALL_CONTROL_ANSWER,
    CALL_CONTROL_END,
    CALL_CONTROL_CANCEL = 3,
    CALL_CONTROL_ALERT_SEEN,
    CALL_CONTROL_ALERT_PUT_ASIDE,
};
struct CallControl : PersMessage {
    static constexpr uint16_t ID = 0x1C15;
    uint32_t operation;  // CallControlOperation
    uint16_t value;
    uint8_t option;
};
enum StoredSendSubject : uint32_t { SEND_STORED_CALL = 1, SEND_PRESET = 2 };
enum StoredCallSource : uint32_t {
    CALL_OF_CHANNEL,
    CALL_OF_SIGNALLING,
    CALL_OF_PROFILE,  // these two: digits that go out as DTMF
    CALL_OF_PROFILE_ENDS,
    CALL_OF_NOTHING,
};
struct StoredSendRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C16;
    ChannelEntry channel;
    uint8_t option;
    StoredSendSubject subject;
    StoredCallSource source;
    uint8_t place;  // of the call in its list; or the preset's record
    uint8_t level;  // that the call carries, or CALL_LEVEL_NONE
    char text[100];
};
enum CallOutcome : uint32_t { CALL_DONE, CALL_FAILED, CALL_CANCELLED };
enum CallFailure : uint32_t {
    CALL_NO_REASON,
    CALL_BAD_SETTINGS,
    CALL_NO_CHANNEL,
    CALL_NO_ANSWER,
    CALL_SENDER_BUSY,
    CALL_NONE_TO_MAKE,
    CALL_MAY_NOT_TRANSMIT,
    CALL_STOPPED = 8,
    CALL_REFUSED,
    CALL_NOT_TRANSMITTED = 12,
    CALL_TO_NOBODY = 13,  // the directory's entry can't be called
};
enum SendRoute : uint32_t { SEND_ROUTE_NONE, SEND_ROUTE_CALL, SEND_ROUTE_TONES };
struct SendOutcome : PersMessage {
    static constexpr uint16_t ID = 0x1C17;
    CallOutcome outcome;
    CallFailure value;
    uint32_t route;  // SendRoute
};
constexpr auto pers_PostRequest1c17 = pers_PostFor<SendOutcome>;

// The user interface has PERS keep these two over a restart.
struct CallRecordStore : PersMessage {
    static constexpr uint16_t ID = 0x1C1A;
    CallRecord call;
};
struct LastCallStore : PersMessage {
    static constexpr uint16_t ID = 0x1C2C;
    LastCallRecord call;
};

struct PreemptNotice : PersMessage {  // the user's call waits for what the radio does to end
    static constexpr uint16_t ID = 0x1D3B;
    bool begins;
};
enum TalkProgressCode : uint32_t {  // how it goes when the user interrupts the talker
    TALK_NOT_NOW,
    TALK_INTERRUPTS,
    TALK_INTERRUPT_ASKED,  // of the system
    TALK_INTERRUPT_GRANTED,
    TALK_CHANNEL_FREE,
    TALK_INTERRUPT_NOT_OFFERED,  // by the site
    TALK_INTERRUPT_NOT_ALLOWED,
    TALK_INTERRUPT_FAILED,
    TALK_INTERRUPT_UNKNOWN,  // to this network
    TALK_CALL_ENDS,          // the held key counts for the next one
};
struct TalkProgress : PersMessage {  // on a trunked system
    static constexpr uint16_t ID = 0x1D5B;
    TalkProgressCode code;
};
struct StatusRead : PersMessage {  // by the user or, with another host, by a client of the API
    static constexpr uint16_t ID = 0x1D87;
    uint16_t status;
    uint32_t radioId;
};

struct CallStored : PersMessage {
    static constexpr uint16_t ID = 0x1C1B;
    CallRecord call;
};
constexpr auto pers_PostRequest1c1b = pers_Post<CallStored>;

struct SlotName : PersMessage {
    static constexpr uint16_t ID = 0x1C1C;
    NameRecord slot;
};
constexpr auto pers_PostRequest1c1c = pers_PostFor<SlotName>;

struct CallFlag : PersMessage {
    static constexpr uint16_t ID = 0x1C1D;
    uint8_t on;
};
constexpr auto pers_PostRequest1c1d = pers_PostFor<CallFlag>;

enum CallPresentationMode : uint32_t {
    SHOWN_AS_IDENTITY,
    SHOWN_AS_EMERGENCY,
    SHOWN_TO_NOBODY,
    SHOWN_AS_CALL,
    SHOWN_AS_EMERGENCY_CALL,
};
struct CallPresentation : PersMessage {  // who is talking, or has been overheard
    static constexpr uint16_t ID = 0x1C20;
    uint32_t shown;
    NameRecord caller;
    PartyRecord party;
    NameRecord slot;
    uint8_t options[2];
    uint32_t mode;       // CallPresentationMode
    uint8_t flag;        // an emergency
    uint32_t callClass;  // CallSignalling
    ChannelEntry channel;
};
constexpr auto pers_PostRequest1c20 = pers_PostFor<CallPresentation>;

struct TalkerName : PersMessage {
    static constexpr uint16_t ID = 0x1C21;
    uint8_t individual;
    uint8_t option;
    NameRecord talker;
};
constexpr auto pers_PostRequest1c21 = pers_Post<TalkerName>;

struct CallTimer : PersMessage {
    static constexpr uint16_t ID = 0x1C22;
    uint16_t seconds;
    uint8_t countsDown;
    uint8_t warning;
};
constexpr auto pers_PostRequest1c22 = pers_Post<CallTimer>;

struct CallLevelRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C24;
    ChannelEntry channel;
    uint8_t level;
};
struct CallLevelAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C25;
    uint8_t result;
};
constexpr auto pers_PostRequest1c25 = pers_Post<CallLevelAnswer>;

struct ListItemDetail : PersMessage {
    static constexpr uint16_t ID = 0x1C29;
    ChannelEntry channel;
    uint8_t slot;
    uint32_t detailKind;  // StoredCallSource, of a stored call
    uint8_t flags[2];
    uint16_t number;
    uint8_t options[2];
    uint32_t word;
    uint8_t result;
};
constexpr auto pers_PostRequest1c29 = pers_PostFor<ListItemDetail>;

struct LastCallNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C2B;
    LastCallRecord call;
};
constexpr auto pers_PostRequest1c2b = pers_Post<LastCallNotice>;

enum RequestedCallType : uint32_t {  // of DMR channels
    REQUESTED_NOTHING = 0,
    REQUESTED_AGAIN = 1,  // the last one, which has failed
    REQUESTED_CHECK = STATUS_KIND_CHECK,
    REQUESTED_MONITOR = STATUS_KIND_MONITOR,
    REQUESTED_ALERT = STATUS_KIND_ALERT,
    REQUESTED_ITS_STATUS = STATUS_KIND_REPLY,
    REQUESTED_STATUS = STATUS_KIND_STATUS,
    REQUESTED_INHIBIT = STATUS_KIND_INHIBIT,
    REQUESTED_UNINHIBIT = STATUS_KIND_UNINHIBIT,
    REQUESTED_CANCEL = 14,
    REQUESTED_SPEECH = 16,
    REQUESTED_OTHER_SPEECH,
    REQUESTED_CANCEL_TOO,
};
struct CallTypeEvent : PersMessage {
    static constexpr uint16_t ID = 0x1C49;
    uint32_t phase;
    uint32_t callType;
    uint32_t word;
    uint32_t value;
    ChannelEntry channel;
    uint16_t flag;
    CountedText<9> digits;
};
struct SelectedItem : PersMessage {
    static constexpr uint16_t ID = 0x1C7B;
    uint16_t item;
};
constexpr auto pers_PostRequest1c7b = pers_PostFor<SelectedItem>;

// Who may show a call to the user: one module at a time.
bool pers_TryTakeRequestLock(uint32_t owner, uint8_t* out);
bool pers_HoldsRequestLock(uint32_t owner);
bool pers_IsRequestLockTaken();
void pers_ReleaseRequestLock();  // for an end whose result doesn't do that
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
