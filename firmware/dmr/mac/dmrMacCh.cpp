#include "dmr/mac/dmrMacCh.h"

#include <utility>

#include "dmr/mac/dmrBurstRx.h"
#include "dmr/mac/dmrMacDsp.h"
#include "dmr/mac/dmrMacRf.h"
#include "dmr/mac/dmrMacRx.h"
#include "dmr/mac/dmrMacTx.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"
#include "rf/receiver/rxLevel.h"

namespace {

constexpr uint32_t LEVEL_WAIT_MS = 150;
constexpr uint32_t SYNC_WAIT_MS = 2000;
constexpr uint16_t FIRST_SYNC_PARAMETER = 1;

enum State : uint8_t {
    IDLE,
    MEASURES,
    MEASURES_TO_RESTART,
    MEASURES_TO_STOP,
    OPENS,
    OPENS_TO_RESTART,
    OPENS_TO_STOP,
    AWAITS_SYNC,
    RUNS,
    CLOSES_TO_RESTART,
    CLOSES,
    WORKS,
    WORKS_TO_CHANGE,  // timeslots
    WORKS_TO_RESTART,
    WORKS_TO_STOP,
    STATES,
};

enum Event : uint8_t {
    START,
    STOP,
    MEASURED,
    NOT_MEASURED,
    OPENED,
    NOT_OPENED,
    CLOSED,
    SYNC,
    WORK,
    NO_WORK,
    CHANGE,
    EVENTS,
};

void onLevelMissing(TimeoutHolder*);
void onSyncMissing(TimeoutHolder*);

constinit struct {
    State state;
    Event event;  // being handled
    DmrChannelParams params;
    uint16_t slots;
    uint16_t linkId;
    bool stopReported = true;

    uint32_t measuredHz;
    bool acquired;
    std::optional<int16_t> level;
    bool busy;
    TimeoutHolder levelWait{.callback = onLevelMissing};

    bool hasSync;
    bool isIdle;
    unsigned terminators;  // in a row
    uint16_t syncParameter = FIRST_SYNC_PARAMETER;
    uint16_t colourCode = DMR_NO_COLOUR_CODE;
    TimeoutHolder syncWait{.callback = onSyncMissing};
    void (*syncHook)();

    struct {
        uint16_t slots;  // 0: none is asked for
        bool adds;
    } change;
    void (*closed)();
} self{};

void step(Event event);
void post(Event event) { osMsg_Call<step>(TASK_ID_CP, event); }

uint16_t wordOf(uint16_t slots) { return (self.params.channelWord & DMR_CHANNEL_NUMBER) | slots; }

// Before and after, the DSP's reports are those of another channel.
bool listens() {
    return self.state == AWAITS_SYNC || self.state == RUNS ||
           (self.state >= WORKS && self.state <= WORKS_TO_CHANGE);
}

void reportSignal(uint16_t channelWord, const DmrSignal& signal, uint16_t colourCode) {
    if (!self.params.report) return;
    self.params.report({.channelWord = channelWord,
                        .linkId = self.linkId,
                        .event = DMR_CH_SIGNAL,
                        .signal = signal,
                        .colourCode = colourCode});
}

// --- The first level

void postLevel(int16_t level, uint32_t frequency, RxDetector, RxDetectorState);

void endMeasurement() {
    rx_RemoveLevelListener(postLevel);
    baseLib_TimeoutCancel(&self.levelWait);
    self.measuredHz = 0;
}

void dmrMacCh_Measured() {
    if (!self.acquired || !self.level) return;
    const int16_t level = *self.level;
    self.busy = level >= rx_GetChannelOpenLevel(self.measuredHz);
    endMeasurement();
    if (level == DMR_NO_LEVEL) sysErr_Record(642);
    post(level == DMR_NO_LEVEL ? NOT_MEASURED : MEASURED);
    if (self.state != MEASURES) return;
    reportSignal(dmrMacCh_ChannelWord(), {.level = level}, DMR_NO_COLOUR_CODE);
}

void onLevel(int16_t level, uint32_t frequency) {
    if (frequency != self.measuredHz) return;
    self.level = level;
    dmrMacCh_Measured();
}
void postLevel(int16_t level, uint32_t frequency, RxDetector, RxDetectorState) {
    osMsg_Call<onLevel>(TASK_ID_CP, level, frequency);
}

void onLevelMissing(TimeoutHolder*) {
    sysErr_Record(619, self.measuredHz);
    self.level = DMR_NO_LEVEL;
    dmrMacCh_Measured();
}

void onSyncMissing(TimeoutHolder*) {
    if (self.state != AWAITS_SYNC || self.slots == 0) return;
    dmrMacCh_OnSync(self.slots, DMR_HEARS_UNKNOWN, self.syncParameter, self.colourCode);
}

// --- What the machine does

void start() {
    self.state = MEASURES;
    self.linkId++;
    self.acquired = false;
    self.level.reset();
    self.measuredHz = self.params.rxFrequency;
    rx_AddLevelListener(postLevel, self.measuredHz, RX_DETECTOR_CHANNEL_TOO, true);
    dmrMacRf_SetUp(self.params);
}

void open() {
    self.state = OPENS;
    dmrMac_ReportChannelEvent(dmrMacCh_ChannelWord(), self.busy ? DMR_CH_BUSY : DMR_CH_FREE);
    dmrMacDsp_Open([](bool opened) {
        if (!opened) sysErr_Record(146, self.state, DMR_JOB_FAILED);
        post(opened ? OPENED : NOT_OPENED);
    });
}

void startSlot(uint16_t slots, bool isReverseChannel) {
    const DmrChannelParams& params = self.params;
    dmrMacDsp_StartSlot(slots, isReverseChannel, params.mode, params.acquisition,
                        params.colourCode);
}

void changeSlots() {
    const auto [slots, adds] = std::exchange(self.change, {});
    if (adds) {
        startSlot(slots, false);
        self.slots |= slots;
    } else {
        dmrMacDsp_StopSlot(slots);
        self.slots &= ~slots;
    }
    self.state = RUNS;
}

void startSlots() {
    self.state = AWAITS_SYNC;
    if (self.slots == 0) return dmrMac_ReportChannelEvent(wordOf(0), DMR_CH_NO_TIMESLOT);
    startSlot(self.slots, false);
    if (self.params.mode == DMR_MODE_WITH_REVERSE_CHANNEL && self.slots != DMR_SLOTS) {
        startSlot(self.slots ^ DMR_SLOTS, true);
    }
    baseLib_TimeoutArm(&self.syncWait, SYNC_WAIT_MS);
}

// A change that was asked for before the modem was open comes on top of the first timeslots.
void setUp() {
    if (self.event == OPENED && (self.slots != 0 || self.change.slots == 0)) startSlots();
    if (self.change.slots != 0) {
        changeSlots();
    } else if (self.event == NO_WORK) {
        self.state = RUNS;
    }
}

template <State Next>
void cancel() {
    self.state = Next;
    dmrMacTx_CancelData(DMR_ALL_JOBS, DMR_CANCEL_CHANNEL_STOPS);
}

// A job may have come since the stop was asked for: it must not reach a closed modem.
template <State Next>
void close() {
    cancel<Next>();
    baseLib_TimeoutCancel(&self.syncWait);
    dmrMacDsp_Close([](bool) { post(CLOSED); });
}

void stopped() {
    self.state = IDLE;
    const bool failed = self.event == NOT_MEASURED || self.event == NOT_OPENED;
    dmrMac_ReportChannelEvent(dmrMacCh_ChannelWord(), failed ? DMR_CH_FAILED : DMR_CH_STOPPED);
    if (const auto closed = std::exchange(self.closed, nullptr)) closed();
}

template <State Next>
void to() {
    self.state = Next;
}
void no() {}
void bad() {
    constexpr int WORK_UNEXPECTED = 757, NO_WORK_UNEXPECTED = 788, UNEXPECTED = 449;
    int code = UNEXPECTED;
    if (self.event == WORK) code = WORK_UNEXPECTED;
    if (self.event == NO_WORK) code = NO_WORK_UNEXPECTED;
    sysErr_Record(code, self.state, self.event);
}

constexpr auto reopen = close<CLOSES_TO_RESTART>;
constexpr auto shut = close<CLOSES>;

// clang-format off
constexpr void (*actions[STATES][EVENTS])() = {
    // start                   stop                   measured  not      opened  not      closed   sync      work       no work   change
    {start,                    stopped,               bad,      bad,     bad,    bad,     bad,     no,       bad,       bad,      no},                   // IDLE
    {to<MEASURES_TO_RESTART>,  to<MEASURES_TO_STOP>,  open,     stopped, bad,    bad,     bad,     no,       bad,       bad,      no},                   // MEASURES
    {no,                       to<MEASURES_TO_STOP>,  start,    start,   bad,    bad,     bad,     no,       bad,       bad,      no},                   // MEASURES_TO_RESTART
    {to<MEASURES_TO_RESTART>,  no,                    stopped,  stopped, bad,    bad,     bad,     no,       bad,       bad,      no},                   // MEASURES_TO_STOP
    {to<OPENS_TO_RESTART>,     to<OPENS_TO_STOP>,     bad,      bad,     setUp,  stopped, bad,     no,       bad,       bad,      no},                   // OPENS
    {no,                       to<OPENS_TO_STOP>,     bad,      bad,     reopen, start,   bad,     no,       bad,       bad,      no},                   // OPENS_TO_RESTART
    {to<OPENS_TO_RESTART>,     no,                    bad,      bad,     shut,   stopped, bad,     no,       bad,       bad,      no},                   // OPENS_TO_STOP
    {reopen,                   shut,                  bad,      bad,     bad,    bad,     bad,     to<RUNS>, bad,       bad,      setUp},                // AWAITS_SYNC
    {reopen,                   shut,                  bad,      bad,     bad,    bad,     bad,     no,       to<WORKS>, no,       setUp},                // RUNS
    {no,                       to<CLOSES>,            bad,      bad,     bad,    bad,     start,   no,       no,        no,       no},                   // CLOSES_TO_RESTART
    {to<CLOSES_TO_RESTART>,    no,                    bad,      bad,     bad,    bad,     stopped, no,       no,        no,       no},                   // CLOSES
    {cancel<WORKS_TO_RESTART>, cancel<WORKS_TO_STOP>, bad,      bad,     bad,    bad,     bad,     no,       no,        to<RUNS>, to<WORKS_TO_CHANGE>},  // WORKS
    {cancel<WORKS_TO_RESTART>, cancel<WORKS_TO_STOP>, bad,      bad,     bad,    bad,     bad,     no,       bad,       setUp,    no},                   // WORKS_TO_CHANGE
    {no,                       cancel<WORKS_TO_STOP>, bad,      bad,     bad,    bad,     bad,     no,       bad,       reopen,   no},                   // WORKS_TO_RESTART
    {cancel<WORKS_TO_RESTART>, no,                    bad,      bad,     bad,    bad,     bad,     no,       bad,       shut,     no},                   // WORKS_TO_STOP
};
// clang-format on

void step(Event event) {
    self.event = event;
    actions[self.state][event]();
}

void askForChange(uint16_t slots, bool adds) {
    self.change = {static_cast<uint16_t>(slots & DMR_SLOTS), adds};
    post(CHANGE);
}

}  // namespace

