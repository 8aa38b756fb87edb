#include "cp/transmit/dialTones.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "cp/channel/ctxKind.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txSwitch.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/osTimer.h"

namespace {

constexpr size_t MOST_QUEUED = 15;
constexpr uint8_t KEY_UP = 0xFF;  // in the queue, in place of a code

enum DigitState : uint8_t { DIGIT_NONE, DIGIT_REQUESTED, DIGIT_SOUNDS, DIGIT_ENDS };

enum DigitTimer : uint8_t { TIMER_LEAD, TIMER_TONE, TIMER_GAP, TIMER_HANG, TIMERS };
constexpr CpMessage expiries[TIMERS] = {CP_MSG_DIAL_TONE_NEXT, CP_MSG_DIAL_TONE_CANCEL,
                                        CP_MSG_DIAL_TONE_GAP_OVER, CP_MSG_DIAL_TONE_HANG_OVER};

constinit struct {
    const DigitToneOps* ops;  // null: nobody dials
    DigitTimingRecord timing;
    bool direct;
    bool awaitsCarrier;
    DigitState state;

    BoundedList<uint8_t, MOST_QUEUED> queue;

    SoftTimer* timers[TIMERS];
    bool paused;
    void (*onPaused)();
    uint32_t remainingMs[TIMERS];  // while paused; 0: it didn't run
} self{};

bool runs(DigitTimer timer) { return self.timers[timer] && osTimer_IsRunning(self.timers[timer]); }

void stop(DigitTimer timer) {
    if (self.timers[timer]) osTimer_Delete(&self.timers[timer]);
}
void start(DigitTimer timer, uint32_t ms) {
    stop(timer);
    self.timers[timer] = osTimer_CreateEventForTask(expiries[timer], self.timing.owner);
    osTimer_Start(self.timers[timer], ms);
}

void cpDtmf_ToneOff() {
    self.state = DIGIT_ENDS;
    self.ops->toneOff();
}

void cpDtmf_Run();
void onCarrier() {
    self.awaitsCarrier = false;
    osMsg_Call<cpDtmf_Run>(TASK_ID_CP);
}
void awaitCarrier() {
    if (std::exchange(self.awaitsCarrier, true) || cp_SetKeyCallback(onCarrier)) return;
    self.awaitsCarrier = false;
    sysErr_Record(735);
}

void cpDtmf_Run() {
    if (!self.ops) return;
    if (!self.direct && !ctxKind_IsBusy()) return awaitCarrier();
    if (self.paused || self.queue.empty()) return;
    if (runs(TIMER_LEAD) || runs(TIMER_TONE) || runs(TIMER_GAP)) return;
    const uint8_t code = self.queue[0];
    if (code != KEY_UP && cpDtmf_IsSounding()) return cpDtmf_ToneOff();  // two keys are down
    self.queue.dropFirst();
    if (code == KEY_UP) return cpDtmf_ToneOff();
    self.state = DIGIT_REQUESTED;
    self.ops->toneOn(code);
}

// Of a full queue the last place stays for a key that goes up, or its tone would never end.
void enqueue(uint8_t code) {
    if (!self.ops) return;
    if (code == KEY_UP || self.queue.size() < MOST_QUEUED - 1) self.queue.add(code);
    cpDtmf_Run();
}

void cpDtmf_PauseTimers() {
    for (uint8_t i = 0; i < TIMERS; i++) {
        const auto timer = static_cast<DigitTimer>(i);
        if (!runs(timer)) continue;
        self.remainingMs[timer] = std::max(osTimer_Remaining(self.timers[timer]), uint32_t{1});
        stop(timer);
    }
    if (const auto paused = std::exchange(self.onPaused, nullptr)) paused();
}

void onDigit(const ToneDigit& message) { cpDtmf_QueueDigit(static_cast<char>(message.digit)); }

constexpr MsgRow messages[] = {
    on<CP_MSG_DIAL_TONE_NEXT, cpDtmf_Kick>,
    on<CP_MSG_DIAL_TONE_CANCEL, cpDtmf_Cancel>,
    on<CP_MSG_DIAL_TONE_GAP_OVER, cpDtmf_Kick>,
    on<CP_MSG_DIAL_TONE_HANG_OVER, cpDtmf_ThirdOp>,
    on<ToneDigit::ID, onDigit>,
    on<CP_MSG_TONE_END, cpDtmf_QueueEnd>,
};

}  // namespace

std::optional<uint8_t> cpDtmf_CharToCode(char character) {
    const size_t code = std::string_view("0123456789ABCD#*-").find(character);
    if (code == std::string_view::npos) return {};
    return code;
}

void cpDtmf_Init() {
    for (uint8_t timer = 0; timer < TIMERS; timer++) stop(static_cast<DigitTimer>(timer));
    self = {.awaitsCarrier = self.awaitsCarrier};
}

void cpDtmf_Start(const DigitTimingRecord& timing, const DigitToneOps& ops, bool direct) {
    constexpr uint16_t LEAST_MARGIN_MS = 10;
    cpDtmf_Init();
    self.ops = &ops;
    self.timing = timing;
    self.direct = direct;
    if (timing.hangMs <= timing.gapMs) {
        sysErr_Record(486, timing.hangMs, timing.gapMs);
        self.timing.hangMs = timing.gapMs + LEAST_MARGIN_MS;
    }
    start(TIMER_LEAD, timing.leadMs);
}

void cpDtmf_Stop() {
    if (cpDtmf_IsSounding()) cpDtmf_ToneOff();
    cpDtmf_Init();
}

void cpDtmf_QueueDigit(char character) {
    if (const auto code = cpDtmf_CharToCode(character)) enqueue(*code);
}
void cpDtmf_QueueEnd() { enqueue(KEY_UP); }

void cpDtmf_OnToneStarted(uint8_t code) {
    self.state = DIGIT_SOUNDS;
    stop(TIMER_HANG);
    start(TIMER_TONE, code < DTMF_HASH ? self.timing.toneMs : self.timing.otherToneMs);
}
void cpDtmf_OnToneEnded() {
    self.state = DIGIT_NONE;
    start(TIMER_GAP, self.timing.gapMs);
    start(TIMER_HANG, self.timing.hangMs);
}
bool cpDtmf_IsSounding() { return self.state == DIGIT_REQUESTED || self.state == DIGIT_SOUNDS; }

void cpDtmf_Pause(void (*paused)()) {
    self.paused = true;
    self.onPaused = paused;
    if (self.state != DIGIT_REQUESTED && !runs(TIMER_TONE)) cpDtmf_Cancel();
}
void cpDtmf_Resume() {
    self.paused = false;
    for (uint8_t timer = 0; timer < TIMERS; timer++) {
        const uint32_t ms = std::exchange(self.remainingMs[timer], 0);
        if (ms != 0) start(static_cast<DigitTimer>(timer), ms);
    }
    cpDtmf_Run();
}

void cpDtmf_Kick() { cpDtmf_Run(); }
void cpDtmf_Cancel() {
    if (!self.paused) return cpDtmf_Run();
    if (self.state == DIGIT_SOUNDS) cpDtmf_ToneOff();
    cpDtmf_PauseTimers();
}
void cpDtmf_ThirdOp() {
    if (self.ops && !cpDtmf_IsSounding() && !runs(TIMER_HANG)) self.ops->hangOver();
}

bool dialTones_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
