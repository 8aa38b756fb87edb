#include "trunking/mptLink/mptModem.h"

#include <array>
#include <bit>
#include <utility>

#include "cp/signalling/modemClient.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/ctcssDcs.h"
#include "hal/dsp/modem.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHiRes.h"
#include "rf/transmitter/txKeying.h"
#include "trunking/mptLink/mptMonitor.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTune.h"
#include "trunking/system/bandPlan.h"

namespace {

// Times from the slot reference, which lies 6 or 8 ms before a codeword's last word is reported.
constexpr uint32_t REPORT_DELAY_MS = 6, LATE_REPORT_DELAY_MS = 8;
constexpr uint32_t KEY_UP_AT_MS = 12;
constexpr uint32_t LATEST_KEY_UP_MS = 23;
constexpr uint32_t LATEST_FIRST_BIT_MS = 33;

constexpr uint32_t REQUEST_WAIT_MS = 40;    // for the transmitter to come or go
constexpr uint32_t LONGEST_TAIL_MS = 1000;  // of a CTCSS tone
constexpr uint16_t KEYED_WAIT_MS = 8;       // an answer under a carrier that stands already
constexpr uint32_t HANG_OVER_US = 4165, LATE_HANG_OVER_US = 5831;
constexpr uint16_t WORD_BITS = 16;
constexpr uint16_t FIRST_WORDS = 2;
constexpr int ERROR_MODEM_TAKEN = 1;

struct MptFrame : TaskMessageBody {
    static constexpr uint16_t ID = 0x104D;
    MptFrameOptions options;
    MptTransmitDone done;
    MptFrameWords words;  // none: only the transmitter is meant
    uint32_t slotReferenceMs;
};
template <uint16_t Id>
struct CycleEvent : TaskMessageBody {
    static constexpr uint16_t ID = Id;
    uint32_t cycle;  // timers and events cross: one of an earlier cycle means nothing
};
using StartDelayOver = CycleEvent<0x104E>;
using HangOverEnded = CycleEvent<0x1051>;
constexpr uint16_t MSG_KEYED = 0x104F;
struct SyncSearch : TaskMessageBody {
    static constexpr uint16_t ID = 0x1058;
    ModemRxRecord record;
};
constexpr uint16_t MSG_SEARCH_OFF = 0x1059;

enum TxState : uint8_t {
    TX_IDLE,
    TX_WAITS_FOR_SLOT,
    TX_REQUESTED,
    TX_SENDS,
    TX_HANGS_OVER,
    TX_RELEASES,
};
enum Collection : uint8_t { COLLECTS_NOTHING, SEARCHES_SYNC, COLLECTS_WORDS };

constinit struct {
    // Of the MPT task.
    Collection collection;
    uint16_t syncA;
    uint16_t syncB;
    std::array<Be16, MPT_WORDS_PER_CODEWORD> words;
    int16_t levels[MPT_WORDS_PER_CODEWORD];
    size_t collected;
    uint32_t slotReferenceMs;

    // Of the CP task.
    bool clientRegistered;
    bool listens;
    uint16_t received[2];  // a word and its level
    MptWordBuffer buffer;

    TxState txState;
    uint32_t cycle;
    MptFrame frame;
    size_t written;
    bool wasKeyed;  // when the frame's transmitter was requested
    uint8_t txEvents;
    TimeoutHolder cycleTimer;
    uint8_t wordsSlot = REQUESTER_NONE;
    uint8_t speechSlot = REQUESTER_NONE;
} self{};

uint32_t nowMs() { return static_cast<uint32_t>(osClock_Milliseconds()); }
uint32_t slotAgeMs() { return nowMs() - self.frame.slotReferenceMs; }
bool isKeyed() { return cp_SwitchingState() == SWITCHING_TRANSMITS; }
bool isReceiving() { return cp_SwitchingState() <= SWITCHING_RECEIVES_BUSY; }

bool endsLate() {
    const BandMptFlags* flags = band_GetMptFlags();
    return flags && flags->lateEnd;
}

template <class Event>
void postAfter(uint32_t us) {
    const auto post = [](uintptr_t cycle) {
        osMsg_Send(TASK_ID_CP, Event{.cycle = static_cast<uint32_t>(cycle)});
    };
    if (osHiRes_Insert(us, self.cycle, post) != 0) sysErr_FatalStop(us);
}

// --- The end of a cycle

void mpt_EndTransmitCycle() {
    if (std::exchange(self.txState, TX_IDLE) == TX_IDLE) return;
    self.cycle++;
    baseLib_TimeoutCancel(&self.cycleTimer);
    self.frame.done(self.txEvents);
}

void release(uint8_t slot) {
    if (slot != REQUESTER_NONE) cp_CancelTransmitBySlot(slot);
}

void awaitReceiver(uint32_t ms) {
    if (isReceiving()) return mpt_EndTransmitCycle();
    baseLib_TimeoutArm(&self.cycleTimer, ms);
}

void endStep(MptTransmitEvent event) {
    self.txEvents |= event;
    self.txState = TX_RELEASES;
    if (!self.frame.options.releaseAfter) {
        release(self.wordsSlot);
        return mpt_EndTransmitCycle();
    }
    if (cp_IsTransmitBusy()) cp_AbortAllTransmitRequests();
    awaitReceiver(REQUEST_WAIT_MS);
}

void mpt_OnCycleTimer(TimeoutHolder*) {
    if (self.txState != TX_RELEASES) return endStep(MPT_TX_FAILED);
    if (isKeyed()) cp_AbortAllTransmitRequests();
    self.txEvents |= MPT_TX_FAILED;
    mpt_EndTransmitCycle();
}

// --- The transmitter. A request that is refused or aborted leaves its cycle to the timer.

template <uint8_t decltype(self)::*Slot>
constexpr TransmitRequesterOps requester{
    .refused = [](const TransmitRequest&, uint8_t, uint32_t) { self.*Slot = REQUESTER_NONE; },
    .ended = [](const TransmitRequest&, uint8_t) { self.*Slot = REQUESTER_NONE; },
    .aborted = [](uint8_t) { self.*Slot = REQUESTER_NONE; },
};

void mpt_RequestTransmitter(uint16_t startDelayMs) {
    self.wordsSlot = cp_AllocGenericRequesterSlot(&requester<&decltype(self)::wordsSlot>);
    cp_RequestTransmit({.txKind = TX_KIND_MPT,
                        .slot = self.wordsSlot,
                        .path = PATH_SIGNALLING,
                        .reason = TRANSMIT_TIMED_WORDS,
                        .startDelayMs = startDelayMs});
}

// Speech keeps the carrier when the words have gone.
void mpt_RequestToneTransmit() {
    if (self.speechSlot != REQUESTER_NONE) return;
    self.speechSlot = cp_AllocGenericRequesterSlot(&requester<&decltype(self)::speechSlot>);
    cp_RequestTransmit({.txKind = TX_KIND_MPT,
                        .slot = self.speechSlot,
                        .path = PATH_SPEECH,
                        .reason = TRANSMIT_SPEECH});
}

void keyOrRelease() {
    self.txEvents = MPT_TX_SENT;
    if (self.frame.options.releaseAfter) {
        self.txState = TX_RELEASES;
        release(self.speechSlot);
        if (!cp_IsTransmitBusy()) return mpt_EndTransmitCycle();
        return awaitReceiver(REQUEST_WAIT_MS + (subSig_EncoderActive() ? LONGEST_TAIL_MS : 0));
    }
    self.txState = TX_REQUESTED;
    mpt_RequestToneTransmit();
    if (isKeyed()) return mpt_EndTransmitCycle();
    baseLib_TimeoutArm(&self.cycleTimer, REQUEST_WAIT_MS);
}

// --- A frame

void mpt_TransmitStep() {
    const MptFrameOptions& options = self.frame.options;
    self.txState = TX_REQUESTED;
    self.wasKeyed = isKeyed();
    if (!self.wasKeyed && options.alignToSlot && options.releaseAfter &&
        slotAgeMs() > LATEST_KEY_UP_MS) {
        return endStep(MPT_TX_LATE);
    }
    baseLib_TimeoutArm(&self.cycleTimer, REQUEST_WAIT_MS);
    if (!options.releaseAfter) mpt_RequestToneTransmit();
    mpt_RequestTransmitter(self.wasKeyed && options.alignToSlot ? KEYED_WAIT_MS : 0);
}

// A frame that is a little late begins with a shorter preamble, and so still ends within its slot.
uint16_t firstWordBits() {
    constexpr uint32_t SETTLING_MS = 4;
    if (self.wasKeyed) return WORD_BITS;
    const uint32_t keyedForMs = nowMs() - rf_TxKeyTime();
    if (rf_TxKeyTime() != 0 && keyedForMs < SETTLING_MS) return keyedForMs < 2 ? WORD_BITS : 14;
    if (slotAgeMs() < 25) return WORD_BITS;
    return slotAgeMs() < 27 ? 14 : 12;
}

void mpt_OnTransmitPathReady() {
    if (self.txState != TX_REQUESTED || self.frame.words.empty()) return;
    if (self.frame.options.alignToSlot && slotAgeMs() > LATEST_FIRST_BIT_MS) {
        return endStep(MPT_TX_LATE);
    }
    self.txState = TX_SENDS;
    self.written = FIRST_WORDS;
    modem_SetTxWordA(firstWordBits());
    cp_StartLinkWords({self.frame.words.begin(), FIRST_WORDS});
    baseLib_TimeoutArm(&self.cycleTimer, mpt_FrameDurationMs(self.frame.words.size()));
}

void mpt_OnModemNeedsData() {
    if (self.txState != TX_SENDS) return;
    const auto count = static_cast<uint16_t>(
        std::min(self.frame.words.size() - self.written, MODEM_WORDS_AT_ONCE));
    if (modem_SendWords(count, self.frame.words.begin() + self.written)) self.written += count;
}

void onLastBitSent() {
    if (self.txState != TX_SENDS) return;
    if (self.written < self.frame.words.size()) return endStep(MPT_TX_FAILED);  // it has run dry
    self.txState = TX_HANGS_OVER;
    baseLib_TimeoutCancel(&self.cycleTimer);
    postAfter<HangOverEnded>(endsLate() ? LATE_HANG_OVER_US : HANG_OVER_US);
}

void mpt_OnFrameMessage(const MptFrame& frame) {
    if (self.txState != TX_IDLE) sysErr_FatalStop(self.txState);
    if (!self.clientRegistered) return frame.done(MPT_TX_FAILED);
    self.frame = frame;
    if (frame.words.empty()) return keyOrRelease();
    self.txEvents = 0;
    self.txState = TX_WAITS_FOR_SLOT;
    const uint32_t ageMs = slotAgeMs();
    if (!frame.options.alignToSlot || ageMs >= KEY_UP_AT_MS) return mpt_TransmitStep();
    postAfter<StartDelayOver>(1000 * (KEY_UP_AT_MS - ageMs));
}

void mpt_OnStartDelay(const StartDelayOver& event) {
    if (event.cycle == self.cycle) mpt_TransmitStep();
}
void mpt_OnEndEvent(const HangOverEnded& event) {
    if (event.cycle == self.cycle) endStep(MPT_TX_SENT);
}

// --- The receiver

void mpt_ForwardRxWords(const MptWordBuffer& buffer) {
    if (mpt_IsModemSuspended() || buffer.length != std::size(self.received)) return;
    osMsg_Send(TASK_ID_MPT, MptRxWord{.word = self.received[0],
                                      .level = static_cast<int16_t>(self.received[1]),
                                      .lateEnd = endsLate()});
}

void onSyncSearch(const SyncSearch& search) {
    if (!self.clientRegistered) return;
    modem_SetRxRecord(search.record);
    self.listens = true;
    if (isReceiving()) modem_StartReceive();
}

void onSearchOff() {
    if (std::exchange(self.listens, false)) modem_StopReceive();
}

constexpr MsgRow messages[] = {
    on<MptFrame::ID, mpt_OnFrameMessage>, on<StartDelayOver::ID, mpt_OnStartDelay>,
    on<MSG_KEYED, mpt_OnChannelEvent>,    on<HangOverEnded::ID, mpt_OnEndEvent>,
    on<SyncSearch::ID, onSyncSearch>,     on<MSG_SEARCH_OFF, onSearchOff>,
};

}  // namespace

