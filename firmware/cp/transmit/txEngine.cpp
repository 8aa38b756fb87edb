#include "cp/transmit/txEngine.h"

#include <algorithm>
#include <utility>

#include "cp/channel/signallingMode.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/outputProfile.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/ctcssDcs.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHiRes.h"
#include "settings/calls.h"
#include "settings/profiles.h"
#include "storage/config/paramDb.h"
#include "trunking/codewords/mptModemClients.h"

namespace {

constexpr uint32_t LEAST_EMERGENCY_POWER_ROW = 4;
constexpr uint64_t LONGEST_GUARD_US = 8000;

enum EngineState : uint8_t {
    ENGINE_IDLE,
    ENGINE_KEYS_UP,
    ENGINE_ON_AIR,
    ENGINE_STOPS_ALL,
    ENGINE_DEKEYS,  // and keys up again when somebody has come meanwhile
};

struct Path {
    bool active;
    bool startPending;  // its user hasn't started yet
    bool runPending;    // and hasn't had its start delay
    TransmitRequest request;
    TimeoutHolder delay;
    TimeoutHolder hold;
};

constinit struct {
    EngineState state;
    Path paths[PATH_COUNT];
    bool speechOfTrunkedCall;
    bool inCycle;

    // The sub-audible encoder goes on for a moment after everything else: its tail.
    bool tail;

    // After the last user has stopped, the carrier stays until the DSP has sent what it still had.
    uint64_t guardEndUs;
    uint32_t guard;  // number of the wait; 0: none
    uint32_t guards;

    void (*keyUpHook)();
    void (*keyedHook)();
    void (*timedWordsHook)();
    void (*inhibitHook)();
    void (*dmrKeyUp)();
    void (*dmrDekey)();
} self{};

// --- Who transmits, and why

void runModemWords(const TransmitRequest&) { mpt_InvokeClientSlot4(); }
void runTimedWords(const TransmitRequest&) {
    if (self.timedWordsHook) self.timedWordsHook();
}
constexpr TransmitUser modemWords{.run = runModemWords, .stop = mpt_InvokeClientHookA};
constexpr TransmitUser timedWords{.run = runTimedWords, .stop = mpt_InvokeClientHookA};

void onSubAudibleEvent(SubSigType type, uint32_t value) {
    cp_ApplyTransmitReason(type == SUB_SIG_CODE ? TRANSMIT_DCS : TRANSMIT_CTCSS, value != 0);
}
void runSubAudible(const TransmitRequest&) { subSig_EncoderStart(onSubAudibleEvent); }
constexpr TransmitUser subAudible{.run = runSubAudible, .stop = subSig_EncoderRoutesOff};

void runSpeech(const TransmitRequest&) {
    if (self.paths[PATH_SIGNALLING].active) return;
    radioSvc_RouteActivityIf(ROUTE_REMOVE, ROUTE_BY_TRANSMISSION);
}
constexpr TransmitUser speech{.run = runSpeech};

constexpr TransmitUser nobody{};

struct Reason {
    TransmitReason reason;
    TransmitPath path;
    uint16_t guardUs;
    const TransmitUser* user;
};
constexpr Reason reasons[] = {
    {TRANSMIT_NOTHING, PATH_NONE, 8000, &nobody},
    {TRANSMIT_MODEM_WORDS, PATH_SIGNALLING, 2000, &modemWords},
    {TRANSMIT_TIMED_WORDS, PATH_SIGNALLING, 2000, &timedWords},
    {TRANSMIT_TONES_B, PATH_SIGNALLING, 8000, &toneSigB_transmitUser},
    {TRANSMIT_LIVE_TONES_B, PATH_SIGNALLING, 8000, &toneSigB_liveTransmitUser},
    {TRANSMIT_SELCALL, PATH_SIGNALLING, 8000, &selcall_transmitUser},
    {TRANSMIT_DATA, PATH_SIGNALLING, 8000, &nobody},
    {TRANSMIT_TONE_BURST, PATH_SIGNALLING, 8000, &sibt_transmitUser},
    {TRANSMIT_TONES_A, PATH_SIGNALLING, 8000, &toneSigA_transmitUser},
    {TRANSMIT_LIVE_TONES_A, PATH_SIGNALLING, 8000, &toneSigA_liveTransmitUser},
    {TRANSMIT_SINGLE_TONE, PATH_SIGNALLING, 8000, &toneSig_singleTransmitUser},
    {TRANSMIT_CTCSS, PATH_SUB_AUDIBLE, 8000, &subAudible},
    {TRANSMIT_DCS, PATH_SUB_AUDIBLE, 8000, &subAudible},
    {TRANSMIT_SPEECH, PATH_SPEECH, 1500, &speech},
    {TRANSMIT_MDC1200, PATH_SIGNALLING, 8000, &mdc_transmitUser},
    {TRANSMIT_CARRIER, PATH_SIGNALLING, 0, &nobody},
};
static_assert(table_IsIndexedBy(&Reason::reason, reasons));

const Reason& reasonOf(const TransmitRequest& request) {
    const Reason& reason = reasons[request.reason];
    if (reason.path != request.path) sysErr_FatalStop(request.reason, request.path);
    return reason;
}

bool isAnyActive() {
    return std::any_of(std::begin(self.paths), std::end(self.paths),
                       [](const Path& path) { return path.active; });
}
bool isAnyButEncoderActive() {
    return self.paths[PATH_SIGNALLING].active || self.paths[PATH_SPEECH].active;
}

// --- Keying

// Where the user asks for it, an emergency isn't sent with less than high power.
uint32_t leastPowerRow() {
    uint16_t profile;
    if (!cp_AnyPathSetup() || !convSig_Record(&profile)) return 0;
    const auto emergency = static_cast<uint16_t>(paramDb_ReadField(profile_emergency, profile));
    return paramDb_ReadField(emergency_highPower, emergency) ? LEAST_EMERGENCY_POWER_ROW : 0;
}

void keyUp() {
    self.state = ENGINE_KEYS_UP;
    if (self.keyUpHook) self.keyUpHook();
    txPower_OnKeyUp(leastPowerRow());
    if (ctxParam_ContextKind() != CONTEXT_DMR) return cp_RequestKeyUp();
    if (!self.dmrKeyUp) sysErr_FatalStop(CONTEXT_DMR);
    self.dmrKeyUp();
}

void dekey() {
    self.state = ENGINE_DEKEYS;
    self.guard = 0;
    if (ctxParam_ContextKind() == CONTEXT_DMR) {
        if (!self.dmrDekey) sysErr_FatalStop(CONTEXT_DMR);
        return self.dmrDekey();
    }
    radioSvc_RouteActivityIf(ROUTE_REMOVE, ROUTE_BY_TRANSMISSION);
    cp_RequestDekey();
}

void cp_OnDekeyDone() {
    if (self.state != ENGINE_DEKEYS) return;
    self.state = ENGINE_IDLE;
    self.tail = false;
    if (isAnyActive()) keyUp();
}

// --- While the carrier stands

void runUser(Path& path) {
    path.runPending = false;
    if (const auto run = reasonOf(path.request).user->run) run(path.request);
}

void onDelayOver(TimeoutHolder* delay) {
    for (Path& path : self.paths) {
        if (&path.delay == delay && path.runPending) runUser(path);
    }
}
void cp_OnPathStartDelay(const TaskEvent& event) {
    if (event.value >= PATH_COUNT) sysErr_FatalStop(event.value, PATH_COUNT);
    Path& path = self.paths[event.value];
    if (path.runPending && path.request.startDelayMs == 0) runUser(path);
}

void startUser(Path& path) {
    path.startPending = false;
    path.runPending = true;
    if (const auto start = reasonOf(path.request).user->start) start(path.request);
    if (path.request.startDelayMs != 0) {
        baseLib_TimeoutArm(&path.delay, path.request.startDelayMs);
    } else {
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_PATH_DELAY_OVER, path.request.path);
    }
}

