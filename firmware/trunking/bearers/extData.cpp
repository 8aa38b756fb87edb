#include "trunking/bearers/extData.h"

#include <optional>
#include <utility>

#include "api/bearer/apiSubs.h"
#include "api/bearer/bearerState.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t REPORT_AGAIN_MS = 5000;

void reportAgain(TimeoutHolder*);

constinit struct {
    std::optional<TrunkEvent> diversion;  // what the pending one's success is
    void (*dataResult)(TrunkEvent event, uint32_t kind, uint32_t bearer);
    uint32_t awaited;       // the kind of the report that others wait for; 0: none
    BearerLocation inNeed;  // the latest position of an emergency
    bool isRepeated;        // of whose first attempt the call manager has heard
    TimeoutHolder reportTimer = {.callback = reportAgain};
} self{};

// --- Diversion

void tellDiversion(TrunkEvent event, TermResult result) {
    hunt_SendCallMgrEvent(event);
    hunt_SendCallMgrIndicationC(TERM_CLASS_DIVERSION, result, {hunt_GetNumberingScheme()},
                                hunt_GetOwnTrunkAddress());
}

void extDivert_OnResult(DiversionResult result) {
    const std::optional<TrunkEvent> success = std::exchange(self.diversion, {});
    if (!success) return;
    switch (result) {
        case DIVERSION_DONE:
            return tellDiversion(*success, TERM_RESULT_DONE);
        case DIVERSION_FAILED:
            return tellDiversion(TRUNK_EVENT_FAILED, TERM_RESULT_INVALID);
        case DIVERSION_NOT_FOUND:
            return tellDiversion(TRUNK_EVENT_UNOBTAINABLE, TERM_RESULT_UNREACHABLE);
    }
}

void beginDiversion(TrunkEvent success) {
    self.diversion = success;
    hunt_SendCallMgrEvent(TRUNK_EVENT_SETUP);
}

// --- Reports

void reportData(TrunkEvent event, uint32_t kind, uint32_t bearer) {
    if (self.dataResult) self.dataResult(event, kind, bearer);
}

void extData_OnResult(BearerResult result, uint32_t kind, uint32_t bearer) {
    if (kind == self.awaited) self.awaited = 0;
    const bool isOfNeed = kind == self.inNeed.reportKind && bearer == self.inNeed.bearer;
    if (isOfNeed && result != BEARER_RESULT_DONE)
        baseLib_TimeoutArm(&self.reportTimer, REPORT_AGAIN_MS);
    if (isOfNeed && std::exchange(self.isRepeated, false)) return;
    reportData(extCfg_MapResult(result), kind, bearer);
}

void sendReport(const BearerLocation& report) {
    const bool isThere = apiBearer_RegistrationNumber(report.bearer) != 0;
    if (isThere) return bearerLoc_PostSend(report);
    extData_OnResult(BEARER_RESULT_NO_SERVICE, report.reportKind, report.bearer);
}

// Whoever is in need is to be found, though his bearer has refused his position at first, had gone,
// or was still to be taken.
void reportAgain(TimeoutHolder*) {
    if (!emerg_IsActive()) return;
    self.inNeed.bearer = bearerSel_GetActive();
    self.isRepeated = true;
    sendReport(self.inNeed);
}

}  // namespace

void extDivert_Start() { apiSubs_SetResultHook(extDivert_OnResult); }

void extDivert_Stop() {
    apiSubs_SetResultHook(nullptr);
    extDivert_Abandon();
}

void extDivert_Request(const ServiceRequest& request) {
    const uint32_t bearer = bearerSel_GetActive();
    beginDiversion(request.noAddress ? TRUNK_EVENT_DIVERSION_CANCELLED : TRUNK_EVENT_DIVERSION_SET);
    if (request.noAddress) return apiSubs_CancelOwn(bearer);
    apiSubs_RequestOwn(extAddr_FromTrunk(request.calledAddress, request.callFlags), bearer);
}

void extDivert_CancelIncoming() {
    beginDiversion(TRUNK_EVENT_INCOMING_DIVERSIONS_CANCELLED);
    apiSubs_CancelIncoming(bearerSel_GetActive());
}

void extDivert_Abandon() {
    if (std::exchange(self.diversion, {})) hunt_SendCallMgrEvent(TRUNK_EVENT_CANCELLED);
}

void extDtmf_Digit(uint8_t digit) {
    const auto key = static_cast<char>(digit);
    osMsg_Send(TASK_ID_CP,
               DtmfKeyDown{.key = key, .mayBegin = [] { return true; }, .burstEnded = [] {}});
    api_VoiceBearerPostDtmf(key, bearerSel_GetActive());
}

void extDtmf_End() {
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_DTMF_KEY_UP);
    api_VoiceBearerPostStopDtmf(bearerSel_GetActive());
}

void extData_SetResultCallback(void (*result)(TrunkEvent event, uint32_t kind, uint32_t bearer)) {
    self.dataResult = result;
    bearerLoc_PostSetHook(result ? extData_OnResult : nullptr);
}

void extData_Send(const GasCallRequest& request) {
    const uint32_t kind = request.report.reportKind, bearer = request.statusWord;
    reportData(TRUNK_EVENT_SETUP, kind, bearer);
    if (kind == 0 || kind > BEARER_REPORT_KINDS) {
        return reportData(TRUNK_EVENT_NOT_SUPPORTED, kind, bearer);
    }
    if (kind != CLASS_TRIGGERED) self.awaited = kind;  // that one goes beside everything else
    const BearerLocation report = {
        .position = request.report.reportSummary,
        .measuredMs = request.report.reportTime,
        .bearer = bearer,
        .to = extAddr_FromTrunk(request.calledAddress, request.callFlags),
        .emergency = (request.callFlags & TRUNK_FLAG_DURING_EMERGENCY) != 0,
        .reportKind = kind};
    if (report.emergency) {
        self.inNeed = report;
        self.isRepeated = false;
        baseLib_TimeoutCancel(&self.reportTimer);
    }
    sendReport(report);
}

void extData_Abandon() {
    if (self.awaited == 0) return;
    reportData(TRUNK_EVENT_CANCELLED, std::exchange(self.awaited, 0), bearerSel_GetActive());
}
