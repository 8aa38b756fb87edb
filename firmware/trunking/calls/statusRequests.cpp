#include "trunking/calls/statusRequests.h"

#include <utility>

#include "pers/lists/dbList.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/dialling.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "storage/config/paramLinks.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkDirectory.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr uint8_t HIGHEST_SUB_STATE = 15;

constinit struct {
    ActivityClient* client;
    TrunkCallRecord record;
    bool isUrgent;
    uint8_t atBearer;  // without a result; the last one is the record
    uint8_t subState;
} self{};

void callMgr_StatusResult(TrunkActivityResult result) {
    const bool isDone = result == TRUNK_ACTIVITY_DONE;
    if (std::exchange(self.isUrgent, false)) return emerg_PostStatusResult(isDone);
    callMgr_TellMessageResult(self.record, isDone ? TRUNK_STATUS_SENT : TRUNK_REFUSED);
}

bool callMgr_StatusStart() { return callMgr_SendStatus(self.record); }

TrunkPriority priorityOfStatus(const TrunkCallRecord& record, bool urgent) {
    if (urgent) return TRUNK_PRIORITY_EMERGENCY_STATUS;
    if (callMgr_IsApiRequest(record)) return TRUNK_PRIORITY_API_MESSAGE;
    return record.statusClass == TRUNK_STATUS_OWN_RANGE ? TRUNK_PRIORITY_OWN_RANGE_STATUS
                                                        : TRUNK_PRIORITY_STATUS;
}

// An outside bearer sends it beside any call. Only an emergency's takes the place of another.
TrunkOutcome sendStatusOverBearer(const TrunkCallRecord& record, bool urgent) {
    if (!callMgr_MayWork(self.client) || (self.atBearer > 0 && !urgent)) return TRUNK_REFUSED;
    if (self.atBearer > 0 && !self.isUrgent) callMgr_StatusResult(TRUNK_ACTIVITY_FAILED);
    TrunkCallRecord& kept = self.record;
    kept = record;
    kept.statusWord = callCtl_GetActiveBearer();
    tcfg_GetDirectoryText(kept.statusNumber, std::span(kept.statusText).first(15));
    self.isUrgent = urgent;
    self.atBearer++;
    const bool isTaken = kept.statusWord != 0;  // else the radio is still taking the bearer
    if (isTaken && callMgr_StatusStart()) return TRUNK_ACCEPTED;
    self.atBearer--;
    return TRUNK_FAILED;
}

constexpr ListProviderOps statusListOps = dbList_Ops({});

}  // namespace

void callMgr_InitStatus(bool reset) {
    if (reset) tcfg_SetStatusMode(0);
    self.subState = tcfg_GetStatusMode();
    hunt_RequestStatusSubState(self.subState);
    self.client = callMgr_RegisterClient(callMgr_StatusResult);
    self.isUrgent = false;
    self.atBearer = 0;
}

void callMgr_StopStatus() { callMgr_UnregisterClient(&self.client); }

void callMgr_OnStatusRequest(const TrunkStatusSend& request) {
    const uint8_t status = request.status;
    if (status > callMgr_GetStartRecord().maxStatus || callMgr_IsReservedStatus(status)) return;
    const Requester requester = pers_RequesterOf(request);
    TrunkCallRecord record =
        callMgr_NewRecord(TRUNK_REQUEST_STATUS, trunkAddr_Join(request.address),
                          callMgr_CallFlagsOf(request.flags), request.choice, requester);
    record.statusNumber = status;
    if (callMgr_InOwnRange(status)) record.statusClass = TRUNK_STATUS_OWN_RANGE;
    callMgr_AnswerUnlessAccepted(requester, callMgr_RequestStatus(record, false));
}

TrunkOutcome callMgr_RequestStatus(const TrunkCallRecord& record, bool urgent) {
    if (!callMgr_HasOpStatus()) return TRUNK_LACKS_STATUS;
    if (!urgent && trkDir_BarsCalls(record.selectionA, record.selectionB))
        return TRUNK_GROUP_BARRED;
    if (callMgr_IsOverBearer()) return sendStatusOverBearer(record, urgent);
    const TrunkPriority priority = priorityOfStatus(record, urgent);
    if (!callMgr_RequestActivity(priority, self.client, callMgr_StatusStart, 0, 0, true)) {
        if (urgent && callMgr_HeldPriority() == priority) callMgr_ReleaseActivity(self.client);
        return TRUNK_FAILED;
    }
    self.record = record;
    self.isUrgent = urgent;
    return TRUNK_ACCEPTED;
}

void callMgr_StatusHook(TrunkEvent event) {
    if (!self.client || self.atBearer == 0) return;
    const bool isOver = event != TRUNK_EVENT_SETUP;
    if (isOver && --self.atBearer > 0) return;  // another one has taken its place
    if (self.record.replyHost != TRUNK_HOST_API) {
        callMgr_PostEventBeside(event, TRUNK_REQUEST_STATUS);
    }
    if (!isOver) return;
    callMgr_StatusResult(event == TRUNK_EVENT_STATUS_SENT ? TRUNK_ACTIVITY_DONE
                                                          : TRUNK_ACTIVITY_FAILED);
}

void callMgr_SetStatusSubState(uint8_t status) {
    if (status > HIGHEST_SUB_STATE || std::exchange(self.subState, status) == status) return;
    tcfg_SetStatusMode(status);
    hunt_RequestStatusSubState(status);
}

uint8_t callMgr_GetStatusSubState() { return self.subState; }

// --- The list

ListProvider callMgr_StatusModeCurrentItem() {
    const uint16_t system = dbGet_CurrentSelectionIndex();
    const auto first = static_cast<uint16_t>(paramDb_ReadOr(system_firstStatus, system, 0));
    uint16_t record;
    const bool isListed = first != 0 && tcfg_FindDirectoryRecord(self.subState, &record);
    const auto last =
        static_cast<uint16_t>(isListed ? paramDb_ReadField(trunkStatus_text, record) : 0);
    DbListBase* list = dbList_Alloc();
    dbList_Init(*list, first, last != 0 ? last : first);
    return {list, &statusListOps};
}

bool callMgr_StatusModeItemFlag(const ListProviderState& state) {
    return paramDb_ReadOr(trunkStatus_allowed, list_GetItemDbValue(state), 0);
}

void callMgr_StatusModeItemText(const ListProviderState& state, std::span<char> text) {
    const uint32_t status = paramDb_ReadOr(trunkStatus_value, list_GetItemDbValue(state), 0);
    text[0] = '\0';
    if (baseLib_DecimalDigitCount(status) >= text.size()) return;
    baseLib_U32ToDecimalString(status, text.data(), text.size());
}
