#include "cp/channel/signallingMode.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "cp/channel/analogDigital.h"
#include "cp/channel/channelBusy.h"
#include "cp/channel/convChan.h"
#include "cp/scan/scanRouting.h"
#include "cp/scan/scanTimers.h"
#include "cp/signalling/mdc1200.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/signalling/selcallSend.h"
#include "cp/signalling/toneBurst.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/cpEvents.h"
#include "cp/transmit/txCheck.h"
#include "hal/dsp/ctcssDcs.h"
#include "platform/osTimer.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t MOST_DIGITS = 12;  // and one that flushes them
constexpr uint8_t DIGIT_END = 16;
constexpr uint32_t DIGIT_MARGIN_MS = 4;

constinit struct {
    SignallingMode mode = SIGNALLING_MODE_OTHER;
    SignallingMode previous = SIGNALLING_MODE_OTHER;
    uint16_t profile = PROFILE_NONE;

    uint32_t wantedDigits;  // 0: they aren't collected
    CollectedDigits digits;
    SoftTimer* digitTimer;
    void (*digitSink)(const CollectedDigits& digits);

    uint32_t level;
    bool levelQualifies;
} self{};

// --- The kinds of signalling

struct SignallingKind {  // an empty operation is skipped
    void (*load)(RadioChannel channel, uint16_t profile, SignallingParams* params);
    void (*configure)(const SignallingParams& params);
    void (*enableDsp)();
    void (*begin)();  // the channel before had another kind
    void (*start)(RadioChannel channel, uint16_t profile);
    void (*end)();  // the next one has another kind
    void (*routeOn)();
    void (*routeOff)();
    void (*transmit)(const TransmitRequest& request, const SignallingItem& item);
};

// While tones are heard, a scan doesn't leave for a channel with priority.
void convSig_SignalHook(bool on) {
    if (on) {
        convScan_PriorityTimerPause();
    } else {
        convScan_PriorityTimerResume();
    }
}

constexpr SelcallHooks selcallHooks{subSig_UpdateGate, convSig_SignalHook, chanStat_Latched};
constexpr SignallingKind selectiveCalls{
    .load =
        [](RadioChannel channel, uint16_t profile, SignallingParams* params) {
            selcall_LoadChannelParams(channel, profile, &params->selcall);
        },
    .configure = [](const SignallingParams& params) { selcall_Configure(params.selcall); },
    .enableDsp =
        [] {
            selcall_MarkDecoderFeature();
            selcall_MarkEncoderFeature();
        },
    .begin = [] { selcall_Reset(selcallHooks); },
    .start = selcall_Start,
    .end = selcall_Stop,
    .routeOn = selcall_RequestDecodeRoute,
    .routeOff = selcall_ReleaseDecodeRoute,
    .transmit = selcall_Transmit,
};

constexpr SignallingKind toneSignalling{
    .load = [](RadioChannel, uint16_t profile,
               SignallingParams* params) { toneSigB_ReadConfig(profile, &params->tones); },
    .configure = [](const SignallingParams& params) { toneSigB_ApplyConfig(params.tones); },
    .transmit = toneSigB_OnSendRequest,
};

void convSig_Mode3Notice(uint32_t result) {
    constexpr uint32_t classes[] = {SIGNALLING_TO_UNIT, SIGNALLING_TO_GROUP, SIGNALLING_TO_ALL};
    if (self.profile == PROFILE_NONE || !subSig_GateAllows()) return;
    osMsg_Send(TASK_ID_PERS, SignallingReceived{.event = {.channel = convChan_CurrentFreqRecord(),
                                                          .profile = self.profile,
                                                          .phase = SIGNALLING_TONES,
                                                          .callClass = classes[result],
                                                          .eventKind = SIGNALLING_FIRST_ADDRESS}});
}

constexpr SignallingKind toneSequences{
    .load =
        [](RadioChannel channel, uint16_t profile, SignallingParams* params) {
            toneSeq_ReadProfile(profile, &params->sequence);
            toneSeq_ReadResultEnables(channel, &params->sequence);
        },
    .configure = [](const SignallingParams& params) { toneSeq_LoadProfile(params.sequence); },
    .enableDsp = toneSeq_EnableDsp,
    .begin =
        [] { toneSeq_SetCallbacks(convSig_Mode3Notice, subSig_UpdateGate, convSig_SignalHook); },
    .end = [] { toneSeq_SetCallbacks(nullptr, nullptr, nullptr); },
    .routeOn = toneSeq_RoutesOn,
    .routeOff = toneSeq_RoutesOff,
};

