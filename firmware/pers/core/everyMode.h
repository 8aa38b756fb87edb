// Messages that PERS serves in every mode. The modes hand over what they don't serve themselves.
#pragma once
#include "pers/interface/modeMessages.h"

void sysman_OnCommonMessage(const TaskMessageBody& body);

// An error report waits to be fetched.
void sysman_LoadReportFlag();
bool sysman_IsReportPending();
void sysman_MarkModeEntered();

void sysman_SendCpSetting(uint32_t source, uint32_t on);
void sysman_SendUnitNotice(Requester requester, UnitNotice notice);
void sysman_SendModeIndexNotice();  // the radio has its first channel, or its system

constexpr uint32_t SELECTION_CURRENT = 0xFFFF;
// Restarts the radio into another mode. The selection is a system or a channel.
void pers_PostRequest1d38(StartMode mode, uint32_t selection, bool byUser);
