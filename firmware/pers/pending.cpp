#include "pers/channel/activityRequests.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/userChannel.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/emergency/emergencyExit.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/lines/alertOut.h"
#include "pers/messages/presetSeq.h"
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

void emergRepeat_Pause() {}
void emergRepeat_Resume() {}
bool emergRepeat_AwaitsAnswer() { return false; }
void emergRepeat_End(bool) {}
void emergency_OnRemoteReset(bool) {}
void emergency_OnSessionEnded() {}
void emergencyChannel_OnHostReady() {}
void emergencyChannel_RetryFromHold() {}
void emergencyExit_OnTransmitterFree() {}
void emergencyCycle_SetStartCallback(void (*)()) {}
void emergencyCycle_AfterCount() {}
void emergencyCycle_RequestPause(bool) {}
void emergencyCycle_Resume() {}
void emergencyCycle_OnStepDoneA(uint8_t) {}
void emergencyCycle_OnStepDoneB(uint8_t) {}
