#include "cp/audio/audioPath.h"

#include <utility>

#include "cp/audio/audioOut.h"
#include "cp/audio/audioSources.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/audioChan.h"
#include "cp/speaker/outputProfile.h"
#include "hal/dsp/audioRoute.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

constexpr uint32_t ALERT_CHANNEL = 0;

constexpr uint32_t GRANT_MS = 100;
constexpr uint32_t SETTLE_MS = 10;
constexpr uint32_t QUICK_RELEASE_MS = 60;
constexpr uint32_t RELEASE_MS = 100;

enum AudioPathState : uint8_t {
    AP_IDLE,
    AP_REQUESTING,
    AP_GRANTED,
    AP_WAIT_ACTIVE,
    AP_PLAYING,
    AP_STOPPING,
    AP_HOLDING,
    AP_FLUSHING,
    AP_RELEASING,
    AP_STATES,
};
enum AudioPathEvent : uint8_t {
    AP_EV_REQUEST,
    AP_EV_START,
    AP_EV_STOP,
    AP_EV_SOURCE_DONE,
    AP_EV_QUEUE_EMPTY,
    AP_EV_SETTLED,
    AP_EV_RELEASED,
    AP_EV_ACTIVE,
    AP_EV_ABORT,
    AP_EV_GRANT_TIMEOUT,
    AP_EV_HOLD_OVER,
    AP_EVENTS,
};

struct QueuedItem {
    AudioItem item;
    QueuedItem* next;
};

constinit struct {
    Machine machine;
    TimeoutHolder timer;
    AudioPathEvent timerEvent;

    QueuedItem* first;  // any task adds, with the scheduler locked
    QueuedItem* last;

    bool hasCurrent;
    AudioItem current;
    AudioStatus status;

    bool granted;
    bool revoked;
    void (*changed)(bool active);
} self{};

void audioPath_Step(AudioPathEvent event) { machine_Step(self.machine, event); }
void postStep(AudioPathEvent event) { osMsg_Call<audioPath_Step>(TASK_ID_CP, event); }

void after(uint32_t ms, AudioPathEvent event) {
    self.timerEvent = event;
    baseLib_TimeoutArm(&self.timer, ms);
}
void onTimer(TimeoutHolder*) { audioPath_Step(self.timerEvent); }

void report(const AudioItem& item, AudioStatus status) {
    if (item.done) item.done(status);
}

// --- The queue

QueuedItem* takeFirst() {
    const SchedulerLock lock;
    QueuedItem* first = self.first;
    if (first) self.first = first->next;
    if (!self.first) self.last = nullptr;
    return first;
}

void flush(bool reporting) {
    while (QueuedItem* queued = takeFirst()) {
        if (reporting) report(queued->item, AP_STATUS_KILLED);
        osHeap_Free(queued);
    }
}

bool takeNext() {
    QueuedItem* next = takeFirst();
    self.hasCurrent = next != nullptr;
    if (!next) return false;
    self.current = next->item;
    osHeap_Free(next);
    return true;
}

// --- What the states do

void tellActivity(bool active) {
    if (self.changed) self.changed(active);
}

void enterIdle() {
    radioSvc_RouteActivityIf(ROUTE_REMOVE, ROUTE_BY_AUDIO_PATH);
    audioRoute_Row0Off();
    audioRoute_Apply();
    if (std::exchange(self.granted, false)) tellActivity(false);
    if (self.first) audioPath_Step(AP_EV_REQUEST);
}

void start() {
    self.revoked = false;
    self.granted = true;
    audioPath_Step(AP_EV_START);
}
void stop() {
    self.revoked = true;
    audioPath_Step(AP_EV_STOP);
}

void enterRequesting() {
    audioArb_RegisterClient(AUDIO_ALERTS, {.start = [](uint32_t) { osMsg_Call<start>(TASK_ID_CP); },
                                           .active = [](uint32_t) { postStep(AP_EV_ACTIVE); },
                                           .stop = [](uint32_t) { osMsg_Call<stop>(TASK_ID_CP); }});
    audioArb_SetRequest(AUDIO_ALERTS, true);
    after(GRANT_MS, AP_EV_GRANT_TIMEOUT);
}

void enterGranted() {
    tellActivity(true);
    radioSvc_RouteActivityIf(ROUTE_ADD, ROUTE_BY_AUDIO_PATH);
    audioSrc_LoadSilence();
    audioRoute_Row0On();
    audioRoute_Apply();
    self.hasCurrent = false;
    after(SETTLE_MS, AP_EV_SETTLED);
}

void enterWaitActive() {
    if (audioArb_IsIdle() || audioChan_IsActive(ALERT_CHANNEL)) audioPath_Step(AP_EV_ACTIVE);
}

void enterPlaying() {
    baseLib_TimeoutCancel(&self.timer);
    if (std::exchange(self.hasCurrent, false)) report(self.current, self.status);
    if (self.revoked) return audioPath_Step(AP_EV_RELEASED);
    if (!takeNext()) return audioPath_Step(AP_EV_QUEUE_EMPTY);
    self.status = AP_STATUS_DONE;
    if (audioSources[self.current.source].start(self.current.params)) return;
    self.status = AP_STATUS_REJECTED;
    postStep(AP_EV_SOURCE_DONE);
}

