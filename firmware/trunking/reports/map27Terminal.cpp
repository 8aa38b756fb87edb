#include "trunking/reports/map27Terminal.h"

#include <algorithm>
#include <string_view>

#include "gps/reports/geoZone.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/links.h"
#include "settings/position.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/map27Fields.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/reports/map27Requests.h"
#include "trunking/reports/map27Sessions.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntTrace.h"

namespace {

constinit struct {
    bool isEnabled;
    bool isLinkUp;
    uint16_t longestMessage;
    uint32_t errorsSent;
} self{};

void trace(std::string_view heading, std::string_view text = "") {
    char line[HUNT_TRACE_LONGEST];
    char* end = std::ranges::copy(heading, hunt_WriteTraceTimestamp(line)).out;
    end = std::ranges::copy(text.substr(0, HUNT_TRACE_CONTENT - heading.size()), end).out;
    callMgr_TermSendTrace({line, hunt_AppendTraceLineEnd(end)});
}

// A terminal with a map of its own says whether a talk group is of use where the radio is.
void callMgr_TermLocationEvent(uint16_t group, uint8_t marginKm) {
    if (!self.isLinkUp) return geoZone_AnswerCandidate(false);
    TermMessage(0x0A).add16(group).add({marginKm}).send();
}

void callMgr_TermPostLocationEvent(uint16_t group, uint8_t marginKm) {
    osMsg_Call<callMgr_TermLocationEvent>(TASK_ID_PERS, group, marginKm);
}

}  // namespace

void callMgr_TermInit() {
    callMgr_TermInitNotices();
    self.isEnabled = paramDb_ReadField(ports_map27On);
    if (!self.isEnabled) return;
    if (gps_GetMode() == LOCATION_MODE_OUTSIDE)
        geoZone_RegisterCandidateFallback(callMgr_TermPostLocationEvent);
    callMgr_OpenTerminalRequests();
    osMsg_Send(TASK_ID_MAP27,
               Map27Start{.mode = static_cast<Map27Mode>(paramDb_ReadField(ports_map27Raw)),
                          .onRawData = callMgr_TermOnMessage});
}

void callMgr_TermStop() {
    self.isEnabled = false;
    if (paramDb_ReadField(ports_map27On)) callMgr_CloseTerminalRequests();
}

void callMgr_TermEnable(bool on) { self.isEnabled = on; }
bool callMgr_TermIsEnabled() { return self.isEnabled; }

void callMgr_TermOnLinkState(const Map27LinkState& link) {
    self.isLinkUp = link.isUp;
    self.longestMessage = link.longestPayload;
    if (!link.isUp) {
        callMgr_TermReleaseTalkKey();
        callMgr_TermAbandonSession();
    }
    hunt_RequestTraceEnable(!link.isUp, link.longestPayload);
}

void callMgr_TermOnLinkError(const Map27LinkError& report) {
    switch (report.error) {
        case MAP27_ERROR_REFUSED:
            sysErr_Record(925);
            return;
        case MAP27_ERROR_LINK:
            sysErr_Record(929);
            return;
        case MAP27_ERROR_BAD_LINE:
            return callMgr_TermSendError(TERM_ERROR_LENGTH);
    }
    sysErr_Record(942, report.error);
}

bool callMgr_TermIsLinkUp() { return self.isLinkUp; }

void callMgr_TermSend(std::span<const uint8_t> message, std::span<const uint8_t> data) {
    if (!self.isLinkUp) return;
    if (callMgr_GetStartRecord().traceDirection) trace("vRD ");
    const size_t size = message.size() + data.size();
    auto* const bytes = static_cast<uint8_t*>(osHeap_Alloc(size));
    std::ranges::copy(data, std::ranges::copy(message, bytes).out);
    osMsg_Send(TASK_ID_MAP27,
               Map27Send{.bytes = bytes, .size = std::min<uint32_t>(size, self.longestMessage)});
}

void callMgr_TermSendError(TermError error) {
    self.errorsSent++;
    TermMessage(0xB4).add({error}).send();
}

uint32_t callMgr_TermErrorsSent() { return self.errorsSent; }

void callMgr_TermSendTrace(std::span<const char> line) {
    if (self.isLinkUp)
        hunt_SendTraceText(line.data(), std::min<size_t>(line.size(), self.longestMessage));
}

void callMgr_TraceDialString(const char* text) {
    if (callMgr_GetStartRecord().traceDump) trace("DialStr ", text);
}

void callMgr_TermTraceReceived(std::span<const uint8_t> message) {
    constexpr std::string_view HEADING = "DTE->Radio ";
    if (callMgr_GetStartRecord().traceDirection) trace("^DR ");
    if (!callMgr_GetStartRecord().traceDump) return;
    char digits[HUNT_TRACE_CONTENT];
    baseLib_BytesToHex(message.data(),
                       std::min(message.size(), (sizeof digits - HEADING.size()) / 2), digits);
    trace(HEADING, digits);
}
