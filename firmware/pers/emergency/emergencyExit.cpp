#include "pers/emergency/emergencyExit.h"

#include "cp/task/stunKill.h"
#include "pers/calls/otherCalls.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelUsers.h"
#include "pers/core/everyMode.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyRecord.h"
#include "pers/messages/sendJob.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/shortTx.h"
#include "pers/talk/talkKeys.h"
#include "pers/talk/volumeLevel.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/calls.h"

namespace {

constexpr uint32_t LAST_PAUSE_MS = 1000;

enum State : uint8_t { IDLE, CONFIRMS, RELEASES, ANNOUNCED, FINISHES, STATES };
enum Event : uint8_t { BEGIN, CONFIRMED, TRANSMITTER_FREE, PAUSE_OVER, FINISHED, EVENTS };

void step(Event event);

constinit struct {
    Machine machine;
    TimeoutHolder pause{nullptr, [](TimeoutHolder*) { step(PAUSE_OVER); }};
} self{};

void step(Event event) { machine_Step(self.machine, event); }

void emergencyExit_Idle() { baseLib_TimeoutCancel(&self.pause); }

void emergencyExit_ResetCp() {
    sysman_SendCpSetting(AUDIO_EMERGENCY_SILENCE, false);
    if (!radioSvc_IsKilled()) sysman_SendCpSetting(AUDIO_DISABLED, false);
    persona_ClearOverrideWord(SERVICE_WORD_EMERGENCY);
    if (!emergCall_OnEmergencyStep()) step(CONFIRMED);
}

void emergencyExit_ReleaseLink() {
    linkSlot_UnblockForEmergency();
    if (!pers_ChanUserAnyActive()) step(TRANSMITTER_FREE);
}

void emergencyExit_Announce() {
    emergencyChannel_GiveBack();
    EmergencyRecord& record = emergency_Record();
    if (record.end == EMERGENCY_END_OPEN && !record.isAnswered) {
        record.end = EMERGENCY_END_UNANSWERED;
    }
    emergency_SendNotice({.code = EMERGENCY_NOTICE_OVER, .end = record.end});
    baseLib_TimeoutArm(&self.pause, LAST_PAUSE_MS);
}

// Colleagues who have heard him may still answer, also on a channel that is quiet until called.
void emergencyExit_ReturnToChannel() {
    uint16_t profile;
    if (!pers_GetSelectedItem(&profile)) return;
    auxTx_LoadChannel(profile);
    const EmergencyRecord& record = emergency_Record();
    const bool wasOnScan = record.scanList != PARAM_NO_RECORD;
    const bool isBack = wasOnScan ? emergency_Setting(emergency_ownChannel) != 1
                                  : record.channel == pers_GetLastUserTarget();
    if (emergency_GetKind() != EMERGENCY_KIND_SHOWN) return;
    if (!isBack) return chanLevel_CloseForHelp();
    // None, if he has ended it before it had a channel.
    if (dbGet_FindProfile(record.channel, &profile)) chanLevel_OpenForHelp(profile);
}

void emergencyExit_Finish() {
    osMsg_Send(TASK_ID_CP, DmrFlags{});
    emergencyExit_ReturnToChannel();
    if (emergency_Setting(emergency_endsWith) == EMERGENCY_ENDS_WITH_LOUDEST) {
        pers_BeLoudestUntilTurned();
    }
    pers_PostResultNotice({.result = {JOB_CLEARED, JOB_CALL_OVER}});
    sendJob_ShowConnection();
    step(FINISHED);
    emergency_Step(EMERGENCY_EV_OVER);
}

constexpr MachineAction entered[STATES] = {
    emergencyExit_Idle,     emergencyExit_ResetCp, emergencyExit_ReleaseLink,
    emergencyExit_Announce, emergencyExit_Finish,
};
constexpr uint8_t _ = MACHINE_IGNORE, E = MACHINE_ERROR;
constexpr uint8_t next[STATES][EVENTS] = {
    {CONFIRMS, E, _, _, E},   // IDLE: begin, confirmed, transmitter free, pause over, finished
    {E, RELEASES, _, _, E},   // CONFIRMS
    {E, _, ANNOUNCED, _, E},  // RELEASES
    {E, _, _, FINISHES, E},   // ANNOUNCED
    {E, E, _, E, IDLE},       // FINISHES
};
constexpr MachineTable table = machine_Table(next, entered, 173);

}  // namespace

void emergencyExit_Init() { machine_Start(self.machine, table); }
void emergencyExit_Begin() { step(BEGIN); }
void emergencyExit_OnSessionEnded() { step(CONFIRMED); }
void emergencyExit_OnTransmitterFree() { step(TRANSMITTER_FREE); }
bool emergencyExit_IsAnnounced() { return self.machine.state == ANNOUNCED; }
void emergencyExit_OnCancel() { step(PAUSE_OVER); }
