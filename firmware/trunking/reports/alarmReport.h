// Reports that a trunked radio sends by itself or when a dispatcher asks (alarmRpt_), those of the
// location protocol (dataRpt_), and one when an input line changes (cpTrigger_). In the task PERS.
#pragma once
#include "trunking/system/signallingOps.h"

void alarmRpt_Start();
void alarmRpt_Stop();
void alarmRpt_OnReceiver();  // positions come from outside from now on
void cpTrigger_Start();
void cpTrigger_Stop();

enum AlarmReportKind : uint32_t {
    REPORT_BY_USER = 0,
    REPORT_ON_REQUEST = 1,
    REPORT_ON_STATUS = 2,  // that asks for it
    REPORT_TRIGGERED = 3,
    REPORT_INPUT_CHANGED = 4,
    REPORT_SWITCHED_ON = 5,  // to an address of its own
    REPORT_HISTORY = 6,      // the same
    REPORT_EMERGENCY = 7,
    REPORT_FIRST_TRIGGER = 8,  // from here on one for each trigger, over an outside bearer
    REPORT_KINDS = 18,
};
bool alarmRpt_Request(AlarmReportKind kind);  // by the user, or of an input; false: refused

// An answer, 100 ms from now.
void alarmRpt_SetPending(TrunkAddress address, AlarmReportKind kind, bool asAlarm);
void alarmRpt_CancelPending();

// What has become of a report that an outside bearer was given.
void alarmRpt_OnBearerResult(TrunkEvent event, uint32_t reportClass, uint32_t bearer);

// --- What a dispatcher sends: as short data, or in a data call

void alarmRpt_OnDispatcherMessage(const ShortDataRequest& message);
bool alarmRpt_IsEnabledB();  // it looks at data in calls
bool alarmRpt_OnTerminalData(std::span<const uint8_t> data, uint32_t type);  // true: taken
void alarmRpt_SendPositionInCall();  // the call was made for it, and ends after it

// Takes short data of the location protocol.
void dataRpt_OnReceived(std::span<const uint8_t> data, uint32_t sender);
