#include "trunking/calls/lastCall.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pers/interface/networkMessages.h"
#include "pers/lines/alertOut.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "storage/config/persStore.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/trunkNames.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/map27Notices.h"

namespace {

constexpr int ERROR_BLOCK_KIND = 61, ERROR_NOT_REDIRECTED = 170;

enum LastKind : uint32_t {
    LAST_ADDRESS_WITH_TEXT = 2,  // the requester's
    LAST_ADDRESS_WITH_NUMBER,
    LAST_ADDRESS,
    LAST_PABX,
    LAST_PSTN,
};

struct StoredDiversion {
    Be32 lastFlags;  // LastCallFlags; 0: there is none
    Be32 lastKind;
    Be32 scheme;
    Be16 prefix;
    Be16 ident;
    uint8_t individual;
    uint8_t textLength;
    char text[35];
    uint8_t isOverBearer;  // it counts there alone, and one of a site at sites
    uint8_t reserved[2];
};
static_assert(sizeof(StoredDiversion) == 56);

constinit struct {
    StoredDiversion asked;  // and not yet confirmed
    ActivityClient* client;
    TrunkCallRecord request;
} self{};

// --- The stored diversion

// False: other settings may number their systems in a way that leaves no place for this one.
bool findItem(PersItem* item) {
    const uint8_t system = dbGet_CurrentSelection();
    *item = static_cast<PersItem>(PERS_ITEM_TRUNKED_ADDRESS_0 + system);
    return system < SYSTEM_NONE;
}

StoredDiversion load() {
    StoredDiversion stored{};
    PersItem item;
    if (findItem(&item)) persStore_ReadItem(item, &stored, sizeof stored);
    if (stored.isOverBearer != callMgr_IsOverBearer()) return {};
    stored.text[sizeof stored.text - 1] = '\0';
    return stored;
}

TrunkAddressParts partsOf(const StoredDiversion& stored) {
    return {TrunkScheme{uint32_t{stored.scheme}}, stored.prefix, stored.ident};
}

void lastCall_Publish(const StoredDiversion& stored) {
    GroupScanStatus notice{.status = stored.lastFlags,
                           .partyKind = stored.lastKind,
                           .words = {stored.scheme, uint32_t{stored.prefix} << 16 | stored.ident},
                           .flag = stored.individual};
    const TrunkNameQuery party = {
        .address = partsOf(stored),
        .flags = static_cast<uint16_t>(stored.individual ? 0 : TRUNK_CALL_GROUP),
        .digits = stored.text};
    if (stored.lastFlags == 0 || !trkName_ForAddress(party, stored.text, nullptr, notice.text)) {
        baseLib_StrlcpyUtf8(notice.text, stored.text, sizeof notice.text);
    }
    notice.textLength = static_cast<uint8_t>(strlen(notice.text));
    pers_PostRequest1c26(notice);
}

void store(StoredDiversion stored) {
    PersItem item;
    stored.isOverBearer = callMgr_IsOverBearer();
    if (findItem(&item)) persStore_SaveItem(item, &stored, sizeof stored);
    lastCall_Publish(stored);
}

void lastCall_Clear() { store({.scheme = TRUNK_SCHEME_MPT}); }

// The LastCallFlags of these DiversionOptions.
uint32_t kindsOf(uint8_t options) { return (options & DIVERT_KINDS) / DIVERT_SPEECH; }

void fillAddress(StoredDiversion& stored, const TrunkCallRecord& record) {
    const TrunkAddressParts parts = trunkAddr_Split(record.calledAddress.address);
    stored.scheme = parts.scheme;
    stored.prefix = parts.prefix;
    stored.ident = parts.ident;
    dialPlan_DialStringForAddress(parts.prefix, parts.ident, false,
                                  stored.individual ? 0 : TRUNK_CALL_GROUP,
                                  {record.identBase, record.identBaseFlag != 0}, stored.text);
    stored.lastKind = LAST_ADDRESS_WITH_NUMBER;
    if (stored.text[0] != '\0') return;
    baseLib_StrlcpyUtf8(stored.text, record.text, sizeof stored.text);
    stored.lastKind = stored.text[0] != '\0' ? LAST_ADDRESS_WITH_TEXT : LAST_ADDRESS;
}

void fillDigits(StoredDiversion& stored, const TrunkAddressBlock& party) {
    const size_t count = std::min<size_t>(party.digitCount, sizeof stored.text - 2);
    stored.text[0] = '0';
    for (size_t i = 0; i < count; i++) stored.text[i + 1] = static_cast<char>('0' + party.digit(i));
    stored.lastKind = party.form == TRUNK_FORM_PSTN ? LAST_PSTN : LAST_PABX;
}

// --- Requests

bool svcReq_Run() {
    return self.request.kind == TRUNK_REQUEST_DIVERSION ? callMgr_SendServiceRequest(self.request)
                                                        : callMgr_SendServiceOptions(self.request);
}

// An MPT1327 site doesn't say whether the new party is a group.
bool isOwnGroup(const TrunkAddressBlock& party) {
    return !callMgr_IsOverBearer() && party.form == TRUNK_FORM_ADDRESS &&
           party.address.scheme != TRUNK_SCHEME_LONG && tcfg_IsFleetGroupAddress(party.address);
}

bool sendAgain(const TrunkCallRecord& record) {
    switch (record.kind) {
        case TRUNK_REQUEST_CALL:
            return callMgr_SendCallRequest(record);
        case TRUNK_REQUEST_SHORT_DATA:
            return callMgr_SendShortDataRecord(record);
        case TRUNK_REQUEST_ADDRESSED_DATA:
            return callMgr_SendAddressedData(record);
        case TRUNK_REQUEST_STATUS:
            return callMgr_SendStatus(record);
        case TRUNK_REQUEST_DIVERSION:
            return callMgr_SendServiceRequest(record);
        case TRUNK_REQUEST_DIVERSION_QUERY:
            return callMgr_SendServiceOptions(record);
        case TRUNK_REQUEST_STORED_ADDRESS:
            return callMgr_SendStoredAddress(record);
        case TRUNK_REQUEST_GAS:
            return callMgr_SendValueData(record);
        case TRUNK_REQUEST_TWO_PARTY:
            return callMgr_SendTwoParty(record);
        case TRUNK_REQUEST_REPORT:
            return callMgr_SendGasRequest(record);
        case TRUNK_REQUEST_SETTING:
        case TRUNK_REQUEST_LIST_ENTRY:
        case TRUNK_REQUEST_OTHER_LIST_ENTRY:
        case TRUNK_REQUEST_BLOCK:
        case TRUNK_REQUEST_POSITION_REPORT:
            break;
    }
    sysErr_Record(ERROR_NOT_REDIRECTED, record.kind);
    return false;
}

// --- The outside alert

uint32_t speechAlertBits(uint16_t flags) {
    const bool isEmergency = flags & TRUNK_FLAG_EMERGENCY;
    if (flags & (TRUNK_FLAG_GROUP | TRUNK_FLAG_ALL)) {
        return ALERT_OPTION_SPEECH | ALERT_OPTION_GROUP |
               (isEmergency ? ALERT_OPTION_GROUP_EMERGENCY : ALERT_OPTION_GROUP_NORMAL);
    }
    return ALERT_OPTION_SPEECH | ALERT_OPTION_UNIT |
           (isEmergency ? ALERT_OPTION_UNIT_EMERGENCY : ALERT_OPTION_UNIT_NORMAL);
}

}  // namespace

