#include "pers/calls/serviceWords.h"

#include <algorithm>

#include "cp/signalling/selcallSend.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/callSessions.h"
#include "pers/channel/channelSettings.h"
#include "pers/core/everyMode.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/talk/talkKeys.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t REMOTE_OUTPUTS = 3, FIRST_REMOTE_OUTPUT = 26;

constinit struct {
    ServiceWord currentWord = SERVICE_WORD_NONE;
    ServiceWord overrideWord = SERVICE_WORD_NONE;
} self{};

uint8_t readItem(PersItem item) {
    uint8_t value;
    persStore_ReadItem(item, &value, sizeof value);
    return value;
}

// --- Outputs

void persona_ApplyOutputRequest(uint32_t word) {
    pers_PostRequest1c9c(OutputRequest{
        .function = FIRST_REMOTE_OUTPUT + (word - SERVICE_WORD_OUTPUT_ON) % REMOTE_OUTPUTS,
        .active = word < SERVICE_WORD_OUTPUT_OFF});
}

struct PendingOutput {  // a block of osHeap_, which its timer carries
    SoftTimer* timer;
    uint32_t word;
};

void persona_OnActionTimer(const OutputActionDue& due) {
    auto* pending = reinterpret_cast<PendingOutput*>(due.action);
    persona_ApplyOutputRequest(pending->word);
    osTimer_Delete(&pending->timer);
    osHeap_Free(pending);
}
void persona_PostMessage140f(const uintptr_t* pending) {
    osMsg_Send(TASK_ID_PERS, OutputActionDue{.action = *pending});
}

void persona_StartOutputAction(ChannelEntry channel, uint32_t word) {
    constexpr uint32_t SHORTEST_WARNING_MS = 500;
    uint32_t ms = 0;
    if (uint16_t calls; persona_GetDigitalProfile(channel, &calls)) {
        ms = paramDb_ReadField(selectiveCall_outputDelaySeconds, calls) * 1000;
        if (paramDb_ReadField(selectiveCall_outputsDelayed, calls)) {
            pers_PostRequest1c23(pers_OwnRequester(), OutputActionDelayed{});
            ms = std::max(ms, SHORTEST_WARNING_MS);
        }
    }
    if (ms == 0) return persona_ApplyOutputRequest(word);
    auto* pending = osHeap_New<PendingOutput>();
    *pending = {
        osTimer_CreateCallbackArg(persona_PostMessage140f, reinterpret_cast<uintptr_t>(pending)),
        word};
    osTimer_Start(pending->timer, ms);
}

void persona_PostServiceWord(uint32_t word) {
    pers_Post(RemoteAction{.action = word - SERVICE_WORD_NONE});
}

// --- Disabled

void storeRemoteMode(ServiceWord word) {
    persStore_SaveItem(PERS_ITEM_REMOTE_MODE, &word, sizeof word);
}

void silence(bool on) {
    osMsg_Send(TASK_ID_CP, AudioRequest{.source = AUDIO_DISABLED, .on = false});
    sysman_SendCpSetting(AUDIO_DISABLED, on);
}

void showState(StunKillState state) {
    constexpr UnitNotice notices[] = {
        {.subject = UNIT_KILLED, .value = UNIT_ENDS, .secondValue = UNIT_ENDS},
        {.subject = UNIT_STUNNED, .value = UNIT_BEGINS, .secondValue = UNIT_BEGINS},
        {.subject = UNIT_KILLED, .value = UNIT_BEGINS, .secondValue = UNIT_BEGINS},
    };
    if (state != RADIO_STUNNED) silence(state == RADIO_KILLED);
    sysman_SendUnitNotice(pers_OwnRequester(), notices[state]);
}

void persona_OnUnitCommand(const StunKillRestored& restored) {
    if (restored.state == RADIO_ENABLED) return;
    showState(restored.state == RADIO_KILLED ? RADIO_KILLED : RADIO_STUNNED);
    callReq_Kind27();
}

// --- Statuses of DMR

enum StatusAction : uint16_t {
    ACTION_FIRST_OUTPUT = 1,
    ACTION_LAST_OUTPUT = 6,
    ACTION_ALERT_1,
    ACTION_ALERT_2,
    ACTION_FIRST_REMOTE = 10,
    ACTION_LAST_REMOTE = 22,
    ACTION_FIRST_ALARM,
    ACTION_ALARM_STATE = 25,
};

