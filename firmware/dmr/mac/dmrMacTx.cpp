#include "dmr/mac/dmrMacTx.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "dmr/data/dmrPktTx.h"
#include "dmr/mac/dmrBurstTx.h"
#include "dmr/mac/dmrMacCh.h"
#include "dmr/mac/dmrMacDsp.h"
#include "dmr/mac/dmrVoiceTx.h"
#include "dmr/mac/dmrWakeUp.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

constexpr uint16_t DSP_NO_ACCESS = 6;

constexpr uint32_t URGENT_WAIT_MS = 60;
constexpr uint8_t MOST_WAKE_UPS = 2;  // for one job

void onUrgentWaitOver(TimeoutHolder*);

constinit struct {
    DmrTxJob* jobs;  // the most urgent one first
    DmrTxJob* active;
    bool awaitsResponse;  // the active job
    DmrTxJob* parked;     // a packet that awaits its confirmation while something urgent goes out
    std::optional<DmrTxEvent> missed;  // by the parked job
    uint16_t lastId = 1;
    bool awaitsReport;
    bool noAccess;  // for the active job's latest burst
    DmrCancelReason cancelReason;
    bool cancelled;  // the active job only waits until the DSP is done with it
    unsigned preamblesLeft;
    TimeoutHolder urgentWait{.callback = onUrgentWaitOver};
} self{};

struct Sender {
    DmrJobResult (*step)(DmrTxJob& job, DmrTxEvent event);
    void (*reset)();  // before the first step and after the last
};
struct SenderRow {
    DmrPduKind kind;
    Sender sender;
};
constexpr Sender speech{dmrVoiceTx_Run, dmrVoiceTx_Cancel};
constexpr Sender csbk{dmrBurst_TxCsbk, dmrBurst_TxReset};
constexpr Sender packet{dmrPkt_TxData, dmrPkt_TxCancel};
constexpr SenderRow senders[] = {
    {DMR_PDU_VOICE, speech},
    {DMR_PDU_CSBK, csbk},
    {DMR_PDU_MBC, {dmrBurst_TxMbc, dmrBurst_TxReset}},
    {DMR_PDU_UDT, {dmrBurst_TxUdt, dmrBurst_TxReset}},
    {DMR_PDU_IP, packet},
    {DMR_PDU_DEFINED_DATA, packet},
    {DMR_PDU_RAW_DATA, packet},
    {DMR_PDU_STATUS, packet},
    {DMR_PDU_SHORT_LC, {dmrBurst_TxShortLc}},
    {DMR_PDU_IDLE, {dmrBurst_TxIdle}},
    {DMR_PDU_RESPONSE, {dmrPkt_TxResponse, dmrPkt_TxResponseCancel}},
    {DMR_PDU_EMBEDDED_LC, speech},
    {DMR_PDU_PREAMBLES, {dmrWakeUp_Run, dmrWakeUp_Reset}},
    {DMR_PDU_SHORT_DATA, packet},
    {DMR_PDU_RAW_NO_PORT, packet},
    {DMR_PDU_USBD, csbk},
    {DMR_PDU_RAW_BURST, {dmrBurst_TxRaw}},
};
static_assert(table_IsSortedBy(&SenderRow::kind, senders));

DmrJobResult refuseKind(DmrTxJob& job, DmrTxEvent) {
    sysErr_Record(277, job.kind);
    return DMR_JOB_WRONG_KIND;
}
Sender senderOf(const DmrTxJob& job) {
    const SenderRow* row = std::ranges::find(senders, job.kind, &SenderRow::kind);
    return row != std::end(senders) ? row->sender : Sender{refuseKind};
}
void resetSender(const DmrTxJob& job) {
    if (const auto reset = senderOf(job).reset) reset();
}

// --- The queue

uint16_t dmrMacTx_NewJobId() {
    if (++self.lastId == DMR_ALL_JOBS) self.lastId++;
    return self.lastId;
}

uint16_t insert(const DmrTxJob& wanted) {
    DmrTxJob** place = &self.jobs;
    while (*place && (*place)->rank >= wanted.rank) place = &(*place)->next;
    auto* job = osHeap_New<DmrTxJob>();
    *job = wanted;
    job->id = dmrMacTx_NewJobId();
    job->source = dmrMac_Owner();
    job->next = std::exchange(*place, job);
    return job->id;
}

