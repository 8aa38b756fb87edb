#include "cp/channel/subAudible.h"

#include "cp/channel/channelBusy.h"
#include "cp/channel/channelParams.h"
#include "cp/channel/convChan.h"
#include "cp/channel/signallingMode.h"
#include "cp/channel/signallingOverrides.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "settings/board.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramEdit.h"

namespace {

constexpr uint16_t DEFAULT_TONE_VALUE = 130;
constexpr uint16_t DEFAULT_CODE_VALUE = 180;
constexpr uint32_t TAIL_UNIT_MS = 50;

uint16_t read(ParamField field, uint16_t record = 0) { return paramDb_ReadField(field, record); }

// --- What a channel has

bool exists(uint16_t type, uint16_t code) {
    switch (type) {
        case SUB_SIG_OFF:
            return true;
        case SUB_SIG_TONE:
            return code < paramDb_RecordCount(table_ctcssTone);
        case SUB_SIG_CODE:
            return code < paramDb_RecordCount(table_dcsCode);
    }
    return false;
}
bool exists(const SignallingOverride& choice) {
    return exists(choice.txType, choice.txCode) && exists(choice.rxType, choice.rxCode);
}

SignallingOverride ownChoice(RadioChannel channel) {
    return {channel, read(channel_transmitToneKind, channel), read(channel_transmitTone, channel),
            read(channel_receiveToneKind, channel), read(channel_receiveTone, channel)};
}

// The user's choice may be older than the personality.
SignallingOverride choiceFor(RadioChannel channel) {
    SignallingOverride chosen;
    return convChan_FindOverride(channel, &chosen) && exists(chosen) ? chosen : ownChoice(channel);
}

uint32_t valueOf(SubSigType type, uint16_t code) {
    if (type == SUB_SIG_OFF) return 0;
    return paramDb_ReadField(type == SUB_SIG_TONE ? ctcssTone_tone : dcsCode_code, code);
}

// --- For the DSP. Without a profile some values of its own.

void setSignal(SubSigConfig* config, SubSigType type, uint32_t value) {
    config->type = type;
    config->tone = type == SUB_SIG_TONE ? value : 0;
    config->code = type == SUB_SIG_CODE ? value : 0;
}

void setDecoder(SubSigConfig* config, SubSigType type, uint32_t value, uint16_t profile) {
    setSignal(config, type, value);
    config->polarity = config->parameter = 0;
    if (type == SUB_SIG_OFF || profile == PROFILE_NONE) return;
    config->parameter = read(toneSettings_decoderValue, profile);
    if (type == SUB_SIG_CODE) config->polarity = read(toneSettings_receiveNormal, profile) == 0;
}

void setEncoder(SubSigConfig* config, SubSigType type, uint32_t value, uint16_t profile) {
    setSignal(config, type, value);
    config->polarity = config->toneForm = config->tailMs = 0;
    if (type == SUB_SIG_OFF) return;
    const bool isTone = type == SUB_SIG_TONE;
    config->level = read(isTone ? toneLevels_ctcssLevel : toneLevels_dcsLevel);
    config->parameter = isTone ? DEFAULT_TONE_VALUE : DEFAULT_CODE_VALUE;
    if (profile == PROFILE_NONE) return;
    config->parameter = read(isTone ? toneSettings_ctcssLevel : toneSettings_dcsLevel, profile);
    config->tailMs =
        TAIL_UNIT_MS * read(isTone ? toneSettings_ctcssTail : toneSettings_dcsTail, profile);
    if (isTone) {
        config->toneForm = read(toneSettings_ctcssValue, profile);
    } else {
        config->polarity = read(toneSettings_transmitNormal, profile) == 0;
    }
}

// --- Set by hand

uint16_t currentProfile() {
    uint16_t profile;
    return convSig_Record(&profile) ? profile : PROFILE_NONE;
}

void receive(SubSigType type, uint32_t value) {
    subSig_DecoderStop();
    SubSigConfig config = subSig_DecoderGetConfig();
    setDecoder(&config, value ? type : SUB_SIG_OFF, value, currentProfile());
    subSig_DecoderConfigure(config);
    if (!chanStat_IsRunning()) return;
    chanStat_Restart(ctxParam_RxFrequency(), ctxParam_ChannelType());
    chanStat_Activate();
    if (value) subSig_DecoderStart();
}
void transmit(SubSigType type, uint32_t value) {
    SubSigConfig config = subSig_EncoderGetConfig();
    setEncoder(&config, value ? type : SUB_SIG_OFF, value, currentProfile());
    subSig_EncoderConfigure(config);
}

void onReceiveCtcss(const ReceiveCtcss& message) { receive(SUB_SIG_TONE, message.code); }
void onTransmitCtcss(const TransmitCtcss& message) { transmit(SUB_SIG_TONE, message.code); }
void onReceiveDcs(const ReceiveDcs& message) { receive(SUB_SIG_CODE, message.code); }
void onTransmitDcs(const TransmitDcs& message) { transmit(SUB_SIG_CODE, message.code); }

// --- Chosen from the personality's presets

enum PresetPolicy : uint32_t { PRESET_CHANGES_PERSONALITY, PRESET_OVERRIDES };

void tellChange() {
    convChan_EmptyCache();
    osMsg_SendEvent(TASK_ID_PERS, CP_SUB_AUDIBLE_CHANGED);
}

[[nodiscard]] bool write(const SignallingOverride& choice) {
    ParamDbEditSession* session;
    if (!paramDb_BeginEdit(1, &session, true)) return false;
    const struct {
        ParamField field;
        uint16_t value;
    } changes[] = {
        {channel_transmitToneKind, choice.txType},
        {channel_receiveToneKind, choice.rxType},
        {channel_transmitTone, choice.txCode},
        {channel_receiveTone, choice.rxCode},
    };
    for (const auto& change : changes) {
        paramDb_WriteField(session, change.field, choice.channel, 0, change.value);
        if (paramDb_WaitEdit(session) == 0) continue;
        paramDb_CloseEdit(&session);
        return false;
    }
    return paramDb_CommitEdit(&session) == 0;
}

// False: there is no such preset, or it names what doesn't exist.
[[nodiscard]] bool readPreset(uint16_t preset, SignallingOverride* choice) {
    if (preset >= paramDb_RecordCount(table_tonePreset)) return false;
    choice->txType = read(tonePreset_transmitKind, preset);
    choice->txCode = read(tonePreset_transmitTone, preset);
    choice->rxType = read(tonePreset_receiveKind, preset);
    choice->rxCode = read(tonePreset_receiveTone, preset);
    return exists(*choice);
}

void onPreset(const SubAudiblePreset& message) {
    const RadioChannel channel = dbGet_ChannelOfEntry(message.entry);
    const bool isNone = message.preset == 0;
    SignallingOverride choice{.channel = channel};
    if (!isNone && !readPreset(message.preset, &choice)) {
        sysErr_Record(184, message.preset);
        return;
    }
    switch (paramDb_ReadField(profile_toneChoice, read(channel_profile, channel))) {
        case PRESET_CHANGES_PERSONALITY:
            if (isNone) return;
            if (write(choice)) return tellChange();
            sysErr_Record(184, message.preset, channel);
            return;
        case PRESET_OVERRIDES:
            if (isNone ? convChan_RemoveOverride(channel) : convChan_StoreOverride(choice)) {
                tellChange();
            }
            return;
    }
}

// --- Questions

void onQuery(const SubAudibleQuery& query) {
    const RadioChannel channel = dbGet_ChannelOfEntry(query.entry);
    osMsg_Send(TASK_ID_PERS,
               SubAudibleState{.senderUnit = query.senderUnit,
                               .senderHost = query.senderHost,
                               .entry = query.entry,
                               .flag = query.flag,
                               .overridden = convChan_FindOverride(channel, nullptr)});
}

void onCodesQuery(const SubAudibleCodesQuery& query) {
    const RadioChannel channel = dbGet_ChannelOfEntry(query.channel);
    const SignallingOverride choice = choiceFor(channel);
    osMsg_Send(TASK_ID_PERS, SubAudibleCodes{.senderUnit = static_cast<uint8_t>(query.senderUnit),
                                             .senderHost = static_cast<uint8_t>(query.senderHost),
                                             .overridden = convChan_FindOverride(channel, nullptr),
                                             .channel = query.channel,
                                             .txType = choice.txType,
                                             .txCode = choice.txCode,
                                             .rxType = choice.rxType,
                                             .rxCode = choice.rxCode});
}

constexpr MsgRow messages[] = {
    on<ReceiveCtcss::ID, onReceiveCtcss>,       on<TransmitCtcss::ID, onTransmitCtcss>,
    on<ReceiveDcs::ID, onReceiveDcs>,           on<TransmitDcs::ID, onTransmitDcs>,
    on<SubAudiblePreset::ID, onPreset>,         on<SubAudibleQuery::ID, onQuery>,
    on<SubAudibleCodesQuery::ID, onCodesQuery>,
};

}  // namespace