void dmrMacCh_Start(const DmrChannelParams& params) {
    self.params = params;
    if (params.acquisition > DMR_ACQUIRE_ANY) {
        sysErr_Record(877, params.acquisition);
        self.params.acquisition = DMR_ACQUIRE_ANY;
    }
    self.slots = params.channelWord & DMR_SLOTS;
    self.change = {};
    self.hasSync = self.isIdle = false;
    self.terminators = 0;
    self.stopReported = true;
    self.colourCode = DMR_NO_COLOUR_CODE;
    self.syncParameter = FIRST_SYNC_PARAMETER;
    post(START);
}

void dmrMacCh_Stop() {
    self.change = {};
    post(STOP);
}

// Also an idle channel is stopped: a start may be on its way.
void dmrMacCh_Close(void (*closed)()) {
    self.closed = closed;
    self.params.report = nullptr;
    dmrMacCh_Stop();
}

void dmrMacCh_AddTimeslot(uint16_t slots) { askForChange(slots, true); }
void dmrMacCh_RemoveTimeslot(uint16_t slots) { askForChange(slots, false); }

bool dmrMacCh_IsIdle() { return self.state == IDLE; }
bool dmrMacCh_TakesJobs() { return self.state == RUNS || self.state == WORKS; }
bool dmrMacCh_HasSync() { return self.hasSync; }
// In the hang time it repeats the end of the call, and may leave the air right behind that.
bool dmrMacCh_MayRepeaterSleep() {
    constexpr unsigned OF_HANG_TIME = 8;  // for half a second
    return self.isIdle || self.terminators >= OF_HANG_TIME;
}
void dmrMacCh_OnSpeechSent() { self.isIdle = true; }
uint16_t dmrMacCh_ChannelWord() { return wordOf(self.slots); }
DmrChannelMode dmrMacCh_Mode() { return self.params.mode; }

