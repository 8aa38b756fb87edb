#include "pers/emergency/emergencyChannel.h"

#include "cp/channel/presentChannel.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/serialConnection.h"
#include "pers/channel/userChannel.h"
#include "pers/core/everyMode.h"
#include "pers/core/persNotices.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/emergency/emergencyRecord.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/lines/inputFunctions.h"
#include "pers/messages/dataRequest.h"
#include "pers/records/radioStatus.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/shortTx.h"
#include "pers/talk/talkKeys.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t GUARD_MS = 2000;
constexpr uint32_t RETRY_MS = 100;  // a channel that is just changing is refused
constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr uint32_t CONDITION_DATA_SENT = 0x1;

enum ChannelPhase : uint8_t {
    PHASE_IDLE,
    PHASE_AWAITS_TRANSMITTER,
    PHASE_PROCEEDS,
    PHASE_AWAITS_SCAN,
    PHASE_AWAITS_SERVICE,
    PHASE_REFUSED,  // for now
};

struct ChannelService {
    ChannelEntry channel;
};

void emergencyChannel_OnGuardTimeout(TimeoutHolder*);

constinit struct {
    ChannelPhase phase;
    bool hasToldStart;
    bool moves;                            // its user has chosen another channel
    ChannelEntry scanTarget = ENTRY_NONE;  // where the interrupted scan would have talked
    const ChannelService* service;         // the newest; older ones are on their way out
    uint32_t refusals;
    TimeoutHolder guard{nullptr, emergencyChannel_OnGuardTimeout};
    Machine teardown;
} self{};

void await(ChannelPhase phase, uint32_t guardMs) {
    self.phase = phase;
    baseLib_TimeoutArm(&self.guard, guardMs);
}

void emergencyChannel_OnEnded(EmergencyNoticeCode why) {
    emergencyChannel_Reset();
    if (self.hasToldStart) emergency_Record().end = EMERGENCY_END_NO_CHANNEL;
    linkSlot_DeferForAlarm(false);
    emergency_OnNoChannel(why);
}

void emergency_SendStartedNotice(uint16_t settings) {
    const bool isSilent = emergency_GetKind() == EMERGENCY_KIND_SILENT;
    const auto flag = [&](ParamField field) {
        return settings != NONE && paramDb_ReadField(field, settings);
    };
    emergency_SendNotice({
        .code = isSilent ? EMERGENCY_NOTICE_BEGUN_SILENT : EMERGENCY_NOTICE_BEGUN,
        .flag = flag(isSilent ? emergency_silentNoticeFlag : emergency_noticeFlag),
        .highPower = flag(emergency_highPower),
    });
}

// --- The service

void emergencyChannel_RequestActivity();

void postCondition(bool holds) {
    osMsg_Send(TASK_ID_PERS, EmergencyCondition{.mask = CONDITION_DATA_SENT, .holds = holds});
}

void emergencyChannel_OnActive(void* data) {
    if (data != self.service || self.phase != PHASE_AWAITS_SERVICE) {
        pers_RaiseIndication(INDICATION_EMERGENCY_OVER);
        return;
    }
    osMsg_Send(TASK_ID_PERS, EmergencyGranted{.channel = self.service->channel});
}

void emergencyChannel_OnAborted(Requester, void* data) {
    if (data == self.service) osMsg_SendEvent(TASK_ID_PERS, PERS_EMERGENCY_ABORTED);
}

IndicationAnswer emergencyChannel_OnStartResult(Indication indication, void*) {
    if (indication == INDICATION_EMERGENCY_OVER) return INDICATION_ACCEPTED;
    if (indication == INDICATION_DATA_SENT || indication == INDICATION_DATA_FAILED) {
        postCondition(false);
    }
    return INDICATION_IGNORED;
}

bool movesFor(ServiceKind newcomer) {
    return newcomer == SERVICE_USER_CHANNEL && emergency_IsPriorityHold();
}

