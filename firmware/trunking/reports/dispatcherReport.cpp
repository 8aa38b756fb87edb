#include "trunking/reports/dispatcherReport.h"

#include <array>
#include <bit>

#include "cp/task/statusInputs.h"
#include "data/map27Link.h"
#include "gps/receiver/gpsConvert.h"
#include "gps/reports/remoteUnits.h"
#include "hal/board/sysTime.h"
#include "pers/interface/positionMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/statusRequests.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/trunkNames.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/selList.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/reportRetry.h"

namespace {

constexpr size_t MOST_WAITING = 10;

// What a radio on a test bench reports, so that its messages can be compared bit for bit.
constexpr PositionBlock benchPosition = {.status = FIX_VALID,
                                         .hour = 23,
                                         .minute = 51,
                                         .second = 1,
                                         .year = 11,
                                         .month = 2,
                                         .day = 21,
                                         .latitude = {43, 29, 2850, HEMISPHERE_SOUTH},
                                         .longitude = {172, 33, 8450, HEMISPHERE_EAST},
                                         .variationDirection = HEMISPHERE_WEST};
constexpr tm benchCalendar = {.tm_sec = 39,
                              .tm_min = 47,
                              .tm_hour = 13,
                              .tm_mday = 19,
                              .tm_mon = 5,
                              .tm_year = 114,
                              .tm_wday = 4,
                              .tm_yday = 170};

struct WaitingReport {
    ReportBlock block;
    TrunkTarget target;
    uint32_t reportKind;
    Requester requester;
};

void onRetryTimer(TimeoutHolder*);

constinit struct {
    TrunkTarget target;
    ActivityClient* client;
    BoundedList<WaitingReport*, MOST_WAITING> queue;  // from osHeap_
    uint8_t attempts;                                 // of the first
    TimeoutHolder retryTimer{.callback = onRetryTimer};
} self{};

// --- The snapshot

uint8_t signalLevel() {
    constexpr int LOWEST_DBM = -120, HIGHEST_LEVEL = 63;
    return sigRec_IsActiveInService()
               ? std::clamp(sigRec_GetActiveLevel() - LOWEST_DBM, 0, HIGHEST_LEVEL)
               : 0;
}

void fillCalendar(uint32_t (&words)[9]) {
    tm now = benchCalendar;
    if (!map27_ConfigFlagEnabled()) sysTime_Get(&now);
    const int fields[] = {now.tm_sec,  now.tm_min,  now.tm_hour, now.tm_mday, now.tm_mon,
                          now.tm_year, now.tm_wday, now.tm_yday, now.tm_isdst};
    std::ranges::copy(fields, words);
}

std::array<uint32_t, 3> firmwareVersion() {
    ParsedVersion version;
    baseLib_VersionParse(&version);
    switch (version.scheme) {
        case VERSION_DOTTED:
            return {version.major, version.minor, version.patch};
        case VERSION_YEAR:
            return {version.major / 100, version.major % 100, version.patch};
        case VERSION_TEXT:
            return {99, version.build / 100, version.build % 100};
    }
    sysErr_FatalStop(version.scheme);
}

// --- The queue

bool posRpt_SendHead() {
    const WaitingReport& report = *self.queue[0];
    const TrunkAddress to = trunkAddr_Join(report.target.address);
    const uint16_t flags = report.target.isGroup ? TRUNK_FLAG_GROUP : 0;
    if (callMgr_IsOverBearer()) {
        return posRpt_SendAsReport(report.block, CLASS_OWN_WISH, to, flags,
                                   callCtl_GetActiveBearer());
    }
    if (tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT) {
        const bool isLong = report.reportKind == TRUNK_DATA_POSITION_FINE;
        return posRpt_SendAsShortData(&report.block, isLong ? REPORT_FORM_LONG : REPORT_FORM_SHORT,
                                      to, flags);
    }
    return posRpt_SendAsReport(report.block, report.reportKind, to, flags, 0);
}

void waitToRetry(bool wasRefused = false) {
    baseLib_TimeoutArm(&self.retryTimer, reportRetry_PauseMs(self.attempts, wasRefused));
}

void requestTurn() {
    if (self.queue.empty()) return;
    if (!callMgr_RequestActivity(TRUNK_PRIORITY_POSITION, self.client, posRpt_SendHead, 0, 0,
                                 true)) {
        waitToRetry();
    }
}

void removeHead(TrunkOutcome outcome) {
    if (self.queue.empty()) {
        sysErr_Record(67);
        return;
    }
    pers_PostAnswer(self.queue[0]->requester, outcome);
    osHeap_Free(self.queue[0]);
    self.queue.dropFirst();
    self.attempts = 0;
    if (!self.queue.empty()) osMsg_Call<requestTurn>(TASK_ID_PERS);
}

void onRetryTimer(TimeoutHolder*) {
    if (++self.attempts >= REPORT_MOST_TRIES) return removeHead(TRUNK_REPORT_FAILED);
    requestTurn();
}

void posRpt_OnSlotResult(TrunkActivityResult result) {
    if (result == TRUNK_ACTIVITY_DONE) {
        baseLib_TimeoutCancel(&self.retryTimer);
        return removeHead(TRUNK_REPORT_SENT);
    }
    waitToRetry(result == TRUNK_ACTIVITY_REFUSED);
}

void posRpt_SetAddress(const TrunkTarget& target) {
    if (target.address.ident != 0) self.target = target;
}

// --- Positions of others

void nameSender(TrunkAddress sender, std::span<char> name) {
    const TrunkAddressParts address = trunkAddr_Split(sender);
    char digits[67];
    if (!dialPlan_AddressDigits(address, true, digits).found)
        baseLib_U32ToDecimalString(sender.value, digits, sizeof digits);
    if (!trkName_ForAddressDefault({.address = address, .digits = digits}, nullptr, name)) {
        baseLib_StrlcpyUtf8(name.data(), digits, name.size());
    }
}

// Among the units that were heard, as a sentence. The report doesn't say when it was made.
void keepPosition(uint32_t unit, const char* name, PositionFix there) {
    tm now;
    gps_GetFixDateTime(&now);
    there.position.hour = static_cast<uint8_t>(now.tm_hour);
    there.position.minute = static_cast<uint8_t>(now.tm_min);
    there.position.second = static_cast<uint8_t>(now.tm_sec);
    there.position.year = static_cast<uint8_t>(now.tm_year % 100);
    there.position.month = static_cast<uint8_t>(now.tm_mon + 1);
    there.position.day = static_cast<uint8_t>(now.tm_mday);
    gps_WriteRmcText(&there);
    gps_StoreUnitText(unit, name, there.rmcText);
}

void posRpt_OnReceived(TrunkAddress sender, const PositionBlock& position) {
    const PositionFix there{.position = position};
    PositionFix here;
    UnitPositionNotice notice{.reason = POSITION_RECEIVED,
                              .unitId = sender.value,
                              .position = {.fix = std::bit_cast<ShownFix>(position)}};
    nameSender(sender, notice.name);
    notice.nameLength = static_cast<uint8_t>(strlen(notice.name));
    keepPosition(sender.value, notice.name, there);
    if (gps_GetCurrentFix(&here) && gps_HasPosition(there)) {
        notice.position.hasDistance = true;
        notice.position.distanceM = gps_Distance(there, here);
        notice.position.bearing = gps_BearingBetween(here, there);
    }
    pers_Post(notice);
}

}  // namespace

