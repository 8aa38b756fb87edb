#include "sim/testing/runningCp.h"

#include <utility>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "pers/core/persNotices.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"
#include "sim/sim.h"
#include "storage/config/persStore.h"

namespace {

std::string told;
ChannelRecord next;
ContextAnswer answer;

std::string last;

// --- What PERS is told, in words

constexpr struct {
    uint16_t id;
    uint32_t value;
    const char* word;
} words[] = {
    {CP_TX_TIMEOUT_NEAR, 0, "warning"},
    {CP_TX_TIMEOUT, 0, "timeout"},
    {TxLockout::ID, TX_LOCKOUT_BEGINS, "lockout+"},
    {TxLockout::ID, TX_LOCKOUT_ENDS, "lockout-"},
    {CP_TX_OFF, 0, "tx-off"},
    {TxOn::ID, 0, "tx-on"},
    {CP_NOTHING_TO_ABORT, 0, "nothing-to-abort"},
    {CP_TX_POWER_LIMITED, 0, "power-free"},
    {CP_TX_POWER_LIMITED, 1, "power-limited"},
    {CP_CHANNEL_CHANGES, 0, "changes"},
    {CP_CHANNEL_ENTERED, 0, "entered"},
    {ChannelRefused::ID, CHANNEL_BUSY_CHANGING, "kept:changing"},
    {ChannelRefused::ID, CHANNEL_TRANSMITS, "kept:transmits"},
    {ChannelRefused::ID, CHANNEL_UNUSABLE, "kept:unusable"},
    {CP_SUB_AUDIBLE_CHANGED, 0, "tones-changed"},
    {CP_CHANNEL_BUSY, 0, "busy"},
    {CP_CHANNEL_FREE, 0, "free"},
    {CP_RADIO_STARTED, 1, "started"},
    {CP_STOPPED, 0, "stopped"},
    {CP_CALL_FLAG_REFUSED, 0, "call-flag-refused"},
    {CP_TX_SENSE_ALARM, 0, "sense-alarm"},
};

constexpr struct {
    TxRefusal reason;
    const char* word;
} refusals[] = {
    {TX_REFUSED_OUT_OF_LOCK, "out-of-lock"},
    {TX_REFUSED_BLOCKED, "blocked"},
    {TX_REFUSED_OUT_OF_BAND, "out-of-band"},
    {TX_REFUSED_INHIBITED, "inhibited"},
    {TX_REFUSED_FOREIGN_SIGNAL, "foreign-signal"},
    {TX_REFUSED_BUSY, "busy"},
    {TX_REFUSED_NO_CHANNEL, "no-channel"},
    {TX_REFUSED_PATH_IN_USE, "path-in-use"},
    {TX_REFUSED_DISABLED, "disabled"},
    {TX_REFUSED_NO_SIGNALLING, "no-signalling"},
    {TX_REFUSED_OWN_SIGNAL, "own-signal"},
    {TX_REFUSED_OTHER, "other"},
    {TX_REFUSED_NO_FREQUENCY, "no-frequency"},
};

std::string reasonsOf(uint32_t reasons) {
    std::string text;
    for (const auto& [reason, word] : refusals) {
        if (!(reasons & reason)) continue;
        if (!text.empty()) text += '+';
        text += word;
        reasons &= ~uint32_t{reason};
    }
    return reasons ? text + '+' + std::to_string(reasons) : text;
}

uint32_t valueOf(const TaskMessageBody& body) {
    if (body.id == TxLockout::ID) return static_cast<const TxLockout&>(body).phase;
    if (body.id == ChannelRefused::ID) return static_cast<const ChannelRefused&>(body).reason;
    return osMsg_EventValue(body);
}

std::string wordOf(const TaskMessageBody& body) {
    const std::string value = std::to_string(osMsg_EventValue(body));
    switch (body.id) {
        case TxAccepted::ID:
            return "accepted:" + value;
        case TxEnded::ID:
            return "ended:" + value;
        case TxAborted::ID:
            return "aborted:" + value;
        case TxRefused::ID:
            return "refused:" + value + '(' +
                   reasonsOf(static_cast<const TxRefused&>(body).reasons) + ')';
        case TxTemperature::ID:
            return "heat:" + std::to_string(static_cast<const TxTemperature&>(body).level);
    }
    for (const auto& row : words) {
        if (row.id == body.id && row.value == valueOf(body)) return row.word;
    }
    char text[24];
    snprintf(text, sizeof text, "%04X.%X", body.id, unsigned{valueOf(body)});
    return text;
}

// ---

bool onMessage(const TaskMessageBody& body) {
    if (body.id == NOTICE_SPEAKER_ON || body.id == NOTICE_SPEAKER_OFF) return true;
    if (body.id == VoiceLevelRange::ID) return true;  // at every start
    last.assign(reinterpret_cast<const char*>(&body), body.length);
    told += wordOf(body) + ' ';
    return true;
}

constexpr ChannelHandlerSet handlers{
    .create = []() -> ContextRecord* { return new ChannelRecord(next); },
    .destroy = [](ContextRecord* record) { delete static_cast<ChannelRecord*>(record); },
};

ContextAnswer ask(void (*request)()) {
    osMsg_PostCall(TASK_ID_CP, request);
    sim_RunFor(60);
    return answer;
}

}  // namespace

RunningCp::RunningCp(const Personality& radio) : RunningBoard(radio) {
    persStore_Load(false);
    images_ArmKilledState(stateFiles_Map(STATE_NOR));
    sim_StartTask(TASK_ID_PERS, onMessage);
    sim_StartTask(TASK_ID_CP);
    sim_StartTask(TASK_ID_BUSY_BEE);
}

void RunningCp::Start() {
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_START_NORMAL);
    sim_RunFor(400);
}

ContextAnswer RunningCp::Enter(const ChannelRecord& channel) {
    next = channel;
    return ask([] { answer = cp_EnterChannelContext(handlers); });
}
std::string RunningCp::Select(uint16_t channel, bool talkAround) {
    osMsg_Send(TASK_ID_CP,
               ChannelSelect{.channel = RadioChannel{channel}, .talkAround = talkAround});
    sim_RunFor(60);
    return Told();
}
ContextAnswer RunningCp::Leave() {
    return ask([] { answer = cp_LeaveChannelContext(handlers); });
}

std::string RunningCp::Told() { return std::exchange(told, {}); }
const TaskMessageBody& RunningCp::Last() {
    return *reinterpret_cast<const TaskMessageBody*>(last.data());
}

ChannelRecord runningCp_Channel(uint32_t hz) {
    ChannelRecord channel{};
    channel.rxFrequency = hz;
    channel.tx = {.valid = true, .frequency = hz, .powerRow = 5};
    return channel;
}
