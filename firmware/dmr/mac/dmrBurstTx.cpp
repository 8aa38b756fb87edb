#include "dmr/mac/dmrBurstTx.h"

#include <algorithm>

#include "platform/sysErr.h"

namespace {

constexpr size_t CHECKED_OCTETS = 10;  // of a block, before its CRC

constinit struct {
    size_t blocksSent;  // preambles aside
    uint8_t blocks[DMR_MOST_BLOCKS * DMR_BLOCK_SIZE];
} self{};

bool takeOctets(const DmrTxJob& job, void* out, size_t count) {
    return dmrPkt_PayloadLength(job) >= count &&
           baseLib_BufChainCopyOut(job.payload, out, count, 0) == count;
}

// What an event means to a job whose last burst is with the DSP.
DmrJobResult afterLastBurst(DmrTxEvent event) {
    if (event == DMR_TX_SENT) return DMR_JOB_DONE;
    if (event == DMR_TX_NOT_SENT) return DMR_JOB_FAILED;
    return event == DMR_TX_CANCEL ? DMR_JOB_CANCELLED : DMR_JOB_GOES_ON;
}

DmrJobResult sendCsbk(const DmrTxJob& job) {
    DmrBurst burst{.type = job.kind == DMR_PDU_USBD ? DMR_BURST_USBD : DMR_BURST_CSBK};
    if (!takeOctets(job, burst.content, CHECKED_OCTETS)) {
        sysErr_Record(263, dmrPkt_PayloadLength(job));
        return DMR_JOB_FAILED;
    }
    dmrBurst_SetCrc(&burst);
    return dmrMacTx_SendBurst(job, burst);
}

struct BlockFormat {
    DmrBurstType header;
    DmrBurstType block;
    size_t leastBlocks;
    int lengthError;
};
constexpr BlockFormat mbc{DMR_BURST_MBC_HEADER, DMR_BURST_MBC_BLOCK, 1, 233};
constexpr BlockFormat udt{DMR_BURST_DATA_HEADER, DMR_BURST_RATE_1_2, 2, 247};

DmrJobResult sendBlocks(const DmrTxJob& job, DmrTxEvent event, const BlockFormat& format) {
    const size_t length = dmrPkt_PayloadLength(job);
    const size_t blocks = length / DMR_BLOCK_SIZE;
    if (event == DMR_TX_START) {
        if (length % DMR_BLOCK_SIZE != 0 || length > sizeof self.blocks) {
            sysErr_Record(format.lengthError, length);
            return DMR_JOB_FAILED;
        }
        if (blocks < format.leastBlocks || !takeOctets(job, self.blocks, length)) {
            return DMR_JOB_FAILED;
        }
        dmrBurst_SealBlocks(format.header, {self.blocks, length});
    } else if (event != DMR_TX_SENT || self.blocksSent == blocks) {
        return afterLastBurst(event);
    }
    DmrBurst burst{.type = self.blocksSent == 0 ? format.header : format.block};
    std::copy_n(&self.blocks[self.blocksSent++ * DMR_BLOCK_SIZE], DMR_BLOCK_SIZE, burst.content);
    return dmrMacTx_SendBurst(job, burst);
}

}  // namespace

// A preamble that isn't sent is no reason to give up.
DmrJobResult dmrBurst_TxCsbk(DmrTxJob& job, DmrTxEvent event) {
    if (event == DMR_TX_START) dmrMacTx_SetRepeat(job, true);
    if (self.blocksSent != 0 || event > DMR_TX_NOT_SENT) return afterLastBurst(event);
    if (dmrMacTx_SendRepeat(job, job.params.preambleFollowing)) return DMR_JOB_GOES_ON;
    self.blocksSent = 1;
    return sendCsbk(job);
}

DmrJobResult dmrBurst_TxMbc(DmrTxJob& job, DmrTxEvent event) { return sendBlocks(job, event, mbc); }
DmrJobResult dmrBurst_TxUdt(DmrTxJob& job, DmrTxEvent event) { return sendBlocks(job, event, udt); }

DmrJobResult dmrBurst_TxIdle(DmrTxJob& job, DmrTxEvent event) {
    return event == DMR_TX_START ? dmrMacTx_SendBurst(job, dmrBurst_Idle()) : afterLastBurst(event);
}

DmrJobResult dmrBurst_TxShortLc(DmrTxJob& job, DmrTxEvent event) {
    if (event != DMR_TX_START) return afterLastBurst(event);
    uint8_t octets[DMR_SLC_SIZE];
    if (!takeOctets(job, octets, sizeof octets)) {
        sysErr_Record(140, dmrPkt_PayloadLength(job));
        return DMR_JOB_FAILED;
    }
    DmrBurst burst{.type = DMR_BURST_SHORT_LC};
    dmrBurst_PackShortLc(octets, std::span(burst.content).first<DMR_SHORT_LC_SIZE>());
    return dmrMacTx_SendBurst(job, burst);
}

DmrJobResult dmrBurst_TxRaw(DmrTxJob& job, DmrTxEvent event) {
    if (event != DMR_TX_START) return afterLastBurst(event);
    if (!job.params.isVoiceHeader) return sendCsbk(job);
    DmrLcOctets linkControl;
    if (!takeOctets(job, linkControl.data(), linkControl.size())) {
        sysErr_FatalStop(dmrPkt_PayloadLength(job), linkControl.size());
    }
    return dmrMacTx_SendBurst(job, dmrBurst_OfLc(DMR_BURST_VOICE_HEADER, linkControl));
}

void dmrBurst_TxReset() { self.blocksSent = 0; }

DmrBurst dmrBurst_OfLc(DmrBurstType type, std::span<const uint8_t, DMR_LC_SIZE> linkControl) {
    DmrBurst burst{.type = type};
    std::ranges::copy(linkControl, burst.content);
    dmrRs_Encode1299(std::span(burst.content).first<DMR_RS_SIZE>(),
                     type == DMR_BURST_VOICE_HEADER ? DMR_RS_VOICE_HEADER : DMR_RS_TERMINATOR);
    return burst;
}