constexpr SignallingKind mdc1200{
    .configure = [](const SignallingParams&) { mdc_LoadChannelSettings(); },
    .transmit = mdc_OnTransmitRequest,
};

constexpr SignallingKind dmr{
    .transmit = [](const TransmitRequest& request,
                   const SignallingItem& item) { chanMode_DigitalOps()->transmit(request, item); },
};

constexpr SignallingKind none{};

const SignallingKind& kindOf(SignallingMode mode) {
    switch (mode) {
        case SIGNALLING_MODE_NONE:
        case SIGNALLING_MODE_OTHER:
            return none;
        case SIGNALLING_MODE_SELCALL:
            return selectiveCalls;
        case SIGNALLING_MODE_TONES:
            return toneSignalling;
        case SIGNALLING_MODE_TONE_SEQUENCE:
            return toneSequences;
        case SIGNALLING_MODE_MDC1200:
            return mdc1200;
        case SIGNALLING_MODE_DMR:
            return dmr;
        case SIGNALLING_MODES:
            break;
    }
    sysErr_FatalStop(mode, SIGNALLING_MODES);
}
const SignallingKind& present() { return kindOf(self.mode); }

template <class... Parameters, class... Arguments>
void call(void (*function)(Parameters...), Arguments&&... arguments) {
    if (function) function(std::forward<Arguments>(arguments)...);
}

// --- Sending

void requestSpeech(TransmitRequest request, const SignallingItem& item) {
    const uint32_t burst = sibt_ModeOf(item.options);
    sibt_SetEncoderMode(burst);
    const SibtConfig& config = sibt_Config();
    request.reason = TRANSMIT_TONE_BURST;
    request.startDelayMs = item.options & SIGNALLING_WITHOUT_LEAD ? 0 : config.leadMs;
    request.holdMs = burst == SIBT_BEFORE_SPEECH ? config.secondMs : 0;
    cp_RequestTransmit(request);
}

void convSig_OnTransmitRequest(const TxSignallingRequest& message) {
    const TransmitRequest request = cp_SignallingRequestOf(message);
    if (message.item.itemKind == SIGNALLING_ITEM_SPEECH) {
        requestSpeech(request, message.item);
    } else if (const auto transmit = present().transmit) {
        transmit(request, message.item);
    } else {
        cp_BuildTransmitRequest(request, TX_REFUSED_NO_SIGNALLING);
    }
}

void convSig_OnMode1Request(const SelcallRequest& message) {
    if (self.mode != SIGNALLING_MODE_SELCALL) return;
    selcall_Transmit(
        {.txKind = TX_KIND_DATA,
         .slot = cp_AllocGenericRequesterSlot(nullptr),
         .path = PATH_SIGNALLING},
        {.itemKind = SIGNALLING_ITEM_TEXT, .text = message.text, .number = CALL_LEVEL_NONE});
}

// --- Received digits

void passDigits() {
    if (self.digitSink) self.digitSink(self.digits);
    self.digits = {};
}
void onDigitTimer() {
    if (self.digits.count != 0 && !osTimer_IsRunning(self.digitTimer)) passDigits();
}

void flushDigits(uint8_t last) {
    self.digits.digits[self.digits.count++] = last;
    osTimer_Stop(self.digitTimer);
    passDigits();
}

void convSig_OnDigitRequest(const DigitCollection& request) {
    if (!self.digitTimer) {
        self.digitTimer = osTimer_CreateFunction([] { osMsg_Call<onDigitTimer>(TASK_ID_CP); });
    }
    osTimer_Stop(self.digitTimer);
    self.digits = {};
    self.wantedDigits = std::min(request.digits, MOST_DIGITS);
    if (self.mode == SIGNALLING_MODE_SELCALL) {
        const auto toneMs = static_cast<uint16_t>(request.toneMs);
        selcall_SetTimes(toneMs, toneMs);
    }
}
void setDigitSink(void (*sink)(const CollectedDigits& digits)) { self.digitSink = sink; }

// --- Whether calls are reported

bool mayChangeCallFlag() {
    return !convAdapt_ScanInUse() &&
           convSig_ReadMode(self.profile) == SIGNALLING_MODE_TONE_SEQUENCE;
}
void tellPers(CpEvent event) { osMsg_SendEvent(TASK_ID_PERS, event); }

