#include "cp/speaker/speakerDemand.h"

#include "cp/speaker/audioChan.h"
#include "cp/task/cpMessages.h"

namespace {

constexpr uint16_t CHANNEL_2 = 0x04;

struct DemandEntry {
    bool used;
    uint8_t unit;
    uint16_t channels;
    bool forceOff;
    bool forceOn;
    uint16_t pendingAck;
};

constinit struct {
    DemandEntry entries[3];
    bool enabled;
    void (*indicate)(bool others, bool on);

} self{};

// --- Who wants the speaker

DemandEntry* cp_FindDemandEntry(uint8_t unit) {
    for (DemandEntry& entry : self.entries) {
        if (entry.used && entry.unit == unit) return &entry;
    }
    for (DemandEntry& entry : self.entries) {
        if (entry.used) continue;
        entry = {.used = true, .unit = unit};
        return &entry;
    }
    sysErr_Record(329, unit);
    return nullptr;
}

void cp_OnOutputListMsg(const AudioChannelState& message) {
    DemandEntry* entry = self.enabled ? cp_FindDemandEntry(message.receiverUnit) : nullptr;
    if (!entry || message.channel >= AUDIO_CHANNELS) return;
    const auto bit = static_cast<uint16_t>(1u << message.channel);
    if (message.on) {
        entry->channels |= bit;
        if (message.awaitsAnswer) entry->pendingAck |= bit;
    } else {
        entry->channels = static_cast<uint16_t>(entry->channels & ~bit);
        entry->pendingAck = static_cast<uint16_t>(entry->pendingAck & ~bit);
    }
    const bool others = cp_BuildDemandSummary().channels & ~CHANNEL_2;
    if (self.indicate) self.indicate(others, message.on != 0);
    cp_EvaluateSpeakerDemand();
}

template <bool DemandEntry::*Flag>
void force(uint8_t unit, bool on) {
    DemandEntry* entry = self.enabled ? cp_FindDemandEntry(unit) : nullptr;
    if (!entry) return;
    entry->*Flag = on;
    cp_EvaluateSpeakerDemand();
}
void cp_SetOutputListByteA(const SpeakerForceOff& message) {
    force<&DemandEntry::forceOff>(message.receiverUnit, message.forced);
}
void cp_SetOutputListByteB(const SpeakerForceOn& message) {
    force<&DemandEntry::forceOn>(message.receiverUnit, message.forced);
}

constexpr MsgRow messages[] = {
    on<AudioChannelState::ID, cp_OnOutputListMsg>,
    on<SpeakerForceOff::ID, cp_SetOutputListByteA>,
    on<SpeakerForceOn::ID, cp_SetOutputListByteB>,
};

}  // namespace

void cp_StartSpeakerDemand() {
    for (DemandEntry& entry : self.entries) entry = {};
    self.enabled = true;
}
void cp_SetAudioIndication(void (*indicate)(bool others, bool on)) { self.indicate = indicate; }

SpeakerDemand cp_BuildDemandSummary() {
    SpeakerDemand summary{};
    for (const DemandEntry& entry : self.entries) {
        summary.channels |= entry.channels;
        summary.forceOff |= entry.forceOff;
        summary.forceOn |= entry.forceOn;
    }
    return summary;
}

void cp_EvaluateSpeakerDemand() {
    if (!self.enabled) return;
    const SpeakerRequest request = levelCtl_SpeakerDecision(cp_BuildDemandSummary());
    spkSeq_PostEvent(request);
    if (request == SPEAKER_OFF) cp_SendPendingAcks();
}

void cp_SendPendingAcks() {
    for (DemandEntry& entry : self.entries) {
        for (uint32_t channel = 0; channel < AUDIO_CHANNELS; channel++) {
            if (entry.pendingAck >> channel & 1) audioChan_SendAck(entry.unit, channel);
        }
        entry.pendingAck = 0;
    }
}

bool speakerDemand_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
