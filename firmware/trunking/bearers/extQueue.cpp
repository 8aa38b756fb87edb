#include "trunking/bearers/extQueue.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

constexpr int ERROR_REFUSED = 128, ERROR_SECOND_AWAIT = 262;
constexpr size_t MOST_JOBS = 19;
constexpr uint32_t OVERDUE_MS = 150;

constexpr ExtJobId replacing[] = {EXT_JOB_KEY, EXT_JOB_CALL_MODE, EXT_JOB_CALL_FLAGS,
                                  EXT_JOB_OPTION_BITS, EXT_JOB_END};
constexpr ExtJobId urgent[] = {EXT_JOB_LEFT,        EXT_JOB_TALK_ANSWER,  EXT_JOB_TALK_RELEASED,
                               EXT_JOB_DIAL_ANSWER, EXT_JOB_STOP_TALKING, EXT_JOB_STOP_CALL,
                               EXT_JOB_STOP,        EXT_JOB_OWN_KEY,      EXT_JOB_END_AGAIN};
// A bearer that floods the queue mustn't keep a call from ending, or the engine from stopping.
constexpr ExtJobId vital[] = {EXT_JOB_END,       EXT_JOB_END_AGAIN, EXT_JOB_KEY,
                              EXT_JOB_OWN_KEY,   EXT_JOB_STOP,      EXT_JOB_STOP_TALKING,
                              EXT_JOB_STOP_CALL, EXT_JOB_PRESENT,   EXT_JOB_OFFER_GRANTED};

bool isAmong(ExtJobId id, const auto& ids) { return std::ranges::count(ids, id) != 0; }

struct ExtJob {
    ExtJobId id;
    void (*function)(const void* payload);
    void* payload;  // from osHeap_
    uint64_t postedMs;
};

void onAwaitTimer(TimeoutHolder*);

constinit struct {
    BoundedList<ExtJob, MOST_JOBS + std::size(vital) + 1> jobs;
    bool isRunPosted;
    uint64_t runningPostedMs;
    ExtJobId awaited;
    void (*onTimeout)(ExtJobId id);
    TimeoutHolder timer = {.callback = onAwaitTimer};
} self{};

void onAwaitTimer(TimeoutHolder*) { self.onTimeout(self.awaited); }

void endAwait() {
    self.awaited = EXT_JOB_NONE;
    baseLib_TimeoutCancel(&self.timer);
}

void extQueue_Run() {
    while (!self.jobs.empty() && self.awaited == EXT_JOB_NONE) {
        const ExtJob job = self.jobs[0];
        self.jobs.dropFirst();
        self.runningPostedMs = job.postedMs;
        job.function(job.payload);
        osHeap_Free(job.payload);
    }
    self.isRunPosted = false;
}

ExtJob* findJob(ExtJobId id) { return std::ranges::find(self.jobs, id, &ExtJob::id); }

void dropJob(ExtJob* job) {
    if (job == self.jobs.end()) return;
    osHeap_Free(job->payload);
    std::shift_left(job, self.jobs.end(), 1);
    self.jobs.count--;
}

bool hasRoomFor(ExtJobId id) {
    if (self.jobs.size() < MOST_JOBS || id == self.awaited) return !self.jobs.full();
    return isAmong(id, vital) && findJob(id) == self.jobs.end() &&
           self.jobs.size() < MOST_JOBS + std::size(vital);
}

ExtJob* placeFor(ExtJobId id) {
    if (id == self.awaited) return self.jobs.begin();
    if (!isAmong(id, urgent)) return self.jobs.end();
    return std::ranges::find_if(self.jobs,
                                [](const ExtJob& job) { return !isAmong(job.id, urgent); });
}

}  // namespace

void extQueue_Init() {
    while (!self.jobs.empty()) dropJob(self.jobs.begin());
    endAwait();
}

void extQueue_Post(ExtJobId id, void (*function)(const void* payload), const void* payload,
                   uint16_t size) {
    if (isAmong(id, replacing)) dropJob(findJob(id));
    if (!hasRoomFor(id)) {
        sysErr_Record(ERROR_REFUSED, id, self.awaited);
        return;
    }
    ExtJob* place = placeFor(id);
    void* copy = size > 0 ? memcpy(osHeap_Alloc(size), payload, size) : nullptr;
    self.jobs.add({id, function, copy, osClock_Milliseconds()});
    std::rotate(place, &self.jobs.back(), self.jobs.end());
    if (id == self.awaited) endAwait();
    if (!std::exchange(self.isRunPosted, true)) osMsg_Call<extQueue_Run>(TASK_ID_PERS);
}

void extQueue_Await(ExtJobId id, uint32_t timeoutMs, void (*onTimeout)(ExtJobId id)) {
    if (self.awaited != EXT_JOB_NONE) sysErr_Record(ERROR_SECOND_AWAIT, id, self.awaited);
    self.awaited = id;
    self.onTimeout = onTimeout;
    baseLib_TimeoutArm(&self.timer, onTimeout ? timeoutMs : 0);
}

bool extQueue_IsAwaiting(ExtJobId id) { return self.awaited == id; }

bool extQueue_IsOverdue() { return osClock_Milliseconds() - self.runningPostedMs > OVERDUE_MS; }
