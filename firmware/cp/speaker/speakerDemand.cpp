#include "cp/speaker/speakerDemand.h"

#include <algorithm>

#include "cp/speaker/audioChan.h"
#include "cp/task/cpMessages.h"
#include "cp/task/keyedRecord.h"
#include "platform/osHeap.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t CHANNEL_2 = 0x04;
constexpr uint16_t LISTENERS_AT_ONCE = 2;  // by so many the list grows
constexpr uint8_t STATUS_INPUTS = 8;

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

    KernelMutex mutex;  // for all below
    bool hasListeners;
    StatusInputListener* listeners;
    uint16_t capacity;
    uint16_t count;
    uint16_t inputs;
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

// --- Who hears of the status inputs

struct ListenersLock {
    ListenersLock() { cyg_mutex_lock(&self.mutex); }
    ~ListenersLock() { cyg_mutex_unlock(&self.mutex); }
    ListenersLock(const ListenersLock&) = delete;
    ListenersLock& operator=(const ListenersLock&) = delete;
};

void grow() {
    const auto capacity = static_cast<uint16_t>(self.capacity + LISTENERS_AT_ONCE);
    auto* listeners =
        static_cast<StatusInputListener*>(osHeap_Calloc(capacity, sizeof(StatusInputListener)));
    std::copy_n(self.listeners, self.count, listeners);
    if (self.listeners) osHeap_Free(self.listeners);
    self.listeners = listeners;
    self.capacity = capacity;
}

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

void cp_InitListeners() {
    if (self.hasListeners) return;
    cyg_mutex_init(&self.mutex);
    grow();
    self.hasListeners = true;
}

bool cp_AddListener(StatusInputListener listener) {
    if (!self.hasListeners) return false;
    const ListenersLock lock;
    StatusInputListener* end = self.listeners + self.count;
    if (std::find(self.listeners, end, listener) != end) return true;
    if (self.count == self.capacity) grow();
    self.listeners[self.count++] = listener;
    listener({.inputs = self.inputs});
    return true;
}

void cp_RemoveListener(StatusInputListener listener) {
    if (!self.hasListeners) return;
    const ListenersLock lock;
    StatusInputListener* end = self.listeners + self.count;
    StatusInputListener* place = std::find(self.listeners, end, listener);
    if (place == end) return;
    std::copy(place + 1, end, place);
    self.count--;
}

void cp_NotifyListeners(uint8_t changed, bool active, uint16_t inputs) {
    self.inputs = inputs;
    if (changed > STATUS_INPUTS) {
        sysErr_Record(211, changed);
        return;
    }
    if (!self.hasListeners) return;
    const ListenersLock lock;
    for (uint16_t i = 0; i < self.count; i++) self.listeners[i]({changed, active, inputs});
}
uint16_t cp_LastListenerWord() { return self.inputs; }

bool cp_ReadSourceValue(uint16_t channel, uint16_t* reportChannel) {
    switch (static_cast<ParamChannelReportTo>(paramDb_ReadField(channel_reportTo, channel))) {
        case CHANNEL_REPORT_TO_NOWHERE:
            break;
        case CHANNEL_REPORT_TO_THIS_CHANNEL:
            *reportChannel = radioSvc_QueryProviderValue16();
            return true;
        case CHANNEL_REPORT_TO_REPORT_CHANNEL:
            *reportChannel =
                static_cast<uint16_t>(paramDb_ReadField(channel_reportChannel, channel));
            return true;
    }
    return false;
}

bool speakerDemand_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
