#include "cp/signalling/mdc1200.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/convChan.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/mdcCode.h"
#include "cp/signalling/modemClient.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/task/cpEvents.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/ctcssDcs.h"
#include "hal/dsp/modem.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t WORD_BITS = 16;
constexpr uint16_t CONFIRMATION_LEAD_MS = 200;
constexpr uint32_t RX_HOLD_MS = 156;
constexpr uint32_t TONE_KNOWN_MS = 300;     // behind a burst: one that begins an over is the sooner
constexpr uint32_t CARRIER_STAYS_MS = 500;  // at most, behind the burst that ends an over

constinit struct {
    uint16_t leadMs;
    uint16_t tailMs;
    uint16_t ownUnit;
    bool audible;
    bool isQuiet;  // the burst, of a call for help

    bool busy;  // from the request to the burst's end
    bool hasModem;
    MdcPacket packet;
    MdcBurst burst;
    size_t nextWord;

    MdcRows rows;
    size_t rowCount;
    SoftTimer* holdTimer;
    std::optional<MdcPacket> awaitsTone;
    uint64_t heardMs;
    uint64_t overEndedMs;
} self{};

// --- Transmission

std::span<const uint16_t> nextWords() {
    const size_t count = std::min(self.burst.size() - self.nextWord, MODEM_WORDS_AT_ONCE);
    return {self.burst.data() + std::exchange(self.nextWord, self.nextWord + count), count};
}

void mdc_SendFirstWords() { cp_StartLinkWords(nextWords()); }
void mdc_SendNextWords() {
    const auto words = nextWords();
    if (!words.empty()) modem_SendWords(static_cast<uint16_t>(words.size()), words.data());
}

// The receiver gets the modem back, also when the burst is cut short.
void mdc_EndSession() {
    self.busy = false;
    if (!std::exchange(self.hasModem, false)) return;
    modem_EndTransmit();
    mpt_ReleaseCallbackSet(MPT_CLIENT_MDC);
    convData_OnReset();
}

void mdc_OnBurstDone() {
    if (!self.hasModem) return;
    mdc_EndSession();
    cp_ApplyTransmitReason(TRANSMIT_MDC1200, false);
}
void mdc_PostBurstDone() { osMsg_Call<mdc_OnBurstDone>(TASK_ID_CP); }

void mdc_StartBurst(const TransmitRequest&) {
    self.burst = mdc_EncodeBurst(self.packet);
    self.nextWord = 0;
    mpt_ReleaseCallbackSet(MPT_CLIENT_CONVENTIONAL);
    mpt_ReleaseCallbackSet(MPT_CLIENT_MDC);
    const MptClientCallbacks callbacks = {.sendNext = mdc_SendNextWords,
                                          .allSent = mdc_PostBurstDone,
                                          .sendFirst = mdc_SendFirstWords};
    self.hasModem = cp_RegisterLinkClient(callbacks, MPT_CLIENT_MDC) == MPT_CLIENT_NONE;
    if (!self.hasModem) return cp_ApplyTransmitReason(TRANSMIT_MDC1200, true);
    modem_SetTxHeader(cp_ReadModemLevel());
    modem_SetTxFormat(MODEM_FORMAT_2, WORD_BITS);
    mpt_InvokeClientSlot4();
    if (self.audible && !self.isQuiet) accPath_SelectExternal(EXTERNAL_AUDIO_TONE_BURST);
}

void mdc_OnTransmitResult(bool accepted) {
    if (!accepted) self.busy = false;
}

void send(const MdcPacket& packet, const TransmitRequest& request, uint16_t options = 0) {
    if (self.busy) return cp_BuildTransmitRequest(request, TX_REFUSED_SENDER_BUSY);
    self.busy = true;
    self.isQuiet = options & SIGNALLING_WITHOUT_AUDIO_PATH;
    self.packet = packet;
    cp_RequestTransmit(request, mdc_OnTransmitResult);
}

uint16_t headerOf(const MdcRequest& request) {
    switch (request.requestKind) {
        case MDC_CONFIRMS_KILL:
            return MDC_KILLED;
        case MDC_CONFIRMS_REVIVAL:
            return MDC_REVIVED;
        case MDC_WITH_HEADER:
            return mdc_MirrorBytes(request.header);
    }
    return self.packet.header;
}

void mdc_OnPersRequest(MdcRequest request) {
    send({headerOf(request), request.unit}, {.txKind = TX_KIND_REPLY,
                                             .slot = cp_AllocGenericRequesterSlot(nullptr),
                                             .path = PATH_SIGNALLING,
                                             .reason = TRANSMIT_MDC1200,
                                             .startDelayMs = CONFIRMATION_LEAD_MS});
}

// --- Reception

constexpr struct {
    MdcHeader header;
    SignallingEventKind eventKind;
    SignallingSubClass subClass;
} meanings[] = {
    {MDC_EMERGENCY, SIGNALLING_EMERGENCY, SIGNALLING_RESET},
    {MDC_EMERGENCY_ANSWER, SIGNALLING_EMERGENCY, SIGNALLING_ANSWER},
    {MDC_OVER_ENDS, SIGNALLING_IDENTITY, SIGNALLING_RESET},
    {MDC_OVER_BEGINS, SIGNALLING_IDENTITY, SIGNALLING_RESET},
    {MDC_KILL, SIGNALLING_KILL, SIGNALLING_RESET},
    {MDC_KILLED, SIGNALLING_KILL, SIGNALLING_ANSWER},
    {MDC_REVIVE, SIGNALLING_REVIVE, SIGNALLING_RESET},
    {MDC_REVIVED, SIGNALLING_REVIVE, SIGNALLING_ANSWER},
};

