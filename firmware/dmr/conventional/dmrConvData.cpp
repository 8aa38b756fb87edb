#include "dmr/conventional/dmrConvData.h"

#include <algorithm>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/channelParams.h"
#include "cp/scan/convScan.h"
#include "cp/task/cpTask.h"
#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvIp.h"
#include "dmr/conventional/dmrConvRequests.h"
#include "dmr/conventional/dmrConvServices.h"
#include "dmr/conventional/dmrConvVoice.h"
#include "dmr/mac/dmrMacRx.h"
#include "pers/messages/shortMessage.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "rf/receiver/rxLevel.h"
#include "settings/channels.h"

namespace {

enum ShortDataPort : uint8_t { PORT_TEXT, PORT_RAW };

// A short message is a frame of the analog data modem, whose two addresses stay behind.
constexpr size_t FRAME_KIND = 1, FRAME_ADDRESS = 5, FRAME_ADDRESS_DIGITS = 8, FRAME_DATA = 13;
constexpr size_t FRAME_LEFT_OUT = 12;
constexpr uint8_t FRAME_MARK = 's';
constexpr size_t LONGEST_SHORT_TEXT = 132;

// Of those who have waited until a call or somebody's data were over, not all are to begin at once.
// Two that do are lost, and nobody repeats what isn't confirmed.
constexpr uint32_t TURN_MS = 200, TURN_SPREAD_MS = 800, UNCONFIRMED_SPREAD_MS = 3000;
constexpr uint32_t LONGEST_WAIT_MS = 10'000;
// A packet that speech has covered may have come. Its receiver knows a repetition for so long, less
// the time that it takes.
constexpr uint32_t REPEATS_WITHIN_MS = DMR_PKT_REPEAT_MS - 2000;
// What hasn't begun can only be late.
constexpr uint32_t UNSENT_WITHIN_MS = 60'000;

void onTurn(TimeoutHolder*);

constinit struct {
    bool busy;
    uint8_t key;
    DmrConvTransmission transmission;  // its bytes are kept until it ends
    bool isSentOnce;
    bool waitsElsewhere;
    bool yieldsToCalls;
    bool isForHelp;
    bool awaitsTurn;
    bool isCovered;  // by the speech of others, before it began or amid it
    bool isAborted;  // perhaps before the channel was ready
    uint64_t waitEndMs;
    uint64_t strangersMs;  // since then they were heard whenever a message was to go out
    TimeoutHolder turn{.callback = onTurn};
    void (*receiveText)(const DmrShortText& text);
    void (*receiveRaw)(const DmrRawData& data);
} self{};

// --- Sending

std::optional<DmrConvTransmission> buildStatus(const DataSendBlock& request) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    DmrConvTransmission status{.kind = DMR_PDU_STATUS,
                               .destination = request.destination,
                               .params = {.statusValue = request.status, .lastOctetBits = 1}};
    if (request.group) status.flags |= DMR_DATA_GROUP;
    if (!request.group && config.statusAckRequested) status.flags |= DMR_DATA_CONFIRMED;
    if (request.group && request.destination == 0) status.destination = config.txDestination;
    if (status.destination == 0) return {};
    return status;
}

std::optional<DmrConvTransmission> buildShortData(const DataSendBlock& request) {
    if (request.messageSize <= FRAME_DATA) return {};
    uint32_t address = 0;
    const auto* digits = reinterpret_cast<const char*>(request.message + FRAME_ADDRESS);
    const bool isToAll = sdm_AddressOf({digits, FRAME_ADDRESS_DIGITS}) == SDM_ALL;
    if (!baseLib_ParseDecimal(&address, FRAME_ADDRESS_DIGITS, digits)) address = 0;
    address = dmrConv_ValidAddress(address);
    if (address == 0 && request.group) address = dmrConv_GetConfig().txDestination;
    if (address == 0 && isToAll) address = DMR_ALL_CALL;
    if (address == 0) return {};
    DmrConvTransmission data{
        .kind = DMR_PDU_RAW_NO_PORT,
        .destination = address,
        .pdu = baseLib_BufChainNewCopy(request.message + FRAME_LEFT_OUT,
                                       request.messageSize - FRAME_LEFT_OUT),
        .preambles = request.altPreamble ? DMR_PREAMBLES_ALT : DMR_PREAMBLES_USUAL,
        .params = {.lastOctetBits = 8}};
    data.pdu->data[0] = request.message[FRAME_KIND];
    if (request.group || address == DMR_ALL_CALL) {
        data.flags |= DMR_DATA_GROUP;
    } else if (request.confirmed) {
        data.flags |= DMR_DATA_CONFIRMED;
    }
    return data;
}