void lastCall_Fill(const TrunkCallRecord& diversion) {
    constexpr uint16_t FIRST_EXTENSION = 1000;
    StoredDiversion& stored = self.asked;
    stored = {};
    if (diversion.noAddress || !(diversion.serviceOptions & DIVERT_OWN)) return;
    const TrunkAddressBlock& party = diversion.calledAddress;
    stored.lastFlags = kindsOf(diversion.serviceOptions);
    stored.individual = !(diversion.callFlags & TRUNK_FLAG_GROUP);
    if (party.form == TRUNK_FORM_ADDRESS) fillAddress(stored, diversion);
    if (party.form == TRUNK_FORM_PSTN || party.form == TRUNK_FORM_PABX) fillDigits(stored, party);
    if (party.form == TRUNK_FORM_EXTENSION) {
        callMgr_U16ToText(party.extension + FIRST_EXTENSION, stored.text);
        stored.lastKind = LAST_PABX;
    }
    stored.textLength = static_cast<uint8_t>(strlen(stored.text));
}

void lastCall_Save() {
    if (self.asked.lastFlags != 0) store(std::exchange(self.asked, {}));
}

void lastCall_End(uint8_t options) {
    StoredDiversion stored = load();
    const uint32_t goOn = stored.lastFlags & ~kindsOf(options);
    if (!(options & DIVERT_OWN) || goOn == stored.lastFlags) return;
    if (goOn == 0) return lastCall_Clear();
    stored.lastFlags = goOn;
    store(stored);
}
void lastCall_Show() { lastCall_Publish(load()); }

