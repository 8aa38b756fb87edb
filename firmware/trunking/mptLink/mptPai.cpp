#include "trunking/mptLink/mptPai.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "cp/task/cpEvents.h"
#include "cp/task/cpTask.h"
#include "data/map27Messages.h"
#include "platform/BaseLibrary/bitRecord.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/mptLink/mptMonitor.h"
#include "trunking/mptLink/mptPaiAir.h"
#include "trunking/mptLink/mptTransmit.h"
#include "trunking/system/huntFlags.h"

namespace {

constexpr uint32_t TICK_MS = 50;  // a codeword
constexpr uint32_t TUNE_MS = 40;
constexpr uint32_t CARRIER_OFF_MS = 20, LEAST_OUTPUT_MS = 20;
constexpr int ERROR_UNKNOWN_MESSAGE = 1, ERROR_OUTPUT_FULL = 2;

// From -120 dBm to -110 dBm: which of 20 codewords get errors.
constexpr uint32_t errorWords[] = {0xFFFFF, 0xF7FEF, 0xCF5DF, 0xB3799, 0x38769, 0x34684,
                                   0x14284, 0x01482, 0x20480, 0x20080, 0x00400};
constexpr uint8_t ERROR_CYCLE = 20;

// --- What the terminal gets

constexpr uint8_t SEQUENCE = 3, OUTPUT_LEVEL = 25, LEAD_MS = 5;
constexpr size_t IN_OUTPUT = 12;  // codewords
constexpr size_t KEYING_REPORT_SIZE = 5;

struct OutputHead {
    uint8_t type = SEQUENCE;
    bool carrier;
    bool staysKeyed;
    bool onControl;  // in a keying report: the call has ended
    bool hasWords;
    uint16_t channel;
    uint8_t level = OUTPUT_LEVEL;
    uint8_t lastSegment, segment, count;
    uint8_t slotIndex, slotBits;  // when it began
    uint8_t leadMs = LEAD_MS;
    uint8_t preamble, hangover;
    uint16_t syncWord;
};
using H = OutputHead;
constexpr BitMember<H> outputBits[] = {
    {1, 8, &H::type},       {9, &H::carrier},          {10, &H::staysKeyed},
    {11, &H::onControl},    {13, &H::hasWords},        {15, 24, &H::channel},
    {25, 32, &H::level},    {33, 34, &H::lastSegment}, {35, 36, &H::segment},
    {37, 40, &H::count},    {41, 48, &H::slotIndex},   {49, 56, &H::slotBits},
    {57, 64, &H::leadMs},   {65, 72, &H::preamble},    {73, 80, &H::hangover},
    {81, 96, &H::syncWord},
};
constexpr size_t OUTPUT_HEAD_SIZE = 12;

struct Output {
    uint8_t* bytes;
    uint32_t size;
    uint32_t airMs;
};

constinit struct {
    bool stopped = true;
    bool active;
    uint16_t tuned;  // 0: none
    bool transmits;
    bool staysKeyed;
    bool callEndMark;
    MptPaiStatus status;

    bool searches;
    bool synchronised;
    uint16_t syncA, syncB;
    uint8_t errorPlace;
    uint64_t lastCodewordMs;

    BoundedList<Output, 8> outputs;
    SoftTimer* tick;
    SoftTimer* carrierOff;
    SoftTimer* pacing;
} self{};

void updateStatus() {
    const SchedulerLock lock;
    self.status = self.transmits ? MptPaiStatus{} : mptPaiAir_StatusOf(self.tuned);
    hunt_SetReferenceLevel(self.status.level);
}

// --- Reception

void spoil(MptCodeword* codeword) {
    const auto row = static_cast<size_t>((self.status.level - MPT_PAI_NO_LEVEL) / 10);
    if (!self.status.withErrors || row >= std::size(errorWords)) return;
    const uint8_t place = std::exchange(self.errorPlace, (self.errorPlace + 1) % ERROR_CYCLE);
    if (!(errorWords[row] >> place & 1)) return;
    const uint32_t first = baseLib_Random(64);
    for (const uint32_t bit : {first, (first + 12) % 63}) {
        reinterpret_cast<uint8_t*>(codeword)[bit / 8] ^= static_cast<uint8_t>(1 << bit % 8);
    }
}

void mptPai_DeliverCodeword(MptCodeword codeword) {
    const int16_t level = self.status.level;
    const int16_t levels[] = {level, level, level, level};
    self.lastCodewordMs = osClock_Milliseconds();
    spoil(&codeword);
    mpt_ReportCodeword(codeword, levels);
}

bool findsSync(uint16_t word) {
    if (word != self.syncA && word != self.syncB) return false;
    self.synchronised = true;
    mpt_ReportSync(word, self.status.level);
    return true;
}

// On a control channel the sync word is a codeword's end; a sequence has it in front.
void present(const MptPaiBlock& block) {
    if (self.synchronised || (block.syncWord && findsSync(*block.syncWord))) {
        mptPai_DeliverCodeword(block.codeword);
    } else if (!block.syncWord) {
        findsSync(block.codeword.check);
    }
}

void onTick() {
    if (self.stopped || self.tuned == 0) return;
    if (self.status.carrier && self.status.hasWords && self.searches) {
        if (const std::optional<MptPaiBlock> block = mptPaiAir_BlockOn(self.tuned)) present(*block);
    }
    if (mptPaiAir_Advance()) osTimer_Start(self.carrierOff, CARRIER_OFF_MS);
}

void onCarrierOff() {
    mptPaiAir_EndDownlink();
    updateStatus();
}

// --- Transmission

uint32_t airMsOf(const OutputHead& head) {
    constexpr uint32_t WORD_MS = 14;
    if (head.count == 0) return LEAST_OUTPUT_MS;
    if (head.segment != 0) return TICK_MS * head.count;
    return TICK_MS * head.count - 36 + head.leadMs + WORD_MS * head.preamble +
           (head.hangover != 0 ? WORD_MS * head.hangover : 1);
}

void queue(OutputHead head, std::span<const MptCodeword> codewords) {
    if (self.outputs.full()) {
        sysErr_Record(ERROR_OUTPUT_FULL);
        return;
    }
    head.channel = self.tuned;
    head.count = static_cast<uint8_t>(codewords.size());
    auto* bytes =
        static_cast<uint8_t*>(osHeap_Calloc(1, OUTPUT_HEAD_SIZE + codewords.size_bytes()));
    baseLib_BitRecordWrite(outputBits, head, {bytes, OUTPUT_HEAD_SIZE});
    std::ranges::copy(std::as_bytes(codewords),
                      reinterpret_cast<std::byte*>(bytes + OUTPUT_HEAD_SIZE));
    const size_t size =
        codewords.empty() ? KEYING_REPORT_SIZE : OUTPUT_HEAD_SIZE + codewords.size_bytes();
    self.outputs.add({bytes, static_cast<uint32_t>(size), airMsOf(head)});
}

void mptPai_DeliverOutput() {
    const Output output = self.outputs[0];
    self.outputs.dropFirst();
    if (hunt_IsTraceEnabled() && output.size <= hunt_GetTraceMaxLength()) {
        osMsg_Send(TASK_ID_MAP27, Map27PaiSend{.bytes = output.bytes, .size = output.size});
    } else {
        osHeap_Free(output.bytes);
    }
    osTimer_Start(self.pacing, output.airMs);
}

void onPacing() {
    if (osTimer_IsRunning(self.pacing)) return;  // started anew meanwhile
    if (!self.outputs.empty()) return mptPai_DeliverOutput();
    if (!self.staysKeyed && std::exchange(self.transmits, false)) {
        osMsg_SendEvent(TASK_ID_PERS, CP_TX_OFF);
        updateStatus();
    }
    mpt_SignalTxDone();
}

OutputHead headOf(uint8_t flags) {
    OutputHead head{.carrier = true,
                    .staysKeyed = (flags & MPT_TX_STAY_KEYED) != 0,
                    .onControl = (flags & MPT_TX_CONTROL) != 0,
                    .hasWords = true,
                    .preamble = 1,
                    .syncWord = mpt_GetSyncWordInverse()};
    if (flags & MPT_TX_CONTROL) {
        constexpr uint64_t BITS_TO_SLOT = 37;
        head.slotIndex = mptPaiAir_IndexOn(self.tuned);
        head.slotBits = static_cast<uint8_t>(
            BITS_TO_SLOT + (osClock_Milliseconds() - self.lastCodewordMs) * 833 / 1000);
        head.syncWord = mpt_GetSyncWord();
    }
    if (flags & MPT_TX_DATA) {
        head.preamble = mpt_GetDataPreamble();
        head.hangover = mpt_GetDataHangover();
        head.syncWord = mpt_GetDataSyncWord();
    }
    return head;
}

// --- The task

template <void (*Function)()>
SoftTimer* timerFor() {
    return osTimer_CreateFunction([] { osMsg_Call<Function>(TASK_ID_MPT_PAI); });
}

void onStart() {
    if (!std::exchange(self.stopped, false)) return;
    if (!std::exchange(self.active, true)) {
        self.tick = timerFor<onTick>();
        self.carrierOff = timerFor<onCarrierOff>();
        self.pacing = timerFor<onPacing>();
    }
    updateStatus();
    osTimer_StartPeriodic(self.tick, TICK_MS);
}

void stop() {
    if (std::exchange(self.stopped, true)) return;
    osTimer_Stop(self.tick);
    mptPaiAir_Reset();
    updateStatus();
}

void onTerminalMessage(const Map27PaiReceived& message) {
    if (!self.stopped && mptPaiAir_Take({message.bytes, message.size})) {
        osMsg_SendEvent(TASK_ID_MPT, MPT_MSG_AIR_RESET);
    }
    osHeap_Free(message.bytes);
    if (!self.stopped) updateStatus();
}

constexpr MsgRow messages[] = {
    on<Map27PaiReceived::ID, onTerminalMessage>,
    on<MPT_PAI_MSG_START, onStart>,
};

}  // namespace

