#include "cp/speaker/audioArb.h"

#include "cp/speaker/audioChan.h"
#include "cp/speaker/levelCtl.h"
#include "hal/dsp/audioRoute.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/tables.h"

namespace {

constexpr uint32_t SOURCES = 16;
constexpr AudioSource NO_SOURCE{SOURCES};
constexpr uint32_t NO_CHANNEL = ~0u;
constexpr uint32_t SPEAKER_CHANNELS = 4;  // the fifth is no source's
constexpr size_t LISTENERS = 4;

constexpr uint16_t bitOf(uint32_t source) { return static_cast<uint16_t>(1u << source); }
constexpr uint16_t REPLACE_RECEPTION = bitOf(AUDIO_SIDETONE) | bitOf(AUDIO_ALERTS);

struct AudioSourceRow {
    AudioSource source;
    uint32_t channel;
    int rank;
    bool startsAnew;  // its client is started again by each evaluation
};
constexpr AudioSourceRow rows[] = {
    {AUDIO_RECEPTION, 3, 0},
    {AUDIO_APPLICATION, 3, 1},
    {AUDIO_LINK_PORT_SILENCE, NO_CHANNEL, 2},
    {AUDIO_HELD_REQUEST, 3, 3, true},
    {AUDIO_HELD_SILENCE, NO_CHANNEL, 4},
    {AUDIO_SERIAL_REQUEST, 3, 5},
    {AUDIO_SERIAL_SILENCE, NO_CHANNEL, 6},
    {AUDIO_SIGNALLING_SILENCE, NO_CHANNEL, 7},
    {AUDIO_VOTE_SILENCE, NO_CHANNEL, 8},
    {AUDIO_RESERVED_REQUEST, 3, 9},
    {AUDIO_RESERVED_SILENCE, NO_CHANNEL, 10},
    {AUDIO_DISABLED, NO_CHANNEL, 11},
    {AUDIO_SIDETONE, 1, 12},
    {AUDIO_ALERTS, 0, 14},
    {AUDIO_MICROPHONE, 2, 13},
    {AUDIO_EMERGENCY_SILENCE, NO_CHANNEL, 15},
    {NO_SOURCE, NO_CHANNEL, -1},
};
static_assert(table_IsIndexedBy(&AudioSourceRow::source, rows));

enum OwnerState : uint8_t {
    OWNER_IDLE,
    OWNER_GRANTING,
    OWNER_ACTIVE,
    OWNER_STOPPING,
    OWNER_STATES,
};
enum OwnerEvent : uint8_t {
    HIGHER_REQUEST,
    LOWER_REQUEST,
    RELEASED,
    CHANNEL_ACTIVE,
    NO_REQUEST,
    OWNER_EVENTS,
};

constinit struct {
    uint16_t requests;
    uint16_t inhibits;
    uint16_t toldRequests;
    bool active;

    Machine owner;
    AudioSource current = NO_SOURCE;
    AudioSource requested = NO_SOURCE;
    AudioClientOps clients[SOURCES];

    ListenerList<LISTENERS, bool, uint16_t, uint16_t> listeners;
} self{};

void audioArb_OwnerStep(OwnerEvent event) { machine_Step(self.owner, event); }

AudioSource audioArb_TopRow(uint16_t mask) {
    AudioSource top = NO_SOURCE;
    for (const AudioSourceRow& row : rows) {
        if (mask >> row.source & 1 && row.rank > rows[top].rank) top = row.source;
    }
    return top;
}
int audioArb_TopRank(uint16_t mask) { return rows[audioArb_TopRow(mask)].rank; }
bool isHeard() { return audioArb_TopRank(self.inhibits) < audioArb_TopRank(self.requests); }

void putBit(uint16_t& mask, AudioSource source, bool on) {
    if (!self.owner.table) return;
    if (source >= SOURCES) {
        sysErr_Record(85, source, SOURCES);
        return;
    }
    mask = static_cast<uint16_t>(on ? mask | bitOf(source) : mask & ~bitOf(source));
}

// --- The owner: the source whose client has been told to play

void callClient(void (*AudioClientOps::*operation)(uint32_t channel)) {
    const auto function = self.clients[self.current].*operation;
    if (function) function(rows[self.current].channel);
}

void enterIdle() { self.current = NO_SOURCE; }
void enterGranting() {
    self.current = self.requested;
    if (self.current == NO_SOURCE) return audioArb_OwnerStep(NO_REQUEST);
    callClient(&AudioClientOps::start);
    if (audioChan_IsActive(rows[self.current].channel)) audioArb_OwnerStep(CHANNEL_ACTIVE);
}
void enterActive() {
    if (self.current == self.requested) return callClient(&AudioClientOps::active);
    const bool higher = rows[self.requested].rank > rows[self.current].rank;
    audioArb_OwnerStep(higher ? HIGHER_REQUEST : LOWER_REQUEST);
}
void enterStopping() {
    if (!self.clients[self.current].stop) return audioArb_OwnerStep(RELEASED);
    callClient(&AudioClientOps::stop);
}

constexpr MachineAction entered[] = {enterIdle, enterGranting, enterActive, enterStopping};

constexpr uint8_t no = MACHINE_IGNORE;
// clang-format off
constexpr uint8_t next[OWNER_STATES][OWNER_EVENTS] = {
    // higher        lower           released        active        none
    {OWNER_GRANTING, MACHINE_ERROR,  no,             no,           no},          // OWNER_IDLE
    {OWNER_STOPPING, OWNER_GRANTING, no,             OWNER_ACTIVE, OWNER_IDLE},  // OWNER_GRANTING
    {OWNER_STOPPING, OWNER_GRANTING, no,             no,           OWNER_IDLE},  // OWNER_ACTIVE
    {no,             no,             OWNER_GRANTING, no,           no},          // OWNER_STOPPING
};
// clang-format on
constexpr MachineTable ownerTable = machine_Table(next, entered, 129);

void audioArb_UpdateOwner() {
    const AudioSource top = audioArb_TopRow(self.requests);
    if (top != NO_SOURCE && rows[top].channel == NO_CHANNEL) {
        sysErr_Record(250, top);
        return;
    }
    self.requested = top;  // also while the present one stops for another that has gone again
    if (top == self.current && !rows[top].startsAnew) return;
    if (top == NO_SOURCE) return audioArb_OwnerStep(NO_REQUEST);
    const bool higher = rows[top].rank > rows[self.current].rank;
    audioArb_OwnerStep(higher ? HIGHER_REQUEST : LOWER_REQUEST);
}

// --- What is heard

uint16_t requestedChannels() {
    uint16_t channels = 0;
    for (const AudioSourceRow& row : rows) {
        if (row.channel != NO_CHANNEL && self.requests >> row.source & 1) {
            channels |= bitOf(row.channel);
        }
    }
    return channels;
}

void audioArb_Reevaluate() {
    audioArb_UpdateOwner();
    const bool active = isHeard();
    const uint16_t channels = active ? requestedChannels() : 0;
    for (uint32_t channel = 0; channel < SPEAKER_CHANNELS; channel++) {
        if (channels >> channel & 1) {
            audioChan_Request(channel);
        } else {
            audioChan_Release(channel);
        }
    }
    levelCtl_ApplyChannelMask(channels);
    const bool changed = active != self.active || self.requests != self.toldRequests;
    self.active = active;
    self.toldRequests = self.requests;
    if (changed) listenerList_Call(self.listeners, active, self.requests, self.inhibits);
}

void onReleased(AudioSource source) {
    if (source == self.current) audioArb_OwnerStep(RELEASED);
}
void onChannelActive(uint32_t channel) {
    if (rows[self.current].channel == channel) audioArb_OwnerStep(CHANNEL_ACTIVE);
}
void addListener(AudioListener listener) { listenerList_Add(self.listeners, listener); }
void removeListener(AudioListener listener) { listenerList_Remove(self.listeners, listener); }

bool hasChannel(AudioSource source) {
    return source < SOURCES && rows[source].channel != NO_CHANNEL;
}

}  // namespace

