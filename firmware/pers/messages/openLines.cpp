#include "pers/messages/openLines.h"

#include <algorithm>
#include <utility>

#include "cp/task/stunKill.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergency.h"
#include "pers/messages/sendJob.h"
#include "pers/messages/toneSend.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osTimer.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t MOST_LINES = 4;
constexpr uint32_t RETRY_MS = 5000;
constexpr uint8_t MOST_TRIES = 12;
// Before the radio goes off. Its settings are stored afterwards, and all that within 5 s.
constexpr uint32_t LAST_RETRY_MS = 250, LONGEST_MS = 3500;

struct OpenLine {
    ChannelEntry channel;
    uint16_t target;
    uint8_t tries;
};

constinit struct {
    BoundedList<OpenLine, MOST_LINES> lines;
    bool isSending;  // for the first one
    SoftTimer* retry;
    void (*goOff)();  // null: the radio stays on
    SoftTimer* lastTries;
} self{};

void next();
void postNext() { osMsg_Call<next>(TASK_ID_PERS); }

void awaitRetry() {
    if (!self.retry) self.retry = osTimer_CreateFunction(postNext);
    osTimer_Start(self.retry, self.goOff ? LAST_RETRY_MS : RETRY_MS);
}

void onEnded(CallOutcome outcome) {
    self.isSending = false;
    if (outcome == CALL_DONE) self.lines[0].tries = MOST_TRIES;
    awaitRetry();
}

// Those that were hung up, tried long enough or used by another call.
void dropDone() {
    const auto first = self.lines.begin() + (self.isSending ? 1 : 0);
    const auto isDone = [](const OpenLine& line) { return line.tries == MOST_TRIES; };
    self.lines.count = std::remove_if(first, self.lines.end(), isDone) - self.lines.begin();
}

// True: it needn't stay on, or can't any longer.
bool goesOff() {
    if (!self.goOff) return false;
    const bool isDone = self.lines.empty() && !toneSend_IsBusy();
    const bool maySend = !pers_AreBothFlagsSet() && !radioSvc_IsStunnedOrKilled();
    if (!isDone && maySend && osTimer_IsRunning(self.lastTries)) return false;
    std::exchange(self.goOff, nullptr)();
    return true;
}

// Its user hears only of the last failure. Until then a new try leaves no gap in what he hears.
void next() {
    dropDone();
    if (goesOff() || self.isSending) return;
    if (self.lines.empty()) {
        if (self.goOff) awaitRetry();  // a call that still dials
        return;
    }
    OpenLine& line = self.lines[0];
    if (pers_AreBothFlagsSet() || sendJob_IsCalling(line.channel)) return awaitRetry();
    const bool isFirst = line.tries++ == 0, isLast = line.tries == MOST_TRIES;
    if (!isFirst && !isLast && !self.goOff && dataMode_IsOn()) return awaitRetry();
    self.isSending = true;
    const CallClient client{
        {baseLib_OwnUnitAddress(), 0},
        [](CallOutcome outcome, CallFailure) { osMsg_Call<onEnded>(TASK_ID_PERS, outcome); },
        isLast ? SEND_ROUTE_TONES : SEND_ROUTE_NONE};
    sendJob_SubmitStored(client, line.channel, line.target, JOB_DISCONNECTS);
}

}  // namespace

bool openLine_HangUp(ChannelEntry channel, uint16_t target) {
    if (dbGet_StatusDigitCount(channel, target, TONE_PART_DISCONNECT) == 0) return false;
    const bool isKnown = std::ranges::any_of(self.lines, [&](const OpenLine& line) {
        return line.channel == channel && line.target == target && line.tries != MOST_TRIES;
    });
    dropDone();
    if (!isKnown) self.lines.add({channel, target});
    postNext();  // behind whatever else the present message ends
    return true;
}

bool openLine_Reuse(ChannelEntry channel) {
    bool any = false;
    for (OpenLine& line : self.lines) {
        if (line.channel != channel || line.tries == MOST_TRIES) continue;
        line.tries = MOST_TRIES;
        any = true;
    }
    return any;
}

void openLine_HangUpAll(void (*done)()) {
    self.goOff = done;
    self.lastTries = osTimer_CreateFunction(postNext);
    osTimer_Start(self.lastTries, LONGEST_MS);
    sendJob_HangUp();
    postNext();
}
bool openLine_IsHangingUpAll() { return self.goOff != nullptr; }