bool isDatagram(const DataSendBlock& request) {
    return (request.dataKind == DATA_DATAGRAM_A || request.dataKind == DATA_DATAGRAM_B) &&
           request.bytes;
}

std::optional<DmrConvTransmission> build(const DataSendBlock& request) {
    if (request.dataKind == DATA_STATUS) return buildStatus(request);
    return request.message ? buildShortData(request) : dmrConv_BuildDatagram(request);
}

TxRefusal failureOf(DmrJobResult result) {
    if (result == DMR_JOB_NO_ACCESS) return TX_FAILED_NO_REPEATER;
    if (result == DMR_JOB_PEER_FULL) return TX_REFUSED_BY_RECEIVER;
    return result == DMR_JOB_CHANNEL_BUSY ? TX_REFUSED_BUSY : TX_REFUSED_BY_DMR;
}

void dmrConv_OnDataDone(DmrJobResult result) {
    self.busy = false;
    baseLib_BufChainFreeAll(std::exchange(self.transmission.pdu, nullptr));
    if (result != DMR_JOB_DONE) {
        return osMsg_Send(TASK_ID_PERS, TxAborted{.key = self.key, .reasons = failureOf(result)});
    }
    if (const auto transmits = dmrConv_Client().transmits) transmits(cp_PowerLevelMatches());
    osMsg_Send(TASK_ID_PERS, TxEnded{.key = self.key});
}

void awaitTurn() {
    self.awaitsTurn = true;
    const bool isConfirmed = self.transmission.flags & DMR_DATA_CONFIRMED;
    const uint32_t spreadMs = isConfirmed ? TURN_SPREAD_MS : UNCONFIRMED_SPREAD_MS;
    baseLib_TimeoutArm(&self.turn, TURN_MS + baseLib_Random(spreadMs));
}

void awaitTurnAgain(uint32_t longestMs) {
    const uint64_t endMs = osClock_Milliseconds() + longestMs;
    const bool wasCovered = std::exchange(self.isCovered, true);
    self.waitEndMs = wasCovered ? std::min(self.waitEndMs, endMs) : endMs;
    awaitTurn();
}

// Where PTT waits for the end of analog speech, messages do, too.
bool areAnalogRadiosHeard() {
    return ctxParam_ChannelValue() == CHANNEL_BUSY_LOCKOUT_BUSY && chanStat_IsBusy() &&
           chanStat_BusyBySource() == BUSY_FREE;
}

// A scan would stand still meanwhile, and hear nobody elsewhere.
bool mayComeLater() {
    const bool keepsScan = convScan_IsNotIdle() && !dmrConv_HasCall();
    const bool isFree = dmrConv_IsFreeForUs() && !areAnalogRadiosHeard();
    return !self.isSentOnce && !self.isAborted && !keepsScan && !isFree;
}

void onSent(DmrJobResult result) {
    // Of datagrams receivers know a repetition, for some time. A status may be shown twice, as when
    // its user sends it again.
    const bool isDatagram = self.transmission.kind == DMR_PDU_IP;
    const bool isStatus =
        self.transmission.kind == DMR_PDU_STATUS && (self.transmission.flags & DMR_DATA_CONFIRMED);
    if ((isDatagram || isStatus) && result == DMR_JOB_CHANNEL_BUSY && mayComeLater()) {
        return awaitTurnAgain(isStatus ? UNSENT_WITHIN_MS : REPEATS_WITHIN_MS);
    }
    if (isDatagram && result == DMR_JOB_DONE) dmrConv_OnDatagramSent();
    dmrConv_OnDataDone(result);
}

