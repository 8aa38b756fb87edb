#include "cp/signalling/convData.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/convChan.h"
#include "cp/signalling/mdc1200.h"
#include "cp/signalling/modemClient.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/ctcssDcs.h"
#include "hal/dsp/modem.h"
#include "hal/serial/device.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osTimer.h"
#include "settings/board.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"
#include "trunking/codewords/mptCodeword.h"

namespace {

constexpr size_t BUFFER_WORDS = 300;
constexpr size_t FRAME_OVERHEAD_WORDS = 4;  // preamble, sync, length and check
constexpr size_t FIRST_FRAME_BYTES = 16;    // of a port's stream
constexpr uint16_t WORD_BITS = 16;
constexpr uint32_t WORD_MS = 14;
constexpr uint32_t RX_HOLD_MS = 35;
constexpr uint32_t RX_OVER_MS = 150;  // for the carrier to end, too, which has a tail with a tone

enum LinkState : uint8_t {
    LINK_IDLE,
    LINK_SEARCHES,  // for a sync word
    LINK_HAS_SYNC,
    LINK_RECEIVES,
    LINK_SENDS_PORT,  // and reads the next frame there
    LINK_PORT_EMPTY,
    LINK_SENDS_REQUEST,
};

constinit struct {
    LinkState state;
    bool configured;
    bool enabled;
    DeviceObject* device;
    ChannelDataOptions mdc;

    uint16_t sync = 0x3B28;
    uint16_t headerSync;
    uint16_t level;
    uint32_t format;
    DataAddress own;
    bool sendsHeader;
    bool takesHeader;

    uint16_t words[BUFFER_WORDS];
    size_t count;
    size_t sent;
    uint8_t slot = REQUESTER_NONE;  // until the transmission has had its last answer
    bool takesPort;
    SoftTimer* watchdog;

    bool checksTone = true;
    bool mutes;
    uint16_t word;
    MptWordBuffer wordBuffer;
    DataReceived frame;
    uint16_t remaining;
    bool arrives;  // a message, whose next frame may follow at once
    SoftTimer* holdTimer;
    TimeoutHolder over;
} self{};

void startTimer(SoftTimer** timer, uint16_t event, uint32_t ms) {
    if (!*timer) *timer = osTimer_CreateEvent(event);
    osTimer_Start(*timer, ms);
}

bool isSending() { return self.state >= LINK_SENDS_PORT; }

void convData_UpdateIdleState() {
    if (self.state == LINK_RECEIVES && self.over.callback) {
        baseLib_TimeoutArm(&self.over, RX_OVER_MS);
    }
    const bool searches = (self.enabled && self.configured) || self.mdc.listens;
    self.state = searches ? LINK_SEARCHES : LINK_IDLE;
}

// --- Frames to send

void append(uint16_t word) {
    if (self.count < BUFFER_WORDS) {
        self.words[self.count++] = word;
    } else {
        sysErr_Record(367);
    }
}

// From the sync word on.
void appendFrame(uint16_t sync, std::span<const uint8_t> bytes, uint8_t fill, bool withChecksum) {
    append(sync);
    const size_t checked = self.count;
    append(static_cast<uint16_t>(bytes.size()));
    for (size_t at = 0; at < bytes.size(); at += 2) {
        const uint8_t low = at + 1 < bytes.size() ? bytes[at + 1] : fill;
        append(static_cast<uint16_t>(bytes[at] << 8 | low));
    }
    append(withChecksum ? mpt_ComputeCodewordChecksum(self.words + checked, self.count - checked)
                        : 0);
}

// Each frame after the first begins with the message's first word, its lowest bit set.
void appendMessage(std::span<const uint8_t> message) {
    uint8_t bytes[DATA_FRAME_BYTES];
    size_t head = 0;
    while (!message.empty()) {
        const size_t count = std::min(message.size(), sizeof bytes - head);
        std::copy_n(message.begin(), count, bytes + head);
        appendFrame(self.sync, {bytes, head + count}, MODEM_FILL, true);
        message = message.subspan(count);
        bytes[1] |= 1;
        head = sizeof(uint16_t);
    }
}

void convData_BuildFrame(const DataSendBlock& block) {
    constexpr size_t MOST_BYTES = 2 * (BUFFER_WORDS - FRAME_OVERHEAD_WORDS);
    if (block.message && self.sendsHeader && !block.portFollows) {
        append(MODEM_PREAMBLE);
        const auto* own = reinterpret_cast<const uint8_t*>(self.own.data());
        appendFrame(self.headerSync, {own, self.own.size()}, 0, true);
    }
    append(MODEM_PREAMBLE);
    if (block.message) return appendMessage({block.message, block.messageSize});
    if (block.size > MOST_BYTES) sysErr_Record(1288, block.size);
    appendFrame(self.sync, {block.bytes, std::min<size_t>(block.size, MOST_BYTES)}, MODEM_FILL,
                block.withChecksum);
}

// The port's bytes go without a check word.
void convData_ReadFrame(size_t most) {
    self.count = self.sent = 0;
    const size_t waiting = self.device ? std::min<size_t>(dev_RxAvailable(self.device), most) : 0;
    if (waiting == 0) return;
    uint8_t bytes[DATA_FRAME_BYTES];
    const size_t count = dev_Read(self.device, bytes, static_cast<uint32_t>(waiting));
    if (count != waiting) sysErr_Record(1406, count, waiting);
    append(MODEM_PREAMBLE);
    appendFrame(self.sync, {bytes, count}, 0, false);
    append(0);
}

// --- Transmission

std::span<const uint16_t> convData_FetchWords() {
    const size_t count = std::min(self.count - self.sent, MODEM_WORDS_AT_ONCE);
    return {self.words + std::exchange(self.sent, self.sent + count), count};
}

void watch(size_t words) {
    startTimer(&self.watchdog, CP_MSG_DATA_TX_WATCHDOG, static_cast<uint32_t>(WORD_MS * words));
}

void finishSending() {
    if (self.watchdog) osTimer_Stop(self.watchdog);
    convData_UpdateIdleState();
    osMsg_SendEvent(TASK_ID_PERS, CP_DATA_SENT);
}

void convData_EndTransmission() {
    finishSending();
    cp_ApplyTransmitReason(TRANSMIT_MODEM_WORDS, false);
}

void onWatchdog() {
    if (isSending() && !osTimer_IsRunning(self.watchdog) && self.sent != 0) {
        convData_EndTransmission();
    }
}

void convData_OnTxStart() {
    if (!isSending()) return;
    if (self.count == 0) return convData_EndTransmission();
    const auto words = convData_FetchWords();
    cp_StartLinkWords(words);
    watch(words.size() + MODEM_WORDS_AT_ONCE);
}

void convData_OnNeedWords() {
    if (!isSending()) return;
    if (self.state == LINK_SENDS_PORT && self.sent == self.count) {
        const size_t sent = self.sent;
        convData_ReadFrame(DATA_FRAME_BYTES);
        if (self.count == 0) {
            self.count = self.sent = sent;
            self.state = LINK_PORT_EMPTY;
        }
    }
    const auto words = convData_FetchWords();
    if (words.empty()) return;
    modem_SendWords(static_cast<uint16_t>(words.size()), words.data());
    watch(words.size() + 2 * MODEM_WORDS_AT_ONCE);
}

void convData_OnBurstDone() {
    if (self.state != LINK_PORT_EMPTY) return;
    self.state = LINK_SENDS_PORT;
    convData_OnNeedWords();
    if (self.state == LINK_PORT_EMPTY) convData_EndTransmission();
}

void onLastAnswer() {
    self.slot = REQUESTER_NONE;
    if (isSending()) finishSending();
}

constexpr TransmitRequesterOps requesterOps{
    .refused =
        [](const TransmitRequest& request, uint8_t key, uint32_t reasons) {
            if (self.takesPort && self.device) dev_FlushRx(self.device);
            onLastAnswer();
            cp_PersRequesterOps.refused(request, key, reasons);
        },
    .accepted = [](const TransmitRequest& request,
                   uint8_t key) { cp_PersRequesterOps.accepted(request, key); },
    .ended =
        [](const TransmitRequest& request, uint8_t key) {
            onLastAnswer();
            cp_PersRequesterOps.ended(request, key);
        },
    .aborted =
        [](uint8_t key) {
            onLastAnswer();
            cp_PersRequesterOps.aborted(key);
        },
};

// --- Reception

void holdAudio() {
    if (!self.mutes) return;
    busyHold_SetInhibit();
    startTimer(&self.holdTimer, CP_MSG_DATA_RX_HOLD, RX_HOLD_MS);
}
void releaseAudio() {
    if (self.mutes || self.mdc.mutes) busyHold_ClearInhibit();
}

bool isFrameStart(uint16_t word) {
    const bool isSync = word == self.sync || (self.takesHeader && word == self.headerSync);
    return isSync && (!self.checksTone || subSig_SquelchOpen());
}

void searchOn(uint16_t word) {
    convData_UpdateIdleState();
    mpt_InvokeClientHookB(word);
}

void onLength(uint16_t length) {
    if (length > DATA_FRAME_BYTES) return searchOn(length);
    self.frame.words[self.frame.count++] = length;
    self.remaining = static_cast<uint16_t>((length + 1) / 2 + 1);
    self.state = LINK_RECEIVES;
    self.arrives = true;
    osMsg_SendEvent(TASK_ID_PERS, CP_DATA_ARRIVES);
    baseLib_TimeoutDisable(&self.over);
    holdAudio();
}

void onMessageOver(TimeoutHolder*) {
    self.arrives = false;
    osMsg_SendEvent(TASK_ID_PERS, CP_DATA_OVER);
}

void onFrameWord(uint16_t word) {
    holdAudio();
    self.frame.words[self.frame.count++] = word;
    if (--self.remaining != 0) return;
    searchOn(word);
    self.frame.channel = convChan_CurrentFreqRecord();
    osMsg_Send(TASK_ID_PERS, self.frame);
}

void onMdcWord(uint16_t word) {
    const bool isFirst = self.state != LINK_HAS_SYNC;
    self.state = mdc_OnRxEvent(isFirst, word) ? LINK_HAS_SYNC : LINK_SEARCHES;
}

void convData_OnRxWord(const MptWordBuffer& buffer) {
    const uint16_t word = buffer.words[0];
    if (isSending()) return;
    if (mpt_GetCallbackOwner() == MPT_CLIENT_MDC) return onMdcWord(word);
    if (self.state == LINK_HAS_SYNC) return onLength(word);
    if (self.state == LINK_RECEIVES) return onFrameWord(word);
    if (self.state != LINK_SEARCHES || !isFrameStart(word)) return mpt_InvokeClientHookB(word);
    self.frame = {.words = {word}, .count = 1};
    self.state = LINK_HAS_SYNC;
}

void convData_OnHoldEnd() {
    if (!isSending()) convData_UpdateIdleState();
    releaseAudio();
}

// --- The modem

bool isModemBorrowed() {
    const MptClient owner = mpt_GetCallbackOwner();
    if (owner == MPT_CLIENT_LINK_PORT || owner == MPT_CLIENT_TEST) return true;
    return owner == MPT_CLIENT_MDC && !cp_IsPathFree(PATH_SIGNALLING);
}

void takeModem(MptClient owner) {
    if (mpt_GetCallbackOwner() == owner) return;
    mpt_ReleaseCallbackSet(mpt_GetCallbackOwner());
    self.wordBuffer = {.length = 0, .capacity = 1, .words = &self.word};
    cp_RegisterLinkClient({.sendNext = convData_OnNeedWords,
                           .allSent = convData_OnBurstDone,
                           .received = convData_OnRxWord,
                           .buffer = &self.wordBuffer,
                           .sendFirst = convData_OnTxStart,
                           .startListening = convData_OnReset,
                           .stopListening = convData_OnHoldEnd},
                          owner);
}

void convData_ClaimModem() {
    takeModem(MPT_CLIENT_CONVENTIONAL);
    modem_SetLineState(self.sync);
    modem_SetTxHeader(self.level);
    modem_SetTxFormat(self.format, WORD_BITS);
    modem_SetRxFormat(self.format, self.sync, self.takesHeader ? self.headerSync : 0);
}

void convData_ClaimAlt() {
    takeModem(MPT_CLIENT_MDC);
    modem_SetLineState(MODEM_SYNC_DEFAULT);
    modem_SetRxFormatDefault();
}

void convData_LoadConfig() {
    self.level = cp_ReadModemLevel();
    self.sync = static_cast<uint16_t>(paramDb_ReadField(toneLevels_dataSync));
    self.headerSync = static_cast<uint16_t>(paramDb_ReadField(toneLevels_headerSync));
}

// --- Messages

void convData_OnSendRequest(const TxDataRequest& request) {
    const DataSendBlock& block = request.block;
    const auto refuse = [&](uint32_t reasons) {
        osMsg_Send(TASK_ID_PERS, TxRefused{.key = request.key, .reasons = reasons});
    };
    if (block.dataKind != DATA_FRAME) return refuse(TX_REFUSED_NO_SIGNALLING);
    if (self.slot != REQUESTER_NONE || isModemBorrowed() || !cp_IsPathFree(PATH_SIGNALLING)) {
        return refuse(TX_REFUSED_SENDER_BUSY);
    }
    convData_UpdateIdleState();
    const bool bringsBytes = block.message || block.size != 0;
    if (!self.configured) sysErr_Record(bringsBytes ? 1082 : 1016);
    self.count = self.sent = 0;
    if (bringsBytes) {
        convData_BuildFrame(block);
    } else {
        convData_ReadFrame(FIRST_FRAME_BYTES);
    }
    self.takesPort = !bringsBytes || (block.portFollows && !block.message);
    self.state = self.takesPort ? LINK_SENDS_PORT : LINK_SENDS_REQUEST;
    convData_ClaimModem();
    self.slot = cp_AllocRequesterSlot(request.key, &requesterOps);
    cp_RequestTransmit({.txKind = static_cast<TransmitKind>(request.txKind),
                        .slot = self.slot,
                        .path = PATH_SIGNALLING,
                        .reason = TRANSMIT_MODEM_WORDS,
                        .startDelayMs = block.leadMs,
                        .holdMs = block.tailMs,
                        .emergency = (request.flags & TX_REQUEST_EMERGENCY) != 0,
                        .waitsElsewhere = block.waitsElsewhere});
}

void convData_OnConfigure(const DataPort& message) {
    if (!std::exchange(self.configured, true)) {
        convData_LoadConfig();
        baseLib_TimeoutInit(&self.over, onMessageOver);
    }
    self.device = message.device;
    self.enabled = true;
    if (self.state <= LINK_SEARCHES) convData_OnReset();
}

void convData_OnStop(const TaskEvent& message) {
    self.enabled = message.value != 0;
    if (isSending()) return cp_CancelTransmitBySlot(self.slot);
    if (self.enabled && convData_IsReceiving()) return;
    convData_OnReset();
    if (self.state != LINK_IDLE || mpt_GetCallbackOwner() != MPT_CLIENT_CONVENTIONAL) return;
    modem_StopReceive();
    mpt_ReleaseCallbackSet(MPT_CLIENT_CONVENTIONAL);
}

void onHeaderOptions(const DataHeaderOptions& options) {
    self.sendsHeader = options.withHeader;
    self.takesHeader = options.secondSync;
}

void setOwnAddress(DataAddress own) {
    convData_LoadConfig();
    self.own = own;
}

constexpr MsgRow messages[] = {
    on<CP_MSG_DATA_RX_HOLD, releaseAudio>,
    on<CP_MSG_DATA_TX_WATCHDOG, onWatchdog>,
    on<TxDataRequest::ID, convData_OnSendRequest>,
    on<CP_MSG_DATA_STOP, convData_OnStop>,
    on<CP_MSG_DATA_MODE, [] {}>,
    on<DataPort::ID, convData_OnConfigure>,
    on<DataHeaderOptions::ID, onHeaderOptions>,
    on<CP_MSG_DATA_RX_CHECK_ON, [] { self.checksTone = true; }>,
    on<CP_MSG_DATA_RX_CHECK_OFF, [] { self.checksTone = false; }>,
    on<CP_MSG_DATA_RX_HOLD_ON, [] { self.mutes = true; }>,
    on<CP_MSG_DATA_RX_HOLD_OFF, [] { self.mutes = false; }>,
    on<ModemRoute::ID, [](const ModemRoute& to) { modem_SetTxFormat(to.route, WORD_BITS); }>,
};

}  // namespace