void audioArb_Init() { machine_Start(self.owner, ownerTable, OWNER_IDLE); }

void audioArb_PutRequestBit(AudioSource source, bool on) { putBit(self.requests, source, on); }
void audioArb_PutInhibitBit(AudioSource source, bool on) { putBit(self.inhibits, source, on); }
void audioArb_SetRequest(AudioSource source, bool on) {
    audioArb_PutRequestBit(source, on);
    audioArb_Evaluate();
}
void audioArb_SetInhibit(AudioSource source, bool on) {
    audioArb_PutInhibitBit(source, on);
    audioArb_Evaluate();
}

void audioArb_Evaluate() {
    if (!self.owner.table) return;
    if (!isHeard()) {
        audioRoute_Row72On();
        audioRoute_Apply();
    } else if (self.requests & REPLACE_RECEPTION) {
        audioRoute_Row72Off();
        audioRoute_Apply();
    }
    osMsg_Call<audioArb_Reevaluate>(TASK_ID_CP);
}

void audioArb_RegisterClient(AudioSource source, const AudioClientOps& ops) {
    if (!hasChannel(source)) return;
    self.clients[source] = ops;
    // Whoever comes as soon as the last one has left has yet to be told to play.
    if (source == self.current) audioArb_OwnerStep(NO_REQUEST);
}
void audioArb_UnregisterClient(AudioSource source) {
    if (!hasChannel(source)) return;
    self.clients[source] = {};
    // Nobody is left who could say that he has stopped.
    if (self.owner.state == OWNER_STOPPING) audioArb_PostReleased(source);
}
void audioArb_PostReleased(AudioSource source) { osMsg_Call<onReleased>(TASK_ID_CP, source); }
void audioArb_PostChannelActive(uint32_t channel) {
    osMsg_Call<onChannelActive>(TASK_ID_CP, channel);
}

bool audioArb_IsIdle() { return !self.active; }
bool audioArb_OwnerChannelIs(uint32_t channel) {
    return rows[self.current].channel == channel && rows[self.requested].channel == channel;
}

void audioArb_AddListener(AudioListener listener) { osMsg_Call<addListener>(TASK_ID_CP, listener); }
void audioArb_RemoveListener(AudioListener listener) {
    osMsg_Call<removeListener>(TASK_ID_CP, listener);
}
