#include "cp/audio/alertTones.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/speaker/speakerDemand.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/cpTask.h"
#include "cp/task/keyedRecord.h"
#include "cp/task/radioEvents.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txSwitch.h"
#include "cp/transmit/voiceKey.h"

void cp_TaskStart() {}
void cp_TaskMessageHandler(const TaskMessageBody& body) {
    const bool starts = body.id == CP_MSG_START_NORMAL || body.id == CP_MSG_START_RESTRICTED ||
                        body.id == CP_MSG_START_MPT;
    if (starts) osMsg_SendEvent(TASK_ID_PERS, CP_RADIO_STARTED, 1);
    if (body.id == CP_MSG_STOP) osMsg_SendEvent(TASK_ID_PERS, CP_STOPPED);
}
void cp_InitListeners() {}
void radioSvc_InitEvents() {}
void radioSvc_BroadcastEvent(uint32_t) {}
void radioSvc_InitProviderHooks() {}
bool radioSvc_ReadStunKillState(StunKillState* state) { return *state = RADIO_ENABLED, false; }
bool radioSvc_IsKilled() { return false; }
uint32_t radioSvc_ReadStunKillOrigin() { return 0; }
void dspDet_ResetFlags() {}
void dspDet_RestoreAtStart() {}
void cp_SetSystemTypeForLog(uint32_t) {}
void alertQ_Pause(bool, void (*paused)()) { paused(); }
void audioArb_AddListener(void (*)(bool)) {}
void rxUnmute_AddListener(void (*)(uint32_t)) {}
void accClientB_Register(uint32_t, bool, AccessoryClient) {}
void accClientB_Unregister(AccessoryClient) {}
