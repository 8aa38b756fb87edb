#include "dmr/data/dmrShortData.h"

#include <algorithm>
#include <utility>

#include "dmr/calls/dmrCallListeners.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/conventional/dmrAccess.h"
#include "dmr/data/dmrPkt.h"
#include "dmr/formats/dmrTrace.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/system/terminalEvents.h"

namespace {

constexpr DmrPduKind kindsOfForms[] = {DMR_PDU_SHORT_DATA, DMR_PDU_DEFINED_DATA, DMR_PDU_STATUS,
                                       DMR_PDU_IP};

constinit struct {
    bool started;
    bool channelBusy;  // with another radio's packet
    bool busy;
    TerminalDataRequest request;  // has its data until the MAC takes them
    uint16_t job;
} self{};

void dmrSd_Report(DmrSdForm form, DmrSdResult result) {
    if (form != DMR_SD_IP_PACKET)
        callMgr_PostTerminalDataResult(static_cast<TerminalDataResult>(result));
    dmrCall_CallDataCallback(result);
}

void finish(DmrSdResult result) {
    self.busy = false;
    self.job = 0;
    osHeap_Free(std::exchange(self.request.data, nullptr));
    dmrSd_Report(static_cast<DmrSdForm>(self.request.form), result);
}

void giveUp(DmrCancelReason reason, DmrSdResult result) {
    if (self.job != 0) {
        dmrMac_CancelData(self.job, reason);
    } else {
        dmrAccess_Cancel();
    }
    finish(result);
}

void onLinkResult(uint16_t job, DmrJobResult result) {
    if (!self.busy || job != self.job) return;
    switch (static_cast<uint32_t>(result)) {
        case DMR_JOB_DONE:
            return finish(DMR_SD_SENT);
        case DMR_JOB_NO_RESPONSE:
            return finish(DMR_SD_NOT_CONFIRMED);
        case DMR_JOB_CANCELLED:
            return finish(DMR_SD_CANCELLED);
        case DMR_JOB_WITHDRAWN:
            return finish(DMR_SD_WITHDRAWN);
    }
    finish(DMR_SD_FAILED);
}

void onJobDone(const DmrJobEnd& end) {
    dmrProc_Submit<onLinkResult>(DMR_PROC_DATA_SENT, end.channelWord, end.id, end.result);
}

uint8_t flagsOf(const TerminalDataRequest& request) {
    constexpr uint8_t rates[] = {DMR_DATA_RATE_1_2, DMR_DATA_RATE_3_4, 0, DMR_DATA_RATE_1_2};
    uint8_t flags = rates[request.sizeClass & DMR_SD_RATE];
    if (request.toGroup) flags |= DMR_DATA_GROUP;
    if (request.sizeClass & DMR_SD_CONFIRMED) flags |= DMR_DATA_CONFIRMED;
    if (request.sizeClass & DMR_SD_COMPRESSED) flags |= DMR_DATA_COMPRESSED;
    return flags;
}

uint8_t optionsOf(uint8_t flags) {
    uint8_t options = flags & DMR_DATA_RATE_3_4 ? DMR_SD_RATE_3_4 : DMR_SD_RATE_1;
    if (flags & DMR_DATA_RATE_1_2) options = DMR_SD_RATE_1_2;
    if (flags & DMR_DATA_CONFIRMED) options |= DMR_SD_CONFIRMED;
    if (flags & DMR_DATA_COMPRESSED) options |= DMR_SD_COMPRESSED;
    return options;
}

void transmit() {
    TerminalDataRequest& request = self.request;
    const TerminalAddressForm& header = request.addressForm;
    DmrSendRequest job{.channelWord = hunt_GetCurrentChannel(),
                       .kind = kindsOfForms[request.form],
                       .flags = flagsOf(request),
                       .destination = request.address.value,
                       .params = {.sourcePort = header.fieldA,
                                  .destinationPort = header.fieldB,
                                  .ddFormat = header.value6,
                                  .statusValue = header.value16,
                                  .lastOctetBits = header.count},
                       .done = onJobDone};
    if (request.data && request.dataLength != 0) {
        dmr_CsbkTraceName(job.kind, job.channelWord, {request.data, request.dataLength},
                          DMR_TRACE_SENT);
        job.payload = baseLib_BufChainNewRef(std::exchange(request.data, nullptr),
                                             request.dataLength, BUF_OWNED);
    }
    self.job = dmrMac_SendData(job);
    if (self.job == 0) finish(DMR_SD_FAILED);
}

void onAccess(DmrJobResult result) {
    if (result == DMR_JOB_DONE) return transmit();
    finish(result == DMR_JOB_NO_RESPONSE ? DMR_SD_NOT_CONFIRMED : DMR_SD_FAILED);
}

void dmrSd_OnDataActivity(const DmrDataActivity& activity) {
    self.channelBusy = !activity.ended && activity.source != dmrCall_OwnUnit();
    const bool isKnown = activity.kind != DMR_PDU_NOT_SUPPORTED;
    if (self.busy && self.channelBusy && isKnown) giveUp(DMR_CANCEL_CHANNEL_BUSY, DMR_SD_FAILED);
}

DmrSdResult check(const TerminalDataRequest& request) {
    if (request.form >= std::size(kindsOfForms)) {
        sysErr_Record(203, request.form);
        return DMR_SD_FAILED;
    }
    if (request.form != DMR_SD_STATUS && (!request.data || request.dataLength == 0)) {
        sysErr_Record(125, request.form);
        return DMR_SD_NOTHING_TO_SEND;
    }
    return !self.started || self.busy || self.channelBusy ? DMR_SD_FAILED : DMR_SD_SENT;
}

}  // namespace

