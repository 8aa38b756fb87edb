#include "dmr/mac/dmrVoiceTx.h"

#include <algorithm>
#include <utility>

#include "dmr/mac/dmrBurstTx.h"
#include "dmr/mac/dmrMacDsp.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

namespace {

// Nearly 2 s. Those who wait for the speech take a longer time for a fault.
constexpr uint16_t MOST_HEADERS = 32;
constexpr size_t MOST_FIXED = 4;
constexpr size_t MOST_QUEUED = 8;

// What each superframe repeats of the privacy header, for those who come late.
constexpr BitField headerAlgorithm{5, 3}, headerKey{16, 8};
constexpr BitField embeddedKey{0, 8}, embeddedAlgorithm{8, 3};

enum State : uint8_t { IDLE, HEADERS, STARTS, ON_AIR, STOPS, TERMINATES };

enum Origin : uint8_t { FROM_USER, FROM_FIXED };
struct Queued {
    Origin origin;
    DmrLcOctets octets;
};

constinit struct {
    State state;
    uint16_t headersLeft;
    bool privacyHeaderDue;
    DmrLcOctets linkControl;
    DmrBurst parameters;

    uint8_t interval;
    uint8_t sinceLinkControl;  // superframes
    DmrLcOctets fixed[MOST_FIXED];
    size_t fixedCount;
    bool fixedDue;  // the only one
    Queued queue[MOST_QUEUED];
    size_t queued;
} self{};

// --- The sequence

DmrJobResult sendPrivacyHeader(const DmrTxJob& job) {
    DmrBurst header{.type = DMR_BURST_PRIVACY_HEADER};
    std::ranges::copy(*job.speech.privacyHeader, header.content);
    dmrBurst_SetCrc(&header);
    auto& parameters = self.parameters.content;
    baseLib_BitFieldWrite(embeddedKey, baseLib_BitFieldRead(headerKey, header.content), parameters);
    baseLib_BitFieldWrite(embeddedAlgorithm, baseLib_BitFieldRead(headerAlgorithm, header.content),
                          parameters);
    return dmrMacTx_SendBurst(job, header);
}

DmrJobResult sendNextHeader(const DmrTxJob& job) {
    if (self.headersLeft != 0) {
        self.headersLeft--;
        return dmrMacTx_SendBurst(job, dmrBurst_OfLc(DMR_BURST_VOICE_HEADER, self.linkControl));
    }
    if (std::exchange(self.privacyHeaderDue, false)) return sendPrivacyHeader(job);
    self.state = STARTS;
    dmrMacDsp_StartVoice(job.channelWord, job.serviceCode, dmrMac_TerminatorMode());
    return DMR_JOB_GOES_ON;
}

DmrJobResult prepare(const DmrTxJob& job) {
    const DmrSpeechRequest& speech = job.speech;
    self.state = HEADERS;
    self.headersLeft = speech.linkControl ? std::min(speech.headers, MOST_HEADERS) : 0;
    self.privacyHeaderDue = speech.privacyHeader.has_value();
    self.linkControl = speech.linkControl.value_or(DmrLcOctets{});
    self.parameters = {.type = DMR_BURST_EMB};
    self.sinceLinkControl = self.interval;
    return sendNextHeader(job);
}

DmrJobResult goOnAir(const DmrTxJob& job) {
    self.state = ON_AIR;
    if (job.done && !job.isEnding) job.done({job.channelWord, job.kind, job.id, DMR_JOB_DONE});
    return DMR_JOB_GOES_ON;
}

DmrJobResult stop(const DmrTxJob& job) {
    self.state = STOPS;
    dmrMacDsp_StopVoice(job.channelWord);
    return DMR_JOB_GOES_ON;
}

DmrJobResult terminate(const DmrTxJob& job) {
    self.state = TERMINATES;
    if (!job.speech.linkControl) return dmrMacTx_SendBurst(job, dmrBurst_Idle());
    return dmrMacTx_SendBurst(job, dmrBurst_OfLc(DMR_BURST_TERMINATOR, self.linkControl));
}

bool speaks() { return self.state == STARTS || self.state == ON_AIR; }

// --- Embedded data

bool waits(Origin origin) {
    return std::any_of(self.queue, self.queue + self.queued,
                       [origin](const Queued& entry) { return entry.origin == origin; });
}
bool hasRoom(size_t entries) { return self.queued + entries <= MOST_QUEUED; }

void push(Origin origin, std::span<const DmrLcOctets> entries) {
    for (const DmrLcOctets& octets : entries) self.queue[self.queued++] = {origin, octets};
}
DmrLcOctets dmrEmbQueue_Pop() {
    const DmrLcOctets first = self.queue[0].octets;
    std::shift_left(self.queue, self.queue + self.queued--, 1);
    return first;
}

DmrLcOctets chooseEmbedded() {
    if (std::exchange(self.fixedDue, false)) return self.fixed[0];
    if (self.sinceLinkControl < self.interval && self.queued != 0) {
        self.sinceLinkControl++;
        return dmrEmbQueue_Pop();
    }
    self.sinceLinkControl = 0;
    self.fixedDue = self.fixedCount == 1;
    if (self.fixedCount > 1 && hasRoom(self.fixedCount) && !waits(FROM_FIXED)) {
        push(FROM_FIXED, {self.fixed, self.fixedCount});
    }
    return self.linkControl;
}

}  // namespace