bool posRpt_IsPositionAvailable() {
    return callMgr_GetStartRecord().positionSource || gps_IsEnabled();
}

bool posRpt_GetPosition(PositionFix* position) {
    gps_ResetFix(position);
    if (callMgr_GetStartRecord().positionSource) {
        const uint64_t nowMs = osClock_Milliseconds();
        *position = {.kind = SENTENCE_RMC,
                     .position = benchPosition,
                     .receivedAtMs = nowMs,
                     .lastValidFixAtMs = nowMs};
    } else if (gps_IsEnabled()) {
        gps_GetCurrentFix(position);
    }
    return posRpt_IsPositionAvailable();
}

RadioSnapshot posRpt_BuildSnapshot() {
    constexpr uint32_t OLDEST_AVERAGE_SECONDS = 10;
    RadioSnapshot snapshot{.timeMs = osClock_Milliseconds(),
                           .emergencyCall = callMgr_IsEmergencyCall(),
                           .signalLevel = signalLevel(),
                           .statusSubState = callMgr_GetStatusSubState(),
                           .channelValue = cp_LastListenerWord(),
                           .lastSystem = sigRec_GetActiveLastSystem(),
                           .lastChannel = sigRec_GetActiveLastChannel(),
                           .triggerValue = static_cast<uint8_t>(sigRec_GetLastDisplayValue()),
                           .errorRate = hunt_GetErrorRate(),
                           .average = hunt_GetAverageB(OLDEST_AVERAGE_SECONDS),
                           .homePosition = selList_GetHomeDirRelative()};
    fillCalendar(snapshot.identity);
    std::ranges::copy(firmwareVersion(), snapshot.version);
    return snapshot;
}