void mptPai_TaskStart() { self.stopped = true; }

void mptPai_HandleMessage(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<messages>(body)) sysErr_Record(ERROR_UNKNOWN_MESSAGE, body.id);
}

bool mptPai_IsActive() { return self.active; }
bool mptPai_CarrierPresent() { return self.status.carrier; }

void mptPai_Tune(uint16_t channel) {
    {
        const SchedulerLock lock;
        self.transmits = self.staysKeyed = false;
        self.tuned = channel;
        updateStatus();
    }
    osTask_SleepMs(TUNE_MS);
    osMsg_Send(TASK_ID_MPT, MptTuned{.carrier = self.status.carrier, .level = self.status.level});
}

void mptPai_SetSyncSearch(uint16_t syncA, uint16_t syncB) {
    const SchedulerLock lock;
    self.searches = true;
    self.synchronised = false;
    self.syncA = syncA;
    self.syncB = syncB;
}
void mptPai_StopSyncSearch() { self.searches = self.synchronised = false; }

void mptPai_SetTransmitting(bool on) {
    const SchedulerLock lock;
    self.staysKeyed = on;
    if (std::exchange(self.transmits, on) == on) return;
    updateStatus();
    if (on) {
        cp_SendPowerLevelMatch(0);
    } else {
        osMsg_SendEvent(TASK_ID_PERS, CP_TX_OFF);
    }
    queue({.carrier = on, .staysKeyed = true, .onControl = self.callEndMark}, {});
    mptPai_DeliverOutput();
}

void mptPai_SetCallEndMark(bool on) { self.callEndMark = on; }

uint32_t mptPai_Transmit(uint8_t flags, std::span<const MptCodeword> codewords) {
    OutputHead head = headOf(flags);
    const bool isPacked = flags & (MPT_TX_CONTROL | MPT_TX_DATA);
    const size_t inOne = isPacked ? IN_OUTPUT : 1;
    if (isPacked) head.lastSegment = static_cast<uint8_t>((codewords.size() - 1) / IN_OUTPUT);
    cp_SendPowerLevelMatch(0);

    const SchedulerLock lock;
    self.transmits = true;
    self.staysKeyed = head.staysKeyed;
    updateStatus();
    for (size_t first = 0; first < codewords.size(); first += inOne) {
        if (isPacked) head.segment = static_cast<uint8_t>(first / IN_OUTPUT);
        queue(head, codewords.subspan(first, std::min(inOne, codewords.size() - first)));
    }
    uint32_t totalMs = self.outputs[0].airMs;
    osTimer_Start(self.pacing, totalMs);
    for (const Output& output : self.outputs) totalMs += output.airMs;
    return totalMs;
}

void mptPai_PostStop() { osMsg_Call<stop>(TASK_ID_MPT_PAI); }