void onGuardDone(uint32_t guard) {
    if (guard == self.guard && self.state == ENGINE_ON_AIR) dekey();
}
void waitForGuard() {
    if (self.guard != 0) return;
    self.guard = ++self.guards;
    const uint64_t nowUs = osClock_Microseconds();
    const uint64_t endUs = std::exchange(self.guardEndUs, 0);
    const uint64_t waitUs = endUs > nowUs ? endUs - nowUs : 0;
    const auto post = [](uintptr_t guard) {
        osMsg_Call<onGuardDone>(TASK_ID_CP, static_cast<uint32_t>(guard));
    };
    const bool waits = waitUs != 0 && waitUs <= LONGEST_GUARD_US &&
                       osHiRes_Insert(static_cast<uint32_t>(waitUs), self.guard, post) == 0;
    if (!waits) dekey();
}

// The encoder needs a moment to end; should the DSP never say that it has, the carrier ends anyway.
void startTail() {
    constexpr uint32_t LONGEST_TAIL_MS = 1000;
    self.tail = true;
    baseLib_TimeoutArm(&self.paths[PATH_SUB_AUDIBLE].hold, LONGEST_TAIL_MS);
    radioSvc_RouteActivityIf(ROUTE_ADD, ROUTE_BY_TRANSMISSION);
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_SUB_AUDIBLE_STOP);
}