void soundAlert(const ObeyedStatus& status) {
    uint16_t profile;
    if (!dbGet_FindProfile(status.channel, &profile)) return;
    enum { ALERT_1 = 14, ALERT_2, NO_ALERT };
    OutsideAlertRequest alert{.alertKind = NO_ALERT, .value = status.status, .profile = profile};
    if (status.action == ACTION_ALERT_1) alert.alertKind = ALERT_1;
    if (status.action == ACTION_ALERT_2) alert.alertKind = ALERT_2;
    pers_Post(alert);
}

void askAlarmMonitor(const ObeyedStatus& status) {
    AlarmRequest request{
        .requestKind = static_cast<AlarmRequestKind>(status.action - ACTION_FIRST_ALARM),
        .system = ALARM_ASKED_ON_CHANNEL};
    if (status.action == ACTION_ALARM_STATE) {
        request.address = status.source;
        request.values[0] = profSet_SpecialStatusB(status.channel);
        request.values[1] = profSet_SpecialStatusA(status.channel);
        request.channel = status.channel;
    }
    pers_Post(request);
}

// --- Levels

bool isPlain(uint16_t calls, uint8_t level) {
    return dbGet_CallLevel(calls, level).service == SERVICE_WORD_PLAIN;
}

// The word outlasts a revival in another way than by tones.
ServiceWord storedWord() {
    const auto word = static_cast<ServiceWord>(readItem(PERS_ITEM_REMOTE_MODE));
    const bool holds = word != SERVICE_WORD_NONE && radioSvc_IsStunnedOrKilled();
    return holds ? word : self.overrideWord;
}
uint8_t persona_LevelOfStoredWord(ChannelEntry channel) {
    if (storedWord() == SERVICE_WORD_NONE) return persona_ReadItem47(channel);
    return persona_LevelOfWord(channel, storedWord());
}
bool persona_IsLevelOfStoredWord(ChannelEntry channel, uint8_t level) {
    return persona_LevelOfWord(channel, storedWord()) == level;
}

void persona_StoreLevel(uint8_t level, ChannelEntry channel) {
    if (persStore_BeginWrite()) {
        const Be16 storedChannel = channel.record;
        persStore_WriteItem(PERS_ITEM_CALL_LEVEL, &level, sizeof level);
        persStore_WriteItem(PERS_ITEM_CALL_LEVEL_CHANNEL, &storedChannel, sizeof storedChannel);
        persStore_EndWrite();
    }
    pers_Post(CallLevelNotice{.level = level, .channel = channel});
}

struct StatusCodes {
    uint8_t codes[3];  // two, and their end
    uint8_t count;
};

StatusCodes statusCodesOf(const SignallingItem& item) {
    constexpr uint8_t MOST = 2;
    StatusCodes status{};
    const SignallingItemKind kind = item.itemKind;
    if (kind == SIGNALLING_ITEM_DEFINED_CALL || kind == SIGNALLING_ITEM_DIALLED_CALL) {
        status.count = dbGet_LinkedCodes(item.record, callDefinition_status, status.codes, MOST);
    } else if (kind == SIGNALLING_ITEM_IDENTITY || kind == SIGNALLING_ITEM_REPLY ||
               kind == SIGNALLING_ITEM_STORED_CALL || kind == SIGNALLING_ITEM_EMERGENCY) {
        if (item.record >= paramDb_RecordCount(table_storedCall)) return status;
        status.count =
            paramDb_ReadArray(storedCall_number, item.record, std::span(status.codes, MOST));
    }
    return status;
}

uint8_t persona_LevelFromList(ChannelEntry channel, const StatusCodes& status,
                              uint8_t callerLevel) {
    uint8_t level;
    dbGet_MapCode(&level, status.codes, status.count);
    if (level == CALL_LEVEL_STORED) return persona_LevelOfStoredWord(channel);
    return level == CALL_LEVEL_OF_CALLER ? callerLevel : level;
}

// A level with a special meaning is sent only where that meaning is meant.
bool isAllowed(ChannelEntry channel, uint16_t calls, SignallingItemKind itemKind, uint8_t level) {
    if (isPlain(calls, level)) return true;
    if (itemKind == SIGNALLING_ITEM_REPLY && self.currentWord != SERVICE_WORD_NONE) return true;
    if (itemKind == SIGNALLING_ITEM_REPLY || itemKind == SIGNALLING_ITEM_IDENTITY) {
        return persona_IsLevelOfStoredWord(channel, level);
    }
    if (itemKind == SIGNALLING_ITEM_DEFINED_CALL || itemKind == SIGNALLING_ITEM_DIALLED_CALL) {
        return dbGet_CallLevel(calls, level).option;
    }
    return true;
}