void dmrSd_Start() {
    dmrMacRx_SetSecond(dmrSd_OnDataActivity);
    self.started = true;
    self.channelBusy = false;
}

void dmrSd_Stop() {
    dmrMacRx_ClearSecond();
    self.started = self.channelBusy = false;
    if (self.busy) giveUp(DMR_CANCEL_CHANNEL_STOPS, DMR_SD_CANCELLED);
}

void dmrSd_Refuse(const TerminalDataRequest& request, DmrSdResult refusal) {
    osHeap_Free(request.data);
    dmrSd_Report(static_cast<DmrSdForm>(request.form), refusal);
}

void dmrSd_SendRequest(const TerminalDataRequest& request) {
    const DmrSdResult refusal = check(request);
    if (refusal != DMR_SD_SENT) return dmrSd_Refuse(request, refusal);
    self.request = request;
    self.busy = true;
    if (!dmrAccess_IsEnabled()) return transmit();
    dmrAccess_StartPreamble(hunt_GetCurrentChannel(), request.toGroup, request.address.value,
                            onAccess);
}

bool dmrSd_OnSlotReceive(const DmrReceivedPdu& pdu) {
    const bool toGroup = pdu.flags & DMR_DATA_GROUP;
    const uint8_t match = dmrMsg_FilterAddress({.address = pdu.destination, .isDestination = true});
    if (!(match & DMR_MATCH_UNIT) && !(toGroup && (match & DMR_MATCH_GROUP))) return true;
    TerminalDataReceived received{.address = dmrCall_Address(pdu.source),
                                  .form = TERMINAL_FORM_RAW,
                                  .callFlag = toGroup,
                                  .mode = optionsOf(pdu.flags),
                                  .fieldA = pdu.params.sourcePort,
                                  .fieldB = pdu.params.destinationPort,
                                  .value6 = pdu.params.ddFormat,
                                  .value16 = pdu.params.statusValue,
                                  .count = pdu.params.lastOctetBits,
                                  .length = static_cast<uint16_t>(pdu.octets.size())};
    if (pdu.kind == DMR_PDU_DEFINED_DATA) received.form = TERMINAL_FORM_DEFINED;
    if (pdu.kind == DMR_PDU_STATUS) received.form = TERMINAL_FORM_STATUS;
    received.data = static_cast<uint8_t*>(osHeap_Alloc(pdu.octets.size()));
    std::ranges::copy(pdu.octets, received.data);
    callMgr_PostTerminalDataReceived(received);
    return true;
}

void dmrSd_ClearChannelBusy() { self.channelBusy = false; }
