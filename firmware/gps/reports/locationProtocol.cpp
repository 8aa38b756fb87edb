#include "gps/reports/locationProtocol.h"

#include <algorithm>
#include <utility>

#include "gps/receiver/gpsRequests.h"
#include "gps/reports/lip.h"
#include "gps/reports/reportTriggers.h"
#include "platform/osHeap.h"
#include "storage/files/smlogRecords.h"

namespace {

constexpr int ERROR_NOT_STARTED = 98, ERROR_NOT_STOPPED = 106;

enum PduType : uint8_t { PDU_SHORT_REPORT, PDU_LONG };
enum Request : uint8_t {
    REQUEST_REPORT = 1,
    REQUEST_SET_PARAMETERS = 5,
    REQUEST_ADD_TRIGGER,
    REQUEST_REMOVE_TRIGGER,
    REQUEST_REPORT_TRIGGER,
    REQUEST_REPORT_PARAMETERS,
    REQUEST_ENABLE,
    REQUEST_BACKLOG = 12,
};
enum Result : uint8_t {
    RESULT_SUCCESS = 0,
    RESULT_NOT_REPORTING = 4,
    RESULT_ACCEPTED = 24,
    RESULT_OTHER_REPORT_TYPE = 25,
};
constexpr uint8_t REPORT_TYPE_SHORT = 3, REASON_ASKED = 32, NO_INTERVAL = 127, ENABLED = 0x80;

constinit struct {
    LocationTransport transport;
    bool answers;  // only with a profile: anybody may ask
    bool reports;
    LocationProfile profile;
    void (*onReport)(std::span<const uint8_t> report, uint32_t unit);
    uint16_t logRequest;
} self{};

void send(std::span<const uint8_t> bytes, LocationPdu pdu) {
    if (!self.transport) return locRep_PostDeliveryResult(LOCREP_FAILED);
    pdu.size = static_cast<uint16_t>(bytes.size());
    pdu.bytes = static_cast<uint8_t*>(osHeap_Alloc(pdu.size));
    std::ranges::copy(bytes, pdu.bytes);
    self.transport(pdu);
}

template <size_t Size, auto Write, class... Values>
void build(const LocationPdu& to, Values... values) {
    uint8_t bytes[4] = {};
    Write(LipPdu(bytes), values...);
    send({bytes, Size}, to);
}

void sendReport(const PositionFix& fix, uint8_t reason, const LocationPdu& to) {
    uint8_t report[LIP_REPORT_SIZE] = {};
    lip_EncodeReport(fix, reason, report);
    send(report, to);
}

void locProto_SendTriggeredReport(const LocationReport& report, const PositionFix& fix) {
    constexpr uint32_t URGENT = LOCREP_TRIGGER_EMERGENCY | LOCREP_TRIGGER_POWER_OFF;
    sendReport(fix, lip_ResultCode(report.triggers),
               {.yieldsToCalls = (report.triggers & URGENT) == 0,
                .isForHelp = (report.triggers & LOCREP_TRIGGER_EMERGENCY) != 0,
                .isSentOnce = true});
}
constexpr LocationSink sink{.send = locProto_SendTriggeredReport};

bool applyProfile() {
    locRep_DetachSink();
    return locRep_ApplyProfile(&self.profile) && locRep_AttachSink(sink);
}

// --- Requests of others

// A whole group is told at once. Without jitter its reports would cover each other from then on.
bool applyProfileAsTold() {
    self.profile.jitter = true;
    return applyProfile();
}

void onReportRequest(LipBytes pdu, const LocationPdu& asker) {
    if (lip_GetPair01(pdu) != REPORT_TYPE_SHORT) return;
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    sendReport(fix, REASON_ASKED, asker);
}

void onParameters(LipBytes pdu, const LocationPdu& asker) {
    const uint8_t interval = lip_Get7Bits(pdu);
    Result result = RESULT_NOT_REPORTING;
    if (self.reports) {
        self.profile.interval = lip_DecodeInterval(interval);
        if (locRep_ApplyProfile(nullptr) && applyProfileAsTold()) result = RESULT_ACCEPTED;
    }
    self.profile.reportType = lip_GetPair12(pdu);
    if (self.profile.reportType != REPORT_TYPE_SHORT) result = RESULT_OTHER_REPORT_TYPE;
    if (result == RESULT_ACCEPTED && !lip_GetBit0(pdu)) return;
    build<4, lip_HeaderRequestAlt>(asker, result, interval, self.reports);
}

void onEnable(LipBytes pdu, const LocationPdu& asker) {
    const bool enables = lip_GetBit7Byte1(pdu);
    if (enables && !self.reports) self.reports = applyProfileAsTold();
    if (!enables && std::exchange(self.reports, false)) locRep_DetachSink();
    if (lip_GetBit0(pdu)) build<2, lip_HeaderRequestId>(asker, self.reports ? ENABLED : uint8_t{0});
}

void onRequest(LipBytes pdu, const LocationPdu& asker) {
    const uint32_t seconds = self.profile.interval;
    switch (lip_Get4Bits(pdu)) {
        case REQUEST_REPORT:
            return onReportRequest(pdu, asker);
        case REQUEST_SET_PARAMETERS:
            return onParameters(pdu, asker);
        case REQUEST_ADD_TRIGGER:
            return build<4, lip_HeaderA>(asker);
        case REQUEST_REMOVE_TRIGGER:
            return build<4, lip_HeaderB>(asker);
        case REQUEST_REPORT_TRIGGER:
            return build<4, lip_HeaderC>(asker);
        case REQUEST_REPORT_PARAMETERS:
            return build<4, lip_HeaderRequest>(asker, RESULT_SUCCESS,
                                               seconds ? lip_EncodeInterval(seconds) : NO_INTERVAL,
                                               self.reports);
        case REQUEST_ENABLE:
            return onEnable(pdu, asker);
        case REQUEST_BACKLOG:
            return build<2, lip_HeaderD>(asker);
    }
}

void locLog_WriteRecord(const LocationEvent& event) {
    if (self.logRequest != 0)
        smlog_WriteLocation(gps_IsGoodFix(event.fix), !event.fix.receiverSilent);
}

}  // namespace

