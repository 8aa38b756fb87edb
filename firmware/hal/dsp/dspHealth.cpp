#include "hal/dsp/dspHealth.h"

#include <algorithm>
#include <iterator>

#include "hal/dsp/dsp.h"
#include "hal/dsp/dspCommands.h"
#include "platform/osClock.h"
#include "platform/osHiRes.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint16_t THIN_MARGIN = 191;
constexpr uint16_t LAST_MARGIN = 127;

constexpr uint32_t ECHO_LOST_MS = 10;
constexpr uint32_t ECHO_LOST_US = ECHO_LOST_MS * 1000;
constexpr uint32_t ECHO_PAUSE_US = 1000;
constexpr uint16_t ECHO_ADDS = 255;
struct EchoWords {
    Be16 words[9];
};

struct HistoryEntry {
    bool valid;
    DspInstrRecord record;
};

constinit struct {
    bool watchesLoad;
    bool watchesStacks;
    DspLoadPeaks peaks;
    DspStackMargins margins;

    bool echoes;
    DspEchoStats echo;
    uint16_t echoBase;
    uint64_t echoSentUs;
    SoftTimer* echoTimer;

    bool captures;
    Be16 taps[DSP_STREAMS] = {DSP_TAP_NONE, DSP_TAP_NONE, DSP_TAP_NONE, DSP_TAP_NONE,
                              DSP_TAP_NONE, DSP_TAP_NONE, DSP_TAP_NONE, DSP_TAP_NONE};
    HistoryEntry history[DSP_INSTR_RECORDS];
    uint32_t next;
} self{};

template <class Record>
void store(PersItem item, const Record& record) {
    persStore_SaveItem(item, &record, sizeof record);
}

void invalidate(PersItem item) {
    if (!persStore_BeginWrite()) return;
    persStore_InvalidateItem(item);
    persStore_EndWrite();
}

bool raise(Be16& peak, uint16_t value) {
    if (value <= peak) return false;
    peak = value;
    return true;
}

// Only a new low is judged, so each is recorded once.
bool lower(Be16& margin, uint16_t value, int code, uint16_t stackWords) {
    if (value >= margin) return false;
    margin = value;
    if (value <= THIN_MARGIN) sysErr_Record(code, value, stackWords);
    if (value <= LAST_MARGIN) sysErr_FatalStop(value, stackWords);
    return true;
}

// --- Echo

void sendEcho() {
    self.echoBase = static_cast<uint16_t>(osClock_Microseconds());
    self.echoSentUs = osClock_Microseconds();
    EchoWords request;
    for (uint16_t i = 0; i < std::size(request.words); i++) request.words[i] = self.echoBase + i;
    dsp_Cmd93(request);
    osTimer_Start(self.echoTimer, ECHO_LOST_MS);
}

void sendNextEcho() {
    if (self.echoes) sendEcho();
}

void onEchoLost() {
    self.echo.lost++;
    sendNextEcho();
}

void countEcho(uint32_t roundTripUs, bool correct) {
    DspEchoStats& echo = self.echo;
    if (roundTripUs > ECHO_LOST_US) roundTripUs = echo.averageUs;
    if (echo.answers == 0) echo.averageUs = roundTripUs;
    echo.answers++;
    if (!correct) echo.wrong++;
    echo.maximumUs = std::max(echo.maximumUs, roundTripUs);
    echo.minimumUs = std::min(echo.minimumUs, roundTripUs);
    echo.averageUs = (17 * echo.averageUs + 3 * roundTripUs) / 20;
}

void onEcho(const EchoWords& answer) {
    if (self.echoTimer == nullptr) return;  // a late one, after the test
    osTimer_Stop(self.echoTimer);
    bool correct = true;
    for (uint16_t i = 0; i < std::size(answer.words); i++) {
        correct &= answer.words[i] == static_cast<uint16_t>(self.echoBase + ECHO_ADDS + i);
    }
    countEcho(static_cast<uint32_t>(osClock_Microseconds() - self.echoSentUs), correct);
    const auto postNext = [] { osMsg_Call<sendNextEcho>(TASK_ID_CP); };
    if (!self.echoes) {
        osTimer_Delete(&self.echoTimer);
    } else if (osTimer_HiResStart(ECHO_PAUSE_US, postNext) != 0) {
        postNext();
    }
}