void mpt_SendFrame(MptFrameOptions options, const MptFrameWords& words, MptTransmitDone done) {
    osMsg_Send(TASK_ID_CP, MptFrame{.options = options,
                                    .done = done,
                                    .words = words,
                                    .slotReferenceMs = self.slotReferenceMs});
}

void mpt_SendRequestOnly(bool hold, MptTransmitDone done) {
    self.slotReferenceMs = nowMs();
    mpt_SendFrame({.alignToSlot = false, .releaseAfter = !hold}, {}, done);
}

void mpt_SetModemSync(uint16_t syncA, uint16_t syncB) {
    self.collection = SEARCHES_SYNC;
    self.syncA = syncA;
    self.syncB = syncB;
    osMsg_Send(TASK_ID_CP,
               SyncSearch{.record = {.centreHz = 1500,
                                     .syncWords = static_cast<uint16_t>(syncA == syncB ? 1 : 2),
                                     .syncA = syncA,
                                     .syncB = syncB,
                                     .unknown = {0, 4915, 8192, 0},
                                     .withLevels = 1,
                                     .format = 0}});
}

void mpt_StopModemSync() {
    self.collection = COLLECTS_NOTHING;
    if (mptPai_IsActive()) return mptPai_StopSyncSearch();
    osMsg_SendEvent(TASK_ID_CP, MSG_SEARCH_OFF);
}

