#include "pers/messages/dataLinkFe.h"

#include "cp/scan/convScan.h"
#include "cp/task/cpMessages.h"
#include "cp/task/cpTask.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txRequest.h"
#include "gps/reports/posReport.h"
#include "pers/channel/cpSend.h"
#include "pers/core/persNotices.h"
#include "pers/core/serialReports.h"
#include "pers/messages/dataRequest.h"
#include "pers/messages/sendOptions.h"
#include "pers/messages/serialLink.h"
#include "pers/talk/monitorLevel.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"

namespace {

constinit struct {
    uint16_t leadMs;
    uint16_t tailMs;
    SdmAssembly arriving;
    ShortMessage message;
    ShortMessage position;
} self{};

bool cpHasLink() { return cp_GetTaskState() != CP_TASK_TRUNKED; }
void tellCp(uint16_t id, uint8_t value = 0) {
    if (cpHasLink()) osMsg_SendEvent(TASK_ID_CP, id, value);
}

enum Taker : uint8_t { TAKER_NOBODY, TAKER_POSITIONS, TAKER_USER };
Taker takerOf(const ShortMessage& message) {
    const SdmCode code = message.head.code;
    if (code.type() == SDM_POSITION || code.type() == SDM_SENTENCE) {
        return persMsgOpt_TakesTypedPositions() ? TAKER_POSITIONS : TAKER_NOBODY;
    }
    if (code.value != 0) return TAKER_USER;
    if (persMsgOpt_UntypedMayBePosition()) {
        const bool isText = !message.text().empty() && !sdm_ConcernsPositions(message.text());
        return isText ? TAKER_USER : TAKER_POSITIONS;
    }
    return persMsgOpt_UntypedIsMessage() ? TAKER_USER : TAKER_NOBODY;
}

void onPosition(const ShortMessage& message, bool isAcknowledged) {
    if (message.text().empty()) return;
    self.position = message;
    const SdmCode code = message.head.code;
    if (posReport_OnRemoteRequest(self.position.text(), code.format(), code.type())) {
        return pers_ClearStatusPending();  // a scan stays for the answer
    }
    osMsg_Call<convScan_OnReport>(TASK_ID_CP);
    if (isAcknowledged && (message.text()[0] & SDM_POSITION_IS_REPORT)) {
        sdl_OnPositionReport(message.head.size);
    }
}

}  // namespace

void dataLinkFe_Init() {
    constexpr uint16_t LEAD_IN_UNIT_MS = 5;
    dataLinkFe_ConfigureBuffer(nullptr);
    self.leadMs = static_cast<uint16_t>(paramDb_ReadField(ports_leadIn) * LEAD_IN_UNIT_MS);
    self.tailMs = static_cast<uint16_t>(paramDb_ReadField(ports_tailOut));
}

void dataLinkFe_RefreshLocation() {
    persMsgOpt_LoadDataMode();
    posReport_PeriodicStart();
}

uint16_t dataLinkFe_LeadMs() { return self.leadMs; }
uint16_t dataLinkFe_TailMs() { return self.tailMs; }

void dataLinkFe_ConfigureBuffer(DeviceObject* port) {
    if (cpHasLink()) osMsg_Send(TASK_ID_CP, DataPort{.device = port});
}
void dataLinkFe_SetTransmit(bool on) { tellCp(CP_MSG_DATA_STOP, on); }
void dataLinkFe_Notify1816(bool dataMode) { tellCp(CP_MSG_DATA_MODE, dataMode); }
void dataLinkFe_SetHeaderOptions(bool sendsIdentity, bool takesIdentity) {
    if (!cpHasLink()) return;
    osMsg_Send(TASK_ID_CP,
               DataHeaderOptions{.withHeader = sendsIdentity, .secondSync = takesIdentity});
}
void dataLinkFe_SetRxCheck(bool on) {
    tellCp(on ? CP_MSG_DATA_RX_CHECK_ON : CP_MSG_DATA_RX_CHECK_OFF);
}
void dataLinkFe_SetRxHold(bool on) {
    tellCp(on ? CP_MSG_DATA_RX_HOLD_ON : CP_MSG_DATA_RX_HOLD_OFF);
}
void dataLinkFe_SendIdentity() { convData_PostHeaderWords(sdl_GetOwnIdentity()); }

void dataLinkFe_SendFrame(const SerialDataReady& request) {
    cpReq_SendBlock40(0, *request.ops, false,
                      {.bytes = request.bytes,
                       .size = request.count,
                       .leadMs = self.leadMs,
                       .tailMs = self.tailMs,
                       .portFollows = true},
                      TX_KIND_DATA, false);
    sysman_SerialReports().rearmReceive();
}

void dataLinkFe_OnFrame(std::span<const uint8_t> frame, MessageOrigin origin) {
    if (!sdl_AssembleFrame(frame, origin.byDmr, &self.arriving)) return;
    const ShortMessage& message = self.arriving.message;
    const AddressMatch match = dataLinkFe_MatchAddress(message.head.address);
    if (!origin.byDmr && match == ADDRESS_OF_OTHER) {
        osMsg_Call<convScan_OnReport>(TASK_ID_CP);
        return dataReq_OnMessageOfOthers(message.head.size);
    }
    switch (takerOf(message)) {
        case TAKER_NOBODY:
            return osMsg_Call<convScan_OnReport>(TASK_ID_CP);
        case TAKER_POSITIONS:
            return onPosition(message, !origin.byDmr && match == ADDRESS_OWN);
        case TAKER_USER:
            if (radioSvc_IsKilled()) return;  // its sender would take it for delivered
            self.message = message;
            if (!origin.byDmr) origin.toGroup = match == ADDRESS_SHARED;
            return sdl_OnFrameComplete(self.message, origin);
    }
}

void dataLinkFe_DropPart() { self.arriving.filled = 0; }

void dataLinkFe_OnDataArrives() {
    chanLevel_OnData();
    dataMode_OnData();
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_DATA_ARRIVES);
}
void dataLinkFe_OnDataOver() {
    dataLinkFe_DropPart();
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_DATA_OVER);
}

AddressMatch dataLinkFe_MatchAddress(const DataAddress& address) {
    const DataAddress& own = sdl_GetOwnIdentity();
    AddressMatch match = ADDRESS_OWN;
    for (size_t i = 0; i < own.size(); i++) {
        if (address[i] == '*' || own[i] == '*') {
            match = ADDRESS_SHARED;
        } else if (address[i] != own[i]) {
            return ADDRESS_OF_OTHER;
        }
    }
    return match;
}

std::string_view dataLinkFe_StoredMessage() { return self.message.text(); }
std::string_view dataLinkFe_StoredPosition() { return self.position.text(); }
void pers_CancelDataHold() { self.message.head.size = 0; }
void pers_ClearStatusPending() { self.position.head.size = 0; }
