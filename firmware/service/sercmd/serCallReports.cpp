#include "service/sercmd/serCallReports.h"

#include <algorithm>
#include <iterator>

#include "cp/task/stunKill.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "service/sercmd/serReports.h"

namespace {

constexpr uint64_t REPEATED_WITHIN_MS = 1000;

constinit struct {
    CountedText<35> lastCaller;
    uint64_t lastCallerMs;
} self{};

bool isListening() { return serCmd_ReportsAllowed() && !radioSvc_IsKilled(); }

void addCodes(SerPayload& payload, std::string_view codes) {
    for (const uint8_t code : codes)
        payload.character(code > 15 ? 'X' : baseLib_HexDigitUpper(code));
}

template <size_t Size>
uint32_t digitOf(const uint8_t (&digits)[Size], uint32_t index, uint32_t other) {
    return index < Size ? digits[index] : other;
}

bool isRepeated(const CountedText<35>& caller) {
    const uint64_t now = osClock_Milliseconds();
    const bool isSame = serPayload_Text(caller) == serPayload_Text(self.lastCaller);
    const bool isSoon = now - self.lastCallerMs < REPEATED_WITHIN_MS;
    self = {caller, now};
    return isSame && isSoon;
}

// The digits of a call's frame.
enum : uint32_t { SYSTEM_SELCALL = 0, SYSTEM_OTHER = 1, SYSTEM_P25 = 4, SYSTEM_DMR = 5 };
enum : uint32_t { TYPE_SHORT_DATA = 4, TYPE_WITH_TEXT = 7 };
enum : uint32_t { TO_GROUP = 1, TO_ALL = 2, TO_OTHERS = 3, TO_UNKNOWN = 4 };

void addStatus(SerPayload& payload, const CallReport& report) {
    if (report.statusDigits == 2) {
        payload.decimal(report.status[0], 1).decimal(report.status[1], 1);
    } else if (report.statusDigits == 1) {
        payload.character('0').hex(report.status[0], 1);
    } else {
        payload.text("FF");
    }
}

void addParties(SerPayload& payload, const CallReport& report, uint32_t system, uint32_t type,
                uint32_t addressee) {
    const bool isShared = addressee == TO_GROUP || addressee == TO_ALL;
    const bool namesCalled = addressee >= TO_OTHERS || (system == SYSTEM_DMR && isShared);
    const bool hasCalled =
        system == SYSTEM_SELCALL || system == SYSTEM_DMR || type == TYPE_WITH_TEXT;
    const std::string_view called = serPayload_Text(report.called),
                           caller = serPayload_Text(report.caller);
    if (namesCalled && system == SYSTEM_SELCALL) {
        addCodes(payload, called);
    } else if (namesCalled && hasCalled) {
        payload.text(called);
    }
    if (namesCalled && !called.empty() && !caller.empty()) payload.character('-');
    if (system == SYSTEM_P25 || system == SYSTEM_DMR || type == TYPE_SHORT_DATA) {
        payload.text(caller);
    } else {
        addCodes(payload, caller);
    }
}

}  // namespace

void serCmd_ReportCaller(const CallPresentation& call) {
    constexpr uint8_t systems[] = {0, SYSTEM_SELCALL, 1, 1, SYSTEM_P25, SYSTEM_DMR, 6};
    if (!isListening() || call.callClass == CALL_BY_NONE) return;
    const std::string_view caller = serPayload_Text(call.caller.shortName);
    if (call.callClass == CALL_BY_MDC1200 && call.flag) {
        return serCmd_SendReport('r', SerPayload().text("60110FF").text(caller));  // an emergency
    }
    if (call.callClass == CALL_BY_P25 && isRepeated(call.caller.shortName)) return;
    const uint32_t system = digitOf(systems, call.callClass, SYSTEM_OTHER);
    serCmd_SendReport('r', SerPayload().text("2E").decimal(system, 1).text(caller));
}

void serCmd_ReportStatus(const StatusReceived& status) {
    constexpr uint8_t kinds[] = {0, 0, 6, 2, 5, 1, 9, 7, 8, 3, 4};
    if (!isListening()) return;
    const bool isDmr = status.signalling == CALL_BY_DMR;
    if (!isDmr && status.signalling != CALL_BY_P25) sysErr_Record(1039, status.signalling);
    SerPayload payload;
    payload.decimal(isDmr ? SYSTEM_DMR : SYSTEM_OTHER, 1).character('7');
    payload.decimal(status.statusKind == STATUS_KIND_ALARM, 1).decimal(status.flag, 1);
    payload.decimal(digitOf(kinds, status.statusKind, 0), 1).hex(status.status, 2);
    if (isDmr) {
        const std::string_view group =
            status.flag ? serPayload_Text(status.receiver.shortName) : "";
        SerPayload sender;  // an alarm that a call hides names none
        if (status.sender.number != 0) sender.number(status.sender.number);
        payload.text(group).text(group.empty() || sender.size == 0 ? "" : "-").text(sender);
    }
    if (serCmd_EventsWanted()) serCmd_SendReport('r', payload);
}

void serCmd_ReportCall(const CallReport& report) {
    constexpr uint8_t systems[] = {SYSTEM_OTHER, SYSTEM_SELCALL, 3, 2, SYSTEM_OTHER, SYSTEM_DMR, 6};
    constexpr uint8_t types[] = {0, 2, 5, 3, TYPE_SHORT_DATA, 6, 0, TYPE_WITH_TEXT};
    constexpr uint8_t addressees[] = {0, TO_GROUP, TO_ALL, TO_UNKNOWN, TO_OTHERS};
    if (!isListening() || report.reportType == CALL_REPORT_ALERT) return;
    const uint32_t system = digitOf(systems, report.source, SYSTEM_OTHER);
    const uint32_t type = digitOf(types, report.reportType, 0);
    const uint32_t addressee = digitOf(addressees, report.addressee, 0);
    const bool isEmergency = report.emergency == 1 || report.emergency == 2;

    SerPayload payload;
    payload.decimal(system, 1).decimal(type, 1).decimal(isEmergency, 1).decimal(addressee, 1);
    addStatus(payload.character('0'), report);
    addParties(payload, report, system, type, addressee);
    if (type == TYPE_WITH_TEXT) {
        payload.character('-').text({report.text, strnlen(report.text, sizeof report.text)});
    }
    const bool isWanted = addressee != TO_OTHERS || serCmd_GetLink()->reports.callsToOthers;
    if (serCmd_EventsWanted() && isWanted) serCmd_SendLongText(payload);
    if (type == TYPE_SHORT_DATA) serCmd_ReportStoredStatus();
}