// Somebody transmits again before the encoder's tail is over, or it hasn't begun yet.
void restartSubAudible() {
    self.tail = false;
    subSig_EncoderSendCmd52();
    if (self.paths[PATH_SUB_AUDIBLE].active) {
        osMsg_Call<subSig_OnEncoderEvent>(TASK_ID_CP, uint32_t{1});
    }
    subSig_EncoderRoutesOn();
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_SUB_AUDIBLE_REQUEST);
}

void cp_RunTransmitCycle() {
    self.state = ENGINE_ON_AIR;
    for (TransmitPath i : {PATH_SIGNALLING, PATH_SPEECH, PATH_SUB_AUDIBLE}) {
        Path& path = self.paths[i];
        if (path.active && path.startPending) startUser(path);
    }
    if (self.state != ENGINE_ON_AIR) return;  // a user has ended at once
    const bool outermost = !std::exchange(self.inCycle, true);
    const bool needsSubAudible = !self.paths[PATH_SUB_AUDIBLE].active || self.tail;
    if (outermost && needsSubAudible && isAnyButEncoderActive() && subSig_EncoderActive()) {
        restartSubAudible();
    }
    if (outermost) self.inCycle = false;

    if (!isAnyActive()) return waitForGuard();
    self.guard = 0;
    if (!isAnyButEncoderActive() && !self.tail) startTail();
    if (cp_IsRefusalBitSet(TX_REFUSED_BLOCKED)) cp_StopAllIfKeyed();
}

// --- The end

void reset(Path& path) {
    baseLib_TimeoutCancel(&path.delay);
    baseLib_TimeoutCancel(&path.hold);
    path.active = path.startPending = path.runPending = false;
    const bool speaks = &path == &self.paths[PATH_SIGNALLING] && self.paths[PATH_SPEECH].active;
    if (speaks) radioSvc_RouteActivityIf(ROUTE_REMOVE, ROUTE_BY_TRANSMISSION);
}

void goOn() {
    switch (self.state) {
        case ENGINE_ON_AIR:
            return cp_RunTransmitCycle();
        case ENGINE_KEYS_UP:
            if (!isAnyActive()) dekey();
            return;
        case ENGINE_IDLE:
        case ENGINE_STOPS_ALL:
        case ENGINE_DEKEYS:
            return;
    }
}

