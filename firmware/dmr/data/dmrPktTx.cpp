#include "dmr/data/dmrPktTx.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "dmr/mac/dmrBurstTx.h"
#include "dmr/mac/dmrMacCh.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"

namespace {

constexpr uint32_t RESPONSE_WAIT_MS = 1000;
// Two radios that have sent at the same moment, and so were not heard, don't do it again.
constexpr uint32_t RESPONSE_SPREAD_MS = 900;
constexpr uint32_t ANSWER_DUE_MS = 250;  // of a receiver who is there
constexpr unsigned MOST_RETRIES = 2;
constexpr unsigned MOST_SELECTIVE_RETRIES = 9;
constexpr unsigned MOST_WAITS = 8;  // while the packets of others arrive
constexpr size_t LAST_BLOCK_DATA = DMR_BLOCK_SIZE - sizeof(Be32);  // of an answer

enum State : uint8_t { IDLE, PREAMBLES, BLOCKS, TERMINATOR, AWAITS_RESPONSE };

struct Response {
    DmrDataHeader header;
    BufChainElement* bitmap;
    unsigned blocksLeft;
    uint32_t crc;
};

struct Sent {
    uint32_t receiver;
    uint32_t crc;
    bool operator==(const Sent&) const = default;
};

void onResponseMissing(TimeoutHolder*) { dmrMacTx_PostEvent(DMR_TX_TIME_OVER); }

constinit struct {
    State state;
    DmrPktTxProgress progress;
    std::optional<Sent> unconfirmed;  // its receiver may have it, under the current number
    uint64_t sequenceBeganMs;         // at the radio's start, or later
    uint64_t sentMs;
    unsigned retries;
    unsigned selectiveRetries;
    unsigned waits;
    TimeoutHolder responseWait{.callback = onResponseMissing};
    uint32_t receiver;        // of the packet under way, or the latest one
    uint32_t formerReceiver;  // whose confirmation may come late
    DmrDataHeader answer;

    Response incoming;
    struct {
        size_t blocksSent;
        uint32_t crc;
    } outgoing;
} self{};

// --- The data terminator

struct Terminator {
    uint8_t flco = 0x30;
    uint32_t destination;
    uint32_t source;
    bool group;
    bool response;
    bool full;
    uint8_t sendSequence;
};
constexpr BitMember<Terminator> terminatorBits[] = {
    {3, 8, &Terminator::flco},          {17, 40, &Terminator::destination},
    {41, 64, &Terminator::source},      {65, &Terminator::group},
    {66, &Terminator::response},        {67, &Terminator::full},
    {70, 72, &Terminator::sendSequence}};

DmrBurst dmrPkt_BuildDataTerminatorLc(const DmrTxJob& job) {
    const Terminator terminator{.destination = job.destination,
                                .source = job.source,
                                .group = (job.flags & DMR_DATA_GROUP) != 0,
                                .response = (job.flags & DMR_DATA_CONFIRMED) != 0,
                                .full = self.progress.passBlocks == self.progress.totalBlocks,
                                .sendSequence = self.progress.sendSequence};
    DmrLcOctets octets{};
    baseLib_BitRecordWrite(terminatorBits, terminator, octets);
    return dmrBurst_OfLc(DMR_BURST_TERMINATOR, octets);
}

// --- A packet

DmrJobResult sendHeader(const DmrTxJob& job) {
    DmrBurst header;
    if (dmrPkt_BuildHeader(job, &self.progress, &header) != DMR_PKT_BUILT) return DMR_JOB_FAILED;
    self.state = BLOCKS;
    return dmrMacTx_SendBurst(job, header);
}

// To a receiver who has heard this radio shortly before, the packet could look like a repetition.
bool mayMeetOldSequence() {
    return osClock_Milliseconds() - self.sequenceBeganMs < DMR_PKT_REPEAT_MS;
}

Sent sentBy(const DmrTxJob& job) { return {job.destination, dmrPkt_PayloadCrc32(job)}; }

// Under the number of the one before it, a packet could be confirmed as its repetition, and
// dropped.
void endNumber() {
    if (std::exchange(self.unconfirmed, {})) dmrPkt_NextSendSeq(&self.progress);
}

// Who tries in vain and then sends the same once more wants it to come once.
void chooseNumber(const DmrTxJob& job) {
    if (self.unconfirmed != sentBy(job)) endNumber();
    self.progress.synchronises = !self.unconfirmed && mayMeetOldSequence();
}

DmrJobResult sendPreambleOrHeader(const DmrTxJob& job) {
    self.state = PREAMBLES;
    const auto behind = static_cast<unsigned>(dmrPkt_BlocksToSend(job, self.progress) + 1);
    return dmrMacTx_SendRepeat(job, behind) ? DMR_JOB_GOES_ON : sendHeader(job);
}

DmrJobResult awaitResponse(const DmrTxJob& job) {
    if (!(job.flags & DMR_DATA_CONFIRMED)) return DMR_JOB_DONE;
    self.state = AWAITS_RESPONSE;
    self.unconfirmed = sentBy(job);
    self.sentMs = osClock_Milliseconds();
    const uint32_t spreadMs = self.retries < MOST_RETRIES ? RESPONSE_SPREAD_MS : 0;
    baseLib_TimeoutArm(&self.responseWait, RESPONSE_WAIT_MS + baseLib_Random(spreadMs));
    return DMR_JOB_AWAITS_RESPONSE;
}

DmrJobResult sendNextBlock(const DmrTxJob& job) {
    DmrBurst block;
    switch (dmrPkt_BuildBlock(job, &self.progress, &block)) {
        case DMR_PKT_BUILT:
            return dmrMacTx_SendBurst(job, block);
        case DMR_PKT_FAILED:
            return DMR_JOB_FAILED;
        case DMR_PKT_ALL_SENT:
            break;
    }
    if (dmrMac_TerminatorMode() == DMR_LINK_NONE) return awaitResponse(job);
    self.state = TERMINATOR;
    return dmrMacTx_SendBurst(job, dmrPkt_BuildDataTerminatorLc(job));
}

// A repeater is heard all the time.
bool areOthersSending() {
    const DmrChannelMode mode = dmrMacCh_Mode();
    const bool isDirect = mode == DMR_MODE_DIRECT || mode == DMR_MODE_DIRECT_WIDE;
    return dmrMacRx_HasActiveHandler() || (isDirect && dmrMacCh_HasSync());
}

// A receiver who has just answered is awake, and needs no preambles.
DmrJobResult sendAgain(const DmrTxJob& job, bool withPreambles) {
    dmrPkt_TxProgressRestart(&self.progress);
    self.progress.synchronises = false;  // now it is one
    if (dmrMacRx_HasActiveHandler()) return DMR_JOB_FAILED;
    if (!withPreambles) return sendHeader(job);
    dmrMacTx_SetRepeat(job, false);
    return sendPreambleOrHeader(job);
}

void noteReceiver(uint32_t receiver) {
    if (receiver != self.receiver) self.formerReceiver = std::exchange(self.receiver, receiver);
}

// A gateway may answer for the receiver, under an address of its own.
DmrJobResult onResponse(const DmrTxJob& job) {
    const DmrDataHeader& answer = self.answer;
    const bool isToFormerPacket =
        answer.source != job.destination && answer.source == self.formerReceiver;
    if (isToFormerPacket) return DMR_JOB_AWAITS_RESPONSE;
    baseLib_TimeoutCancel(&self.responseWait);
    switch (answer.responseClass) {
        case DMR_RESPONSE_ACK:
            endNumber();
            return DMR_JOB_DONE;
        case DMR_RESPONSE_SELECTIVE:
            if (++self.selectiveRetries > MOST_SELECTIVE_RETRIES) return DMR_JOB_NO_RESPONSE;
            return sendAgain(job, false);
        case DMR_RESPONSE_MEMORY_FULL:
            return DMR_JOB_PEER_FULL;
        case DMR_RESPONSE_OUT_OF_SEQUENCE:
            self.progress.sendSequence = answer.responseStatus;
            [[fallthrough]];
        case DMR_RESPONSE_CRC_ERROR:
            return ++self.retries > MOST_RETRIES ? DMR_JOB_FAILED : sendAgain(job, false);
    }
    return DMR_JOB_FAILED;
}

// --- The answer to it

void forgetIncoming() {
    baseLib_BufChainFreeAll(self.incoming.bitmap);
    self.incoming = {};
}

void dmrPkt_ResponseStored() {
    if (self.state == AWAITS_RESPONSE) {
        self.answer = self.incoming.header;
        baseLib_BufChainFreeAll(std::exchange(self.progress.bitmap, nullptr));
        if (self.answer.responseClass == DMR_RESPONSE_SELECTIVE) {
            self.progress.bitmap = std::exchange(self.incoming.bitmap, nullptr);
        }
        dmrMacTx_PostEvent(DMR_TX_ANSWERED);
    }
    forgetIncoming();
}

void takeResponseHeader(const DmrBurst& burst) {
    forgetIncoming();
    const DmrDataHeader header = dmrPkt_ReadHeader(burst);
    if (header.destination != dmrMac_Owner()) return;
    self.incoming = {.header = header, .blocksLeft = header.blocksToFollow};
    if (header.blocksToFollow == 0) dmrPkt_ResponseStored();
}

void takeResponseBlock(const DmrBurst& block) {
    Response& response = self.incoming;
    const bool last = --response.blocksLeft == 0;
    BufChainElement* piece =
        baseLib_BufChainNewCopy(block.content, last ? LAST_BLOCK_DATA : DMR_BLOCK_SIZE);
    response.bitmap = response.bitmap ? baseLib_BufChainConcat(response.bitmap, piece) : piece;
    response.crc = dmrPkt_BlockCrc32(block, last, response.crc);
    if (!last) return;
    Be32 sent;
    memcpy(&sent, &block.content[LAST_BLOCK_DATA], sizeof sent);
    if (sent == response.crc) {
        dmrPkt_ResponseStored();
    } else {
        forgetIncoming();
    }
}

DmrBurst nextResponseBlock(const DmrTxJob& job, size_t blocks) {
    auto& [blocksSent, crc] = self.outgoing;
    DmrBurst block{.type = DMR_BURST_RATE_1_2};
    std::ranges::fill(block.content, 0xFF);
    baseLib_BufChainCopyOut(job.payload, block.content, DMR_BLOCK_SIZE,
                            blocksSent * DMR_BLOCK_SIZE);
    const bool last = ++blocksSent == blocks;
    crc = dmrPkt_BlockCrc32(block, last, crc);
    if (last) std::ranges::copy(Be32(crc).bytes, &block.content[LAST_BLOCK_DATA]);
    return block;
}

}  // namespace