void mpt_AssembleRxWords(const MptRxWord& received) {
    switch (self.collection) {
        case COLLECTS_NOTHING:
            return;
        case SEARCHES_SYNC:
            if (received.word != self.syncA && received.word != self.syncB) return;
            self.collection = COLLECTS_WORDS;
            self.collected = 0;
            return mpt_ReportSync(received.word, received.level);
        case COLLECTS_WORDS:
            self.words[self.collected] = received.word;
            self.levels[self.collected] = received.level;
            if (++self.collected < MPT_WORDS_PER_CODEWORD) return;
            self.collected = 0;
            self.slotReferenceMs =
                nowMs() - (received.lateEnd ? LATE_REPORT_DELAY_MS : REPORT_DELAY_MS);
            return mpt_ReportCodeword(std::bit_cast<MptCodeword>(self.words), self.levels);
    }
}

void mpt_InitModemPath() {
    if (self.clientRegistered) return;
    self.buffer = {.length = 0, .capacity = std::size(self.received), .words = self.received};
    self.clientRegistered =
        mpt_RegisterCallbackSet(MPT_CLIENT_TRUNKING, {.sendNext = mpt_OnModemNeedsData,
                                                      .allSent = onLastBitSent,
                                                      .received = mpt_ForwardRxWords,
                                                      .buffer = &self.buffer,
                                                      .stopSending = modem_EndTransmit,
                                                      .stopListening = onSearchOff});
    if (!self.clientRegistered) {
        sysErr_Record(ERROR_MODEM_TAKEN, mpt_GetCallbackOwner());
        return;
    }
    baseLib_TimeoutInit(&self.cycleTimer, mpt_OnCycleTimer);
    cp_SetPath2Reason2Hooks([] { osMsg_SendEvent(TASK_ID_CP, MSG_KEYED); },
                            mpt_OnTransmitPathReady);
    modem_SetTxHeader(cp_ReadModemLevel());
    modem_SetTxFormat(0, WORD_BITS);
}

