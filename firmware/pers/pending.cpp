#include "pers/calls/persDmr.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/emergency/emergencyExit.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/lines/alertOut.h"
#include "pers/messages/dmrInbox.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/presetSeq.h"
#include "pers/messages/statusSend.h"
#include "pers/talk/accessoryRoute.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/keySteps.h"
#include "pers/talk/keyToAir.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/shortTx.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/transmitting.h"
#include "pers/talk/volumeLevel.h"

void fn20_Start() {}
void fn20_SetHold(bool) {}
void fn20_OnNormalOperation() {}
void fn20_RequestOff(uint32_t) {}
void fn20_OnActivity() {}
void presetSeq_Reset() {}
void emergency_Init() {}
bool pers_AreBothFlagsSet() { return false; }
bool emergency_IsPriorityHold() { return false; }
void alertOut_Enable() {}
void alertOut_Disable() {}
void alertOut_SetUnavailable() {}
bool alertOut_IsEnabled() { return false; }

// channel/, talk/: neighbours of the user's channel and of the transmit keys
void dmrCall_PostDmrResume() {}
void dmrCall_RegisterAlertReport() {}
void dmrCall_EndNotice(bool) {}
bool dmrCall_StartFromDigits(Requester, const char*) { return false; }
bool dmrCall_OnDigitsRequest(Requester, uint16_t, uint32_t, const char*) { return false; }
void dmr_PostCallStatus(uint32_t, DmrCallShown) {}
void linkCall_SetActive() {}
void linkCall_ClearActive() {}
void linkCall_ResetFlags() {}
bool linkCall_RequestRelease() { return false; }
void dmrRx_EnableReception(uint16_t) {}
void locBearer_OnProfile(uint16_t) {}
void locBearer_Stop() {}
void sigCall_SetCurrentType(uint32_t) {}
bool sigCall_IsMarkedId(uint32_t) { return false; }
void sigCall_SetMarkedId(bool, uint32_t) {}

void persRxOverride_Reset() {}
void persRxOverride_Reapply() {}
void persRxOverride_OnBlockChange(TalkAroundBlock) {}
void persRxOverride_Start(uint32_t, uint16_t) {}
void persRxOverride_Stop(uint16_t) {}
void persRxOverride_Resend() {}
bool persRxOverride_IsOnFor(uint16_t) { return false; }
void persLoc_ApplyChannelProfile(uint16_t, uint8_t) {}
void persLoc_NoteChange(bool, uint16_t) {}

void persScan_Init() {}
void persScan_RequestStart(Requester, uint16_t, const ActivityOps*, bool) {}
void persScan_RequestStartLinked(Requester, uint16_t, bool) {}
void persScan_RequestChannelReturn(Requester) {}
bool persScan_OnChannelRequest(Requester, uint16_t, uint8_t, uint16_t) { return false; }
bool persScan_IsActive() { return false; }
uint16_t persScan_ActiveList() { return ACT_NO_TARGET; }
uint16_t persScan_CurrentChannel() { return ACT_NO_TARGET; }
void persScan_SetCurrentChannel(uint16_t) {}
void persScan_SetScanChannel(uint16_t, bool) {}
void persScan_SetInactive() {}
bool persScan_IsStopped() { return false; }
bool persScan_IsListHeld(uint16_t) { return false; }
bool persScan_IsListMember(uint16_t) { return false; }
bool persScan_OccupiesChannel() { return false; }
bool persScan_RoutesChannels() { return false; }
bool persScan_IsChannelRequested() { return false; }
void persScan_ClearChannelRequest() {}
void persScan_AnnounceReset() {}
void persScan_OnTransmitterFree() {}
void persScan_StoreActiveFlag(bool) {}
void persScan_OnHook(bool) {}

void emergRepeat_Pause() {}
void emergRepeat_Resume() {}
bool emergRepeat_AwaitsAnswer() { return false; }
void emergRepeat_End(bool) {}
void emergency_OnRemoteReset(bool) {}
void emergency_OnSessionEnded() {}
void emergencyChannel_OnHostReady() {}
void emergencyExit_OnTransmitterFree() {}
void emergencyCycle_SetStartCallback(void (*)()) {}
void emergencyCycle_AfterCount() {}
void emergencyCycle_RequestPause(bool) {}
void emergencyCycle_Resume() {}
void emergencyCycle_OnStepDoneA(uint8_t) {}
void emergencyCycle_OnStepDoneB(uint8_t) {}
