#include "dmr/data/dmrLoc.h"

#include <optional>
#include <utility>

#include "dmr/calls/dmrCall.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "gps/receiver/gpsConvert.h"
#include "gps/reports/geoZone.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"

namespace {

constexpr uint32_t QUESTION_MS = 5000;
constexpr uint32_t GRANT_WAIT_MS = 1000;

void endQuestion(TimeoutHolder* = nullptr);
void endPending(TimeoutHolder* = nullptr);

constinit struct {
    std::optional<uint32_t> requester;  // whose request the zones are still judging
    std::optional<DmrGrant> grant;      // his, if it has come meanwhile
    TimeoutHolder question{.callback = endQuestion};
    std::optional<uint32_t> pending;  // whose call the radio takes
    TimeoutHolder grantWait{.callback = endPending};
} self{};

void endQuestion(TimeoutHolder*) {
    self.requester.reset();
    self.grant.reset();
    baseLib_TimeoutCancel(&self.question);
}
void endPending(TimeoutHolder*) {
    self.pending.reset();
    baseLib_TimeoutCancel(&self.grantWait);
}

void awaitGrant(uint32_t requester) {
    self.pending = requester;
    baseLib_TimeoutArm(&self.grantWait, GRANT_WAIT_MS);
}

void dmrLoc_ReportDone(bool isMeant) {
    const std::optional<uint32_t> requester = self.requester;
    const std::optional<DmrGrant> grant = self.grant;
    endQuestion();
    if (!isMeant || !requester) return;
    if (grant) return dmrCall_DeliverToSlot1(*grant);
    awaitGrant(*requester);
}

bool isWithin(const DmrLocationRequest& request) {
    const PositionFix own = dmrPos_CurrentFix();
    if (own.position.status != FIX_VALID && own.position.status != FIX_STALE) return false;
    const PositionF centre{static_cast<float>(gps_DegreesOf(request.latitude)),
                           static_cast<float>(gps_DegreesOf(request.longitude))};
    const uint64_t radiusM = request.radiusKm * 1000u;
    return gps_SquaredDistance(gps_FixToPositionF(own), centre) < radiusM * radiusM;
}

void onRequest(uint32_t requester, const DmrLocationRequest& request) {
    if (!dmrLoc_IsEnabled() || dmrCall_IsStopped()) return;
    if (!request.immediate) {
        if (isWithin(request)) awaitGrant(requester);
        return;
    }
    endQuestion();
    self.requester = requester;
    baseLib_TimeoutArm(&self.question, QUESTION_MS);
    geoZone_PostCandidateQuery(request.value, request.radiusKm, [](bool isMeant) {
        osMsg_Call<dmrLoc_ReportDone>(TASK_ID_CP, isMeant);
    });
}

}  // namespace

void dmrLoc_Start() { dmrLoc_Stop(); }
void dmrLoc_Stop() {
    endQuestion();
    endPending();
}

bool dmrLoc_IsEnabled() {
    return dmrTrunkCfg_LocationEnabled() && (gps_IsEnabled() || dmrPos_Mode() != 0);
}

void dmrLoc_OnRequest(const DmrUdt& request) {
    osMsg_Call<onRequest>(TASK_ID_CP, request.source, request.locationRequest);
}

bool dmrLoc_IsPendingTarget(TrunkAddress address) { return self.pending == address.value; }
bool dmrLoc_IsRequester(TrunkAddress address) { return self.requester == address.value; }
void dmrLoc_KeepGrant(const DmrGrant& grant) { self.grant = grant; }
