// What the modules of conventional calls hand each other: a call that somebody asks for, and one
// that has been received.
#pragma once
#include "cp/task/cpMessages.h"
#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"
#include "storage/config/channelNumbers.h"
#include "storage/config/dbGet.h"

// --- A call that is asked for

using CallCompletion = void (*)(CallOutcome outcome, CallFailure result);

// Who asks, and how he hears of the outcome: exactly once, perhaps before his request has returned.
struct CallClient {
    Requester requester;
    CallCompletion done;  // may be null
    SendRoute notice;     // unless none, he gets a SendOutcome
};
void callReq_Complete(const CallClient& client, CallOutcome outcome, CallFailure result);

enum CallClass : uint8_t {
    CALL_CLASS_NONE,
    CALL_CLASS_EMERGENCY = 3,
    CALL_CLASS_CONVERSATION,  // people talk afterwards
    CALL_CLASS_CLOSING,       // ends a conversation
    CALL_CLASS_SERVICE = 8,   // makes the other radio do something
    CALL_CLASS_MESSAGE,       // is over once it is sent
};

enum LevelCheck : uint32_t { LEVEL_ACCEPTED, LEVEL_NOT_ALLOWED, LEVEL_DOES_NOT_FIT };

// --- A received call

// What the status digit of a selective call asks for, by table callLevel.
enum ServiceWord : uint8_t {
    SERVICE_WORD_PRIORITY,
    SERVICE_WORD_CHECK,      // only the reply
    SERVICE_WORD_OUTPUT_ON,  // three of each
    SERVICE_WORD_OUTPUT_OFF = 5,
    SERVICE_WORD_KILL = 8,
    SERVICE_WORD_STUN,
    SERVICE_WORD_REVIVE,
    SERVICE_WORD_EMERGENCY,
    SERVICE_WORD_STATUS,
    SERVICE_WORD_PLAIN,  // nothing special
    SERVICE_WORD_NONE,   // the call has no status
    SERVICE_WORD_FIRST_ACTION,
    SERVICE_WORD_LAST_ACTION = 27,
};

enum ReceivedKind : uint8_t {
    RECEIVED_NOTHING,
    RECEIVED_CALL,  // people talk afterwards
    RECEIVED_RESET,
    RECEIVED_EMERGENCY_RESET,  // a reset while the radio has an emergency
    RECEIVED_SERVICE,
    RECEIVED_CHECK,
    RECEIVED_NOTICE,  // is shown, and no conversation follows
};
enum ReceivedSubKind : uint8_t {
    CALL_TO_UNIT,
    CALL_TO_GROUP,
    CALL_TO_ALL,
    CALL_WITH_PRIORITY,
    CALL_IN_EMERGENCY,
    CALL_IN_EMERGENCY_TO_GROUP,
    CALL_AS_ALERT,
    CALL_AS_STATUS,

    RESET_BY_ADDRESS = 0,  // the radio's third one
    RESET_BY_MARK = 1,
    RESET_BY_OTHER_CALL = 2,

    IDENTITY_OF_TALKER = 2,  // these three: MDC1200
    COMMAND_TO_KILL = 3,
    COMMAND_TO_REVIVE = 4,
};
enum ReceivedAddressing : uint8_t { ADDRESSED_TO_OTHERS, ADDRESSED_TO_UNIT, ADDRESSED_TO_GROUP };

struct CallAddress {
    uint8_t length;
    uint8_t digits[13];  // of tones their codes, else characters
    uint32_t number;
};

struct ReceivedCallRecord {
    ChannelEntry channel;
    uint16_t profile;
    uint8_t zone;
    uint16_t contactList;
    SignallingPhase phase;

    ReceivedKind callKind;
    ReceivedSubKind subKind;
    ReceivedAddressing addressing;
    uint8_t ownAddress;  // 1 or 2: which one was called; 0: none
    CallAddress caller;
    CallAddress called;

    uint8_t statusDigits;
    uint8_t status[2];
    uint8_t level;  // their value, or CALL_LEVEL_NONE
    ServiceWord serviceWord;

    bool answered;  // by the user first, also if it would open by itself
    bool handled;   // because callSettings.answered says so

    bool isEmergency() const {
        return subKind == CALL_IN_EMERGENCY || subKind == CALL_IN_EMERGENCY_TO_GROUP;
    }
};