void report(const MdcPacket& packet) {
    constexpr uint8_t UNIT_DIGITS = 5;
    SignallingEvent event{.channel = convChan_CurrentFreqRecord(),
                          .phase = SIGNALLING_MDC1200,
                          .callClass = SIGNALLING_TO_UNIT,
                          .subClass = SIGNALLING_RESET,
                          .callerLength = UNIT_DIGITS,
                          .eventKind = SIGNALLING_OVERHEARD};
    if (!convSig_Record(&event.profile)) return;
    baseLib_U32ToDecimalFixed(packet.unit, UNIT_DIGITS,
                              reinterpret_cast<char*>(event.callerDigits));
    for (const auto& meaning : meanings) {
        if (meaning.header != packet.header) continue;
        event.eventKind = meaning.eventKind;
        event.subClass = meaning.subClass;
    }
    osMsg_Send(TASK_ID_PERS, SignallingReceived{.event = event});
}

// Where calls need the channel's tone, a burst that comes first waits until the tone is known.
void reportIfOurs(const MdcPacket& packet) {
    subSig_UpdateGate();
    if (subSig_GateAllows()) return report(packet);
    self.awaitsTone = packet;
    self.heardMs = osClock_Milliseconds();
}
void onTone(SubSigResult result) {
    const auto packet = std::exchange(self.awaitsTone, std::nullopt);
    const bool isRecent = osClock_Milliseconds() - self.heardMs < TONE_KNOWN_MS;
    if (packet && isRecent && result == SUB_SIG_PRESENT) report(*packet);
}

void muteRestOfBurst() {
    busyHold_SetInhibit();
    if (!self.holdTimer) self.holdTimer = osTimer_CreateEvent(CP_MSG_DATA_RX_HOLD);
    osTimer_Start(self.holdTimer, RX_HOLD_MS);
}

}  // namespace

const TransmitUser mdc_transmitUser{.run = mdc_StartBurst, .stop = mdc_EndSession};

void mdc_LoadChannelSettings() {
    uint16_t profile;
    if (!convSig_Record(&profile)) return;
    const auto settings = static_cast<uint16_t>(paramDb_ReadField(profile_signalling, profile));
    self.audible = paramDb_ReadField(profile_hearsOwnSignalling, profile);
    self.leadMs = static_cast<uint16_t>(paramDb_ReadField(mdcProfile_leadMs, settings));
    self.tailMs = static_cast<uint16_t>(paramDb_ReadField(mdcProfile_tailMs, settings));
    self.ownUnit = static_cast<uint16_t>(paramDb_ReadField(mdcProfile_ownUnit, settings));
    self.busy = false;
    subSig_AddListener(onTone, 1);
}

// What needs no lead comes behind the speech.
void mdc_OnTransmitRequest(const TransmitRequest& request, const SignallingItem& item) {
    const bool withoutLead = item.options & SIGNALLING_WITHOUT_LEAD;
    TransmitRequest burst = request;
    burst.reason = TRANSMIT_MDC1200;
    burst.startDelayMs = withoutLead ? 0 : self.leadMs;
    burst.holdMs = self.tailMs;
    if (item.itemKind == SIGNALLING_ITEM_EMERGENCY) {
        send({MDC_EMERGENCY, self.ownUnit}, burst, item.options);
    } else if (item.itemKind == SIGNALLING_ITEM_IDENTITY) {
        const bool ends = withoutLead && !request.emergency;
        send({ends ? MDC_OVER_ENDS : MDC_OVER_BEGINS, self.ownUnit}, burst);
    } else {
        cp_BuildTransmitRequest(burst, self.busy ? TX_REFUSED_SENDER_BUSY : TX_REFUSED_BAD_NUMBER);
    }
}

void mdc_RequestBurst(const MdcRequest& request) {
    osMsg_Call<mdc_OnPersRequest>(TASK_ID_CP, request);
}

bool mdc_OnRxEvent(bool isFirst, uint16_t word) {
    if (isFirst && word == MDC_SYNC) {
        self.rowCount = 0;
        if (convData_MutesMdc()) muteRestOfBurst();
        return true;
    }
    const bool isRow = !isFirst && self.rowCount < self.rows.size();
    if (isRow) self.rows[self.rowCount++] = word;
    if (isRow && self.rowCount < self.rows.size()) return true;
    mpt_InvokeClientHookB(word);
    const auto packet = isRow ? mdc_Decode(self.rows) : std::nullopt;
    if (packet && packet->header == MDC_OVER_ENDS) self.overEndedMs = osClock_Milliseconds();
    if (packet) reportIfOurs(*packet);
    return false;
}
bool mdc_HasOverJustEnded() { return osClock_Milliseconds() - self.overEndedMs < CARRIER_STAYS_MS; }