SubAudibleBlock subAud_LoadBlock(RadioChannel channel, uint16_t profile) {
    // A DMR channel may still have those of the analog one that it was.
    SignallingOverride choice{};
    if (!dbGet_IsDmrProfile(profile)) choice = choiceFor(channel);
    const auto txType = static_cast<SubSigType>(choice.txType);
    const auto rxType = static_cast<SubSigType>(choice.rxType);
    SubAudibleBlock block{};
    block.on = rxType != SUB_SIG_OFF || read(toneSettings_tailWithoutTone, profile);
    block.receive.gates = read(toneSettings_callsNeedTone, profile);
    setDecoder(&block.receive, rxType, valueOf(rxType, choice.rxCode), profile);
    setEncoder(&block.transmit, txType, valueOf(txType, choice.txCode), profile);
    return block;
}

void subAud_ReverseBlock(uint16_t profile, SubAudibleBlock* block) {
    const SubSigConfig& receive = block->receive;
    const uint32_t value = receive.type == SUB_SIG_CODE ? receive.code : receive.tone;
    setEncoder(&block->transmit, receive.type, value, profile);
    block->transmit.polarity = receive.polarity;
}

bool subAud_IsUsable(RadioChannel channel) { return exists(choiceFor(channel)); }

bool subAudible_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