DmrLinkMode dmrMacCh_LinkMode() {
    constexpr DmrLinkMode modes[] = {DMR_LINK_NONE, DMR_LINK_DATA, DMR_LINK_SPEECH, DMR_LINK_DATA,
                                     DMR_LINK_DATA};
    return self.syncParameter < std::size(modes) ? modes[self.syncParameter] : DMR_LINK_NONE;
}

void dmrMac_ReportChannelEvent(uint16_t channelWord, DmrChannelEvent event, DmrSyncValue value) {
    if (!self.params.report) return;
    self.stopReported = event == DMR_CH_STOPPED;
    self.params.report({.channelWord = channelWord,
                        .linkId = self.linkId,
                        .event = event,
                        .value = value,
                        .colourCode = self.colourCode});
}

void dmrMacCh_SetSyncHook(void (*found)()) {
    if (self.syncHook) sysErr_Record(682);
    if (!found) sysErr_Record(683);
    self.syncHook = found;
}
void dmrMacCh_ClearSyncHook() { self.syncHook = nullptr; }

void dmrMacCh_PostWorkPresent() { post(WORK); }
void dmrMacCh_PostNoWork() { post(NO_WORK); }

void dmrMacCh_OnAcquisition(bool failed) {
    if (failed) {
        if (self.params.rxFrequency != 0 && self.params.txFrequency != 0) sysErr_Record(556);
        endMeasurement();
        return post(NOT_MEASURED);
    }
    self.acquired = true;
    if (!self.level) baseLib_TimeoutArm(&self.levelWait, LEVEL_WAIT_MS);
    dmrMacCh_Measured();
}

