// Popups that code builds (dlg_): questions, contrast, progress, updates, what is being sent.
#pragma once
#include "pers/interface/callMessages.h"
#include "pers/interface/modeMessages.h"
#include "ui/popups/linkDialogs.h"
#include "ui/popups/notifications.h"
#include "ui/popups/popup.h"

void popup_Reevaluate();  // shows the volume

// For popup_RequestWithBuilder: the text with that symbol, for the standard time.
ScreenAnswer dlg_BuildTimedStyle4(PwWindow* popup, PopupEvent event, uint8_t* levels);  // attention

// Of statuses, alerts and checks on a DMR channel.
void dlg_ShowCallStatus(const CallRecord& call);
void dlg_ShowCallResult(const JobResult& result);

void dlg_ShowBusyNotice(bool isOver);

void dlg_OpenProgress(uint32_t kind);
void dlg_ProgressRedraw();
void dlg_DismissScreen423();  // the progress
void dlg_OpenScreen148();     // lone worker: the user is asked for a sign of life
void dlg_DismissScreen148();  // he has given it

// Updates over the air.
void dlg_OnUpdateNotice(const OtapNotice& notice);  // keeps it, and tells of an end
const OtapNotice& uiSvc_GetSystemNotice();
void dlg_ShowUpdateAtWork(PwWindow* popup, const OtapNotice& notice);
void dlg_OnLinkStatus(PwWindow* popup, const OtapNotice& notice);
void popup_OpenNoticeList(PwWindow* popup);  // in its place, the question whether to install

void posPage_PostTick();