void dmrMacTx_Remove(DmrTxJob* job) {
    DmrTxJob** place = &self.jobs;
    while (*place != job) place = &(*place)->next;
    *place = job->next;
    baseLib_BufChainFreeAll(job->payload);
    osHeap_Free(job);
    if (!self.jobs) dmrMacCh_PostNoWork();
}

void tell(DmrJobDone done, DmrJobEnd end) {
    if (done) done(end);
}

// Of a job that doesn't run. Its owner may be the caller, and so hears of it later.
void drop(DmrTxJob* job, DmrJobResult result) {
    if (job == self.parked) {
        resetSender(*std::exchange(self.parked, nullptr));
        self.missed.reset();
    }
    osMsg_Call<tell>(TASK_ID_CP, job->done,
                     DmrJobEnd{job->channelWord, job->kind, job->id, result});
    dmrMacTx_Remove(job);
}
void dropWaiting(DmrJobResult result) {
    for (DmrTxJob* job = self.jobs; job;) {
        DmrTxJob* next = job->next;
        if (job != self.active) drop(job, result);
        job = next;
    }
}

DmrJobResult resultOf(DmrCancelReason reason) {
    return reason == DMR_CANCEL_WITHDRAWN ? DMR_JOB_WITHDRAWN : DMR_JOB_CANCELLED;
}

// --- The job that runs

void runNext();
void postNext() { osMsg_Call<runNext>(TASK_ID_CP); }

void deactivate() {
    resetSender(*std::exchange(self.active, nullptr));
    self.awaitsReport = self.noAccess = self.cancelled = false;
    self.cancelReason = DMR_CANCEL_NONE;
    self.awaitsResponse = self.parked;
    self.active = std::exchange(self.parked, nullptr);
    postNext();  // what is urgent, too, before the packet is repeated
    if (const auto missed = std::exchange(self.missed, {})) dmrMacTx_PostEvent(*missed);
}

void end(DmrJobResult result) {
    DmrTxJob* job = self.active;
    if (job->kind == DMR_PDU_PREAMBLES && result == DMR_JOB_FAILED) dropWaiting(DMR_JOB_NO_ACCESS);
    if (self.noAccess && result == DMR_JOB_FAILED) result = DMR_JOB_NO_ACCESS;
    if (job->kind == DMR_PDU_VOICE) dmrMacCh_OnSpeechSent();
    const DmrJobDone done = job->done;
    const DmrJobEnd report{job->channelWord, job->kind, job->id, result};
    deactivate();
    dmrMacTx_Remove(job);
    tell(done, report);
}

void run(DmrTxEvent event) {
    const bool isReport = event == DMR_TX_SENT || event == DMR_TX_NOT_SENT;
    if (isReport && !std::exchange(self.awaitsReport, false)) {
        sysErr_Record(271, event);
        return;
    }
    const DmrJobResult result = senderOf(*self.active).step(*self.active, event);
    self.awaitsResponse = result == DMR_JOB_AWAITS_RESPONSE;
    if (self.awaitsResponse) return postNext();
    if (result != DMR_JOB_GOES_ON) end(result);
}

bool mayWakeRepeater(const DmrTxJob& job) {
    const bool isWanted = !job.isEnding && self.cancelReason == DMR_CANCEL_NONE;
    return isWanted && job.wakeUps < MOST_WAKE_UPS && job.kind != DMR_PDU_PREAMBLES &&
           dmrWakeUp_IsSet() && dmrMacCh_Mode() == DMR_MODE_REPEATER;
}

// The job stays in the queue, and begins anew behind the wake-up.
void wakeRepeater() {
    self.active->wakeUps++;
    deactivate();
    DmrTxJob wakeUp{};
    wakeUp.kind = DMR_PDU_PREAMBLES;
    wakeUp.channelWord = dmrMacCh_ChannelWord();
    wakeUp.rank = DMR_RANK_FIRST;
    insert(wakeUp);
}

