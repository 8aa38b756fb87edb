// When the radio reports its position. In the task PERS.
#pragma once
#include <cstdint>

struct PositionFix;

enum LocationTrigger : uint32_t {  // added up
    LOCREP_TRIGGER_EMERGENCY = 0x1,
    LOCREP_TRIGGER_POWER_ON = 0x2,
    LOCREP_TRIGGER_SERVICE = 0x4,
    LOCREP_TRIGGER_FIX_CHANGE = 0x8,
    LOCREP_TRIGGER_PERIODIC = 0x10,
    LOCREP_TRIGGER_NO_FIX = 0x20,
    LOCREP_TRIGGER_DISTANCE = 0x40,
    LOCREP_TRIGGER_HEADING = 0x100,
    LOCREP_TRIGGER_SPEED = 0x200,
    LOCREP_TRIGGER_APPLICATION = 0x400,
    LOCREP_TRIGGER_POWER_OFF = 0x800,
};

struct LocationProfile {  // a record of table reportTriggers
    bool emergencyEnable;
};

struct LocationReport {
    uint32_t triggers;
    uint32_t reason;
};
struct LocationSink {  // who sends the reports
    void (*send)(const LocationReport& report, const PositionFix& fix);
};
enum LocationDelivery : int32_t { LOCREP_DELIVERED, LOCREP_FAILED = 2, LOCREP_RETRY_SOON };

void locRep_Init();
[[nodiscard]] bool locRep_ReadProfile(LocationProfile* profile, uint8_t key, bool whole,
                                      bool withPowerFlags);              // false: there is none
[[nodiscard]] bool locRep_ApplyProfile(const LocationProfile* profile);  // null: none
[[nodiscard]] bool locRep_AttachSink(const LocationSink& sink);  // false: there is another one
void locRep_DetachSink();
bool locRep_CanSendReport();
void locRep_PostExternalTrigger(uint32_t triggers);
void locRep_PostDeliveryResult(LocationDelivery status);
void locRep_SetEmergencyCallback(void (*reported)());  // also when nothing can be reported