void convData_OnChannelKind(const ChannelDataOptions& options, SignallingMode mode) {
    self.mdc = options;
    self.mdc.listens = options.listens && mode == SIGNALLING_MODE_MDC1200;
    mpt_ReleaseCallbackSet(MPT_CLIENT_CONVENTIONAL);
    if (!self.mdc.listens) mpt_ReleaseCallbackSet(MPT_CLIENT_MDC);
    convData_UpdateIdleState();
}

void convData_ApplyChannelOption() {
    self.format = paramDb_ReadField(ports_headerKind) == 2 ? uint32_t{MODEM_FORMAT_1} : 0;
    convData_OnReset();
}

bool convData_MutesMdc() { return self.mdc.mutes; }
bool convData_IsReceiving() { return self.state == LINK_HAS_SYNC || self.arrives; }

void convData_OnReset() {
    if (isSending()) return;
    convData_UpdateIdleState();
    if (self.state == LINK_IDLE || isModemBorrowed() || convSig_Mode() == SIGNALLING_MODE_DMR) {
        return;
    }
    if (self.mdc.listens) {
        convData_ClaimAlt();
    } else {
        convData_ClaimModem();
    }
}

void convData_PrepareModem() {
    constexpr uint16_t UNCALIBRATED_SYNC = 0x3B28;
    const bool isCalibrated = paramDb_IsLoaded(0);
    if (isCalibrated) convData_LoadConfig();
    modem_SetLineState(isCalibrated ? self.sync : UNCALIBRATED_SYNC);
    modem_SetTxHeader(cp_ReadModemLevel());
}
uint32_t convData_Format() { return self.format; }

void convData_PostHeaderWords(const DataAddress& own) {
    osMsg_Call<setOwnAddress>(TASK_ID_CP, own);
}
uint16_t convData_Sync() { return self.sync; }
uint16_t convData_HeaderSync() { return self.headerSync; }

bool convData_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
