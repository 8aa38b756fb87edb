#include "dmr/mac/dmrMacDsp.h"

#include <algorithm>
#include <utility>

#include "cp/task/cpTask.h"
#include "dmr/mac/dmrMacCh.h"
#include "dmr/mac/dmrMacRf.h"
#include "dmr/mac/dmrMacRx.h"
#include "dmr/mac/dmrMacTest.h"
#include "dmr/mac/dmrMacTx.h"
#include "dmr/mac/dmrVoiceTx.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dsp.h"
#include "hal/dsp/dspCommands.h"
#include "hal/serial/device.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr uint32_t GUARD_MS = 500;
constexpr uint16_t MOST_FRAMES_AHEAD = 10;

enum Guarded : uint8_t { NOTHING, CLOSING, VOICE_START, VOICE_STOP, BURST };

void onUnanswered(TimeoutHolder*);

constinit struct {
    DmrMacConfig config;
    bool open;
    void (*opened)(bool opened);
    void (*closed)(bool closed);
    uint16_t frame;
    DmrBurst pending{.type = DMR_BURST_NONE};
    bool speaks;
    Guarded guarded;
    TimeoutHolder guard{.callback = onUnanswered};
} self{};

void onUnanswered(TimeoutHolder*) { sysErr_FatalStop(self.guarded); }

void dmrMacDsp_StartGuard(Guarded what) {
    self.guarded = what;
    baseLib_TimeoutArm(&self.guard, GUARD_MS);
}
// The answer to an earlier command says nothing of the one that is watched now.
void dmrMacDsp_StopGuard(Guarded answered) {
    if (answered != self.guarded) return;
    self.guarded = NOTHING;
    baseLib_TimeoutCancel(&self.guard);
}

// --- Timeslots and frames as the DSP counts them

constexpr uint16_t slotMasks[] = {DMR_SLOT_1, DMR_SLOT_2, DMR_SLOTS};

uint16_t indexOf(uint16_t channelWord) {
    const uint16_t slots = channelWord & DMR_SLOTS;
    if (slots == DMR_SLOT_1) return 0;
    return slots == DMR_SLOT_2 ? 1 : 2;
}
uint16_t maskOf(uint16_t index) { return index < std::size(slotMasks) ? slotMasks[index] : 0; }

uint16_t numberOf(DmrTiming timing) {
    return static_cast<uint16_t>(2 * timing.frame + timing.half);
}
DmrTiming timingOf(uint16_t number) { return {static_cast<uint16_t>(number / 2), number % 2u}; }

// The others travel inside speech or between bursts.
bool isWholeBurst(uint32_t type) { return type <= DMR_BURST_USBD || type == DMR_BURST_VOICE; }

// --- Opening and closing

void onPathOpen(RfPathResult result) {
    if (cp_GetTaskState() == CP_TASK_STOPPED) return;  // it has been switched off in this moment
    if (result != RF_PATH_DONE) sysErr_Record(188, result);
    if (const auto done = std::exchange(self.opened, nullptr)) done(result == RF_PATH_DONE);
}

void onPathReleased(RfPathResult result) {
    dmrMacRf_Release();
    if (const auto done = std::exchange(self.closed, nullptr)) done(result == RF_PATH_DONE);
}
void onClosed(const Be16&) {
    dmrMacDsp_StopGuard(CLOSING);
    dmrMacRf_ReleaseRequest(
        [](RfPathResult result) { osMsg_Call<onPathReleased>(TASK_ID_CP, result); });
}

// --- Transmission

struct Outcome {
    Be16 slot;
    Be16 failure;
};

void onTransmissionOver(const Be16& slot) { dmrMacTx_OnSlotEvent(maskOf(slot)); }

void onVoiceStarted(const Outcome& outcome) {
    if (outcome.failure != 0) {
        audioRoute_SelectReceive();
        self.speaks = false;
    }
    dmrMacDsp_StopGuard(VOICE_START);
    dmrMacTx_OnTxResult(outcome.failure, true);
}

void onVoiceStopped(const Be16&) {
    self.speaks = false;
    dmrMacDsp_StopGuard(VOICE_STOP);
    dmrMacTx_PostEvent(DMR_TX_VOICE_STOPPED);
}