ArbitrateAnswer emergencyChannel_OnLeaveResult(bool, ServiceKind newcomer, void*) {
    if (newcomer == SERVICE_POSITION_EMERGENCY || newcomer == SERVICE_POSITION_EMERGENCY_REPEATED) {
        postCondition(true);
        return ARBITRATE_NEST;
    }
    if (newcomer == SERVICE_POSITION_WITH_SPEECH || newcomer == SERVICE_CALL_EMERGENCY)
        return ARBITRATE_NEST;
    const bool moves = movesFor(newcomer);
    if (!moves && newcomer != SERVICE_EMERGENCY_CHANNEL) return ARBITRATE_REJECT;
    pers_RaiseIndication(INDICATION_EMERGENCY_OVER);
    if (moves) {  // also from a channel that it has just been granted
        await(PHASE_REFUSED, RETRY_MS);
        self.moves = true;
    }
    return ARBITRATE_WAIT;
}

constexpr ServiceHandlers serviceHandlers = {
    .start = emergencyChannel_OnActive,
    .end = [](Requester requester, void* data,
              uint32_t) { emergencyChannel_OnAborted(requester, data); },
    .filter = emergencyChannel_OnStartResult,
    .arbitrate = emergencyChannel_OnLeaveResult,
    .rejected = emergencyChannel_OnAborted,
    .releaseData =
        [](void* data) {
            if (data == self.service) self.service = nullptr;
            return true;
        },
};

void emergencyChannel_RequestActivity() {
    await(PHASE_AWAITS_SERVICE, 0);
    dataReq_StopWaiting();
    ChannelEntry channel;
    uint16_t settings;
    const bool isFound = emergency_FindChannel(&channel);
    if (!isFound && self.moves) channel = emergency_Record().channel;  // none is allowed there
    if (!(isFound || self.moves) || !dbGet_FindEmergency(channel, &settings)) {
        return emergencyChannel_OnEnded(EMERGENCY_NOTICE_NOT_ALLOWED);
    }
    auto* service = osHeap_New<ChannelService>();
    service->channel = channel;
    self.service = service;
    pers_StartService(channel, SERVICE_EMERGENCY_CHANNEL, emergency_Record().requester, service,
                      serviceHandlers);
}

void emergencyChannel_Proceed() {
    if (self.phase != PHASE_PROCEEDS) return;
    if (!persScan_IsActive()) return emergencyChannel_RequestActivity();
    await(PHASE_AWAITS_SCAN, GUARD_MS);
    if (self.scanTarget == NONE) self.scanTarget = persScan_AnswerChannel();
    emergency_Record().scanList = persScan_ActiveList();
    persScan_RequestChannelReturn(emergency_Record().requester);
}

// Whatever hasn't answered, the channel is asked for all the same.
void emergencyChannel_OnGuardTimeout(TimeoutHolder*) { emergencyChannel_RequestActivity(); }

void emergencyChannel_Apply(ChannelEntry channel) {
    const bool isShown = emergency_GetKind() == EMERGENCY_KIND_SHOWN;
    if (isShown) {  // he must hear the answers
        sysman_SendCpSetting(AUDIO_SERIAL_SILENCE, false);
        chanLevel_OpenForHelp(dbGet_ProfileOfEntry(channel));
    }
    osMsg_Send(TASK_ID_CP, DmrFlags{.emergency = 1, .isShown = isShown});
    auxTx_LoadChannel(dbGet_ProfileOfEntry(channel));
    if (dbGet_KindOfChannel(channel) == PROFILE_KIND_SELECTIVE_CALL &&
        persona_LevelOfWord(channel, SERVICE_WORD_EMERGENCY) != CALL_LEVEL_NONE) {
        persona_SetOverrideWord(SERVICE_WORD_EMERGENCY);
    }
    if (emergency_Setting(emergency_quiet, emergency_silentQuiet)) {
        sysman_SendCpSetting(AUDIO_EMERGENCY_SILENCE, true);
    }
    linkSlot_BlockForEmergency(emergency_IsSecret());
    sysman_SerialReports().setCallHold(emergency_Setting(emergency_mayChangeChannel));
}

// --- The teardown

enum TeardownState : uint8_t { AT_REST, OF_CHANNEL, OF_CALLS, OF_CYCLES, TEARDOWN_STATES };