// Of those who use another colour code only the carrier shows. One that stays isn't speech, and
// where the channel carries two conversations it may be that of colleagues.
bool areStrangersHeard() {
    const uint64_t nowMs = osClock_Milliseconds();
    const bool isCarrier =
        dmrConv_GetConfig().mode == DMR_MODE_DIRECT && rx_IsAtOpenLevel(ctxParam_RxFrequency());
    if (!isCarrier) self.strangersMs = 0;
    if (isCarrier && self.strangersMs == 0) self.strangersMs = nowMs;
    return isCarrier && dmrConv_Activity() == DMR_ACTIVITY_IDLE &&
           nowMs - self.strangersMs < LONGEST_WAIT_MS;
}

// The speech of others isn't over soon: only what has its turn behind them waits for its end.
bool mustWait(bool hasWaited) {
    if (self.transmission.force || osClock_Milliseconds() > self.waitEndMs) return false;
    // Whoever has covered it may be answered, until his call is over.
    if (self.isCovered && dmrConv_Activity() != DMR_ACTIVITY_IDLE) return true;
    if (dmrConv_IsFreeForUs()) {
        // Somebody's call for help may follow his position.
        return dmrConv_WasJustFreed() ||
               (!self.isSentOnce && !self.isCovered && areStrangersHeard());
    }
    const bool isHang = dmrConv_Activity() == DMR_ACTIVITY_OTHERS_HANG;
    return hasWaited || isHang || !dmrConv_VoiceActivity();
}

BufChainElement* copyOf(const BufChainElement* chain) {
    BufChainElement* copy = nullptr;
    for (; chain; chain = chain->next) {
        BufChainElement* piece = baseLib_BufChainNewCopy(chain->data, chain->length);
        copy = copy ? baseLib_BufChainConcat(copy, piece) : piece;
    }
    return copy;
}

bool transmit() {
    if (!self.isForHelp && areAnalogRadiosHeard()) return false;
    DmrConvTransmission transmission = self.transmission;
    transmission.pdu = copyOf(transmission.pdu);
    return dmrConv_Transmit(transmission);
}

void onChannelReady(bool ready) {
    const bool hasWaited = std::exchange(self.awaitsTurn, false);
    if (self.isForHelp) self.transmission.force = dmrConv_IsPause();
    self.transmission.done = onSent;
    const bool isCallFirst = self.yieldsToCalls && dmrConv_HasCall();
    if (!ready || self.isAborted || isCallFirst) {
        dmrConv_OnDataDone(DMR_JOB_CHANNEL_BUSY);
    } else if (mustWait(hasWaited)) {
        if (self.waitsElsewhere || self.isForHelp) return dmrConv_OnDataDone(DMR_JOB_CHANNEL_BUSY);
        awaitTurn();
    } else if (!transmit()) {
        // Somebody talks, or has begun to as it was asked for.
        if (mayComeLater()) return awaitTurnAgain(UNSENT_WITHIN_MS);
        dmrConv_OnDataDone(DMR_JOB_CHANNEL_BUSY);
    }
}

// Meanwhile the user may have begun to talk, or to ask for something.
void onTurn(TimeoutHolder*) {
    if (self.isCovered && osClock_Milliseconds() > self.waitEndMs) return onChannelReady(false);
    if (dmrConv_VoiceActive() || dmrConv_ServiceBusy()) return awaitTurn();
    onChannelReady(true);
}

// --- Receiving

// Some radios send what is for all as if it were for one.
bool isToGroup(const DmrReceivedPdu& pdu) {
    return (pdu.flags & DMR_DATA_GROUP) || pdu.destination == DMR_ALL_CALL;
}

DmrShortText frameOf(const DmrReceivedPdu& pdu) {
    constexpr size_t SIZE_WORD = 2;
    const std::span<const uint8_t> octets = pdu.octets;
    DmrShortText text{pdu.source, pdu.destination, isToGroup(pdu), dmrConv_GetConfig().channel};
    const auto size = static_cast<uint8_t>(octets.size() + FRAME_LEFT_OUT);
    text.size = size;
    text.frame[0] = FRAME_MARK;
    text.frame[FRAME_KIND] = octets[0];
    text.frame[SIZE_WORD] = size;
    std::ranges::copy(octets.subspan(1), &text.frame[FRAME_DATA]);
    return text;
}

