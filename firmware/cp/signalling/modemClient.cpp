#include "cp/signalling/modemClient.h"

#include <algorithm>
#include <utility>

#include "cp/task/cpEvents.h"
#include "hal/dsp/dspFunctions.h"
#include "hal/dsp/modem.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t MOST_WORDS = 1024;
constexpr size_t HEAD_WORDS = 2;

constinit struct {
    MptClientCallbacks client;
    uint16_t frame[MOST_WORDS];
    size_t length;  // 0: there is no frame
    size_t sent;
} self{};

void invoke(void (*function)()) {
    if (function) function();
}

void cp_LinkSendStep() {
    if (self.sent == self.length) return invoke(self.client.sendNext);
    const size_t count = std::min(self.length - self.sent, MODEM_WORDS_AT_ONCE);
    const std::span words(self.frame + self.sent, count);
    if (std::exchange(self.sent, self.sent + count) == 0) {
        cp_StartLinkWords(words);
    } else {
        modem_SendWords(static_cast<uint16_t>(count), words.data());
    }
}

void cp_LinkOnReleased() {
    cp_DropLinkFrame();
    invoke(self.client.allSent);
}

void cp_LinkOnEnded() {
    cp_DropLinkFrame();
    invoke(self.client.stopSending);
    modem_EndTransmit();
}

void cp_LinkOnSessionCheck(uint16_t word) {
    if (self.client.otherWord) self.client.otherWord(word);
    modem_SendCmd16();
}

template <auto Step, auto ModemStep>
void clientThen() {
    invoke(self.client.*Step);
    ModemStep();
}

}  // namespace

MptClient cp_RegisterLinkClient(const MptClientCallbacks& callbacks, MptClient owner) {
    if (mpt_GetCallbackOwner() != MPT_CLIENT_NONE) return mpt_GetCallbackOwner();
    self.client = callbacks;
    cp_DropLinkFrame();
    const MptClientCallbacks own = {
        .sendNext = cp_LinkSendStep,
        .allSent = cp_LinkOnReleased,
        .received = callbacks.received,
        .buffer = callbacks.buffer,
        .sendFirst = callbacks.sendFirst,
        .stopSending = cp_LinkOnEnded,
        .slot6 = clientThen<&MptClientCallbacks::slot6, modem_SendCmd18>,
        .startListening = clientThen<&MptClientCallbacks::startListening, modem_StartReceive>,
        .stopListening = clientThen<&MptClientCallbacks::stopListening, modem_StopReceive>,
        .slot9 = clientThen<&MptClientCallbacks::slot9, modem_SendCmd17>,
        .otherWord = cp_LinkOnSessionCheck,
    };
    if (!mpt_RegisterCallbackSet(owner, own)) sysErr_FatalStop(owner);
    return MPT_CLIENT_NONE;
}

void cp_ReleaseLinkClient() {
    if (mpt_GetCallbackOwner() == MPT_CLIENT_NONE) return;
    mpt_ReleaseCallbackSet(mpt_GetCallbackOwner());
    osMsg_SendEvent(TASK_ID_PERS, CP_MODEM_RELEASED);
}

void cp_NotifyLinkOwner() {
    if (mpt_GetCallbackOwner() != MPT_CLIENT_NONE) osMsg_SendEvent(TASK_ID_PERS, CP_MODEM_TAKEN);
}

void cp_PrepareLinkFrame(std::span<const uint8_t> bytes) {
    self.frame[0] = MODEM_PREAMBLE;
    self.frame[1] = modem_LineState();
    self.length = HEAD_WORDS;
    self.sent = 0;
    for (size_t at = 0; at < bytes.size() && self.length < MOST_WORDS; at += 2) {
        const uint8_t low = at + 1 < bytes.size() ? bytes[at + 1] : MODEM_FILL;
        self.frame[self.length++] = static_cast<uint16_t>(bytes[at] << 8 | low);
    }
}

void cp_StartLinkFrame() {
    self.sent = 0;
    if (self.length != 0) cp_LinkSendStep();
}

void cp_DropLinkFrame() { self.length = self.sent = 0; }

void cp_StartLinkWords(std::span<const uint16_t> first) {
    modem_SetTxList(2, static_cast<uint32_t>(first.size()), first.data());
    modem_StartTransmit();
}

void cp_SetLinkCapabilities() {
    dspCap_Enable(DSP_CAP_MODEM_RECEIVER);
    dspCap_Enable(DSP_CAP_MODEM_TRANSMITTER);
}

uint16_t cp_ReadModemLevel() {
    constexpr uint16_t USUAL_LEVEL = 10900;
    const uint32_t level = paramDb_IsLoaded(0) ? paramDb_ReadField(toneLevels_modemLevel) : 0;
    return level != 0 ? static_cast<uint16_t>(level) : USUAL_LEVEL;
}
