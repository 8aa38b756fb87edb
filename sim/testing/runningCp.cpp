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

uint32_t valueOf(const TaskMessageBody& body) {
    if (body.id == TxLockout::ID) return static_cast<const TxLockout&>(body).phase;
    if (body.id == TxTemperature::ID) return static_cast<const TxTemperature&>(body).level;
    if (body.id == ChannelRefused::ID) return static_cast<const ChannelRefused&>(body).reason;
    return osMsg_EventValue(body);
}

std::string last;

bool onMessage(const TaskMessageBody& body) {
    if (body.id == NOTICE_SPEAKER_ON || body.id == NOTICE_SPEAKER_OFF) return true;
    if (body.id == VoiceLevelRange::ID) return true;  // at every start
    last.assign(reinterpret_cast<const char*>(&body), body.length);
    char text[24];
    snprintf(text, sizeof text, "%04X.%X", body.id, unsigned{valueOf(body)});
    told += text;
    if (body.id == TxRefused::ID) {
        snprintf(text, sizeof text, ":%X", unsigned{static_cast<const TxRefused&>(body).reasons});
        told += text;
    }
    told += ' ';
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
    osMsg_Send(TASK_ID_CP, ChannelSelect{.channel = channel, .talkAround = talkAround});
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