bool takeText(const DmrReceivedPdu& pdu) {
    const size_t size = pdu.octets.size();
    if (!self.receiveText || !dmrConv_IsDataForThisRadio(pdu)) return true;
    if (size < 2 || size > LONGEST_SHORT_TEXT) {
        sysErr_Record(size < 2 ? 412 : 417, size);
        return true;
    }
    const bool hasRoom = dmrMacRx_HasRoom(pdu.kind, size);
    self.receiveText(frameOf(pdu));
    return hasRoom;
}

void takeRawData(const DmrReceivedPdu& pdu) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    const bool group = pdu.flags & DMR_DATA_GROUP;
    if (!self.receiveRaw || pdu.destination != (group ? config.txDestination : config.ownAddress)) {
        return;
    }
    auto* octets = static_cast<uint8_t*>(osHeap_Alloc(pdu.octets.size()));
    std::ranges::copy(pdu.octets, octets);
    self.receiveRaw(
        {pdu.source, pdu.destination, group, octets, static_cast<uint16_t>(pdu.octets.size())});
}

bool dmrConv_OnShortData(const DmrReceivedPdu& pdu) {
    if (pdu.source == dmrConv_GetConfig().ownAddress) return true;
    if (pdu.params.destinationPort == PORT_RAW) takeRawData(pdu);
    return pdu.params.destinationPort != PORT_TEXT || takeText(pdu);
}

bool dmrConv_OnStatus(const DmrReceivedPdu& pdu) {
    if (radioSvc_IsStunnedOrKilled() || pdu.source == dmrConv_GetConfig().ownAddress) return true;
    const bool isWanted = dmrConv_IsDataForThisRadio(pdu);
    dmrConv_SetActivity(isWanted ? DMR_ACTIVITY_OURS : DMR_ACTIVITY_OTHERS, DMR_KIND_SIGNALLING);
    if (!isWanted) return true;
    const bool hasRoom = dmrMacRx_HasRoom(DMR_PDU_STATUS, pdu.params.statusValue);
    dmrConv_TellEvent({.source = pdu.source,
                       .target = pdu.destination,
                       .group = isToGroup(pdu),
                       .type = DMR_SERVICE_SEND_STATUS,
                       .value = pdu.params.statusValue});
    return hasRoom;
}

// The radio's own packet may come back from a repeater while it waits for the answer.
void dmrConv_OnDataActivity(const DmrDataActivity& data) {
    if (data.kind == DMR_PDU_NOT_SUPPORTED) return;
    const bool isOwn = data.source == dmrConv_GetConfig().ownAddress;
    const bool isToAll = data.group || data.destination == DMR_ALL_CALL;
    const bool isOurs = isOwn || dmrConv_IsForThisRadio(data.destination, isToAll);
    const DmrConvActivity running = isOurs ? DMR_ACTIVITY_OURS : DMR_ACTIVITY_OTHERS;
    const DmrConvActivity ended = isOurs ? DMR_ACTIVITY_OUR_HANG : DMR_ACTIVITY_OTHERS_HANG;
    // A packet with gaps is given up when the channel has long been silent.
    if (data.ended && dmrConv_Activity() == DMR_ACTIVITY_IDLE) return;
    if (isOurs && !isOwn && !data.ended) convScan_OnMessage();
    dmrConv_SetActivity(data.ended ? ended : running, DMR_KIND_DATA, isOwn);
}

void receiveStatuses(bool on) {
    if (!dmrConv_IsRunning()) return;
    if (on && dmrConv_GetConfig().statusReceiveEnabled && !radioSvc_IsStunnedOrKilled()) {
        dmrMacRx_Register(DMR_PDU_STATUS, dmrConv_OnStatus);
    } else {
        dmrMacRx_Unregister(DMR_PDU_STATUS);
    }
}

void abortCovered() {
    if (self.awaitsTurn && self.isCovered) dmrConv_DataAbort();
}

void setTextReceiver(void (*receive)(const DmrShortText& text)) { self.receiveText = receive; }
void setRawReceiver(void (*receive)(const DmrRawData& data)) { self.receiveRaw = receive; }

}  // namespace

