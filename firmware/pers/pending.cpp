#include "pers/channel/activityRequests.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/userChannel.h"
#include "pers/lines/alertOut.h"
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
void fn20_RequestOff(AutoZoneOff) {}
void fn20_OnActivity() {}
void alertOut_Enable() {}
void alertOut_Disable() {}
void alertOut_SetUnavailable() {}
bool alertOut_IsEnabled() { return false; }

// channel/, talk/: neighbours of the user's channel and of the transmit keys
