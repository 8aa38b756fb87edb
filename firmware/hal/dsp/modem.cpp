#include "hal/dsp/modem.h"

#include <algorithm>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspFunctions.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t LIST_WORDS = 4;
constexpr uint16_t HEADER = 10960;

struct TxRecord {
    Be16 header;
    Be16 value;
    Be16 count;
    Be16 words[LIST_WORDS];
    Be16 wordA;
    Be16 format;
};
static_assert(sizeof(TxRecord) == 18);

enum Session : uint32_t { SESSION_NONE, SESSION_RECEIVE, SESSION_TRANSMIT };

constinit struct {
    Session session;
    bool transmits;
    bool rxIsSet;
    bool txIsSet;
    ModemRxRecord rx;
    TxRecord tx = {.header = 0, .value = 0, .count = 0, .words = {}, .wordA = 16, .format = 0};
    uint16_t txHeader;
    uint16_t lineState;
} self{};

void expectActive(DspCapability capability) {
    if (!dspCap_IsActive(capability)) sysErr_FatalStop();
}

}  // namespace

void modem_SetRxFormat(uint32_t format, uint16_t syncA, uint16_t syncB) {
    if (syncB == 0) syncB = syncA;
    modem_SetRxRecord({.centreHz = static_cast<uint16_t>(format == MODEM_FORMAT_1 ? 1800 : 1500),
                       .syncWords = static_cast<uint16_t>(syncA == syncB ? 1 : 2),
                       .syncA = syncA,
                       .syncB = syncB,
                       .unknown = {39335, 4915, 8192, 0},
                       .withLevels = 0,
                       .format = static_cast<uint16_t>(format)});
}

void modem_SetRxFormatDefault() { modem_SetRxFormat(MODEM_FORMAT_2, MODEM_SYNC_DEFAULT, 0); }

void modem_SetRxRecord(const ModemRxRecord& record) {
    self.rx = record;
    self.rxIsSet = true;
    dspCap_Register(DSP_CAP_MODEM_RECEIVER, modem_ConfigureRx);
}

void modem_SetTxFormat(uint32_t format, uint16_t wordA) {
    const bool ownHeader = format == 0 || format == MODEM_FORMAT_2;
    self.tx = {.header = ownHeader ? self.txHeader : HEADER,
               .value = 0,
               .count = 0,
               .words = {},
               .wordA = wordA,
               .format = static_cast<uint16_t>(format)};
    self.txIsSet = true;
    dspCap_Register(DSP_CAP_MODEM_TRANSMITTER, modem_ConfigureTx);
}

void modem_SetTxList(uint16_t value, uint32_t count, const uint16_t* words) {
    if (count > LIST_WORDS) {
        sysErr_Record(686, count, LIST_WORDS);
        count = LIST_WORDS;
    }
    if (words == nullptr) count = 0;
    self.tx.value = value;
    self.tx.count = static_cast<uint16_t>(count);
    std::copy_n(words, count, self.tx.words);
}

void modem_SetTxWordA(uint16_t value) { self.tx.wordA = value; }
void modem_SetTxHeader(uint16_t value) { self.txHeader = value; }
bool modem_TxFormatIsOne() { return self.tx.format == MODEM_FORMAT_1; }

void modem_ConfigureRx() {
    if (!self.rxIsSet) return;
    if (dspCap_IsActive(DSP_CAP_MODEM_RECEIVER)) {
        dsp_Cmd14(self.rx);
    } else {
        sysErr_Record(784);
    }
}

void modem_ConfigureTx() {
    if (!self.txIsSet) return;
    if (dspCap_IsActive(DSP_CAP_MODEM_TRANSMITTER)) {
        dsp_Cmd15(self.tx);
    } else {
        sysErr_Record(807);
    }
}

void modem_StartReceive() {
    if (self.session == SESSION_TRANSMIT) sysErr_Record(266, self.session);
    if (!dspCap_IsActive(DSP_CAP_MODEM_RECEIVER)) return;
    self.session = SESSION_RECEIVE;
    modem_ConfigureRx();
    audioRoute_ModemRxOn();
    audioRoute_SelectRxAudio();
    audioRoute_RefreshReceive();
}

void modem_StopReceive() {
    audioRoute_ModemRxOff();
    audioRoute_RefreshReceive();
    self.session = SESSION_NONE;
}

void modem_StartTransmit() {
    self.session = SESSION_TRANSMIT;
    modem_ConfigureTx();
    self.tx.value = 0;
    dsp_Cmd80(1);
    audioRoute_ModemTxPathOff();
    if (modem_TxFormatIsOne()) {
        audioRoute_ModemTxAltOn();
    } else {
        audioRoute_ModemTxOn();
    }
    audioRoute_SelectTxSource();
    audioRoute_RefreshTransmit();
    self.transmits = true;
}

void modem_EndTransmit() {
    if (!self.transmits) return;
    dsp_Cmd80(0);
    audioRoute_ModemTxPathOn();
    if (modem_TxFormatIsOne()) {
        audioRoute_ModemTxAltOff();
    } else {
        audioRoute_ModemTxOff();
    }
    audioRoute_TxMonitorOn();
    audioRoute_RefreshTransmit();
    self.transmits = false;
    self.session = SESSION_NONE;
}

bool modem_SendWords(uint16_t count, const uint16_t* words) {
    if (self.session != SESSION_TRANSMIT || count == 0) return false;
    for (uint16_t sent = 0; sent < count; sent += LIST_WORDS) {
        Be16 part[LIST_WORDS];
        const uint16_t length = std::min<uint16_t>(count - sent, LIST_WORDS);
        std::copy_n(words + sent, length, part);
        dsp_Cmd19(part, length);
    }
    return true;
}

void modem_SendCmd16() {
    if (self.session == SESSION_NONE) return;
    expectActive(DSP_CAP_MODEM_RECEIVER);
    dsp_Cmd16();
}
void modem_SendCmd17() {
    expectActive(DSP_CAP_MODEM_RECEIVER);
    dsp_Cmd17();
}
void modem_SendCmd18() {
    expectActive(DSP_CAP_MODEM_TRANSMITTER);
    dsp_Cmd18();
}

uint16_t modem_LineState() { return self.lineState; }
void modem_SetLineState(uint16_t value) { self.lineState = value; }
