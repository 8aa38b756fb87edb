#include "trunking/mpt1327/mptTcData.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "platform/BaseLibrary/bits.h"
#include "platform/osHeap.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/mptLink/mptTransmit.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint16_t BLOCK_BITS = 47;
constexpr size_t MOST_BLOCKS_SENT = 35, MOST_BLOCKS_RECEIVED = 19;
constexpr size_t BLOCK_BYTES = 6;  // room for one
constexpr uint32_t CODEWORD_MS = 54;
constexpr uint32_t LEAST_GUARD_MS = 300;
constexpr uint16_t USER_DATA = 1;  // the only kind of set

enum Dack : uint8_t {
    DACK_SEND_AGAIN = 0,
    DACK_NOT_ALLOWED = 1,
    DACK_UNKNOWN_KIND = 2,
    DACK_TOO_LONG = 4,
    DACK_ACCEPTED = 8,
};

// In a SACKDN the first block has the highest bit.
constexpr uint32_t bitOfBlock(size_t block) { return 1u << (MOST_BLOCKS_RECEIVED - 1) >> block; }

struct Sending {
    BoundedList<uint64_t, MOST_BLOCKS_SENT> tcBlocks;
    uint8_t tcLastBits;
    bool waits;       // for the radio's turn
    bool isUnderWay;  // else the radio has only an empty SITHN to pass the turn with
    bool awaitsAck;
    bool isRepetition;  // that the other side has asked for
    bool isThinned;     // to the blocks of a SACKDN
    bool tcSeq;
    uint8_t tcRetries;
};

struct Receiving {
    uint8_t rxBlocks[MOST_BLOCKS_RECEIVED * BLOCK_BYTES];
    uint16_t size;  // bytes
    uint32_t missing;
    uint32_t rxAckBits;  // the blocks that a SACKDN has asked for; 0: none was sent
    bool stores;         // the blocks behind the latest SITHN
    bool isRepeated;
    bool isDelivered;  // to a group: the second copy is of no use
    bool hadErrors;    // and its first copy
    bool tcRxSeq;
    MptCodeword lastAck;
    bool hasAcked;
};

constinit struct {
    bool runs;
    MptTcRole role;
    uint16_t tcChan;
    bool active;  // the other side has had time to arrive
    bool hasTurn;
    bool supervised;  // it hasn't been heard yet
    Sending out;
    Receiving in;
} self{};

bool isAcknowledged() { return self.role == MPT_TC_CALLER || self.role == MPT_TC_CALLED; }
void mpt_EndTcCall() { mpt_Disconnect(); }

// --- Frames

void transmit() {
    mpt_TransmitQueued(MPT_TX_AT_ONCE | MPT_TX_DATA | (mpt_IsKeyed() ? MPT_TX_STAY_KEYED : 0));
    mpt_AfterAnswer();
}

// The other side doesn't listen before its frame has ended.
void awaitHangOver() {
    if (mpt_GetDataHangover() != 0) osTask_SleepMs(mpt_GetDataHangover() * 16000u / 1200);
}

void mpt_RepeatAck() {
    if (!self.in.hasAcked) return;
    awaitHangOver();
    mpt_QueueCodeword(self.in.lastAck);
    transmit();
}
void acknowledge(MptMessageKind message, const MptFields& fields) {
    self.in.lastAck = mpt_BuildCodeword(message, fields);
    self.in.hasAcked = true;
    mpt_RepeatAck();
}
void mpt_SendDack(Dack param) {
    acknowledge(MPT_KIND_DACKDN, {.sithnChan = self.tcChan, .dackParam = param});
}
void mpt_SendSack() {
    acknowledge(MPT_KIND_SACKDN, {.sithnChan = self.tcChan, .sackBits = self.in.rxAckBits});
}