// The machine steps before the user hears of it: he may have waited for this to send something.
void dmrMacCh_OnSync(uint16_t slots, DmrSyncKind kind, uint16_t syncParameter,
                     uint16_t colourCode) {
    if (!listens()) return;
    const uint16_t channelWord = wordOf(slots);
    const bool isOwn = slots & self.slots;  // else it is the reverse channel's
    const bool found = kind == DMR_HEARS_VOICE || kind == DMR_HEARS_DATA;
    if (isOwn) {
        self.syncParameter = syncParameter;
        self.colourCode = colourCode;
        self.hasSync = found;
    }
    baseLib_TimeoutCancel(&self.syncWait);
    step(SYNC);
    if (kind == DMR_HEARS_VOICE) {
        dmrMac_ReportChannelEvent(channelWord, DMR_CH_VOICE_SYNC, DMR_SYNC_VOICE);
    } else if (kind == DMR_HEARS_DATA) {
        dmrMac_ReportChannelEvent(channelWord, DMR_CH_DATA_SYNC, DMR_SYNC_DATA);
    } else if (kind <= DMR_HEARS_UNKNOWN) {
        dmrMac_ReportChannelEvent(channelWord, DMR_CH_NO_SYNC);
    }
    if (!isOwn) return;
    if (found && self.syncHook) self.syncHook();
    if (!found) dmrMacRx_EndReception();
    const bool speech = kind == DMR_HEARS_VOICE;
    if (dmrBurst_SetVoiceRx(speech, channelWord)) {
        dmrMacRx_DeliverRaw({.ended = !speech, .channelWord = channelWord, .type = DMR_BURST_NONE});
    }
}

void dmrMacCh_OnSignal(uint16_t slots, const DmrSignal& signal) {
    if (listens() && !self.stopReported) reportSignal(wordOf(slots), signal, self.colourCode);
}

void dmrMacCh_OnBurst(uint16_t slots, DmrTiming timing, const DmrBurst& burst, bool bad) {
    const bool isOwn = slots & self.slots;
    if (!listens() || isOwn == (burst.type == DMR_BURST_REVERSE_CHANNEL)) return;
    const bool ofChannel =
        self.params.mode == DMR_MODE_WITH_REVERSE_CHANNEL || burst.type == DMR_BURST_SHORT_LC;
    const uint16_t channelWord = wordOf(ofChannel ? self.slots : slots);
    if (burst.type != DMR_BURST_EMBEDDED_LC && burst.type != DMR_BURST_SHORT_LC) {
        self.isIdle = burst.type == DMR_BURST_IDLE;
        self.terminators = burst.type == DMR_BURST_TERMINATOR ? self.terminators + 1 : 0;
        dmrMac_ReportChannelEvent(channelWord, bad ? DMR_CH_BAD_BURST : DMR_CH_BURST);
    }
    if (!bad) dmrMacRx_Dispatch({burst, channelWord, timing});
}