void enterStopping() {
    if (self.status == AP_STATUS_REJECTED) return;  // its end is on its way
    self.status = AP_STATUS_KILLED;
    audioSources[self.current.source].stop();
}

void enterHolding() {
    const AudioItemParams& params = self.current.params;
    if (params.quickRelease || params.holdMs == 0) return audioPath_Step(AP_EV_HOLD_OVER);
    after(params.holdMs, AP_EV_HOLD_OVER);
}

void enterFlushing() {
    flush(true);
    audioPath_Step(AP_EV_RELEASED);
}

void enterReleasing() {
    baseLib_TimeoutCancel(&self.timer);
    if (std::exchange(self.revoked, false)) audioArb_PostReleased(AUDIO_ALERTS);
    audioArb_SetRequest(AUDIO_ALERTS, false);
    audioArb_UnregisterClient(AUDIO_ALERTS);
    if (!self.granted) return audioPath_Step(AP_EV_RELEASED);
    after(self.current.params.quickRelease ? QUICK_RELEASE_MS : RELEASE_MS, AP_EV_RELEASED);
}

constexpr MachineAction entered[] = {
    enterIdle,     enterRequesting, enterGranted,  enterWaitActive, enterPlaying,
    enterStopping, enterHolding,    enterFlushing, enterReleasing,
};

constexpr uint8_t no = MACHINE_IGNORE;
constexpr uint8_t bad = MACHINE_ERROR;
constexpr uint8_t ASK = AP_REQUESTING, GOT = AP_GRANTED, WAIT = AP_WAIT_ACTIVE, PLAY = AP_PLAYING,
                  STOP = AP_STOPPING, HOLD = AP_HOLDING, DROP = AP_FLUSHING, GIVE = AP_RELEASING,
                  IDLE = AP_IDLE;
// clang-format off
constexpr uint8_t next[AP_STATES][AP_EVENTS] = {
    // asked start stop  done  empty settled released active abort late  held
    {ASK,  bad, bad,  bad,  bad,  no,    bad,    GIVE, no,   no,   bad},    // idle
    {no,   GOT, bad,  bad,  bad,  no,    no,     no,   GIVE, DROP, bad},    // requesting
    {no,   bad, DROP, bad,  bad,  WAIT,  no,     no,   GIVE, no,   bad},    // granted
    {no,   bad, DROP, bad,  bad,  no,    bad,    PLAY, GIVE, no,   bad},    // wait active
    {no,   bad, no,   PLAY, HOLD, no,    DROP,   no,   STOP, no,   no},     // playing
    {no,   bad, no,   PLAY, bad,  no,    bad,    no,   no,   no,   bad},    // stopping
    {PLAY, bad, no,   no,   bad,  no,    bad,    no,   no,   no,   GIVE},   // holding
    {no,   no,  bad,  no,   no,   no,    GIVE,   no,   no,   no,   no},     // flushing
    {no,   bad, no,   no,   bad,  no,    IDLE,   no,   no,   no,   bad},    // releasing
};
// clang-format on
constexpr MachineTable table = machine_Table(next, entered, 304);

void abortAll(void (*aborted)(AudioStatus status)) {
    flush(true);
    audioPath_Step(AP_EV_ABORT);
    if (aborted) aborted(AP_STATUS_KILLED);
}

void setActivityHook(void (*changed)(bool active)) { self.changed = changed; }

}  // namespace

void audioPath_Init() {
    audioRoute_Apply();
    for (const AudioSourceOps& source : audioSources) {
        if (source.init) source.init();
    }
    if (self.machine.table) return;
    baseLib_TimeoutInit(&self.timer, onTimer);
    machine_Start(self.machine, table, AP_IDLE);
}

void audioPath_Shutdown() {
    self.machine.table = nullptr;
    flush(false);
    for (const AudioSourceOps& source : audioSources) {
        if (source.deinit) source.deinit();
    }
}

AudioPathAnswer audioPath_Enqueue(uint16_t count, const AudioItem* items) {
    if (count == 0) return AUDIO_PATH_BAD_REQUEST;
    for (uint16_t i = 0; i < count; i++) {
        if (items[i].source >= AUDIO_SRC_KINDS) return AUDIO_PATH_BAD_REQUEST;
    }
    if (!self.machine.table) return AUDIO_PATH_NOT_STARTED;
    for (uint16_t i = 0; i < count; i++) {
        auto* queued = osHeap_New<QueuedItem>();
        queued->item = items[i];
        const SchedulerLock lock;
        (self.last ? self.last->next : self.first) = queued;
        self.last = queued;
    }
    postStep(AP_EV_REQUEST);
    return AUDIO_PATH_PLAYS;
}

void audioPath_AbortAll(void (*aborted)(AudioStatus status)) {
    osMsg_Call<abortAll>(TASK_ID_CP, aborted);
}
void audioPath_SetActivityHook(void (*changed)(bool active)) {
    osMsg_Call<setActivityHook>(TASK_ID_CP, changed);
}
void audioPath_SetToneLevel(uint8_t step) { osMsg_Call<audioSrc_SetToneLevel>(TASK_ID_CP, step); }

void audioPath_SourceDone() {
    audioOut_SetToneActive(false);
    audioPath_Step(AP_EV_SOURCE_DONE);
}
void audioPath_SourceAborted() {
    self.status = AP_STATUS_ABORTED;
    audioPath_Step(AP_EV_SOURCE_DONE);
}