// Gives its codewords.
size_t mpt_SendTcCodewords(bool isRepetition) {
    const Sending& out = self.out;
    const size_t blocks = out.isUnderWay ? out.tcBlocks.size() : 0;
    mpt_QueueMessage(MPT_KIND_SITHN, {.sithnChan = self.tcChan,
                                      .sithnIdent = USER_DATA,
                                      .sithnFlag = out.tcSeq,
                                      .sithnSlot = out.isUnderWay ? out.tcLastBits : uint8_t{0},
                                      .sithnCount = static_cast<uint8_t>(blocks),
                                      .sithnLast = isRepetition});
    for (size_t i = 0; i < blocks; i++) {
        mpt_QueueMessage(MPT_KIND_DATA_TC, {.dataBits = out.tcBlocks[i]});
    }
    transmit();
    return 1 + blocks;
}

// --- Sending

void finishSet(TerminalDataResult result) {
    if (std::exchange(self.out.isUnderWay, false)) callMgr_PostTerminalDataResult(result);
}

void awaitTurnEnd() {
    const bool keepsTalking = isAcknowledged() || self.role == MPT_TC_BROADCASTER;
    if (keepsTalking) mpt_StartTimer(MPT_TIMER_TC_TURN, mpt_SystemParams().dataAgainMs);
}

void mpt_TransmitTcBlockSet() {
    if (mpt_IsTransmitBarred()) return finishSet(TERMINAL_DATA_REFUSED);
    const size_t codewords = mpt_SendTcCodewords(self.out.isRepetition);
    if (isAcknowledged()) {
        self.out.awaitsAck = true;
        return mpt_StartTimer(
            MPT_TIMER_TC_WINDOW,
            static_cast<uint32_t>(CODEWORD_MS * (codewords + 1) + mpt_SystemParams().dataAnswerMs));
    }
    if (self.role == MPT_TC_BROADCASTER && self.out.isUnderWay) mpt_SendTcCodewords(true);
    finishSet(TERMINAL_DATA_SENT);
    awaitTurnEnd();
}

void beginSet() {
    Sending& out = self.out;
    mpt_StopTimer(MPT_TIMER_TC_TURN);
    out.isUnderWay = std::exchange(out.waits, false);
    out.tcSeq = !out.tcSeq;
    out.tcRetries = mpt_SystemParams().dataRetries;
    mpt_TransmitTcBlockSet();
}

// With nothing to send the radio keeps the turn for a moment, and then passes it on.
void mpt_ContinueTc() {
    if (self.out.waits) return beginSet();
    awaitTurnEnd();
}

// Tries don't count while the other side may still be on its way.
void retry() {
    if (!self.supervised && self.out.tcRetries-- == 0) {
        finishSet(TERMINAL_DATA_CALL_ENDED);
        return mpt_EndTcCall();
    }
    mpt_TransmitTcBlockSet();
}
void retryAfterHangOver() {
    mpt_StopTimer(MPT_TIMER_TC_WINDOW);
    awaitHangOver();
    retry();
}

void endSupervision() {
    self.supervised = false;
    mpt_StopTimer(MPT_TIMER_TC_SUPERVISION);
}
void startSupervision() {
    self.active = self.supervised = true;
    mpt_StartTimerSeconds(MPT_TIMER_TC_SUPERVISION, mpt_SystemParams().sendSupervisionSeconds);
}

void takeAck() {
    mpt_StopTimer(MPT_TIMER_TC_WINDOW);
    self.out.awaitsAck = false;
    endSupervision();
}

void onDack(uint8_t param) {
    if (!self.out.awaitsAck) {
        if (self.hasTurn || self.in.isRepeated) mpt_EndTcCall();
        return;
    }
    takeAck();
    self.out.isRepetition = param == DACK_SEND_AGAIN;
    if (param == DACK_SEND_AGAIN) return retryAfterHangOver();
    if (param == DACK_ACCEPTED) {
        self.hasTurn = false;
        return finishSet(TERMINAL_DATA_SENT);
    }
    if (param == DACK_NOT_ALLOWED) finishSet(TERMINAL_DATA_REFUSED);
    if (param == DACK_UNKNOWN_KIND) finishSet(TERMINAL_DATA_NO_ANSWER);
    if (param == DACK_TOO_LONG) finishSet(TERMINAL_DATA_INVALID);
    mpt_EndTcCall();
}