bool posRpt_SendAsShortData(const ReportBlock* block, ReportForm form, TrunkAddress to,
                            uint16_t callFlags) {
    return callMgr_HasOpShortData() && callMgr_RecordFromData({trunkAddr_Block(to), callFlags,
                                                               callMgr_OpBuildReport(block, form)});
}

bool posRpt_SendAsReport(const ReportBlock& block, uint32_t reportKind, TrunkAddress to,
                         uint16_t callFlags, uint32_t bearer) {
    TrunkCallRecord record = callMgr_NewRecord(TRUNK_REQUEST_REPORT, to, callFlags, {}, {});
    record.report = {.reportKind = reportKind,
                     .reportSummary = block.fix.position,
                     .reportSnapshot = block.snapshot,
                     .reportFixFlag = block.fix.receiverSilent,
                     .reportTime = block.fix.lastValidFixAtMs};
    record.statusWord = bearer;
    return callMgr_SendGasRequest(record);
}

void posRpt_StartQueue() {
    if (!callMgr_IsClientValid(self.client))
        self.client = callMgr_RegisterClient(posRpt_OnSlotResult, ACTIVITY_OF_RADIO);
    const ConfiguredAddress configured = tcfg_GetReportTarget();
    if (self.target.address.ident == 0) self.target = {configured.parts, configured.isGroup};
}

TrunkOutcome posRpt_Enqueue(const TrunkCallRecord& record) {
    if (!callMgr_HasOpShortData()) return TRUNK_LACKS_REPORTS;
    if (self.queue.full()) return TRUNK_REPORT_FAILED;
    const TrunkTarget named = {trunkAddr_Split(record.reportAddress), record.reportGroup};
    auto* report = osHeap_New<WaitingReport>();
    *report = {record.reportBlock, named.address.ident != 0 ? named : self.target,
               record.report.reportKind, callMgr_RequesterOf(record)};
    self.queue.add(report);
    if (self.queue.size() == 1) requestTurn();
    return TRUNK_REPORT_QUEUED;
}

void posRpt_PostAddress(const TrunkTarget& target) {
    osMsg_Call<posRpt_SetAddress>(TASK_ID_PERS, target);
}
TrunkTarget posRpt_GetAddress() { return self.target; }

void posRpt_PostReceived(TrunkAddress sender, const PositionBlock& position) {
    osMsg_Call<posRpt_OnReceived>(TASK_ID_PERS, sender, position);
}
