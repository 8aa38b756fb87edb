// When the radio reports its position (locRep_): collects reasons, keeps the reports apart, and
// hands each to the one sink that sends it. In the task PERS; the two Post operations in any.
#pragma once
#include <cstdint>
#include <ctime>

#include "gps/receiver/gpsFix.h"
#include "platform/BaseLibrary/boundedList.h"

enum LocationTrigger : uint32_t {  // added up
    LOCREP_TRIGGER_EMERGENCY = 0x1,
    LOCREP_TRIGGER_POWER_ON = 0x2,
    LOCREP_TRIGGER_SERVICE = 0x4,
    LOCREP_TRIGGER_FIX_CHANGE = 0x8,
    LOCREP_TRIGGER_PERIODIC = 0x10,
    LOCREP_TRIGGER_NO_FIX = 0x20,  // the radio has come to stand
    LOCREP_TRIGGER_DISTANCE = 0x40,
    LOCREP_TRIGGER_HEADING = 0x100,
    LOCREP_TRIGGER_SPEED = 0x200,
    LOCREP_TRIGGER_APPLICATION = 0x400,
    LOCREP_TRIGGER_POWER_OFF = 0x800,
};

constexpr size_t LOCREP_DISTANCES = 10, LOCREP_EVENT_KINDS = 8;
struct LocationProfile {  // a record of table reportTriggers; a number that is 0 triggers nothing
    bool emergencyEnable;
    bool powerOnEnable;
    bool powerOffEnable;
    bool serviceEnable;
    bool noFixOverride;  // these three go also without a fix
    bool flag5;          // the indicator that reports to a trunked system carry
    bool fixChangeEnable;
    bool anyFixEnable;     // all reports go also without a fix
    uint32_t interval;     // seconds, as all times
    uint32_t altInterval;  // while man-down or lone worker watch
    bool jitter;
    uint32_t minSpacing;
    uint32_t noFixTime;  // of standing
    struct {
        uint32_t knots, metres;
    } distancePairs[LOCREP_DISTANCES];
    uint16_t speedStep;
    uint16_t headingStep;
    uint16_t historyKinds;  // a bit for each kind of channel event that opens a record
    uint32_t historySpacingMs;
    uint8_t historyOnCodes[LOCREP_EVENT_KINDS];
    uint8_t historyOffCodes[LOCREP_EVENT_KINDS];
    bool flag136, flag137;  // nobody reads them
    uint32_t receiverMode;  // 0: GPS; 1: GLONASS
    uint32_t reportType;    // as the location protocol has asked for it
};

struct LocationReport {
    uint32_t triggers;
    uint32_t reason;  // what the radio has done last, 0 to 7; 8: nothing
};
struct LocationHistoryRecord {  // events of the channel, with the place and time of the first
    PositionFix fix;
    tm calendar;
    uint32_t seconds;
    bool isTimeValid;
    uint16_t value;
    struct Entry {
        uint8_t eventKind;  // from 0 on
        uint8_t code;
    };
    BoundedList<Entry, 16> entries;
};
struct LocationSink {  // each is answered by its Post...Result
    void (*send)(const LocationReport& report, const PositionFix& fix);
    void (*sendHistory)(const LocationHistoryRecord& record, uint64_t nowMs);  // may be null
};
enum LocationDelivery : int32_t {
    LOCREP_DELIVERED,
    LOCREP_UNDER_WAY,
    LOCREP_FAILED,
    LOCREP_RETRY_SOON,
    LOCREP_RETRY_LATER,       // once
    LOCREP_RETRY_AFTER_CALL,  // as soon, but others wait for the end of the same call
};

void locRep_Init();
// False: there is none with this key.
[[nodiscard]] bool locRep_ReadProfile(LocationProfile* profile, uint8_t key, bool whole,
                                      bool withPowerFlags);
[[nodiscard]] bool locRep_ApplyProfile(const LocationProfile* profile);  // null: none
[[nodiscard]] bool locRep_AttachSink(const LocationSink& sink);  // false: there is another one
void locRep_DetachSink();

bool locRep_CanSendReport();
void locRep_SetEmergencyCallback(void (*reported)());  // also when nothing can be reported

// While the radio is switched off: when the report of that has gone out, or none is due.
void locRep_AwaitLastReport(void (*sent)());

void locRep_PostExternalTrigger(uint32_t triggers);
void locRep_PostDeliveryResult(LocationDelivery status);
void locRep_PostHistoryResult(LocationDelivery status);