void persona_OnLevelRequest1c24(const CallLevelRequest& request) {
    persona_AnswerLevelRequest(persona_RequestLevel(request.channel, request.level));
}
void persona_OnLevelRequest2810(const CallLevelChange& request) {
    persona_RequestLevel(request.channel, request.level);
}

constexpr MsgRow messages[] = {
    on<OutputActionDue::ID, persona_OnActionTimer>,
    on<CallLevelRequest::ID, persona_OnLevelRequest1c24>,
    on<CallLevelChange::ID, persona_OnLevelRequest2810>,
    on<StunKillRestored::ID, persona_OnUnitCommand>,
};

}  // namespace

void persona_Reset() {
    self = {};
    Be16 channel;
    persStore_ReadItem(PERS_ITEM_CALL_LEVEL_CHANNEL, &channel, sizeof channel);
    pers_Post(CallLevelNotice{.level = readItem(PERS_ITEM_CALL_LEVEL),
                              .channel = ChannelEntry{uint16_t{channel}}});
}

bool persona_GetDigitalProfile(ChannelEntry channel, uint16_t* calls) {
    const bool hasCalls = dbGet_KindOfChannel(channel) == PROFILE_KIND_SELECTIVE_CALL;
    *calls = hasCalls ? dbGet_SignallingOfChannel(channel) : PARAM_NO_RECORD;
    return hasCalls;
}

// Nobody disables a radio that has an emergency.
void persona_OnServiceWord(ChannelEntry channel, ServiceWord word) {
    if (word >= SERVICE_WORD_OUTPUT_ON && word < SERVICE_WORD_KILL) {
        self.currentWord = word;
        persona_StartOutputAction(channel, word);
    } else if (word == SERVICE_WORD_KILL || word == SERVICE_WORD_STUN) {
        if (pers_AreBothFlagsSet() || (word == SERVICE_WORD_STUN && radioSvc_IsKilled())) return;
        storeRemoteMode(word);
        persona_SetStunKill(word == SERVICE_WORD_KILL ? RADIO_KILLED : RADIO_STUNNED);
    } else if (word == SERVICE_WORD_REVIVE) {
        storeRemoteMode(SERVICE_WORD_NONE);
        self.currentWord = word;
        persona_SetStunKill(RADIO_ENABLED);
    } else if (word >= SERVICE_WORD_FIRST_ACTION && word <= SERVICE_WORD_LAST_ACTION) {
        self.currentWord = word;
        persona_PostServiceWord(word);
    }
}

void persona_OnStatusReceived(const ObeyedStatus& status) {
    const uint16_t action = status.action;
    if (action >= ACTION_FIRST_OUTPUT && action <= ACTION_LAST_OUTPUT) {
        persona_StartOutputAction(status.channel,
                                  action - ACTION_FIRST_OUTPUT + SERVICE_WORD_OUTPUT_ON);
    } else if (action >= ACTION_FIRST_REMOTE && action <= ACTION_LAST_REMOTE) {
        persona_PostServiceWord(action - ACTION_FIRST_REMOTE + SERVICE_WORD_FIRST_ACTION);
    } else if (action >= ACTION_FIRST_ALARM && action <= ACTION_ALARM_STATE && !status.toGroup) {
        askAlarmMonitor(status);
    } else {
        soundAlert(status);
    }
    StatusObeyed notice{};
    notice.statusKind = STATUS_KIND_STATUS;
    notice.status = status.status;
    notice.sender.number = status.source;
    notice.flag = status.toGroup;
    notice.signalling = CALL_BY_DMR;
    pers_Post(notice);
}

void persona_SetStunKill(StunKillState requested) {
    const StunKillState state = radioSvc_SetStunKillState(requested, STUNNED_ON_CHANNEL);
    showState(state);
    if (state != RADIO_ENABLED) {
        linkSlot_CutOff();
        // Also one that has been asked for, and not begun.
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
    }
    if (state == RADIO_KILLED) callSess_PostEndAll();
}