// A SACKDN that is repeated still counts the blocks of the whole set.
void onSack(uint32_t wanted) {
    Sending& out = self.out;
    if (!out.awaitsAck || !out.isUnderWay) return mpt_EndTcCall();
    takeAck();
    if (!std::exchange(out.isThinned, true)) {
        size_t kept = 0;
        for (size_t block = 0; block < out.tcBlocks.size(); block++) {
            if (wanted & bitOfBlock(block)) out.tcBlocks[kept++] = out.tcBlocks[block];
        }
        out.tcBlocks.count = kept;
    }
    out.isRepetition = true;
    retryAfterHangOver();
}

// --- Receiving

enum SetClass : uint8_t { NEW_REPETITION = 1, REPETITION, NEW_SET, SAME_SET };
SetClass mpt_TcSeqClass(const MptFields& sithn) {
    const bool isNew = sithn.sithnFlag != self.in.tcRxSeq;
    if (sithn.sithnLast) return isNew ? NEW_REPETITION : REPETITION;
    return isNew ? NEW_SET : SAME_SET;
}

uint16_t sizeOf(const MptFields& sithn) {
    return static_cast<uint16_t>((sithn.sithnSlot + BLOCK_BITS * (sithn.sithnCount - 1) + 7) / 8);
}
bool mpt_TcSizeOk(const MptFields& sithn) {
    return sithn.sithnCount <= MOST_BLOCKS_RECEIVED && sithn.sithnSlot != 0 &&
           sithn.sithnSlot <= BLOCK_BITS &&
           (sizeOf(sithn) < hunt_GetTraceMaxLength() || hunt_PositionInDataCalls());
}
bool isAllowed() { return hunt_IsTraceEnabled() || hunt_PositionInDataCalls(); }

void open(const MptFields& sithn) {
    Receiving& in = self.in;
    std::ranges::fill(in.rxBlocks, 0);
    in.size = sizeOf(sithn);
    in.missing = in.rxAckBits = 0;
    for (size_t block = 0; block < sithn.sithnCount; block++) in.missing |= bitOfBlock(block);
    in.stores = true;
    in.isDelivered = false;
}

void onGroupSithn(const MptFields& sithn) {
    const SetClass setClass = mpt_TcSeqClass(sithn);
    const bool isCopy =
        setClass == REPETITION || (setClass == SAME_SET && self.role == MPT_TC_GROUP_MEMBER);
    if (!isCopy || !self.in.isDelivered) open(sithn);
}

void onUnitSithn(const MptFields& sithn) {
    Receiving& in = self.in;
    const SetClass setClass = mpt_TcSeqClass(sithn);
    if (self.hasTurn || (self.supervised && sithn.sithnIdent != USER_DATA)) return;
    if (!in.isRepeated) {
        if (setClass == NEW_SET) open(sithn);
    } else if (in.rxAckBits == 0) {
        if (setClass == REPETITION || setClass == SAME_SET) open(sithn);
    } else {
        in.stores = setClass == REPETITION && sithn.sithnCount == std::popcount(in.rxAckBits);
    }
}

// After a SACKDN the n-th codeword is the n-th block that was asked for.
void store(size_t n, uint64_t bits) {
    Receiving& in = self.in;
    size_t block = n;
    if (in.rxAckBits != 0) {
        for (block = 0; !(in.rxAckBits & bitOfBlock(block)) || n-- != 0;) block++;
    }
    baseLib_BitFieldWrite({static_cast<uint16_t>(block * BLOCK_BITS), BLOCK_BITS}, bits,
                          in.rxBlocks);
    in.missing &= ~bitOfBlock(block);
}

void mpt_DeliverTcData() {
    auto* data = static_cast<uint8_t*>(osHeap_Alloc(self.in.size));
    std::copy_n(self.in.rxBlocks, self.in.size, data);
    callMgr_PostTerminalDataReceived(
        {.address = hunt_GetOwnTrunkAddress(), .count = 8, .data = data, .length = self.in.size});
}