void dmrConv_DataStart() {
    dmrMacRx_SetSecond(dmrConv_OnDataActivity);
    dmrMacRx_Register(DMR_PDU_RAW_NO_PORT, dmrConv_OnShortData);
    dmrMacRx_Register(DMR_PDU_RAW_DATA, dmrConv_OnShortData);
    if (dmrConv_GetConfig().ipEnabled) dmrConv_EnableDatagramReceive();
    receiveStatuses(true);
}

void dmrConv_DataAbort() {
    baseLib_TimeoutCancel(&self.turn);
    self.isAborted = true;
    if (self.awaitsTurn || dmrConv_StopAwaitingChannel(onChannelReady)) {
        onChannelReady(false);
    } else if (self.busy) {
        dmrConv_MakeWay();
    }
}

void dmrConv_DataStop() {
    dmrConv_DataAbort();
    dmrMacRx_ClearSecond();
    for (DmrPduKind kind : {DMR_PDU_RAW_NO_PORT, DMR_PDU_RAW_DATA, DMR_PDU_STATUS}) {
        dmrMacRx_Unregister(kind);
    }
    dmrConv_DisableDatagramReceive();
}

void dmrConv_DataRequest(const TxDataRequest& request) {
    const DataSendBlock& block = request.block;
    const bool isBusy = self.busy || dmrConv_ServiceBusy() || !dmrConv_IsRunning();
    if (isBusy || (block.dataKind != DATA_STATUS && !block.message && !isDatagram(block))) {
        const TxRefusal reason = isBusy ? TX_REFUSED_BUSY : TX_REFUSED_BY_DMR;
        return osMsg_Send(TASK_ID_PERS, TxRefused{.key = request.key, .reasons = reason});
    }
    self.busy = true;
    self.isAborted = self.isCovered = false;
    self.isSentOnce = block.isSentOnce;
    self.waitsElsewhere = block.waitsElsewhere;
    self.yieldsToCalls = block.yieldsToCalls;
    self.isForHelp = block.isForHelp;
    self.waitEndMs = osClock_Milliseconds() + LONGEST_WAIT_MS;
    self.key = request.key;
    osMsg_Send(TASK_ID_PERS, TxAccepted{.key = request.key});
    const std::optional<DmrConvTransmission> transmission = build(block);
    if (!transmission) return dmrConv_OnDataDone(DMR_JOB_FAILED);
    self.transmission = *transmission;
    dmrConv_WhenChannelReady(onChannelReady);
}
bool dmrConv_IsDataForThisRadio(const DmrReceivedPdu& pdu) {
    return dmrConv_IsForThisRadio(pdu.destination, isToGroup(pdu));
}
bool dmrConv_DataBusy() { return self.busy && !self.awaitsTurn; }
bool dmrConv_DataWaits() { return self.awaitsTurn; }

void dmrConv_PostAbortData() { osMsg_PostCall(TASK_ID_CP, dmrConv_DataAbort); }
void dmrConv_PostAbortCoveredData() { osMsg_PostCall(TASK_ID_CP, abortCovered); }
void dmrConv_EnableStatusReceive() { osMsg_Call<receiveStatuses>(TASK_ID_CP, true); }
void dmrConv_DisableStatusReceive() { osMsg_Call<receiveStatuses>(TASK_ID_CP, false); }
void dmrConv_SetTextReceiver(void (*receive)(const DmrShortText& text)) {
    osMsg_Call<setTextReceiver>(TASK_ID_CP, receive);
}
void dmrConv_SetRawDataReceiver(void (*receive)(const DmrRawData& data)) {
    osMsg_Call<setRawReceiver>(TASK_ID_CP, receive);
}

void dmrConv_SetRoomQueries(const DmrRoomQueries& queries) {
    dmrMacRx_SetServiceValue(DMR_PDU_RAW_NO_PORT, queries.forFramedText);
    dmrMacRx_SetServiceValue(DMR_PDU_STATUS, queries.forStatus);
    dmrMacRx_SetServiceValue(DMR_PDU_IP, queries.forDatagramText);
}
