#include "trunking/reports/map27CallData.h"

#include <utility>

#include "cp/task/stunKill.h"
#include "platform/osHeap.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/map27Fields.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/reports/map27Terminal.h"

namespace {

struct DataReport {
    uint8_t type;
    uint8_t cause;
};
constexpr DataReport QUEUED{0xD1, 0x02};
constexpr DataReport BUSY{0xE1, 0x20};
constexpr DataReport results[] = {{0xC1, 0x00}, {0xE1, 0x10}, {0xE1, 0x01}, {0xE1, 0x08},
                                  {0xE1, 0x04}, {0xE1, 0x40}, {0xE1, 0x41}};
static_assert(std::size(results) == TERMINAL_DATA_FAILED_B + 1);

constinit struct {
    bool isSending;
    bool isBlocked;
    bool endsAfterSend;
} self{};

bool carriesData() { return callMgr_GetStartRecord().flags & SIGNALLING_HAS_CALL_DATA; }

void callMgr_TermSendPair(DataReport report) {
    TermMessage(report.type).add({report.cause}).send();
}

uint8_t lastBitsField(uint8_t count) {
    if (count >= 1 && count <= 8) return count - 1;
    sysErr_Record(count == 0 ? 2758 : 2759, count);
    return 0;
}

void callMgr_TermDataToTerminal(const TerminalDataReceived& received) {
    const TermBytes data(received.data, received.length);
    if (tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT) return TermMessage(0xA3).send(data);
    if ((received.mode & 3) == 3) return callMgr_TermSendError(TERM_ERROR_LENGTH);
    TermMessage message =
        TermMessage(0xA2).addAddress(received.address).add({received.form, received.mode & 7u});
    switch (received.form) {
        case TERMINAL_FORM_RAW:
            return message.add({0, 0}).send(data);
        case TERMINAL_FORM_DEFINED:
            return message.add({received.value6 & 0x3Fu, lastBitsField(received.count)}).send(data);
        case TERMINAL_FORM_STATUS:
            return message
                .add({(received.fieldA & 7u) << 4 | (received.fieldB & 7u), 0, 0, received.value16})
                .send();
    }
    callMgr_TermSendError(TERM_ERROR_LENGTH);
}

}  // namespace

TerminalSendResult callMgr_SendTerminalData(TerminalDataRequest request,
                                            std::span<const uint8_t> data, bool quiet,
                                            bool endAfter) {
    if (endAfter) self.endsAfterSend = true;
    if (self.isSending || self.isBlocked) {
        if (!quiet) callMgr_TermSendPair(BUSY);
        return TERMINAL_SEND_BUSY;
    }
    if (data.empty()) {
        if (!quiet) callMgr_TermSendPair(results[TERMINAL_DATA_INVALID]);
        return TERMINAL_SEND_EMPTY;
    }
    request.data = static_cast<uint8_t*>(osHeap_Alloc(data.size()));
    request.dataLength = data.size();
    std::ranges::copy(data, request.data);
    self.isSending = true;
    if (!callMgr_OpTerminalData(request)) {  // the signalling has just been stopped
        osHeap_Free(request.data);
        callMgr_OnTerminalDataResult(TERMINAL_DATA_CALL_ENDED);
        return TERMINAL_SEND_BUSY;
    }
    callMgr_TermSendPair(QUEUED);
    return TERMINAL_SEND_STARTED;
}

void callMgr_InitTerminalData() { self = {}; }

void callMgr_ResetTerminalData() {
    callMgr_TermSetDataCall(false);
    if (carriesData() && self.isSending) callMgr_TermSendPair(results[TERMINAL_DATA_CALL_ENDED]);
    self = {};
}

void callMgr_BlockTerminalData() {
    if (callMgr_TermHasDataCall() && carriesData()) self.isBlocked = true;
}

bool callMgr_CanPassTerminalData() {
    return carriesData() && alarmRpt_IsEnabledB() &&
           (tcfg_Read(dataOptions_terminalData) || svcFlag_Is1Set() ||
            radioSvc_IsStunnedOrKilled());
}

void callMgr_OnTerminalDataResult(TerminalDataResult result) {
    if (result >= std::size(results)) return;
    self.isSending = false;
    callMgr_TermSendPair(results[result]);
    if (std::exchange(self.endsAfterSend, false)) callMgr_SetBusy(false);
}

void callMgr_OnTerminalDataReceived(const TerminalDataReceived& received) {
    if (!received.data) sysErr_FatalStop(received.length);
    if (callPhase_IsConnected(tcfg_GetCallPhase())) {
        if (callMgr_TermIsLinkUp() && !callMgr_CanPassTerminalData())
            callMgr_TermDataToTerminal(received);
        const bool isTaken =
            alarmRpt_OnTerminalData({received.data, received.length}, received.length);
        if (!isTaken && callMgr_CanPassTerminalData()) callMgr_SetBusy(false);
    }
    osHeap_Free(received.data);
}
