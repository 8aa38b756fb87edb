#include "cp/speaker/audioChan.h"

#include "cp/speaker/audioArb.h"
#include "cp/task/cpMessages.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr size_t UNITS = 4;
constexpr uint32_t LONGEST_ANSWER_MS = 600;
constexpr uint32_t CHANNEL_WITH_ANSWERS = 0;

enum ChanState : uint8_t {
    CHAN_IDLE,
    CHAN_REQUESTING,
    CHAN_ACTIVE,
    CHAN_RELEASING,
    CHAN_OFF,
    CHAN_STATES,
};
enum ChanEvent : uint8_t {
    DONE,
    REQUEST,
    ACKNOWLEDGED,
    ACK_TIMEOUT,
    RELEASE,
    RELEASE_DELAY_OVER,
    CHAN_EVENTS,
};

enum RequestKind : uint8_t { REQUEST_NONE, REQUEST_LASTING, REQUEST_TIMED };

struct AudioChannelContext : TimeoutHolder {
    Machine machine;
    uint32_t channel;
    RequestKind request;
    bool awaitsAnswers;
    uint8_t answers;
    uint32_t holdMs;
};

struct Unit {
    bool used;
    uint8_t address;
};

constinit struct {
    AudioChannelContext channels[AUDIO_CHANNELS];
    AudioChannelContext* stepping;  // whose machine works
    uint16_t requested;
    Unit units[UNITS];
    uint8_t unitCount;
} self{};

void audioChan_Step(AudioChannelContext& context, ChanEvent event) {
    self.stepping = &context;
    machine_Step(context.machine, event);
}

void onTimeout(TimeoutHolder* holder) {
    AudioChannelContext& context = *static_cast<AudioChannelContext*>(holder);
    const bool waits = context.machine.state == CHAN_REQUESTING;
    audioChan_Step(context, waits ? ACK_TIMEOUT : RELEASE_DELAY_OVER);
}
void releaseAtOnce(uint32_t channel) { audioChan_Step(self.channels[channel], RELEASE_DELAY_OVER); }

void tellUnits(bool on) {
    AudioChannelState message{};
    message.senderUnit = 4;
    message.senderHost = 2;
    message.receiverUnit = baseLib_OwnUnitAddress();
    message.receiverHost = baseLib_HostUnitAddress();
    message.channel = self.stepping->channel;
    message.on = on;
    message.awaitsAnswer = on && self.stepping->awaitsAnswers;
    osMsg_Send(TASK_ID_CP, message);
}

// --- What the states do

void enterIdle() {
    baseLib_TimeoutCancel(self.stepping);
    self.stepping->answers = 0;
}
void enterRequesting() {
    AudioChannelContext& context = *self.stepping;
    context.answers = 0;
    tellUnits(true);
    if (!context.awaitsAnswers) return audioChan_Step(context, ACKNOWLEDGED);
    baseLib_TimeoutArm(&context, LONGEST_ANSWER_MS);
}
void enterActive() {
    AudioChannelContext& context = *self.stepping;
    baseLib_TimeoutCancel(&context);
    audioArb_PostChannelActive(context.channel);
    if (context.request != REQUEST_LASTING) audioChan_Step(context, RELEASE);
}
void enterReleasing() {
    const AudioChannelContext& context = *self.stepping;
    if (context.request == REQUEST_TIMED && context.holdMs != 0) {
        baseLib_TimeoutArm(self.stepping, context.holdMs);
    } else {
        osMsg_Call<releaseAtOnce>(TASK_ID_CP, context.channel);
    }
}
void enterOff() {
    baseLib_TimeoutCancel(self.stepping);
    tellUnits(false);
    audioChan_Step(*self.stepping, DONE);
}

constexpr MachineAction entered[] = {
    enterIdle, enterRequesting, enterActive, enterReleasing, enterOff,
};

