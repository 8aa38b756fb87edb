// Messages that PERS serves in every mode: power, restarts, settings of the whole radio. Each mode
// hands over what it doesn't serve itself.
#pragma once
#include "cp/task/cpMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/modeMessages.h"

void sysman_OnCommonMessage(const TaskMessageBody& body);

// An error report waits to be fetched.
void sysman_LoadReportFlag();
bool sysman_IsReportPending();
bool sysman_IsInEmergency();  // on whichever system
// Nobody has ended it; none: a cancel. EMERGENCY_SILENT: man-down has called, and its user doesn't
// know of it.
EmergencyRequestCode sysman_EmergencyWanted();
void sysman_MarkModeEntered();  // from now on the first report moves the radio to its start channel
bool sysman_HasEnteredMode();

void sysman_SendCpSetting(AudioSource source, bool on);  // silences a source of audio, or not
void sysman_SendUnitNotice(Requester requester, UnitNotice notice);
void sysman_SendModeIndexNotice();  // the radio has its first channel, or its system

constexpr uint32_t SELECTION_CURRENT = 0xFFFF;
// Restarts the radio into another mode. The selection is a system or a channel. In an emergency the
// user is told that it can't be: nobody would call for help afterwards.
void pers_PostRequest1d38(StartMode mode, uint32_t selection, bool byUser);