void locProto_Start(uint8_t key, LocationTransport transport, bool keepsEmergency) {
    self.profile = {};
    self.reports = key != 0 && transport && locRep_ReadProfile(&self.profile, key, true, true);
    self.transport = transport;
    self.answers = self.reports;
    if (self.reports) {
        self.profile.emergencyEnable &= keepsEmergency;
        if (!applyProfile()) sysErr_Record(ERROR_NOT_STARTED, key);
        return;
    }
    locRep_DetachSink();
    if (!locRep_ApplyProfile(nullptr)) sysErr_Record(ERROR_NOT_STOPPED);
}

void locProto_OnPdu(std::span<const uint8_t> bytes, uint32_t unit) {
    const uint8_t type = lip_Get2Bits(bytes);
    if (type == PDU_SHORT_REPORT && bytes.size() >= LIP_REPORT_SIZE && self.onReport) {
        self.onReport(bytes.first(LIP_REPORT_SIZE), unit);
    }
    if (type == PDU_LONG && bytes.size() >= 2 && lip_GetNotBit1(bytes) && self.answers) {
        onRequest(bytes, {.unit = unit, .isAnswer = true});
    }
}

void locProto_SetReportHandler(void (*handler)(std::span<const uint8_t> report, uint32_t unit)) {
    self.onReport = handler;
}

// A group's members don't acknowledge.
void locProto_SendParametersRequest(uint32_t unit, bool group, uint16_t seconds) {
    build<3, lip_HeaderInterval>({.unit = unit, .toGroup = group}, group, seconds);
}
void locProto_SendEnableRequest(uint32_t unit, bool group, bool enable) {
    build<2, lip_HeaderValue>({.unit = unit, .toGroup = group}, group,
                              enable ? ENABLED : uint8_t{0});
}
void locProto_SendImmediateRequest(uint32_t unit) { build<2, lip_HeaderStop>({.unit = unit}); }

void locLog_Start() {
    locLog_Stop();
    self.logRequest =
        gps_AddLocationRequest(gps_PostEvent<locLog_WriteRecord>,
                               GPS_USABLE_CHANGED | GPS_WENT_SILENT | GPS_RESUMED, GPS_NEEDS_RMC);
}
void locLog_Stop() { gps_RemoveLocationRequest(std::exchange(self.logRequest, 0)); }
