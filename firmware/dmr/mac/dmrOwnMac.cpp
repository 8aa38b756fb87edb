#include "dmr/mac/dmrOwnMac.h"

#include <utility>

#include "dmr/data/dmrPktRx.h"
#include "dmr/data/dmrPktTx.h"
#include "dmr/mac/dmrBurstRx.h"
#include "dmr/mac/dmrMacCh.h"
#include "dmr/mac/dmrMacDsp.h"
#include "dmr/mac/dmrMacRx.h"
#include "dmr/mac/dmrMacTx.h"
#include "dmr/mac/dmrVoiceTx.h"
#include "dmr/mac/dmrWakeUp.h"
#include "platform/sysErr.h"
#include "rf/transmitter/txSupervision.h"

namespace {

constinit struct { void (*closed)(); } self{};

void forgetTraffic() {
    dmrPkt_RxResetAll();
    dmrPkt_TxResetAll();
    dmrBurst_RxReset();
}

void dmrMacA_Open(DmrMacUse use, const DmrMacConfig& config) {
    dmrVoiceTx_Init(use);
    forgetTraffic();
    dmrMacRx_InitServices();
    dmrMacDsp_SetConfig(config);
}

void dmrMacA_CloseDone() {
    dmrMacDsp_ClearCallbacks();
    dmrMacRx_ReleaseServices();
    forgetTraffic();
    dmrVoiceTx_Reset();
    if (const auto closed = std::exchange(self.closed, nullptr)) closed();
}

void dmrMacA_Close(void (*closed)()) {
    self.closed = closed;
    dmrMacCh_Close(dmrMacA_CloseDone);
}

void answer(DmrJobDone done, DmrJobResult result) {
    if (done) done({.channelWord = dmrMacCh_ChannelWord(), .result = result});
}

// Speech that is being ended doesn't count: the new one waits behind it.
void dmrMacA_StartVoiceTransmit(const DmrSpeechRequest& request) {
    if (dmrMacTx_Speech()) {
        sysErr_Record(97);
        return answer(request.started, DMR_JOB_DONE);
    }
    if (txSup_IsBlocked()) return answer(request.started, DMR_JOB_FAILED);
    DmrTxJob job{};
    job.kind = DMR_PDU_VOICE;
    job.channelWord = dmrMacCh_ChannelWord();
    job.serviceCode = dmrMacTx_ServiceCode(request.serviceValue);
    job.speech = request;
    job.done = request.started;
    dmrVoiceTx_ClearEmbeddedQueue();
    if (dmrMacTx_Queue(job) == 0) answer(request.started, DMR_JOB_FAILED);
}

void dmrMacA_EndVoiceTransmit(DmrJobDone ended) {
    DmrTxJob* job = dmrMacTx_Speech();
    if (!job) {
        sysErr_Record(210);
        return answer(ended, DMR_JOB_FAILED);
    }
    job->done = ended;
    dmrMacTx_EndSpeech(job);
}

}  // namespace

constexpr DmrMacOps dmrMacA_ops{
    .open = dmrMacA_Open,
    .close = dmrMacA_Close,
    .startChannel = dmrMacCh_Start,
    .stopChannel = dmrMacCh_Stop,
    .addTimeslot = dmrMacCh_AddTimeslot,
    .removeTimeslot = dmrMacCh_RemoveTimeslot,
    .startVoiceTransmit = dmrMacA_StartVoiceTransmit,
    .endVoiceTransmit = dmrMacA_EndVoiceTransmit,
    .sendData = dmrMacTx_SendData,
    .cancelData = dmrMacTx_CancelData,
    .loadEntries = dmrVoiceTx_QueueEmbedded,
    .clearEntries = dmrVoiceTx_ClearEmbeddedQueue,
    .setPreamble = dmrWakeUp_Set,
    .setEntryList = dmrVoiceTx_SetFixedEmbedded,
};