void emergencyChannel_Release() {
    emergencyChannel_Reset();
    emergencyTeardown_Step(TEARDOWN_CHANNEL_RESTS);
}
void emergencyTeardown_OnIdle() { osMsg_SendEvent(TASK_ID_PERS, PERS_EMERGENCY_CLEARED); }

constexpr MachineAction entered[TEARDOWN_STATES] = {
    emergencyTeardown_OnIdle,
    emergencyChannel_Release,
    [] { emergRepeat_End(true); },
    emergencyCycle_Close,
};
constexpr uint8_t _ = MACHINE_IGNORE, E = MACHINE_ERROR, F = MACHINE_FATAL;
constexpr uint8_t next[TEARDOWN_STATES][TEARDOWN_EVENTS] = {
    {OF_CHANNEL, _, _, _},  // AT_REST: begin, the channel rests, the calls, the cycles
    {E, OF_CALLS, F, F},    // OF_CHANNEL
    {_, F, OF_CYCLES, F},   // OF_CALLS
    {_, F, F, AT_REST},     // OF_CYCLES
};
constexpr MachineTable table = machine_Table(next, entered, 104);

bool allowsEmergency(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_emergencyAllowed) != 0;
}
bool isTransmittedOn(ChannelEntry channel) {
    return paramDb_ReadField(channel_transmitHz, dbGet_ChannelOfEntry(channel)) != 0;
}

// Else he would think that he has called for help. A DMR channel may have his position alone.
bool hasCallOrMicrophone(ChannelEntry channel) {
    uint16_t settings;
    if (!dbGet_FindEmergency(channel, &settings)) return true;
    if (dbGet_IsDmrChannel(channel) && emergency_SendsPositionOn(channel)) return true;
    const auto isSet = [settings](ParamField field) {
        return paramDb_ReadField(field, settings) != 0;
    };
    const auto isMade = [&](ParamField kind, ParamField count) {
        const bool isCounted = paramDb_ReadField(kind, settings) == EMERGENCY_CALLS_COUNTED;
        return isSet(kind) && (!isCounted || isSet(count));
    };
    static_assert(uint32_t{EMERGENCY_CALLS_COUNTED} == uint32_t{EMERGENCY_CYCLES_COUNTED});
    return (isMade(emergency_cycles, emergency_cycleCount) &&
            isSet(emergency_openMicrophoneSeconds)) ||
           (isMade(emergency_calls, emergency_callCount) && emergRepeat_HasCall(channel));
}

// A scan may have heard last where no emergency is allowed. The user's own channel is there, too.
bool findChannel(ChannelEntry* channel) {
    uint16_t settings;
    *channel = radioSvc_QueryProviderValue16();
    if (!dbGet_FindEmergency(*channel, &settings) || !allowsEmergency(*channel))
        *channel = pers_GetLastUserTarget();
    if (!dbGet_FindEmergency(*channel, &settings)) return false;
    const bool allowed = allowsEmergency(*channel);
    if (paramDb_ReadField(emergency_ownChannel, settings) == 1) {
        if (!allowed) return false;
        *channel = ChannelEntry(paramDb_ReadField(emergency_channel, settings));
        return isTransmittedOn(*channel);
    }
    if (persScan_IsActive()) return allowed;
    if (allowsEmergency(self.scanTarget) && isTransmittedOn(self.scanTarget) &&
        hasCallOrMicrophone(self.scanTarget)) {
        *channel = self.scanTarget;
        return true;
    }
    return allowed && isTransmittedOn(*channel);
}

// For the next start.
void saveChannel(ChannelEntry channel) {
    const Be32 saved = channel.record;
    persStore_SaveItem(PERS_ITEM_HELP_CHANNEL, &saved, sizeof saved);
}

}  // namespace

void emergencyChannel_Reset() {
    await(PHASE_IDLE, 0);
    self.scanTarget = NONE;
    self.refusals = 0;
    self.moves = false;
}

bool emergency_FindChannel(ChannelEntry* channel) {
    return findChannel(channel) && (persScan_IsActive() || hasCallOrMicrophone(*channel));
}

