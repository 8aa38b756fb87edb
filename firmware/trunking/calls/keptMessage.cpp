#include "trunking/calls/keptMessage.h"

#include <utility>

#include "cp/task/powerDown.h"
#include "pers/core/modes.h"
#include "storage/flash/clientRegion.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/reports/bearerSignal.h"

namespace {

// With other fields it needs another format there.
constexpr const char* KEPT_MESSAGE = "waitingMessage";
static_assert(sizeof(TrunkCallRecord) == 1192);

TrunkCallRecord& kept() {
    uint32_t size;
    bool isNew;
    return *static_cast<TrunkCallRecord*>(clientRegion_Get(KEPT_MESSAGE, &size, &isNew));
}

}  // namespace

void callMgr_KeepWaitingMessage() {
    const TrunkPriority held = callMgr_HeldPriority();
    const bool isMessage = held == TRUNK_PRIORITY_STATUS || held == TRUNK_PRIORITY_TEXT;
    // With service it goes out before the radio does.
    const bool waits = isMessage && !sigRec_IsActiveInService();
    kept() = waits && powerDown_IsByIgnition() ? callMgr_GetCurrentRequest() : TrunkCallRecord{};
}

void callMgr_SendKeptMessage(bool isNewSystem) {
    const TrunkCallRecord message = std::exchange(kept(), {});
    if (!sysman_GoesOn() || isNewSystem) return;
    if (message.kind == TRUNK_REQUEST_STATUS) (void)callMgr_RequestStatus(message, false);
    if (message.kind == TRUNK_REQUEST_SHORT_DATA) (void)callMgr_RequestText(message);
}