void accept(const MptFields& sithn) {
    self.in.tcRxSeq = sithn.sithnFlag;
    self.in.isRepeated = false;
    self.in.rxAckBits = 0;
    self.hasTurn = true;
    mpt_SendDack(DACK_ACCEPTED);
    mpt_ContinueTc();
}

void askAgain(const MptFields& sithn) {
    Receiving& in = self.in;
    in.tcRxSeq = sithn.sithnFlag;
    in.isRepeated = true;
    if (in.rxAckBits != 0 || std::popcount(in.missing) == sithn.sithnCount) {
        return mpt_SendDack(DACK_SEND_AGAIN);
    }
    in.rxAckBits = in.missing;
    mpt_SendSack();
}

// The other side has missed an acknowledgement: the radio's, or else its own was lost.
void evaluateOutOfTurn(SetClass setClass) {
    const bool isOld = setClass == SAME_SET || setClass == REPETITION;
    if (isOld) mpt_RepeatAck();
    if (self.out.awaitsAck && (isOld || setClass == NEW_SET)) return retryAfterHangOver();
    if (!isOld) return mpt_EndTcCall();
    mpt_ContinueTc();
}

void evaluateUnitSet(const MptFields& sithn) {
    Receiving& in = self.in;
    const SetClass setClass = mpt_TcSeqClass(sithn);
    const bool wasSupervised = self.supervised;
    if (mpt_IsTransmitBarred()) return;
    endSupervision();
    if (wasSupervised && sithn.sithnIdent != USER_DATA) return mpt_SendDack(DACK_UNKNOWN_KIND);
    if (self.hasTurn) return evaluateOutOfTurn(setClass);
    if (sithn.sithnCount == 0) {
        if (in.isRepeated || setClass != NEW_SET) return mpt_EndTcCall();
        return accept(sithn);
    }
    if (!isAllowed()) return mpt_SendDack(DACK_NOT_ALLOWED);
    if (!mpt_TcSizeOk(sithn)) return mpt_SendDack(DACK_TOO_LONG);
    if (in.rxAckBits != 0 && setClass == SAME_SET) return mpt_RepeatAck();
    if (!in.stores) return mpt_EndTcCall();
    if (in.missing != 0) return askAgain(sithn);
    mpt_DeliverTcData();
    accept(sithn);
}

void evaluateGroupSet(const MptFields& sithn) {
    Receiving& in = self.in;
    const SetClass setClass = mpt_TcSeqClass(sithn);
    if (sithn.sithnIdent != USER_DATA) return mpt_EndTcCall();
    in.tcRxSeq = sithn.sithnFlag;
    if (sithn.sithnCount == 0) {
        if (in.hadErrors) mpt_EndTcCall();
        return;
    }
    if (!mpt_TcSizeOk(sithn) || !isAllowed()) return mpt_EndTcCall();
    if (in.isDelivered) return;
    in.hadErrors = in.missing != 0;
    if (!in.hadErrors) {
        in.isDelivered = true;
        mpt_DeliverTcData();
    } else if (setClass == NEW_REPETITION || setClass == REPETITION) {
        mpt_EndTcCall();
    }
}

void onSet(const MptReceived& message) {
    const MptFields& sithn = message.fields;
    if (message.appendedIndex == 0) {
        self.in.stores = false;
        if (sithn.sithnCount != 0 && mpt_TcSizeOk(sithn)) {
            if (isAcknowledged()) {
                onUnitSithn(sithn);
            } else {
                onGroupSithn(sithn);
            }
        }
    } else if (self.in.stores && !message.failed) {
        store(message.appendedIndex - 1u, sithn.dataBits);
    }
    if (!message.isComplete()) return;
    if (isAcknowledged()) {
        evaluateUnitSet(sithn);
    } else {
        evaluateGroupSet(sithn);
    }
}

// --- Timers