void dmrVoiceTx_Init(uint8_t interval) {
    dmrVoiceTx_Reset();
    self.interval = interval;
}
void dmrVoiceTx_Reset() { self = {}; }

DmrJobResult dmrVoiceTx_Run(DmrTxJob& job, DmrTxEvent event) {
    if (event == DMR_TX_CANCEL) {
        if (speaks()) stop(job);
        return DMR_JOB_CANCELLED;
    }
    if (event == DMR_TX_NOT_SENT || event == DMR_TX_VOICE_NOT_STARTED) return DMR_JOB_FAILED;
    switch (self.state) {
        case IDLE:
            if (event == DMR_TX_START) return prepare(job);
            break;
        case HEADERS:  // an end that is wanted now comes behind the running burst
            if (event == DMR_TX_VOICE_END_WANTED) return DMR_JOB_GOES_ON;
            if (event == DMR_TX_SENT) return job.isEnding ? DMR_JOB_DONE : sendNextHeader(job);
            break;
        case STARTS:
            if (event == DMR_TX_VOICE_STARTED) return goOnAir(job);
            [[fallthrough]];
        case ON_AIR:
            if (event == DMR_TX_VOICE_END_WANTED) return stop(job);
            break;
        case STOPS:
            if (event == DMR_TX_VOICE_STARTED) return DMR_JOB_GOES_ON;
            if (event == DMR_TX_VOICE_STOPPED) return terminate(job);
            break;
        case TERMINATES:
            if (event == DMR_TX_SENT) return DMR_JOB_DONE;
            break;
    }
    sysErr_Record(859, self.state, event);
    if (speaks()) stop(job);
    return DMR_JOB_FAILED;
}

void dmrVoiceTx_Cancel() {
    self.state = IDLE;
    self.fixedDue = false;
}
bool dmrVoiceTx_IsActive() { return self.state != IDLE; }

void dmrVoiceTx_NextEmbedded(uint16_t slots) {
    const DmrLcOctets octets = chooseEmbedded();
    DmrBurst embedded{.type = DMR_BURST_EMBEDDED_LC};
    std::ranges::copy(octets, embedded.content);
    embedded.content[DMR_LC_SIZE] = dmrBurst_EmbeddedLcSum(octets);
    dmrMacDsp_SendEmbedded(slots, embedded, self.parameters);
}

void dmrVoiceTx_QueueEmbedded(std::span<const DmrLcOctets> entries) {
    osTask_CheckCurrent(TASK_ID_CP);
    if (self.state != HEADERS && !speaks()) return;
    if (entries.empty()) sysErr_Record(990);
    if (!hasRoom(entries.size())) {
        sysErr_Record(86, self.queued, entries.size());
    } else if (!waits(FROM_USER)) {
        push(FROM_USER, entries);
    }
}
void dmrVoiceTx_ClearEmbeddedQueue() { self.queued = 0; }

void dmrVoiceTx_SetFixedEmbedded(std::span<const DmrLcOctets> entries) {
    if (entries.size() > MOST_FIXED) {
        sysErr_Record(1047, entries.size());
        entries = {};
    }
    self.fixedDue = false;
    self.fixedCount = entries.size();
    std::ranges::copy(entries, self.fixed);
}
