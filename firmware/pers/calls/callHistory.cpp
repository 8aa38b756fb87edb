#include "pers/calls/callHistory.h"

#include <optional>

#include "pers/calls/callers.h"
#include "pers/messages/statusSend.h"
#include "pers/records/inbox.h"
#include "platform/BaseLibrary/numbers.h"

namespace {

constinit struct { std::optional<ReceivedCallRecord> candidate; } self{};

InboxItem itemOf(const ReceivedCallRecord& call, bool announced) {
    InboxItem item{.stores = true,
                   .tag = announced,
                   .flags = call.isEmergency() ? CALL_LOG_URGENT : 0,
                   .sender = {.name = callPres_NameOfCaller(call),
                              .number = call.caller.number,
                              .shortName = callPres_AddressText(call)},
                   .channelEntry = call.channel,
                   .zone = call.zone,
                   .value = call.contactList};
    NameRecord& sender = item.sender;
    if (sender.name.length == 0) sender.name.set(sender.shortName.text);
    return item;
}

void setStatus(InboxItem& item, uint32_t status, const char* text) {
    item.itemKind = CALL_LOG_STATUS_4;
    item.reference = status;
    baseLib_StrlcpyUtf8(item.label, text, sizeof item.label);
}

void log(const ReceivedCallRecord& call, bool announced) {
    InboxItem item = itemOf(call, announced);
    if (call.subKind == CALL_AS_ALERT) item.itemKind = CALL_LOG_ALERT;
    if (call.subKind == CALL_TO_UNIT && call.statusDigits != 0) {
        setStatus(item, call.level, callPres_SlotAlias(call.profile, call.level).text);
    }
    recQueue_Add(item);
}

}  // namespace

bool callSess_IsHistoryEnabled() { return recQueue_GetMode() != INBOX_OFF; }
bool callSess_ShouldLog(const CallSession& session) {
    return session.isKept && callSess_IsHistoryEnabled();
}
void callSess_LogHistory(const CallSession& session, bool announced) {
    log(session.received, announced);
}

bool callSess_LogStatusItem(ChannelEntry channel, uint32_t source, bool toGroup, uint16_t status,
                            const char* text) {
    if (!callSess_IsHistoryEnabled()) return false;
    ReceivedCallRecord call{.channel = channel,
                            .profile = dbGet_ProfileOfEntry(channel),
                            .zone = static_cast<uint8_t>(dbGet_ZoneOfEntry(channel)),
                            .contactList = dbGet_ContactList(channel),
                            .phase = SIGNALLING_DMR,
                            .subKind = CALL_AS_STATUS,
                            .caller = {.number = source}};
    auto* digits = reinterpret_cast<char*>(call.caller.digits);
    call.caller.length = baseLib_U32ToDecimalString(source, digits, sizeof call.caller.digits);
    InboxItem item = itemOf(call, true);
    setStatus(item, status, text);
    if (toGroup) item.flags = INBOX_TO_SEVERAL;
    recQueue_Add(item);
    return true;
}

void callSess_LogAlarm(const ReceivedCallRecord& call, const NameRecord& caller) {
    if (!callSess_IsHistoryEnabled()) return;
    InboxItem item = itemOf(call, true);
    item.sender = caller;
    item.sender.number = call.caller.number;
    recQueue_Add(item);
}

// The unit that we have asked to transmit hasn't called.
void callSess_KeepMissedCandidate(const CallSession& session) {
    callSess_DropMissedCandidate();
    const ReceivedCallRecord& call = session.received;
    if (!session.isKept || call.subKind != CALL_TO_UNIT || call.handled) return;
    if (sigCall_IsMarkedId(call.caller.number)) return sigCall_SetMarkedId(false, 0);
    self.candidate = call;
}

void callSess_FlushMissedCandidate() {
    if (self.candidate && callSess_IsHistoryEnabled()) log(*self.candidate, true);
    callSess_DropMissedCandidate();
}
void callSess_DropMissedCandidate() { self.candidate.reset(); }