void onBurstSent(const Outcome& outcome) {
    if (self.pending.type == DMR_BURST_NONE) {
        sysErr_Record(431);
    } else if (outcome.failure == 0) {
        dmrTrace_Burst(true, self.pending);
    }
    self.pending.type = DMR_BURST_NONE;
    dmrMacDsp_StopGuard(BURST);
    dmrMacTx_OnTxResult(outcome.failure, false);
}

void onSuperframe(const Be16& slot) { dmrVoiceTx_NextEmbedded(maskOf(slot)); }

// --- Reception

struct SyncReport {
    Be16 slot;
    Be16 kind;
    Be16 syncParameter;
    Be16 colourCode;
};
void onSync(const SyncReport& report) {
    constexpr const char* names[] = {"voice sync", "data sync", "idle", "non DMR", "unknown"};
    if (report.kind < std::size(names)) dmrTrace_Text(names[report.kind]);
    dmrMacCh_OnSync(maskOf(report.slot), static_cast<DmrSyncKind>(uint16_t{report.kind}),
                    report.syncParameter, report.colourCode);
}

void receive(uint16_t slot, uint16_t frame, DmrBurstType type, std::span<const uint8_t> content,
             uint16_t bad) {
    DmrBurst burst{.type = type, .content = {}};
    std::ranges::copy(content, burst.content);
    dmrTrace_Burst(false, burst);
    if (type == DMR_BURST_VOICE) return;
    if (maskOf(slot) == 0) {
        sysErr_Record(480, slot);
        return;
    }
    dmrMacCh_OnBurst(maskOf(slot), timingOf(frame), burst, bad != 0);
}

struct BurstReport {
    Be16 slot;
    Be16 frame;
    uint8_t content[DMR_BURST_SIZE];
    Be16 type;
    Be16 bad;
};
void onBurst(const BurstReport& report) {
    const auto type = static_cast<DmrBurstType>(uint16_t{report.type});
    receive(report.slot, report.frame, isWholeBurst(type) ? type : DMR_BURST_NONE, report.content,
            report.bad);
}

template <size_t Size>
struct PartReport {
    Be16 slot;
    Be16 frame;
    uint8_t content[Size];
    Be16 bad;
};
template <DmrBurstType Type, size_t Size>
void onPart(const PartReport<Size>& report) {
    receive(report.slot, report.frame, Type, report.content, report.bad);
}

struct ShortLcReport {  // between the timeslots, and so for both
    Be16 frame;
    uint8_t content[6];
    Be16 bad;
};
void onShortLc(const ShortLcReport& report) {
    receive(indexOf(DMR_SLOTS), report.frame, DMR_BURST_SHORT_LC, report.content, report.bad);
}

struct SignalReport {
    Be16 slot;
    Be16 unused;
    Be16 level;
    Be16 quality;
    Be16 errorRate;
};
void onSignal(const SignalReport& report) {
    const auto level = static_cast<int16_t>(uint16_t{report.level});
    dmrMacCh_OnSignal(maskOf(report.slot), {level, report.quality, report.errorRate});
}

void onFrame(const Be16& frame) { dmrMacDsp_SetFrame(frame); }

struct DspText {
    char letters[12];
};
void onText(const DspText& text) {
    if (DeviceObject* console = cmdText_GetConsoleDevice()) dev_Write(console, &text, sizeof text);
}

constexpr DspEventRow events[] = {
    dsp_EventFor<59, TASK_ID_CP, onClosed>,
    dsp_EventFor<60, TASK_ID_CP, onSync>,
    dsp_EventFor<61, TASK_ID_CP, onTransmissionOver>,
    dsp_EventFor<62, TASK_ID_CP, onVoiceStarted>,
    dsp_EventFor<63, TASK_ID_CP, onVoiceStopped>,
    dsp_EventFor<64, TASK_ID_CP, onBurstSent>,
    dsp_EventFor<65, TASK_ID_CP, onSuperframe>,
    dsp_EventFor<66, TASK_ID_CP, onBurst>,
    dsp_EventFor<67, TASK_ID_CP, onPart<DMR_BURST_EMBEDDED_LC, 10>>,
    dsp_EventFor<68, TASK_ID_CP, onPart<DMR_BURST_REVERSE_CHANNEL, 2>>,
    dsp_EventFor<69, TASK_ID_CP, onShortLc>,
    dsp_EventFor<70, TASK_ID_CP, onSignal>,
    dsp_EventFor<71, TASK_ID_CP, onFrame>,
    dsp_EventFor<72, TASK_ID_CP, onText>,
};

