// What passes between conventional DMR and PERS. Like a header of messages it is open to all: each
// operation only posts to the CP task, and each callback runs there and may only post back.
#pragma once
#include <cstddef>
#include <cstdint>

#include "storage/config/channelNumbers.h"

constexpr uint32_t DMR_ALL_CALL = 0xFFFFFF;
constexpr uint32_t DMR_PRIORITY_EMERGENCY = 4;  // ordinary calls have 0 to 3

// --- Calls

struct DmrCallInfo {
    RadioChannel channel;
    bool group;
    uint32_t party;  // the group, or the other unit
    uint32_t priority;
};
struct DmrCallState {
    bool failed;  // an own call didn't come about
    bool ended;
};

// --- Services of a single block

enum DmrServiceType : uint32_t {
    DMR_SERVICE_RADIO_CHECK = 3,
    DMR_SERVICE_REMOTE_MONITOR = 4,
    DMR_SERVICE_CALL_ALERT = 5,
    DMR_SERVICE_EMERGENCY_ALARM = 6,
    DMR_SERVICE_SEND_STATUS = 8,
    DMR_SERVICE_INHIBIT = 9,
    DMR_SERVICE_UNINHIBIT = 10,
    DMR_SERVICE_CANCEL_REQUEST = 14,  // both end the request that runs
    DMR_SERVICE_CANCEL_TOO = 18,
};
struct DmrEvent {  // from another radio
    RadioChannel channel;
    uint32_t source;
    uint32_t target;
    bool group;
    DmrServiceType type;
    uint16_t value;  // the status, or for how many units of time to be monitored
};

enum DmrOutcome : uint32_t {
    DMR_ANSWERED,
    DMR_REFUSED,
    DMR_NOT_ANSWERED,
    DMR_CANCELLED,
    DMR_NO_REPEATER,
};
struct DmrResult {  // of an own request
    DmrOutcome outcome;
    uint32_t target;
};

struct DmrClientOps {  // each may be null
    void (*callStarted)(const DmrCallInfo& call);
    void (*talksInCall)(const DmrCallInfo& call);  // this radio, in a call that stood before
    void (*callState)(const DmrCallState& state);
    void (*event)(const DmrEvent& event);
    void (*result)(const DmrResult& result);
    void (*alarmAnswered)(uint32_t inNeed);  // any radio's, by any radio
    void (*othersTalk)(bool talk);           // whomever they call
    void (*overEnded)();
    void (*speechLost)();  // amid an over, behind a repeater
    void (*transmits)(bool atLowPower);
    void (*talkPermit)();
};
void dmrConv_SetClientOps(const DmrClientOps& ops);

// The group that PTT calls on the channel, also when the radio comes back to it; 0: its own one.
void dmrConv_SetTxDestination(RadioChannel channel, uint32_t number);

// PTT calls this unit until the hang time is over; 0: no longer. Held: without the talk-permit
// tone.
void dmrConv_PostSelectPartner(uint32_t unit, bool held);
bool dmrConv_AwaitsPtt();  // that is not over, or begins once others are through
void dmrConv_PostEndCall();
void dmrConv_PostLeaveCall();    // the user has hung up, perhaps while the other one talks
void dmrConv_PostConfirmCall();  // callState tells once more if there is none
// PTT does, since that call is still shown.
void dmrConv_PostAnswerHelp(RadioChannel channel, uint32_t group);
void dmrConv_PostHelpCleared();  // the user has cleared it: no longer

// PTT doesn't ask the called unit first.
void dmrConv_SetSkipCallSetup();
void dmrConv_ClearSkipCallSetup();

enum DmrAlertMode : uint32_t {
    DMR_ALERTS_TAKEN,
    DMR_ALERTS_EMERGENCY_SHOWN,
    DMR_ALERTS_IGNORED,  // the user hasn't seen to the last one yet
};
void dmrConv_SetCallAlertMode(uint32_t caller, DmrAlertMode mode);

// The user holds PTT behind his alarm, which then goes out only once.
void dmrConv_PostSpeechWaits(bool waits);
void dmrConv_PostGiveWayToSpeech();  // a check or the like isn't sent once more

bool dmrConv_DataWaits();  // for its turn; meanwhile no other is taken
void dmrConv_PostAbortData();
void dmrConv_PostAbortCoveredData();  // which waits for the end of a call
void dmrConv_EnableStatusReceive();
void dmrConv_DisableStatusReceive();

// --- Data. What a record points to is gone after the call.

constexpr size_t DMR_LONGEST_DATAGRAM = 1500;
enum DmrIpService : uint32_t { DMR_IP_TEXT = 1, DMR_IP_LOCATION = 2 };
struct DmrIpDatagram {
    uint32_t destination;  // 0: not known, as with the source
    uint32_t source;
    bool group;
    RadioChannel channel;
    uint8_t payload[DMR_LONGEST_DATAGRAM];
    uint16_t length;
    DmrIpService service;
};
void dmrConv_SetDatagramReceiver(void (*receive)(const DmrIpDatagram& datagram));

struct DmrShortText {  // short data, laid out as a frame of the analog data modem
    uint32_t source;
    uint32_t destination;
    bool group;
    RadioChannel channel;
    uint8_t size;
    uint8_t frame[146];
};
void dmrConv_SetTextReceiver(void (*receive)(const DmrShortText& text));

struct DmrRawData {
    uint32_t source;
    uint32_t destination;
    bool group;
    uint8_t* octets;  // from osHeap_: the receiver frees them
    uint16_t length;
};
void dmrConv_SetRawDataReceiver(void (*receive)(const DmrRawData& data));

// While the call log is full, these say whether a text of so many octets, in the radio's own frames
// or as a datagram, or this status is taken all the same. Null: it isn't full.
struct DmrRoomQueries {
    bool (*forFramedText)(size_t octets);
    bool (*forDatagramText)(size_t octets);
    bool (*forStatus)(size_t status);
};
void dmrConv_SetRoomQueries(const DmrRoomQueries& queries);

// --- Privacy

void dmrConv_PostPrivacyChannel(RadioChannel channel);  // its settings count from now on
void dmrData_PostModeByte(bool on);                     // the user's switch
void dmrData_PostModeToggle();
void dmrConv_PostPrivacyQuery(void (*answer)(bool on));
void dmrConv_PostEraseCurrentKey();
void dmrConv_PostEraseAllKeys();

// --- Level

void dmrConv_SetSignalListener(void (*listener)(int16_t level, bool receiving));  // 0.1 dBm
