// Man-down and lone worker (alarmMon_): a radio that lies, or whose user gives no sign of life,
// warns and then calls for help. Table manDown says how. In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/interface/emergencyMessages.h"

// The first says that a trunked call answers each alarm; the second chooses the table's record.
void alarmMon_Configure(bool callsAnswer, bool isTrunked);
// Whether the trunked system has an emergency call. Without the query it has none.
void alarmMon_SetTrunkedQuery(bool (*hasEmergency)());
bool alarmMon_IsOn();  // a fall, or no sign of life, would be an alarm
bool alarmMon_IsMonitoring();
bool alarmMon_IsAlarming();        // it warns its user, or calls for help
bool alarmMon_HasCalledForHelp();  // the emergency is its own, not its user's
// He doesn't know of it: whoever asks for an emergency then calls for help, and doesn't end one.
bool alarmMon_HasCalledSilently();
void alarmMon_GoOnSilently();  // behind a restart

void alarmMon_OnSensor(MotionState state);
void alarmMon_OnSignOfLife();
void alarmMon_OnActivityState(const AlarmState& message);
void alarmMon_OnEnableMessage(const AlarmEnable& message);
void alarmMon_OnRequest(const AlarmRequest& request);
void alarmMon_SetHold(bool isHeld);  // an alarm waits while the radio transmits

void alarmMon_OnEmergencyChannel(const EmergencyChannelNotice& notice);
void alarmMon_OnEmergencyNotice(const EmergencyNotice& notice);
void alarmMon_OnActivityMessage(bool hasFailed);  // a trunked call has ended, perhaps the alarm's

void alarmMon_OnSensorTimer();
void alarmMon_OnInactivityTimer();
void alarmMon_OnMotionTick();