template <size_t Size>
std::array<uint8_t, Size> firstOctets(const DmrBurst& burst) {
    std::array<uint8_t, Size> octets;
    std::copy_n(burst.content, Size, octets.begin());
    return octets;
}

}  // namespace

void dmrMacDsp_AddEvents() { dsp_AddEvents(events); }

void dmrMacDsp_SetConfig(const DmrMacConfig& config) {
    self.config = config;
    self.pending.type = DMR_BURST_NONE;
}

void dmrMacDsp_Open(void (*done)(bool opened)) {
    self.open = true;
    self.opened = done;
    dmrMacRf_Prepare();
    const auto& [values, busyLevel, lowestLevel] = self.config;
    dsp_Cmd99({values[0], values[1], values[2], values[3], values[4], values[5],
               static_cast<uint16_t>(busyLevel), static_cast<uint16_t>(lowestLevel)});
    dmrMacRf_OpenRequest([](RfPathResult result) { osMsg_Call<onPathOpen>(TASK_ID_CP, result); });
}

void dmrMacDsp_Close(void (*done)(bool closed)) {
    self.open = self.speaks = false;
    self.pending.type = DMR_BURST_NONE;
    self.closed = done;
    dsp_Cmd100();
    dmrMacDsp_StartGuard(CLOSING);
}

void dmrMacDsp_ClearCallbacks() {
    self.opened = nullptr;
    self.closed = nullptr;
    dmrMacDsp_StopGuard(self.guarded);
}

bool dmrMacDsp_IsOpen() { return self.open; }

void dmrMacDsp_StartSlot(uint16_t slots, bool isReverseChannel, uint16_t mode, uint16_t acquisition,
                         uint16_t colourCode) {
    dsp_Cmd101({indexOf(slots), isReverseChannel, mode, acquisition, colourCode, 0});
}
void dmrMacDsp_StopSlot(uint16_t slots) { dsp_Cmd102(indexOf(slots)); }

void dmrMacDsp_SendBurst(const DmrBurstOrder& order, const DmrBurst& burst) {
    if (!isWholeBurst(burst.type)) sysErr_FatalStop(burst.type);
    if (self.pending.type != DMR_BURST_NONE) sysErr_Record(314, self.pending.type);
    self.pending = burst;
    dsp_Cmd105({indexOf(order.channelWord), order.burstParameter, numberOf(order.timing),
                order.serviceCode, order.terminatorMode, order.unconfirmed},
               burst.content, static_cast<uint16_t>(burst.type));
    dmrMacDsp_StartGuard(BURST);
}

void dmrMacDsp_StartVoice(uint16_t channelWord, uint16_t serviceCode, uint16_t terminatorMode) {
    self.speaks = true;
    dsp_Cmd103({indexOf(channelWord), serviceCode, terminatorMode});
    audioRoute_SelectTransmit();
    dmrMacDsp_StartGuard(VOICE_START);
}

void dmrMacDsp_StopVoice(uint16_t channelWord) {
    dsp_Cmd104(indexOf(channelWord));
    audioRoute_SelectReceive();
    dmrMacDsp_StartGuard(VOICE_STOP);
}

void dmrMacDsp_SendEmbedded(uint16_t channelWord, const DmrBurst& linkControl,
                            const DmrBurst& parameters) {
    dmrTrace_Burst(true, linkControl);
    dmrTrace_Burst(true, parameters);
    dsp_Cmd106(indexOf(channelWord), firstOctets<10>(linkControl), firstOctets<2>(parameters));
}

bool dmrMacDsp_Transmits() { return self.pending.type != DMR_BURST_NONE || self.speaks; }

void dmrMacDsp_SetFrame(uint16_t number) {
    self.frame = number;
    dmrMacRx_RunTimingCheck();
}

DmrFrameDistance dmrMacDsp_FrameDistance(DmrTiming timing) {
    const auto ahead = static_cast<uint16_t>(numberOf(timing) - self.frame);
    if (ahead == 0) return DMR_FRAME_NOW;
    return ahead <= MOST_FRAMES_AHEAD ? DMR_FRAME_SOON : DMR_FRAME_MISSED;
}