// Whoever has asked waits for them.
bool isAnswer(const DmrTxJob& job) {
    const bool isRequest = job.flags & DMR_DATA_CONFIRMED;
    return job.kind == DMR_PDU_RESPONSE || (job.kind == DMR_PDU_CSBK && !isRequest);
}
// A repeater that has nothing to do falls asleep at any moment, which the radio notices too late.
bool mayFallAsleep(const DmrTxJob& job) {
    return dmrMacCh_MayRepeaterSleep() && job.wakeUps == 0 && !isAnswer(job) &&
           mayWakeRepeater(job);
}

void begin(DmrTxJob* job) {
    self.active = job;
    self.awaitsResponse = false;
    if (mayFallAsleep(*job)) return wakeRepeater();
    resetSender(*job);
    run(DMR_TX_START);
}

bool isUrgent(const DmrTxJob& job) {
    constexpr DmrPduKind kinds[] = {DMR_PDU_VOICE, DMR_PDU_CSBK, DMR_PDU_RESPONSE,
                                    DMR_PDU_PREAMBLES};
    return std::ranges::count(kinds, job.kind) != 0;
}
// Speech and what others ask for don't wait for the answer of somebody who may be away, and two
// radios that write to each other at once would else both wait in vain.
void runUrgent() {
    if (!self.awaitsResponse || self.parked || self.cancelReason != DMR_CANCEL_NONE) return;
    DmrTxJob* job = self.jobs;
    while (job && !isUrgent(*job)) job = job->next;
    if (!job) return;
    if (job->kind != DMR_PDU_RESPONSE && dmrPkt_IsAnswerDue()) {
        return baseLib_TimeoutArm(&self.urgentWait, URGENT_WAIT_MS);
    }
    self.parked = self.active;
    begin(job);
}

void runNext() {
    if (self.active) return runUrgent();
    if (self.jobs) begin(self.jobs);
}

void onUrgentWaitOver(TimeoutHolder*) { runNext(); }

void onEvent(DmrTxEvent event, uint16_t id) {
    if (self.parked && self.parked->id == id) {
        if (self.missed != DMR_TX_ANSWERED) self.missed = event;
        return;
    }
    if (!self.active || self.active->id != id) return;
    if (self.cancelReason == DMR_CANCEL_NONE) return run(event);
    if (!std::exchange(self.cancelled, true)) {
        const DmrJobResult result = senderOf(*self.active).step(*self.active, DMR_TX_CANCEL);
        if (result != DMR_JOB_CANCELLED) sysErr_Record(320, result);
    }
    if (!dmrMacDsp_Transmits()) end(resultOf(self.cancelReason));
}

void cancelActive(DmrCancelReason reason) {
    if (self.cancelReason != DMR_CANCEL_NONE) return;
    self.cancelReason = reason == DMR_CANCEL_NONE ? DMR_CANCEL_CHANNEL_STOPS : reason;
    dmrMacTx_PostEvent(DMR_TX_CANCEL);
}

}  // namespace

uint16_t dmrMacTx_SendData(const DmrSendRequest& request) {
    const DmrTxParams& params = request.params;
    const bool confirmed = request.confirmationMode == 1;
    return dmrMacTx_Queue({
        {.kind = request.kind,
         .channelWord = request.channelWord,
         .payload = request.payload,
         .destination = request.destination,
         .flags = request.flags,
         .sourcePort = params.sourcePort,
         .destinationPort = params.destinationPort,
         .definedFormat = params.ddFormat,
         .status = params.statusValue,
         .lastOctetBits = params.lastOctetBits},
        confirmed ? DMR_RANK_USUAL : DMR_RANK_LAST,
        request.burstParameter,
        request.timing,
        dmrMacTx_ServiceCode(request.serviceValue),
        !confirmed,
        params,
        {},
        request.done,
    });
}

bool dmrMacTx_CancelData(uint16_t id, DmrCancelReason reason) {
    if (id == DMR_ALL_JOBS) {
        dropWaiting(resultOf(reason));
        if (self.active) cancelActive(reason);
        return true;
    }
    DmrTxJob* job = self.jobs;
    while (job && job->id != id) job = job->next;
    if (!job) return false;
    if (job == self.active) {
        cancelActive(reason);
    } else {
        drop(job, resultOf(reason));
    }
    return true;
}