DmrJobResult dmrPkt_TxData(DmrTxJob& job, DmrTxEvent event) {
    if (event == DMR_TX_CANCEL) return DMR_JOB_CANCELLED;
    const bool isReport = event == DMR_TX_SENT || event == DMR_TX_NOT_SENT;
    switch (self.state) {
        case IDLE:
            if (event != DMR_TX_START || !dmrPkt_JobIsSendable(job)) return DMR_JOB_FAILED;
            noteReceiver(job.destination);
            chooseNumber(job);
            dmrMacTx_SetRepeat(job, true);
            return sendPreambleOrHeader(job);
        case PREAMBLES:
            return isReport ? sendPreambleOrHeader(job) : DMR_JOB_GOES_ON;
        case BLOCKS:
        case TERMINATOR:
            if (!isReport) return DMR_JOB_GOES_ON;
            if (event == DMR_TX_NOT_SENT) return DMR_JOB_FAILED;
            return self.state == BLOCKS ? sendNextBlock(job) : awaitResponse(job);
        case AWAITS_RESPONSE:
            break;
    }
    if (event == DMR_TX_ANSWERED) return onResponse(job);
    if (event != DMR_TX_TIME_OVER) return DMR_JOB_AWAITS_RESPONSE;
    if (areOthersSending() && ++self.waits <= MOST_WAITS) return awaitResponse(job);
    return ++self.retries > MOST_RETRIES ? DMR_JOB_NO_RESPONSE : sendAgain(job, true);
}