constexpr uint8_t no = MACHINE_IGNORE;
constexpr uint8_t bad = MACHINE_FATAL;
// clang-format off
constexpr uint8_t next[CHAN_STATES][CHAN_EVENTS] = {
    // done    request          answered     no answer    release         delay over
    {bad,       CHAN_REQUESTING, no,          no,          no,             no},        // idle
    {bad,       no,              CHAN_ACTIVE, CHAN_ACTIVE, no,             no},        // requesting
    {bad,       no,              no,          no,          CHAN_RELEASING, no},        // active
    {bad,       CHAN_ACTIVE,     no,          no,          no,             CHAN_OFF},  // releasing
    {CHAN_IDLE, bad,             bad,         bad,         bad,            bad},       // off
};
// clang-format on
constexpr MachineTable table = machine_Table(next, entered, 404);

// --- The other units

void checkStarted(int errorCode) {
    if (!self.channels[0].machine.table) sysErr_Record(errorCode);
}

const Unit* findUnit(uint8_t address) {
    for (const Unit& unit : self.units) {
        if (unit.used && unit.address == address) return &unit;
    }
    return nullptr;
}

void audioChan_UnitAnnounce(const AudioUnitPresent& message) {
    checkStarted(302);
    if (findUnit(message.receiverUnit)) return;
    for (Unit& unit : self.units) {
        if (unit.used) continue;
        unit = {.used = true, .address = message.receiverUnit};
        self.unitCount++;
        return;
    }
    sysErr_Record(329, message.receiverUnit, UNITS);
}

void audioChan_UnitAck(const AudioChannelAnswer& message) {
    checkStarted(341);
    if (!findUnit(message.receiverUnit) || message.channel >= AUDIO_CHANNELS) return;
    AudioChannelContext& context = self.channels[message.channel];
    if (++context.answers == self.unitCount) audioChan_Step(context, ACKNOWLEDGED);
}

constexpr MsgRow messages[] = {
    on<AudioChannelAnswer::ID, audioChan_UnitAck>,
    on<AudioUnitPresent::ID, audioChan_UnitAnnounce>,
};

}  // namespace

void audioChan_Init() {
    self = {};
    for (uint32_t channel = 0; channel < AUDIO_CHANNELS; channel++) {
        AudioChannelContext& context = self.channels[channel];
        baseLib_TimeoutInit(&context, onTimeout);
        context.channel = channel;
        context.awaitsAnswers = channel == CHANNEL_WITH_ANSWERS;
        self.stepping = &context;
        machine_Start(context.machine, table, CHAN_IDLE);
    }
}

void audioChan_Request(uint32_t channel) {
    AudioChannelContext& context = self.channels[channel];
    self.requested = static_cast<uint16_t>(self.requested | 1u << channel);
    context.request = REQUEST_LASTING;
    audioChan_Step(context, REQUEST);
}
void audioChan_Release(uint32_t channel) {
    AudioChannelContext& context = self.channels[channel];
    self.requested = static_cast<uint16_t>(self.requested & ~(1u << channel));
    context.request = REQUEST_NONE;
    audioChan_Step(context, RELEASE);
}
void audioChan_RequestTimed(uint32_t channel, uint32_t holdMs) {
    if (channel >= AUDIO_CHANNELS) return;
    AudioChannelContext& context = self.channels[channel];
    if (context.request == REQUEST_LASTING) return;
    context.request = REQUEST_TIMED;
    context.holdMs = holdMs;
    audioChan_Step(context, REQUEST);
}
void audioChan_RequestTimedIfReady(uint32_t channel) { audioChan_RequestTimed(channel, 0); }

bool audioChan_IsActive(uint32_t channel) {
    return self.channels[channel].machine.state == CHAN_ACTIVE;
}
bool audioChan_AnyRequested() { return self.requested != 0; }

void audioChan_AnnounceOwnUnit() {
    AudioUnitPresent message{};
    message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
    osMsg_Send(TASK_ID_CP, message);
}
void audioChan_SendAck(uint8_t unit, uint32_t channel) {
    AudioChannelAnswer message{};
    message.senderUnit = unit;
    message.receiverUnit = baseLib_OwnUnitAddress();
    message.channel = channel;
    osMsg_Send(TASK_ID_CP, message);
}

bool audioChan_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
