// Popups that code builds (dlg_): questions, progress, Bluetooth, the notes of applications.
#pragma once
#include "pers/interface/callMessages.h"
#include "ui/popups/popup.h"

void popup_Reevaluate();  // shows the volume

// Of statuses, alerts and checks on a DMR channel.
void dlg_ShowCallStatus(const CallRecord& call);
void dlg_ShowCallResult(const JobResult& result);

void dlg_ShowLinkEvent(uint32_t event, const char* peerName, uint32_t detail, uint32_t linkState);
void dlg_OnLinkRequest(uint32_t request, const char* argument);
bool dlg_LinkRequestActive();

void dlg_OpenProgress(uint32_t kind);
void dlg_ProgressRedraw();
void dlg_DismissScreen423();
void dlg_OpenScreen148();
void dlg_DismissScreen148();

// An application's note comes, or is taken back. True: the message is used up.
bool popup_OnMessage1D57(PwWindow* window, const TaskMessageBody& notice);
bool popup_OnMessage1D59(PwWindow* window, const TaskMessageBody& notice);
