#include "trunking/mptLink/mptTransmit.h"

#include <array>
#include <bit>

#include "platform/BaseLibrary/boundedList.h"
#include "platform/osClock.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptMonitor.h"
#include "trunking/mptLink/mptPai.h"

namespace {

constexpr uint16_t PREAMBLE = 0xAAAA;
constexpr uint32_t GUARD_MS = 2000;  // beyond a frame's own time
constexpr int ERROR_FRAME_TOO_LONG = 167;

constinit struct {
    BoundedList<MptCodeword, MPT_LONGEST_FRAME> queue;
    KernelSemaphore done;
} self{};

// Nobody waits now: what an earlier transmission has left behind goes.
void expectDone() { cyg_semaphore_init(&self.done, 0); }

void mpt_WaitTxDone(uint32_t frameMs) {
    const KernelTick deadline = cyg_current_time() + osClock_MsToTicksUp(frameMs + GUARD_MS);
    if (!cyg_semaphore_timed_wait(&self.done, deadline)) sysErr_FatalStop(frameMs);
}

// A frame that came too late for its slot is like one that the site hasn't heard.
void mpt_OnTransmitDone(uint8_t) { mpt_SignalTxDone(); }

// False: the preamble and hang-over that are set leave no room for it.
bool buildFrame(uint8_t flags, MptFrameWords* frame) {
    bool fits = true;
    const auto add = [&](uint16_t word, size_t count = 1) {
        for (size_t i = 0; i < count; i++) fits &= frame->add(word);
    };
    if (flags & MPT_TX_DATA) {
        add(PREAMBLE, mpt_GetDataPreamble());
        add(mpt_GetDataSyncWord());
    } else if (flags & MPT_TX_CONTROL) {
        add(PREAMBLE);
        add(mpt_GetSyncWord());
    }
    for (const MptCodeword& codeword : self.queue) {
        if (!(flags & (MPT_TX_DATA | MPT_TX_CONTROL))) {
            add(PREAMBLE);
            add(mpt_GetSyncWordInverse());
        }
        for (const Be16 word : std::bit_cast<std::array<Be16, MPT_WORDS_PER_CODEWORD>>(codeword)) {
            add(word);
        }
    }
    if (flags & MPT_TX_DATA) add(PREAMBLE, mpt_GetDataHangover());
    return fits;
}

void sendByModem(uint8_t flags) {
    MptFrameWords frame{};
    if (!buildFrame(flags, &frame)) {
        sysErr_Record(ERROR_FRAME_TOO_LONG, self.queue.size());
        return;
    }
    mpt_SendFrame(
        {.alignToSlot = !(flags & MPT_TX_AT_ONCE), .releaseAfter = !(flags & MPT_TX_STAY_KEYED)},
        frame, mpt_OnTransmitDone);
    mpt_WaitTxDone(mpt_FrameDurationMs(frame.size()));
}

}  // namespace

void mpt_InitTransmit() {
    self.queue.count = 0;
    expectDone();
}

void mpt_QueueCodeword(const MptCodeword& codeword) {
    if (!self.queue.add(codeword)) sysErr_FatalStop(MPT_LONGEST_FRAME);
}
void mpt_QueueMessage(MptMessageKind message, const MptFields& fields, uint8_t repeats) {
    const MptCodeword codeword = mpt_BuildCodeword(message, fields);
    for (uint8_t i = 0; i < repeats; i++) mpt_QueueCodeword(codeword);
}
size_t mpt_TxQueueCount() { return self.queue.size(); }

void mpt_TransmitQueued(uint8_t flags) {
    if (self.queue.empty()) sysErr_FatalStop(flags);
    mpt_SetReceiveMode(MPT_RECEIVE_OFF);
    for (const MptCodeword& codeword : self.queue) mpt_FormatCodewordMonitor(codeword, true, false);
    expectDone();
    if (mptPai_IsActive()) {
        mpt_WaitTxDone(mptPai_Transmit(flags, self.queue));
    } else {
        sendByModem(flags);
    }
    self.queue.count = 0;
}

void mpt_SendMessage(uint8_t flags, MptMessageKind message, const MptFields& fields) {
    mpt_QueueMessage(message, fields);
    mpt_TransmitQueued(flags);
}

void mpt_AbortTransmit() {
    self.queue.count = 0;
    mpt_StopModemSync();
}

void mpt_SetKeying(bool on) {
    osTask_AssertCurrent(TASK_ID_MPT);
    if (mptPai_IsActive()) return mptPai_SetTransmitting(on);
    expectDone();
    mpt_SendRequestOnly(on, mpt_OnTransmitDone);
    mpt_WaitTxDone(0);
}

void mpt_SignalTxDone() {
    if (cyg_semaphore_peek(&self.done) == 0) cyg_semaphore_post(&self.done);
}