void lastCall_ClearIfFlagged(uint32_t flags, const TrunkAddressParts& caller) {
    const StoredDiversion stored = load();
    const bool isFromThere = stored.individual && caller.isSameParty(partsOf(stored));
    if ((stored.lastFlags & flags) && !isFromThere) lastCall_Clear();
}

void svcReq_Open() {
    self.client = callMgr_RegisterClient([](TrunkActivityResult) {});
}
void svcReq_Close() { callMgr_UnregisterClient(&self.client); }

TrunkOutcome svcReq_Request(const TrunkCallRecord& record) {
    const bool isOffered = record.kind == TRUNK_REQUEST_DIVERSION ? callMgr_HasOpServiceRequest()
                                                                  : callMgr_HasOpServiceOptions();
    if (!isOffered) return TRUNK_LACKS_DIVERSION;
    if (!callMgr_RequestActivity(TRUNK_PRIORITY_DIVERSION, self.client, svcReq_Run, 0, 0, false)) {
        return TRUNK_REFUSED;
    }
    self.request = record;
    return TRUNK_ACCEPTED;
}

void svcReq_OnRedirect(const RedirectRecord& redirect) {
    callMgr_TermIncomingCall(redirect);
    TrunkCallRecord record = callMgr_GetCurrentRequest();
    record.calledAddress = redirect.target;
    record.selectionA = record.selectionB = record.selectionC = 0;  // they name whom he has called
    record.text[0] = '\0';
    if (redirect.isGroup || isOwnGroup(redirect.target)) {
        record.callFlags |= TRUNK_FLAG_GROUP;
    } else {
        record.callFlags &= ~(TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST);
    }
    if (callMgr_FollowDiversion() && sendAgain(record)) return;
    // Whoever was told of the diversion waits for the call to that party: it begins, and fails.
    callMgr_OnEvent(TRUNK_EVENT_SETUP);
    callMgr_OnEvent(TRUNK_EVENT_FAILED);
}

uint32_t callKind_BlockAlertBits(ReceivedBlockKind kind, uint16_t callFlags) {
    if (svcMode_IsMode2System()) return 0;
    switch (kind) {
        case RECEIVED_MISSED_CALL:
        case RECEIVED_CALL_BACK:
            return speechAlertBits(callFlags);
        case RECEIVED_TEXT:
            return ALERT_OPTION_TEXT;
        case RECEIVED_STATUS:
            return ALERT_OPTION_STATUS;
        case RECEIVED_UNKNOWN_CALLER:
            break;
    }
    sysErr_Record(ERROR_BLOCK_KIND, kind);
    return 0;
}

uint32_t callKind_IncomingAlertBits(bool isDataCall, uint16_t callFlags) {
    if (isDataCall) {
        const bool isEmergency = callFlags & TRUNK_FLAG_EMERGENCY;
        return ALERT_OPTION_DATA |
               (isEmergency ? ALERT_OPTION_DATA_EMERGENCY : ALERT_OPTION_DATA_NORMAL);
    }
    uint32_t bits = speechAlertBits(callFlags);
    if ((bits & ALERT_OPTION_UNIT) && (callFlags & TRUNK_FLAG_INCLUDE))
        bits |= ALERT_OPTION_INCLUDE;
    return bits;
}

void callKind_Alert(uint32_t options, uint16_t callFlags, bool urgent) {
    constexpr uint16_t LEVEL_1 = 0x0800;
    const uint32_t level = (callFlags & TRUNK_FLAG_ALERT_LEVEL) / LEVEL_1;
    if (level != 0 || tcfg_OptionsAllowed(options)) alertOut_Trigger(urgent, level);
}