// What others end too early isn't sent. Speech has no such end.
void stop(Path& path, bool cutsOff = false) {
    if (!path.active) return;
    const Reason& reason = reasonOf(path.request);
    if (!path.startPending) {
        if (reason.user->stop) reason.user->stop();
        self.guardEndUs = std::max(self.guardEndUs, osClock_Microseconds() + reason.guardUs);
    }
    reset(path);
    const TransmitRequest request = path.request;
    goOn();
    if (cutsOff && request.path == PATH_SIGNALLING) {
        cp_NotifyAborted(request.slot);
    } else if (self.state != ENGINE_STOPS_ALL) {
        cp_NotifyEnded(request);
    }
    if (request.path == PATH_SIGNALLING) accPath_ReleaseExternal();
}

void onHoldOver(TimeoutHolder* hold) {
    for (Path& path : self.paths) {
        if (&path.hold == hold) return stop(path);
    }
}

void end(Path& path, bool immediate) {
    accPath_ReleaseExternal();
    if (path.request.path == PATH_SUB_AUDIBLE) self.tail = false;
    if (immediate || path.startPending || path.request.holdMs == 0) return stop(path);
    baseLib_TimeoutArm(&path.hold, path.request.holdMs);
}

void cp_StopAllPaths() {
    self.state = ENGINE_STOPS_ALL;
    cp_AbortQueuedRequests();
    for (TransmitPath i : {PATH_SIGNALLING, PATH_SPEECH, PATH_SUB_AUDIBLE}) {
        Path& path = self.paths[i];
        if (!path.active) continue;
        const uint8_t slot = path.request.slot;
        stop(path);
        cp_NotifyAborted(slot);
    }
    dekey();
}

void requestSubAudible() {
    if (isAnyButEncoderActive() && cp_IsPathFree(PATH_SUB_AUDIBLE)) {
        cp_RequestDspFunctionBTransmit();
    }
}

void cp_OnInhibitMsg(const TxInhibit& message) {
    constexpr uint32_t ALL =
        TX_REFUSED_OUT_OF_LOCK | TX_REFUSED_BLOCKED | TX_REFUSED_OUT_OF_BAND | TX_REFUSED_INHIBITED;
    if (message.path == PATH_NONE) cp_ClearRefusalBits(ALL);
    if (message.path == PATH_SUB_AUDIBLE) cp_SetRefusalBits(TX_REFUSED_BLOCKED);
    if (message.path == PATH_SIGNALLING) cp_SetRefusalBits(TX_REFUSED_INHIBITED);
    cp_StopAllIfKeyed();
}

constexpr MsgRow messages[] = {
    on<TxInhibit::ID, cp_OnInhibitMsg>,
    on<CP_MSG_PATH_DELAY_OVER, cp_OnPathStartDelay>,
    on<CP_MSG_DEKEYED, cp_OnDekeyDone>,
    on<CP_MSG_SUB_AUDIBLE_REQUEST, requestSubAudible>,
    on<CP_MSG_SUB_AUDIBLE_STOP, subSig_EncoderStop>,
};

void setSpeechOfTrunkedCall(bool active) { self.speechOfTrunkedCall = active; }
void setInhibitHook(void (*inhibited)()) { self.inhibitHook = inhibited; }

void setLastingBit(uint32_t bit, bool on) {
    if (on) {
        cp_SetRefusalBits(bit);
    } else {
        cp_ClearRefusalBits(bit);
    }
}

}  // namespace

void cp_InitTransmitEngine() {
    for (Path& path : self.paths) {
        path = {};
        baseLib_TimeoutInit(&path.delay, onDelayOver);
        baseLib_TimeoutInit(&path.hold, onHoldOver);
    }
    self.state = ENGINE_IDLE;
    self.speechOfTrunkedCall = false;
    cp_ClearRefusalBits(~0u);
}