bool emergency_IsAllowed() {
    return allowsEmergency(radioSvc_QueryProviderValue16()) ||
           allowsEmergency(pers_GetLastUserTarget());
}

void emergencyChannel_Forget() { saveChannel(ENTRY_NONE); }

void emergencyChannel_Resume() {
    Be32 saved;
    persStore_ReadItem(PERS_ITEM_HELP_CHANNEL, &saved, sizeof saved);
    emergency_Record().channel = ChannelEntry{static_cast<uint16_t>(saved)};
}

void emergencyChannel_Begin() {
    if (self.phase != PHASE_IDLE) sysErr_FatalStop(self.phase);
    self.hasToldStart = false;
    const EmergencyRecord& record = emergency_Record();
    if (pers_IsChannelIndexValid(record.channel)) self.scanTarget = record.channel;
    ChannelEntry channel;
    if (!emergency_FindChannel(&channel)) {
        return emergencyChannel_OnEnded(EMERGENCY_NOTICE_NOT_ALLOWED);
    }
    if (record.notifies) {
        const bool isSilent = record.emergencyKind == EMERGENCY_KIND_SILENT;
        pers_PostFor(record.requester,
                     EmergencyChannelNotice{.code = isSilent ? EMERGENCY_NOTICE_BEGUN_SILENT
                                                             : EMERGENCY_NOTICE_BEGUN});
        uint16_t settings;
        dbGet_FindEmergency(channel, &settings);
        emergency_SendStartedNotice(settings);
        self.hasToldStart = true;
    }
    // Where the scan only stands to report nobody may be there to help.
    if (persScan_IsActive() && pers_IsReportUnderWay()) self.scanTarget = persScan_TalkChannel();
    await(PHASE_AWAITS_TRANSMITTER, GUARD_MS);
    linkSlot_DeferForAlarm(true);
    serData_CloseForEmergency();
    pers_ChanGateReset();
}

bool emergencyChannel_IsSought() { return self.phase != PHASE_IDLE; }

void emergencyChannel_OnHostReady() {
    if (self.phase != PHASE_AWAITS_TRANSMITTER) return;
    self.phase = PHASE_PROCEEDS;
    osMsg_Call<emergencyChannel_Proceed>(TASK_ID_PERS);
}

void emergencyChannel_RetryFromHold() {
    if (self.phase == PHASE_AWAITS_SCAN) emergencyChannel_RequestActivity();
}

void emergencyChannel_OnGranted(const EmergencyGranted& granted) {
    if (self.phase != PHASE_AWAITS_SERVICE) return;
    saveChannel(granted.channel);
    emergencyChannel_Reset();
    EmergencyRecord& record = emergency_Record();
    record.channel = granted.channel;
    dbGet_FindEmergency(record.channel, &record.settings);
    sysAux_EndDspFlag();
    emergencyChannel_Apply(record.channel);
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_CONNECTION_ON_CHANNEL);  // the serial port names it
    osMsg_SendEvent(TASK_ID_PERS, PERS_EMERGENCY_ON_CHANNEL);
    inFn_HoldOverride();
}

void emergencyChannel_OnLost() {
    if (self.phase != PHASE_AWAITS_SERVICE) return;
    // Whoever has gone elsewhere may talk there at once, and still needs help behind that.
    if (self.moves || ++self.refusals < GUARD_MS / RETRY_MS) return await(PHASE_REFUSED, RETRY_MS);
    emergencyChannel_OnEnded(EMERGENCY_NOTICE_REFUSED);
}

bool emergencyChannel_Refuses(ServiceKind newcomer) {
    return pers_IsChannelChoice(newcomer) && !movesFor(newcomer) &&
           pers_CurrentServiceKind() == SERVICE_CALL_EMERGENCY;
}

void emergencyChannel_GiveBack() {
    pers_EndServiceBelow(SERVICE_EMERGENCY_CHANNEL);
    pers_RaiseIndication(INDICATION_EMERGENCY_OVER);
}

void emergencyTeardown_Init() { machine_Start(self.teardown, table); }
void emergencyTeardown_Step(TeardownEvent event) { machine_Step(self.teardown, event); }