LevelCheck persona_ResolveLevel(ChannelEntry channel, uint8_t callerLevel, SignallingItem* item) {
    constexpr uint8_t HIGHEST_OF_ONE_DIGIT = 15;
    item->number = CALL_LEVEL_NONE;
    item->digits = 0;
    uint16_t calls;
    if (!persona_GetDigitalProfile(channel, &calls)) return LEVEL_ACCEPTED;
    const StatusCodes status = statusCodesOf(*item);
    if (status.count == 0) return LEVEL_ACCEPTED;

    uint8_t level = persona_LevelFromList(channel, status, callerLevel);
    if (item->itemKind == SIGNALLING_ITEM_REPLY && self.currentWord != SERVICE_WORD_NONE) {
        level = persona_LevelOfWord(channel, self.currentWord);
    } else if (item->itemKind == SIGNALLING_ITEM_REPLY) {
        const uint8_t stored = persona_LevelOfStoredWord(channel);
        if (!isPlain(calls, stored)) level = stored;
    }
    if (level > CALL_LEVEL_NONE) sysErr_Record(1635, level);
    if (level >= CALL_LEVEL_NONE) return LEVEL_ACCEPTED;

    const uint8_t digits = selcall_NumberDigitCount(calls);
    if (digits != 2 && (digits != 1 || level > HIGHEST_OF_ONE_DIGIT)) return LEVEL_DOES_NOT_FIT;
    if (!isAllowed(channel, calls, item->itemKind, level)) return LEVEL_NOT_ALLOWED;
    item->number = level;
    item->digits = status.count;
    return LEVEL_ACCEPTED;
}

uint8_t persona_LevelOfWord(ChannelEntry channel, ServiceWord word) {
    uint16_t calls;
    const bool isSpecial = word != SERVICE_WORD_PLAIN && word != SERVICE_WORD_NONE;
    if (!isSpecial || !persona_GetDigitalProfile(channel, &calls)) return CALL_LEVEL_NONE;
    uint16_t first = 0, end = paramDb_RecordCount(table_callLevel);
    paramDb_FindValue(nullptr, callLevel_key, paramDb_ReadField(selectiveCall_key, calls), &first,
                      &end);
    for (uint16_t record = first; record < end; record++) {
        if (paramDb_ReadField(callLevel_service, record) == word) {
            return paramDb_ReadField(callLevel_level, record);
        }
    }
    return CALL_LEVEL_NONE;
}

bool persona_IsWordKindAllowed(ChannelEntry channel, uint8_t level) {
    uint16_t calls;
    persona_GetDigitalProfile(channel, &calls);
    const auto [word, enabled, option] = dbGet_CallLevel(calls, level);
    return enabled && word > SERVICE_WORD_CHECK && word != SERVICE_WORD_EMERGENCY &&
           word != SERVICE_WORD_PLAIN && word != SERVICE_WORD_NONE;
}

uint8_t persona_ReadItem47(ChannelEntry channel) {
    uint16_t calls;
    if (!persona_GetDigitalProfile(channel, &calls)) return CALL_LEVEL_NONE;
    return readItem(PERS_ITEM_CALL_LEVEL);
}

bool persona_RequestLevel(ChannelEntry channel, uint8_t level) {
    if (level > CALL_LEVEL_NONE) {
        sysErr_Record(1489, level);
        return false;
    }
    uint16_t calls;
    persona_GetDigitalProfile(channel, &calls);
    if (level != CALL_LEVEL_NONE && !isPlain(calls, level)) return false;
    persona_StoreLevel(level, channel);
    return true;
}
void persona_AnswerLevelRequest(bool stored) {
    pers_PostRequest1c25(CallLevelAnswer{.result = stored});
}

void persona_StoreLevelIfEnabled(ChannelEntry channel, uint8_t level, SignallingItemKind itemKind) {
    if (level > CALL_LEVEL_NONE) sysErr_Record(1779, level);
    uint16_t calls;
    if (level >= CALL_LEVEL_NONE || itemKind <= SIGNALLING_ITEM_SINGLE_TONE) return;
    if (persona_GetDigitalProfile(channel, &calls) && isPlain(calls, level) &&
        paramDb_ReadField(selectiveCall_storesLevel, calls)) {
        persona_StoreLevel(level, channel);
    }
}

void persona_SetOverrideWord(ServiceWord word) { self.overrideWord = word; }
void persona_ClearOverrideWord(ServiceWord word) {
    if (self.overrideWord == word) self.overrideWord = SERVICE_WORD_NONE;
}
void persona_ClearCurrentWord() { self.currentWord = SERVICE_WORD_NONE; }

bool serviceWords_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
