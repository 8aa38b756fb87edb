// Messages of PERS: emergency, man-down and lone-worker alarms.
#pragma once
#include "hal/controls/halMessages.h"
#include "pers/interface/persMessage.h"
#include "pers/interface/trunkMessages.h"
#include "storage/config/channelNumbers.h"

struct MotionConfig : PersMessage {
    static constexpr uint16_t ID = 0x2843;
    MotionMode detector;
    uint8_t firstAngle;
    uint8_t secondAngle;
};

enum EmergencyRequestCode : uint32_t {
    EMERGENCY_TOGGLE,
    EMERGENCY_SILENT,
    EMERGENCY_CANCEL,
    EMERGENCY_START,
    EMERGENCY_START_SILENT,
};
struct EmergencyRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C88;
    EmergencyRequestCode code;
};
enum EmergencyNoticeCode : uint32_t {  // trunked systems have more
    EMERGENCY_NOTICE_BEGUN,
    EMERGENCY_NOTICE_BEGUN_SILENT,
    EMERGENCY_NOTICE_OVER,
    EMERGENCY_NOTICE_CYCLE,        // the microphone opens
    EMERGENCY_NOTICE_REFUSED,      // its channel can't be had
    EMERGENCY_NOTICE_NOT_ALLOWED,  // on this channel
    EMERGENCY_NOTICE_ANSWERED = 14,
    EMERGENCY_NOTICE_UNANSWERED,
    EMERGENCY_NOTICE_STATUS_SENT,  // these two: where a status is the whole alarm
    EMERGENCY_NOTICE_CANCEL_SENT,
    EMERGENCY_NOTICE_COUNTDOWN = 19,
};
struct EmergencyChannelNotice : PersMessage {  // comes before the first EmergencyNotice
    static constexpr uint16_t ID = 0x1C87;
    EmergencyNoticeCode code;
};
enum EmergencyEnd : uint32_t {
    EMERGENCY_END_CANCELLED,
    EMERGENCY_END_BY_REQUEST,  // a second one
    EMERGENCY_END_UNANSWERED,
    EMERGENCY_END_NO_CHANNEL,
    EMERGENCY_END_OPEN,  // not yet, or it has run its course
};
struct EmergencyNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C89;
    uint32_t code;  // EmergencyNoticeCode
    uint16_t value = 16;
    uint8_t flag;  // as the personality has it, for the start
    EmergencyEnd end = EMERGENCY_END_OPEN;
    bool highPower;
};

// --- Man-down and lone worker

enum AlarmTimer : uint32_t {  // among the timers that the user sees
    ALARM_TIMER_LYING = 1,
    ALARM_TIMER_INACTIVE,
    ALARM_TIMER_WARNING,
    ALARM_TIMER_REPEAT,
};

enum AlarmUserState : uint32_t {
    ALARM_USER_IS_THERE,
    ALARM_USER_RESTS
};  // until he is there again
struct AlarmState : PersMessage {
    static constexpr uint16_t ID = 0x1C5D;
    AlarmUserState code;
};
enum AlarmSwitchedBy : uint32_t {
    ALARM_SWITCHED_BY_USER,
    ALARM_SWITCHED_BY_CHANNEL,
    ALARM_SWITCHED_BY_ZONE,       // a location zone
    ALARM_SWITCHED_BY_EMERGENCY,  // which has ended
    ALARM_SWITCHED_BY_DISPATCHER = 6,
};
struct AlarmEnable : PersMessage {
    static constexpr uint16_t ID = 0x1C5E;
    uint8_t enabled;
    uint32_t code;  // AlarmSwitchedBy; comes back in the answer
};
enum AlarmResult : uint32_t {
    ALARM_IS_OFF,
    ALARM_IS_ON,
    ALARM_IS_BUSY,
    ALARM_IS_FIXED,  // by the personality
    ALARM_IS_NOT_FOR_CHANNEL,
    ALARM_CHANNEL_ALLOWS,
    ALARM_CHANNEL_FORBIDS,
};
struct AlarmAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C60;
    AlarmResult result;
    uint32_t code;
};

enum AlarmPhase : uint32_t {
    ALARM_IDLE,
    ALARM_WATCHING,  // its time runs
    ALARM_WARNING,
    ALARM_RAISED,
    ALARM_REPEATS,    // soon: it hasn't got through
    ALARM_SUSPENDED,  // by an emergency
    ALARM_STOPPED,
    ALARM_NOT_ALLOWED,  // on this channel
};
struct AlarmPhaseNotice : PersMessage {  // the later one of man-down and lone worker
    static constexpr uint16_t ID = 0x1C62;
    AlarmPhase phase;
};
struct AlarmSetup : PersMessage {  // as in table manDown
    static constexpr uint16_t ID = 0x1C63;
    uint32_t feature;
    uint32_t machines;
    uint32_t action;
    uint32_t inactiveMs;
    bool statusFlagA;
    bool isEnabled;
    bool statusFlagB;
    AlarmPhase formerPhase;  // before this start
};

enum AlarmRequestKind : uint32_t { ALARM_SWITCH_ON, ALARM_SWITCH_OFF, ALARM_TELL_STATUS };
enum AlarmAskedBy : uint32_t { ALARM_ASKED_BY_MPT1327, ALARM_ASKED_BY_DMR, ALARM_ASKED_ON_CHANNEL };
struct AlarmRequest : PersMessage {  // of a dispatcher, over the air
    static constexpr uint16_t ID = 0x1D8F;
    AlarmRequestKind requestKind;
    AlarmAskedBy system;
    TrunkAddressParts trunkAddress;
    uint32_t address;
    uint16_t values[2];  // the status to answer with: while it watches, and else
    ChannelEntry channel;
};