// What is just arriving may be the answer.
bool putsOff(MptTimer timer) {
    if (mpt_Received().appendedTotal == 0) return false;
    mpt_StartTimer(timer, mpt_SystemParams().dataAgainMs);
    return true;
}

}  // namespace

void mpt_StartTcData(MptTcRole role, uint16_t calledIdent) {
    if (!mpt_SystemParams().dataCalls) return;
    self = {.runs = true, .role = role, .tcChan = static_cast<uint16_t>(calledIdent % 1024)};
    switch (role) {
        case MPT_TC_CALLER:
            self.hasTurn = true;
            return mpt_StartTimer(
                MPT_TIMER_TC_GUARD,
                std::max<uint32_t>(mpt_SystemParams().dataAnswerMs, LEAST_GUARD_MS));
        case MPT_TC_CALLED:
            return startSupervision();
        case MPT_TC_GROUP_MEMBER:
            self.active = true;
            return;
        case MPT_TC_GROUP_CALLER:
        case MPT_TC_BROADCASTER:
            return mpt_StartTimerSeconds(MPT_TIMER_TC_GROUP,
                                         mpt_SystemParams().groupArrivalSeconds);
    }
}

void mpt_EndTcData() {
    for (uint32_t timer = MPT_TIMER_TC_WINDOW; timer <= MPT_TIMER_TC_GUARD; timer++) {
        mpt_StopTimer(static_cast<MptTimer>(timer));
    }
    self = {};
}

void mpt_SendPayloadData(const TerminalDataRequest& request) {
    Sending& out = self.out;
    uint8_t bytes[MOST_BLOCKS_SENT * BLOCK_BYTES] = {};
    const size_t bits = request.data ? 8 * request.dataLength : 0;
    const bool fits = bits != 0 && bits <= MOST_BLOCKS_SENT * BLOCK_BITS;
    if (fits) std::copy_n(request.data, request.dataLength, bytes);
    if (request.data) osHeap_Free(request.data);
    if (!self.runs) return callMgr_PostTerminalDataResult(TERMINAL_DATA_CALL_ENDED);
    if (!fits || out.isUnderWay) return callMgr_PostTerminalDataResult(TERMINAL_DATA_REFUSED);

    out.tcBlocks.count = 0;
    for (uint16_t first = 0; first < bits; first += BLOCK_BITS) {
        out.tcBlocks.add(baseLib_BitFieldRead({first, BLOCK_BITS}, bytes));
    }
    out.tcLastBits = static_cast<uint8_t>((bits - 1) % BLOCK_BITS + 1);
    out.isThinned = false;
    out.waits = true;
    const bool isFree = !isAcknowledged() || (self.hasTurn && !out.awaitsAck);
    if (self.active && isFree) beginSet();
}

void mpt_TcDataReceive() {
    const MptReceived& message = mpt_Received();
    if (!self.active || self.role == MPT_TC_BROADCASTER ||
        message.fields.sithnChan != self.tcChan) {
        return;
    }
    if (message.rxKind == MPT_KIND_SITHN) return onSet(message);
    if (!isAcknowledged()) return;
    if (message.rxKind == MPT_KIND_DACKDN) onDack(message.fields.dackParam);
    if (message.rxKind == MPT_KIND_SACKDN) onSack(message.fields.sackBits);
}

void mpt_TcDataTimer(MptTimer timer) {
    if (timer == MPT_TIMER_TC_WINDOW) {
        if (!putsOff(timer)) retry();
    } else if (timer == MPT_TIMER_TC_TURN) {
        if (!self.out.awaitsAck && !putsOff(timer)) beginSet();
    } else if (timer == MPT_TIMER_TC_GROUP) {
        self.active = true;
        mpt_ContinueTc();
    } else if (timer == MPT_TIMER_TC_SUPERVISION) {
        self.supervised = false;
        if (self.role == MPT_TC_CALLED) mpt_EndTcCall();
    } else if (timer == MPT_TIMER_TC_GUARD) {
        startSupervision();
        mpt_ContinueTc();
    }
}