void cp_KickTransmitEngine(const TransmitRequest& request) {
    Path& path = self.paths[request.path];
    path.request = request;
    path.active = path.startPending = true;
    if (request.path == PATH_SIGNALLING && self.paths[PATH_SPEECH].active) {
        radioSvc_RouteActivityIf(ROUTE_ADD, ROUTE_BY_TRANSMISSION);
    }
    if (self.state == ENGINE_ON_AIR) cp_RunTransmitCycle();
    if (self.state == ENGINE_IDLE) keyUp();
}

void cp_ApplyTransmitReason(TransmitReason reason, bool immediate) {
    Path& path = self.paths[reasons[reason].path];
    if (path.active && path.request.reason == reason) end(path, immediate);
}
bool cp_EndTransmission(uint8_t slot) {
    for (Path& path : self.paths) {
        if (!path.active || path.request.slot != slot) continue;
        end(path, false);
        return true;
    }
    return false;
}
void cp_StopEverything() {
    for (TransmitPath i : {PATH_SIGNALLING, PATH_SPEECH, PATH_SUB_AUDIBLE}) {
        stop(self.paths[i], true);
    }
}
void cp_StopAllIfKeyed() {
    if (self.state == ENGINE_KEYS_UP || self.state == ENGINE_ON_AIR) cp_StopAllPaths();
}

bool cp_IsTransmitBusy() {
    return cp_ChannelTxFlag() || self.state != ENGINE_IDLE || isAnyActive();
}
bool cp_IsPathFree(TransmitPath path) {
    return path != PATH_NONE && path != PATH_TIMED && !self.paths[path].active;
}
bool cp_AnyPathSetup() {
    return std::any_of(std::begin(self.paths), std::end(self.paths),
                       [](const Path& path) { return path.active && path.request.emergency; });
}
bool cp_Path4OrAuxActive() { return self.paths[PATH_SPEECH].active || self.speechOfTrunkedCall; }
void cp_PostPath2AuxByte(bool active) { osMsg_Call<setSpeechOfTrunkedCall>(TASK_ID_CP, active); }

void cp_StartSubAudibleEncoder() {
    if (cp_IsPathFree(PATH_SUB_AUDIBLE)) return requestSubAudible();
    subSig_EncoderStart(onSubAudibleEvent);
}

void cp_OnKeyed() {
    if (self.state != ENGINE_KEYS_UP) return;
    if (self.keyedHook) self.keyedHook();
    if (subSig_EncoderActive()) requestSubAudible();
    cp_RunTransmitCycle();
}

void cp_SetKeyUpHook(void (*hook)()) { self.keyUpHook = hook; }
void cp_SetDmrKeyHooks(void (*keyUpHook)(), void (*dekeyHook)()) {
    self.dmrKeyUp = keyUpHook;
    self.dmrDekey = dekeyHook;
}
void cp_SetPath2Reason2Hooks(void (*keyed)(), void (*start)()) {
    self.keyedHook = keyed;
    self.timedWordsHook = start;
}
void cp_SetTransmitSettingAsync(void (*inhibited)()) {
    osMsg_Call<setInhibitHook>(TASK_ID_CP, inhibited);
}

void cp_ConvKindStateHook(bool isCurrent, ContextSource source, bool troubled) {
    switch (source) {
        case SOURCE_TX_BLOCKED:
            setLastingBit(TX_REFUSED_BLOCKED, troubled);
            if (!troubled) return;
            if (isCurrent) cp_StopAllIfKeyed();
            if (self.inhibitHook) self.inhibitHook();
            return;
        case SOURCE_RX_LOCK:
            if (!troubled) rf_ClearHwRequestBits(RF_REQUEST_OUT_OF_LOCK);
            if (troubled && isCurrent) rf_SetHwRequestBits(RF_REQUEST_OUT_OF_LOCK);
            return;
        case SOURCE_TX_LOCK:
            setLastingBit(TX_REFUSED_OUT_OF_LOCK, troubled);
            if (troubled && isCurrent) cp_StopAllIfKeyed();
            return;
    }
}

bool txEngine_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