uint16_t dmrMacTx_Queue(const DmrTxJob& job) {
    if (!dmrMacCh_TakesJobs()) {
        baseLib_BufChainFreeAll(job.payload);
        return 0;
    }
    if (!self.jobs) dmrMacCh_PostWorkPresent();
    postNext();
    return insert(job);
}

uint16_t dmrMacTx_ServiceCode(uint8_t serviceValue) {
    return serviceValue < 2 ? serviceValue + 1 : 0;
}

bool dmrMacTx_HasJobs() { return self.jobs; }

DmrTxJob* dmrMacTx_Speech() {
    DmrTxJob* job = self.jobs;
    while (job && (job->kind != DMR_PDU_VOICE || job->isEnding)) job = job->next;
    return job;
}

void dmrMacTx_EndSpeech(DmrTxJob* job) {
    job->isEnding = true;
    if (job == self.active) {
        dmrMacTx_PostEvent(DMR_TX_VOICE_END_WANTED);
    } else {
        drop(job, DMR_JOB_DONE);
    }
}

void dmrMacTx_PostEvent(DmrTxEvent event) {
    const bool isOfParked = event == DMR_TX_TIME_OVER || event == DMR_TX_ANSWERED;
    const DmrTxJob* job = self.parked && isOfParked ? self.parked : self.active;
    if (job) osMsg_Call<onEvent>(TASK_ID_CP, event, job->id);
}

void dmrMacTx_OnTxResult(uint16_t failure, bool ofVoice) {
    if (!self.active) return;
    const uint16_t channelWord = self.active->channelWord;
    self.noAccess = failure == DSP_NO_ACCESS;
    if (self.noAccess && mayWakeRepeater(*self.active)) return wakeRepeater();
    if (failure == 0) {
        dmrMacTx_PostEvent(ofVoice ? DMR_TX_VOICE_STARTED : DMR_TX_SENT);
        dmrMac_ReportChannelEvent(channelWord, DMR_CH_SENT);
    } else {
        dmrMacTx_PostEvent(ofVoice ? DMR_TX_VOICE_NOT_STARTED : DMR_TX_NOT_SENT);
        dmrMac_ReportChannelEvent(channelWord, DMR_CH_NOT_SENT);
    }
}

void dmrMacTx_OnSlotEvent(uint16_t slots) {
    const uint16_t number = dmrMacCh_ChannelWord() & DMR_CHANNEL_NUMBER;
    dmrMac_ReportChannelEvent(number | slots, DMR_CH_TRANSMISSION_OVER);
}

DmrJobResult dmrMacTx_SendBurst(const DmrTxJob& job, const DmrBurst& burst) {
    self.awaitsReport = true;
    dmrMacDsp_SendBurst({.channelWord = job.channelWord,
                         .burstParameter = job.burstParameter,
                         .timing = job.timing,
                         .serviceCode = job.serviceCode,
                         .terminatorMode = dmrMac_TerminatorMode(),
                         .unconfirmed = job.unconfirmed},
                        burst);
    return DMR_JOB_GOES_ON;
}

void dmrMacTx_SetRepeat(const DmrTxJob& job, bool firstTry) {
    const DmrTxParams& params = job.params;
    self.preamblesLeft = params.preamble ? params.preambleCount : 0;
    if (self.preamblesLeft != 0 && firstTry && params.firstPreambleCount != 0) {
        self.preamblesLeft = params.firstPreambleCount;
    }
}

bool dmrMacTx_SendRepeat(const DmrTxJob& job, unsigned blocksBehind) {
    constexpr BitField blocksToFollow{24, 8};
    if (self.preamblesLeft == 0) return false;
    self.preamblesLeft--;
    DmrBurst burst{.type = DMR_BURST_CSBK, .content = {}};
    std::ranges::copy(*job.params.preamble, burst.content);
    baseLib_BitFieldWrite(blocksToFollow, std::min(blocksBehind + self.preamblesLeft, 255u),
                          burst.content);
    dmrBurst_SetCrc(&burst);
    dmrMacTx_SendBurst(job, burst);
    return true;
}