bool dmrPkt_IsAnswerDue() {
    return self.state == AWAITS_RESPONSE && osClock_Milliseconds() - self.sentMs < ANSWER_DUE_MS;
}

void dmrPkt_TxCancel() {
    self.state = IDLE;
    self.retries = self.selectiveRetries = self.waits = 0;
    baseLib_TimeoutCancel(&self.responseWait);
    baseLib_BufChainFreeAll(self.progress.bitmap);
    dmrPkt_TxProgressInit(&self.progress);
}

DmrJobResult dmrPkt_TxResponse(DmrTxJob& job, DmrTxEvent event) {
    const size_t blocks = job.payload ? dmrPkt_BlockCount(job) : 0;
    if (event == DMR_TX_START) {
        return dmrMacTx_SendBurst(job, dmrPkt_BuildResponseHeader(job, blocks));
    }
    if (event == DMR_TX_CANCEL) return DMR_JOB_CANCELLED;
    if (event == DMR_TX_NOT_SENT) return DMR_JOB_FAILED;
    if (event != DMR_TX_SENT) return DMR_JOB_GOES_ON;
    if (self.outgoing.blocksSent == blocks) return DMR_JOB_DONE;
    return dmrMacTx_SendBurst(job, nextResponseBlock(job, blocks));
}
void dmrPkt_TxResponseCancel() { self.outgoing = {}; }

bool dmrPkt_RxResponse(const DmrReceivedBurst& received) {
    const DmrBurst& burst = received.burst;
    if (burst.type == DMR_BURST_DATA_HEADER) {
        takeResponseHeader(burst);
    } else if (burst.type == DMR_BURST_RATE_1_2 && self.incoming.blocksLeft != 0) {
        takeResponseBlock(burst);
    } else {
        forgetIncoming();
    }
    return self.incoming.blocksLeft != 0;
}

bool dmrPkt_ParseDataTerminatorLc(DmrBurst burst, DmrDataActivity* activity) {
    const auto octets = std::span(burst.content).first<DMR_RS_SIZE>();
    if (!dmrRs_Check1299(octets, DMR_RS_TERMINATOR)) return false;
    Terminator terminator{};
    baseLib_BitRecordRead(terminatorBits, octets, &terminator);
    activity->source = terminator.source;
    activity->destination = terminator.destination;
    activity->group = terminator.group;
    return true;
}

void dmrPkt_TxResetAll() {
    dmrPkt_TxCancel();
    forgetIncoming();
}
void dmrPkt_TxResetSendSeq() {
    self.unconfirmed.reset();
    dmrPkt_ResetSendSeq(&self.progress);
    self.sequenceBeganMs = osClock_Milliseconds();
}
