#include "dmr/conventional/dmrAccess.h"

#include <algorithm>
#include <utility>

#include "dmr/control/dmrSig.h"
#include "dmr/conventional/dmrConvTx.h"
#include "dmr/mac/dmrMacRx.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"

namespace {

constexpr uint32_t BACKOFF_SLOT_MS = 60;
constexpr uint32_t USUAL_ECHO_MS = 400;  // where the settings name no time

void onNoEcho(TimeoutHolder*);
void onBackoffOver(TimeoutHolder*);

constinit struct {
    DmrAccessConfig config;
    DmrAccessDone done;  // null: no run
    uint16_t channelWord;
    bool withVoiceHeader;
    DmrPreamble preamble;
    DmrLcVoiceUser linkControl;
    uint8_t attempts;
    uint16_t job;
    TimeoutHolder response{.callback = onNoEcho};
    TimeoutHolder backoff{.callback = onBackoffOver};
} self{};

void finish(DmrJobResult result) {
    const DmrAccessDone done = self.done;
    dmrAccess_Cancel();
    done(result);
}

// --- The echo

bool parseEcho(const DmrReceivedPdu& pdu, DmrMsg** message) {
    if (!self.withVoiceHeader) {
        const uint8_t where =
            self.config.useSignallingService ? DMR_ON_PAYLOAD : DMR_ON_CONVENTIONAL;
        return dmrMsg_Parse(pdu.octets, where, DMR_PDU_CSBK, message) &&
               (*message)->kind == DMR_PREAMBLE;
    }
    return dmrLc_Parse(pdu.octets.first<DMR_LC_SIZE>(), message);
}

bool watchEcho(const DmrReceivedPdu& pdu) {
    DmrMsg* message = nullptr;
    if (pdu.params.isVoiceHeader == self.withVoiceHeader && parseEcho(pdu, &message)) {
        finish(message->srcMatch == DMR_MATCH_UNIT ? DMR_JOB_DONE : DMR_JOB_CHANNEL_BUSY);
    }
    dmrMsg_Free(message);
    return true;
}

// --- The probe

void sendProbe();

void tryAgain(DmrJobResult failure) {
    if (self.attempts >= self.config.maxAttempts) return finish(failure);
    const uint32_t slots =
        self.config.backoffSlots > 1 ? baseLib_Random(self.config.backoffSlots) : 0;
    if (slots == 0) return sendProbe();
    baseLib_TimeoutArm(&self.backoff, slots * BACKOFF_SLOT_MS);
}
void onNoEcho(TimeoutHolder*) { tryAgain(DMR_JOB_NO_RESPONSE); }
void onBackoffOver(TimeoutHolder*) { sendProbe(); }

void onProbeResult(DmrJobResult result) {
    if (!self.done) return;
    if (result != DMR_JOB_DONE) {
        return tryAgain(result == DMR_JOB_NO_ACCESS ? result : DMR_JOB_NO_RESPONSE);
    }
    const uint32_t waitMs = self.config.responseTimeMs;
    baseLib_TimeoutArm(&self.response, waitMs != 0 ? waitMs : USUAL_ECHO_MS);
    dmrMacRx_Register(DMR_PDU_HEADERS, watchEcho);
}

void onJobDone(const DmrJobEnd& end) {
    if (end.id != self.job) return;
    self.job = 0;
    onProbeResult(end.result);
}

void sendAsSignalling() {
    const auto sent = [](DmrSigResult result) {
        onProbeResult(result == DMR_SIG_DONE ? DMR_JOB_DONE : DMR_JOB_FAILED);
    };
    if (self.withVoiceHeader) {
        dmrSig_Send(self.channelWord, DMR_SIG_VOICE_HEADER, self.linkControl, {}, sent);
    } else {
        dmrSig_Send(self.channelWord, DMR_PREAMBLE, self.preamble, {}, sent);
    }
}

void sendProbe() {
    self.attempts++;
    if (self.config.useSignallingService) return sendAsSignalling();
    DmrBlock block{};
    if (self.withVoiceHeader) {
        std::ranges::copy(dmrLc_BuildVoiceUser(self.linkControl), block.begin());
    } else {
        block = dmrConv_Build(DMR_PREAMBLE, self.preamble);
    }
    self.job = dmrMac_SendData({.channelWord = self.channelWord,
                                .kind = DMR_PDU_RAW_BURST,
                                .payload = baseLib_BufChainNewCopy(block.data(), block.size()),
                                .params = {.isVoiceHeader = self.withVoiceHeader},
                                .done = onJobDone});
    if (self.job == 0) onProbeResult(DMR_JOB_FAILED);
}

void start(uint16_t channelWord, bool withVoiceHeader, DmrAccessDone done) {
    self.channelWord = channelWord;
    self.withVoiceHeader = withVoiceHeader;
    self.attempts = 0;
    self.done = done;
    sendProbe();
}

}  // namespace

void dmrAccess_Configure(const DmrAccessConfig& config) {
    dmrAccess_Cancel();
    self.config = config;
}
void dmrAccess_Reset() { dmrAccess_Configure({}); }
bool dmrAccess_IsEnabled() { return self.config.enabled; }
bool dmrAccess_IsBusy() { return self.done; }

void dmrAccess_StartPreamble(uint16_t channelWord, bool group, uint32_t destination,
                             DmrAccessDone done) {
    self.preamble = {{{}, destination, self.config.ownAddress}, true, group};
    start(channelWord, false, done);
}

void dmrAccess_StartLc(uint16_t channelWord, const DmrLcVoiceUser& linkControl,
                       DmrAccessDone done) {
    self.linkControl = linkControl;
    start(channelWord, true, done);
}

void dmrAccess_Cancel() {
    if (!std::exchange(self.done, nullptr)) return;
    if (self.job != 0) dmrMac_CancelData(std::exchange(self.job, 0), DMR_CANCEL_CHANNEL_BUSY);
    baseLib_TimeoutCancel(&self.response);
    baseLib_TimeoutCancel(&self.backoff);
    if (dmrMacRx_ServicesReady()) dmrMacRx_Unregister(DMR_PDU_HEADERS);
}
