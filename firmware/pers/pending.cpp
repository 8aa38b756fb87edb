#include "pers/calls/callFlag.h"
#include "pers/calls/callSessions.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/lowPower.h"
#include "pers/channel/posDial.h"
#include "pers/channel/userChannel.h"
#include "pers/core/dataIdle.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/emergency/emergency.h"
#include "pers/lines/alertPattern.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/lineService.h"
#include "pers/lists/listSel.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/presetSeq.h"
#include "pers/messages/sendJob.h"
#include "pers/messages/serialLink.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/transmitting.h"
#include "pers/talk/volumeLevel.h"

void dataIdle_Init() {}
void pers_InitChannelFunctions() {}
void pers_RestoreUserChannel() {}
void chanAction_Cancel() {}
void normalMode_InitLinkModules() {}
void fn20_Start() {}
void fn20_SetHold(bool) {}
void fn20_OnNormalOperation() {}
void fn20_RequestOff(uint32_t) {}
void limitMode_Init(bool) {}
void posMemory_Start(bool, bool) {}
void persAct_Reset() {}
void chanSel_Reset() {}
void chanLevel_Init() {}
void cpSig_InitDefault() {}
void callSess_Init() {}
void sendJob_InitPool() {}
void dataLinkFe_Init() {}
void dataLinkFe_RefreshLocation() {}
void sdl_LoadSettings() {}
void sdl_SetLink(bool) {}
void presetSeq_Reset() {}
void emergency_Init() {}
bool pers_AreBothFlagsSet() { return false; }
void alarmMon_Configure(bool, bool) {}
void ioFn_Init() {}
void ioFn_OnPersMessage(const TaskMessageBody&) {}
void alert_OnMessage(const TaskMessageBody&) {}
void inFn_Start() {}
bool inFn_RestartSelection() { return false; }
uint32_t inFn_HoldState() { return 0; }
void inFn_ReminderLoad() {}
void inFn_ReminderArm() {}
void listSel_Init() {}
void pers_CancelPendingSelection() {}
void pers_RaiseIndication(uint32_t) {}
void sysman_InstallSignalHook() {}
void sysman_ClearSignalFlags() {}