void setCallFlag() {
    if (self.profile == PROFILE_NONE) return;
    if (!mayChangeCallFlag()) return tellPers(CP_CALL_FLAG_REFUSED);
    toneSeq_SetReportEnabled(true);
    rxUnmute_SetCallFlag(paramDb_ReadField(profile_quietUntilCalled, self.profile));
    tellPers(CP_CALL_FLAG_SET);
}
void clearCallFlag() {
    if (self.profile == PROFILE_NONE || !toneSeq_ReportEnabled()) return;
    if (!mayChangeCallFlag()) return tellPers(CP_CALL_FLAG_REFUSED);
    toneSeq_SetReportEnabled(false);
    rxUnmute_ClearCallFlag();
    tellPers(CP_CALL_FLAG_CLEARED);
}

void changeCallFlag(CallFlagChange change) {
    switch (change) {
        case CALL_FLAG_TOGGLE:
            return toneSeq_ReportEnabled() ? clearCallFlag() : setCallFlag();
        case CALL_FLAG_ON:
            return setCallFlag();
        case CALL_FLAG_OFF:
            return clearCallFlag();
        case CALL_FLAG_ON_ANYWAY:
            if (toneSeq_ReportEnabled()) return;
            toneSeq_SetReportEnabled(true);
            return tellPers(CP_CALL_FLAG_SET);
    }
}

// --- The user's level

void setLevel(uint32_t level) {
    self.level = level;
    rxUnmute_Reevaluate();
    if (self.levelQualifies) qualMon_Evaluate();
}

constexpr MsgRow messages[] = {
    on<TxSignallingRequest::ID, convSig_OnTransmitRequest>,
    on<SelcallRequest::ID, convSig_OnMode1Request>,
    on<DigitCollection::ID, convSig_OnDigitRequest>,
};

}  // namespace

SignallingMode convSig_ReadMode(uint16_t profile) {
    if (dbGet_FlagA()) return SIGNALLING_MODE_NONE;
    return static_cast<SignallingMode>(dbGet_StoredKind(profile));
}
void convSig_LoadParams(RadioChannel channel, uint16_t profile, SignallingParams* params) {
    params->mode = convSig_ReadMode(profile);
    call(kindOf(params->mode).load, channel, profile, params);
}

void convSig_ResetMode() { convSig_SetMode(SIGNALLING_MODE_OTHER); }
void convSig_SetMode(SignallingMode mode) { self.previous = std::exchange(self.mode, mode); }
SignallingMode convSig_Mode() { return self.mode; }

void convSig_SetRecord(bool valid, uint16_t profile) {
    self.profile = valid ? profile : PROFILE_NONE;
}
bool convSig_Record(uint16_t* profile) {
    *profile = self.profile;
    return self.profile != PROFILE_NONE;
}

void convSig_Configure(const SignallingParams& params) { call(present().configure, params); }
void convSig_EnableDsp() { call(present().enableDsp); }
void convSig_StopPrevious() {
    if (self.previous != self.mode) call(kindOf(self.previous).end);
}
void convSig_StartMode(RadioChannel channel) {
    if (self.previous != self.mode) call(present().begin);
    call(present().start, channel, self.profile);
}
void convSig_SetRouting() { call(present().routeOn); }
void convSig_ClearRouting() { call(present().routeOff); }

void convSig_AddDigit(uint8_t digit) {
    if (self.wantedDigits == 0) return;
    if (self.digits.count == self.wantedDigits) return flushDigits(digit);
    self.digits.digits[self.digits.count++] = digit;
    if (self.digits.count != 1) return;
    const uint32_t digitMs = self.mode == SIGNALLING_MODE_SELCALL ? selcall_DigitTime() : 0;
    osTimer_Start(self.digitTimer, (self.wantedDigits + 1) * digitMs + DIGIT_MARGIN_MS);
}
void convSig_DigitEndMarker() {
    selcall_OnToneGap();
    if (self.wantedDigits != 0) flushDigits(DIGIT_END);
}
void convSig_PostDigitSink(void (*sink)(const CollectedDigits& digits)) {
    osMsg_Call<setDigitSink>(TASK_ID_CP, sink);
}

void convSig_PostCallFlag(CallFlagChange change) { osMsg_Call<changeCallFlag>(TASK_ID_CP, change); }

void convSig_SetPersValue(uint32_t level) { osMsg_Call<setLevel>(TASK_ID_CP, level); }
uint32_t convSig_PersValue() { return self.level; }
void convSig_SetPersEnable(bool on) { self.levelQualifies = on; }

bool signallingMode_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