void mpt_StopModemPath() {
    if (!std::exchange(self.clientRegistered, false)) return;
    mpt_StopTransmitCycle();
    release(self.speechSlot);
    onSearchOff();
    cp_SetPath2Reason2Hooks(nullptr, nullptr);
    mpt_ReleaseCallbackSet(MPT_CLIENT_TRUNKING);
}

void mpt_OnReceiving() {
    if (self.listens) modem_StartReceive();
}

void mpt_OnChannelEvent() {
    switch (self.txState) {
        case TX_IDLE:
        case TX_WAITS_FOR_SLOT:
            return;
        case TX_REQUESTED:
            if (self.frame.words.empty() && isKeyed()) mpt_EndTransmitCycle();
            return;
        case TX_SENDS:
        case TX_HANGS_OVER:
            if (isKeyed()) return;
            self.txEvents |= MPT_TX_INTERRUPTED;
            return mpt_EndTransmitCycle();
        case TX_RELEASES:
            if (isReceiving()) mpt_EndTransmitCycle();
            return;
    }
}

void mpt_StopTransmitCycle() {
    if (self.txState == TX_IDLE) return;
    self.txEvents |= MPT_TX_STOPPED;
    release(self.wordsSlot);
    if (self.frame.options.releaseAfter) release(self.speechSlot);
    mpt_EndTransmitCycle();
}

bool mptModem_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