constexpr DspEventRow events[] = {dsp_EventFor<76, TASK_ID_CP, onEcho>};

void sendTaps() { dsp_Cmd92(self.captures, self.taps); }

}  // namespace

void dsp_StartLoadPeaks() {
    self.watchesLoad = true;
    self.peaks = dsp_ReadLoadPeaks();
}
void dsp_StartStackMargins() {
    self.watchesStacks = true;
    self.margins = dsp_ReadStackMargins();
}

void dsp_PostLoadCheck() { osMsg_Call<dsp_CheckLoadPeaks>(TASK_ID_CP); }
void dsp_PostStackCheck() { osMsg_Call<dsp_CheckStackMargins>(TASK_ID_CP); }

void dsp_CheckLoadPeaks() {
    if (!self.watchesLoad) return;
    uint16_t loads[4]{};
    dsp_Cmd94(loads);
    bool changed = raise(self.peaks.baseband, loads[0]);
    changed |= raise(self.peaks.receiveVocoder, loads[1]);
    changed |= raise(self.peaks.unknown, loads[2]);
    changed |= raise(self.peaks.transmitVocoder, loads[3]);
    if (changed) store(PERS_ITEM_DSP_LOAD_PEAKS, self.peaks);
}

void dsp_CheckStackMargins() {
    if (!self.watchesStacks) return;
    uint16_t freeWords[2]{};
    dsp_Cmd95(freeWords);
    bool changed = lower(self.margins.primary, freeWords[0], 79, DSP_PRIMARY_STACK);
    changed |= lower(self.margins.secondary, freeWords[1], 93, DSP_SECONDARY_STACK);
    if (changed) store(PERS_ITEM_STACK_MARGINS, self.margins);
}

DspLoadPeaks dsp_ReadLoadPeaks() {
    DspLoadPeaks peaks;
    persStore_ReadItem(PERS_ITEM_DSP_LOAD_PEAKS, &peaks, sizeof peaks);
    return peaks;
}
DspStackMargins dsp_ReadStackMargins() {
    DspStackMargins margins;
    persStore_ReadItem(PERS_ITEM_STACK_MARGINS, &margins, sizeof margins);
    return margins;
}

void dsp_ClearLoadPeaks() { invalidate(PERS_ITEM_DSP_LOAD_PEAKS); }
void dsp_ClearStackMargins() { invalidate(PERS_ITEM_STACK_MARGINS); }

void dsp_EchoStart() {
    if (self.echoes) return;
    dsp_AddEvents(events);
    self.echoes = true;
    self.echo = {.minimumUs = ~0u};
    if (self.echoTimer == nullptr) {
        self.echoTimer = osTimer_CreateFunction([] { osMsg_Call<onEchoLost>(TASK_ID_CP); });
    }
    sendEcho();
}
void dsp_EchoStop() { self.echoes = false; }
DspEchoStats dsp_EchoStats() { return self.echo; }

void dsp_InstrPause() {
    self.captures = false;
    sendTaps();
}
void dsp_InstrResume() {
    self.captures = true;
    sendTaps();
}

void dsp_InstrClear() {
    for (HistoryEntry& entry : self.history) entry.valid = false;
    self.next = 0;
}

void dsp_InstrAssign(uint32_t stream, uint16_t tap) {
    if (stream >= DSP_STREAMS) sysErr_FatalStop(stream, DSP_STREAMS);
    self.taps[stream] = tap;
    sendTaps();
}

void dsp_InstrCapture(const DspInstrRecord& record) {
    if (!self.captures) return;
    self.history[self.next] = {true, record};
    self.next = (self.next + 1) % DSP_INSTR_RECORDS;
}

const DspInstrRecord* dsp_InstrRecord(uint32_t n) {
    if (n >= DSP_INSTR_RECORDS) sysErr_FatalStop(n, DSP_INSTR_RECORDS);
    const HistoryEntry& entry = self.history[(n + self.next) % DSP_INSTR_RECORDS];
    return entry.valid ? &entry.record : nullptr;
}
