#include "trunking/calls/requestModules.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pers/talk/volumeLevel.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRequests.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/dialling/trunkDirectory.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupReport.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/reports/map27Terminal.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/terminalEvents.h"

namespace {

constexpr int ERROR_TEXT_CUT = 118, ERROR_CODING = 213;

enum ModuleId : uint8_t {
    MODULE_NORMAL,
    MODULE_URGENT,
    MODULE_EMERGENCY,
    MODULE_TWO_PARTY,
    MODULE_SHORT_DATA,
    MODULE_BLOCK,
    MODULE_TERMINAL,
    MODULES,
};
using Send = bool (*)(const TrunkCallRecord& record);

struct Module {
    ActivityClient* client;
    TrunkCallRecord record;
    Send send;
    bool fromTerminal;
    bool hasGoneOut;
};

constinit struct {
    Module modules[MODULES];
    bool isUrgentClaimed;

    BlockRequest block;
    void (*blockDone)(BlockResult result);
    GasRequest terminalGroups;
} self{};

// --- Keep, ask for the radio, send

template <ModuleId Id>
bool start() {
    Module& module = self.modules[Id];
    module.hasGoneOut = module.send(module.record);
    return module.hasGoneOut;
}

struct Order {
    TrunkPriority priority;
    Send send;
    bool fromTerminal;
    bool allowWhenBarred;
    TrunkOutcome refusal = TRUNK_REFUSED;
};

template <ModuleId Id>
TrunkOutcome queue(const TrunkCallRecord& record, const Order& order) {
    Module& module = self.modules[Id];
    if (!order.allowWhenBarred && trkDir_BarsCalls(record.selectionA, record.selectionB)) {
        return TRUNK_GROUP_BARRED;
    }
    if (!callMgr_RequestActivity(order.priority, module.client, start<Id>, 0, 0,
                                 order.allowWhenBarred)) {
        return order.refusal;
    }
    module = {module.client, record, order.send, order.fromTerminal};
    return TRUNK_ACCEPTED;
}

template <ModuleId Id>
TrunkOutcome queueCall(const TrunkCallRecord& record, TrunkPriority priority, bool fromTerminal) {
    if ((record.callFlags & TRUNK_FLAG_GUARDED) && !callMgr_GuardedCallsAvailable()) {
        return TRUNK_LACKS_GUARDED_CALLS;
    }
    return queue<Id>(record,
                     {priority, callMgr_SendCallRequest, fromTerminal, Id == MODULE_EMERGENCY});
}

TrunkOutcome queueForTerminal(const TrunkCallRecord& record, TrunkPriority priority, Send send,
                              TrunkOutcome refusal = TRUNK_REFUSED) {
    const bool isStatus = priority == TRUNK_PRIORITY_TERMINAL_STATUS;
    return queue<MODULE_TERMINAL>(record, {priority, send, true, isStatus, refusal});
}

TermRequestClass classForTerminal(TrunkRequestKind kind) {
    if (kind == TRUNK_REQUEST_CALL) return TERM_CLASS_CALL;
    const bool isDiversion =
        kind == TRUNK_REQUEST_DIVERSION || kind == TRUNK_REQUEST_DIVERSION_QUERY;
    return isDiversion ? TERM_CLASS_DIVERSION : TERM_CLASS_SHORT_DATA;
}

bool queueGroups(const TrunkAddressBlock& to, Send send) {
    return callMgr_HasOpDataWithValue() &&
           queueForTerminal({.kind = TRUNK_REQUEST_GAS, .calledAddress = to},
                            TRUNK_PRIORITY_TERMINAL_GAS, send) == TRUNK_ACCEPTED;
}

bool isTerminalsDataCall(ModuleId id) {
    return id == MODULE_TERMINAL && self.modules[id].record.optionFlags & TRUNK_OPTION_CALL;
}

// --- Results. Of a request that the signalling has begun, the events have told; any other was
// accepted all the same, and somebody waits for it.

// An outside bearer tells a terminal of its calls and diversions, and leaves messages to these.
bool hasSignallingTold(const Module& module) {
    const bool leavesMessages = callMgr_IsOverBearer();
    if (module.fromTerminal && leavesMessages &&
        classForTerminal(module.record.kind) == TERM_CLASS_SHORT_DATA)
        return false;
    return module.hasGoneOut && callMgr_IsActivityAnswered();
}

void tellTerminal(const TrunkCallRecord& record, TrunkActivityResult result) {
    const bool isDone = result == TRUNK_ACTIVITY_DONE;
    if (!isDone && result != TRUNK_ACTIVITY_CANCELLED) {
        return callMgr_TermSendError(TERM_ERROR_REFUSED);
    }
    const TrunkAddress party = record.calledAddress.address;
    callMgr_TermPostCallEvent({classForTerminal(record.kind),
                               isDone ? TERM_RESULT_DONE : TERM_RESULT_ABORTED, party, party});
}

template <ModuleId Id>
void onResult(TrunkActivityResult result) {
    const Module& module = self.modules[Id];
    if (hasSignallingTold(module)) return;
    if (isTerminalsDataCall(Id)) callMgr_TermSetDataCall(false);
    if (module.fromTerminal) return tellTerminal(module.record, result);
    if (result == TRUNK_ACTIVITY_CANCELLED) return;
    const bool hadService = module.hasGoneOut || result == TRUNK_ACTIVITY_NO_TURN;
    pers_PostAnswer(callMgr_RequesterOf(module.record),
                    hadService ? TRUNK_REFUSED : TRUNK_NO_SERVICE);
}

bool emergencyTriesAgain() {
    if (tcfg_TestServiceFlags(CALL_FOR_REPEATED_EMERGENCY)) return emerg_TriesAgain();
    return (callMgr_GetCallRecord()->callFlags & TRUNK_FLAG_URGENT) &&
           callMgr_StoredNumberIndex() != 0;
}

void callMgr_EmergencyCallResult(TrunkActivityResult result) {
    constexpr uint16_t SILENT_AFTERWARDS = 2;
    emerg_OnKeyRequestA();
    callMgr_PostEvent(TRUNK_EVENT_EMERGENCY_OVER);
    const Module& module = self.modules[MODULE_EMERGENCY];
    if (module.fromTerminal && !hasSignallingTold(module)) tellTerminal(module.record, result);
    if (std::exchange(self.isUrgentClaimed, false) ||
        tcfg_Read(numbering_trunkType) != SILENT_AFTERWARDS)
        return;
    if (result != TRUNK_ACTIVITY_DONE && emergencyTriesAgain()) return;
    svcFlag_Set(false, SERVICE_FLAG_BOTH);
    pers_SetProbeMode(true);
}

void onShortDataResult(TrunkActivityResult result) {
    callMgr_TellMessageResult(self.modules[MODULE_SHORT_DATA].record,
                              result == TRUNK_ACTIVITY_DONE ? TRUNK_TEXT_SENT : TRUNK_REFUSED);
}

void onBlockResult(TrunkActivityResult result) {
    constexpr BlockResult results[] = {BLOCK_DONE, BLOCK_FAILED, BLOCK_INTERRUPTED, BLOCK_FAILED,
                                       BLOCK_INTERRUPTED};
    self.blockDone(results[result]);
}

constexpr void (*resultHandlers[MODULES])(TrunkActivityResult) = {
    onResult<MODULE_NORMAL>,    onResult<MODULE_URGENT>, callMgr_EmergencyCallResult,
    onResult<MODULE_TWO_PARTY>, onShortDataResult,       onBlockResult,
    onResult<MODULE_TERMINAL>,
};

struct TextCoding {
    TrunkDataType dataType;
    TextCodec codec;
    uint8_t bits;  // of a character, on air
};
constexpr TextCoding textCodings[] = {
    {TRUNK_DATA_TEXT_7, TEXT_CODEC_ASCII, 7},
    {TRUNK_DATA_TEXT_8, TEXT_CODEC_CODEPAGE, 8},
    {TRUNK_DATA_TEXT_16, TEXT_CODEC_UTF16BE, 16},
};
const TextCoding* textCoding() {
    const uint8_t coding = tcfg_Read(dataOptions_textCoding);
    return coding < std::size(textCodings) ? &textCodings[coding] : nullptr;
}

}  // namespace

void callMgr_OpenRequests() {
    for (size_t id = 0; id < MODULE_TERMINAL; id++) {
        self.modules[id].client = callMgr_RegisterClient(
            resultHandlers[id], id == MODULE_BLOCK ? ACTIVITY_OF_RADIO : ACTIVITY_FOR_USERS);
    }
}

void callMgr_CloseRequests() {
    for (size_t id = 0; id < MODULE_TERMINAL; id++) {
        callMgr_UnregisterClient(&self.modules[id].client);
    }
}

// --- Calls

TrunkOutcome callMgr_RequestNormalCall(const TrunkCallRecord& record, bool fromTerminal) {
    if (emerg_WasOnlyStatus()) return callMgr_RequestEmergencyCall(record, fromTerminal);
    // It would wait for the site, and then go out before the emergency.
    if (emerg_IsActive() && sigRec_HasNoService()) return TRUNK_NO_SERVICE;
    return queueCall<MODULE_NORMAL>(record, TRUNK_PRIORITY_CALL, fromTerminal);
}

TrunkOutcome callMgr_RequestEmergencyCall(const TrunkCallRecord& record, bool fromTerminal) {
    if (emerg_Bars(record)) return TRUNK_REFUSED;
    TrunkCallRecord emergency = record;
    emergency.callFlags |= TRUNK_FLAG_EMERGENCY;
    return queueCall<MODULE_EMERGENCY>(emergency, TRUNK_PRIORITY_EMERGENCY_CALL, fromTerminal);
}

TrunkOutcome callMgr_RequestUrgentCall(const TrunkCallRecord& record) {
    return queueCall<MODULE_URGENT>(record, TRUNK_PRIORITY_URGENT_CALL, false);
}

TrunkOutcome callMgr_RequestTwoPartyCall(const TrunkCallRecord& record) {
    if (!callMgr_HasOpTwoPartyCall()) return TRUNK_LACKS_TWO_PARTY;
    return queue<MODULE_TWO_PARTY>(record, {TRUNK_PRIORITY_TWO_PARTY, callMgr_SendTwoParty});
}

void callMgr_WithdrawWaitingCall() {
    for (const ModuleId id : {MODULE_NORMAL, MODULE_TWO_PARTY, MODULE_TERMINAL}) {
        const Module& module = self.modules[id];
        const bool isCall = id != MODULE_TERMINAL || isTerminalsDataCall(id);
        if (isCall && !module.hasGoneOut) callMgr_ReleaseActivity(module.client);
    }
}

void callMgr_ClaimUrgent() { self.isUrgentClaimed = true; }

bool callMgr_WithdrawEmergencyCall() {
    ActivityClient* client = self.modules[MODULE_EMERGENCY].client;
    if (!callMgr_HasRequest(client)) return false;
    callMgr_ReleaseActivity(client);
    return true;
}

void callMgr_EndEmergencyCall() {
    if (callMgr_WithdrawEmergencyCall()) return;
    // The event ends any other call for the user, who would be surprised if it went out later.
    for (const ModuleId id : {MODULE_NORMAL, MODULE_TWO_PARTY, MODULE_URGENT})
        callMgr_ReleaseActivity(self.modules[id].client);
    callMgr_PostEvent(TRUNK_EVENT_EMERGENCY_OVER);
}

// --- Texts

TrunkOutcome callMgr_SendShortData(std::span<const uint8_t> data, TrunkAddress address,
                                   uint16_t callFlags, TrunkChoice choice, const char* text,
                                   Requester requester) {
    if (!callMgr_HasOpShortData()) return TRUNK_LACKS_SHORT_DATA;
    TrunkCallRecord record =
        callMgr_NewRecord(TRUNK_REQUEST_SHORT_DATA, address, callFlags, choice, requester);
    if (!callMgr_FillDataBlock(&record.dataBlock, data)) return TRUNK_REFUSED;
    const size_t copied = baseLib_StrlcpyUtf8(record.text, text, sizeof record.text);
    if (copied != strlen(text)) sysErr_Record(ERROR_TEXT_CUT, copied, strlen(text));
    if (!callMgr_HasOpStatus()) return TRUNK_LACKS_STATUS;
    return callMgr_RequestText(record);
}

TrunkOutcome callMgr_RequestText(const TrunkCallRecord& record) {
    const TrunkPriority priority =
        callMgr_IsApiRequest(record) ? TRUNK_PRIORITY_API_MESSAGE : TRUNK_PRIORITY_TEXT;
    return queue<MODULE_SHORT_DATA>(record, {priority, callMgr_SendShortDataRecord});
}

bool callMgr_FillDataBlock(TrunkDataBlock* block, std::span<const uint8_t> utf8) {
    const TextCoding* coding = textCoding();
    if (!coding) {
        block->dataType = TRUNK_DATA_UNKNOWN;
        sysErr_Record(ERROR_CODING, tcfg_Read(dataOptions_textCoding));
        return false;
    }
    const size_t room = callMgr_MaxDataChars() * (coding->bits > 8 ? 2 : 1);
    size_t length = 0;
    const TextStatus status =
        baseLib_TextConvert({block->data, std::min(room, sizeof block->data)}, &length,
                            TEXT_CODEC_UTF8, coding->codec, {utf8.data(), utf8.size()});
    block->dataType = coding->dataType;
    block->dataLength = static_cast<uint16_t>(length);
    block->dataLastBits = 8;
    return status == TEXT_OK;
}

uint16_t callMgr_MaxDataChars() {
    const CallMgrStartRecord& signalling = callMgr_GetStartRecord();
    const TextCoding* coding = textCoding();
    if (!tcfg_Read(dataOptions_texts)) return 0;
    if (signalling.dataCoding == LIMIT_IN_CHARACTERS) return signalling.dataLimit;
    return signalling.dataCoding == LIMIT_IN_BITS && coding ? signalling.dataLimit / coding->bits
                                                            : 0;
}

TrunkDataLimits callMgr_DataLimits() {
    TrunkDataLimits limits{.limit = callMgr_MaxDataChars()};
    const DataLimitUnit dataCoding = callMgr_GetStartRecord().dataCoding;
    if (dataCoding == LIMIT_IN_CHARACTERS) limits.limitClass = 1;
    if (dataCoding == LIMIT_IN_BITS) limits.limitClass = 2;
    if (const TextCoding* coding = textCoding()) limits.codingClass = coding->codec;
    return limits;
}

// --- The radio's IP address

void callMgr_RequestBlock(const BlockRequest& block, void (*done)(BlockResult result)) {
    const Send send = [](const TrunkCallRecord&) { return callMgr_SendBlock(self.block); };
    if (queue<MODULE_BLOCK>({}, {TRUNK_PRIORITY_BLOCK, send}) != TRUNK_ACCEPTED) {
        return done(BLOCK_FAILED);
    }
    self.block = block;
    self.blockDone = done;
}

// --- The data terminal

void callMgr_OpenTerminalRequests() {
    ActivityClient*& client = self.modules[MODULE_TERMINAL].client;
    if (!client) client = callMgr_RegisterClient(resultHandlers[MODULE_TERMINAL]);
}
void callMgr_CloseTerminalRequests() {
    callMgr_UnregisterClient(&self.modules[MODULE_TERMINAL].client);
}

TrunkOutcome callMgr_TermServiceRequest(const TrunkCallRecord& record) {
    if (!callMgr_HasOpServiceRequest()) return TRUNK_LACKS_DIVERSION;
    return queueForTerminal(record, TRUNK_PRIORITY_TERMINAL_SERVICE, callMgr_SendServiceRequest);
}

TrunkOutcome callMgr_TermServiceOptions(const TrunkCallRecord& record) {
    if (!callMgr_HasOpServiceOptions()) return TRUNK_LACKS_DIVERSION;
    return queueForTerminal(record, TRUNK_PRIORITY_TERMINAL_SERVICE, callMgr_SendServiceOptions);
}

TrunkOutcome callMgr_TermCall(const TrunkCallRecord& record) {
    if (!callMgr_HasOpCallWithOption()) return TRUNK_LACKS_DATA_CALLS;
    const bool isMpt = tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT;
    return queueForTerminal(record,
                            isMpt ? TRUNK_PRIORITY_TERMINAL_CALL : TRUNK_PRIORITY_TERMINAL_DMR_CALL,
                            callMgr_SendCallRequest);
}

TrunkOutcome callMgr_TermShortData(const ShortDataRequest& block) {
    if (!callMgr_HasOpShortData()) return TRUNK_LACKS_DATA_CALLS;
    return queueForTerminal(callMgr_RecordOf(block), TRUNK_PRIORITY_TERMINAL_DATA,
                            callMgr_SendShortDataRecord);
}

TrunkOutcome callMgr_TermAddressedData(const TrunkCallRecord& record) {
    if (!callMgr_HasOpAddressedData()) return TRUNK_FAILED;
    return queueForTerminal(record, TRUNK_PRIORITY_TERMINAL_POLL, callMgr_SendAddressedData,
                            TRUNK_FAILED);
}

TrunkOutcome callMgr_TermStatus(const TrunkCallRecord& record) {
    if (!callMgr_HasOpStatus()) return TRUNK_LACKS_STATUS;
    return queueForTerminal(record, TRUNK_PRIORITY_TERMINAL_STATUS, callMgr_SendStatus,
                            TRUNK_FAILED);
}

bool callMgr_TermGasBlock(const TrunkAddressBlock& to, const GasRequest& request) {
    const bool isQueued = queueGroups(to, [](const TrunkCallRecord& kept) {
        return gas_SubmitRequest(kept.calledAddress, self.terminalGroups);
    });
    if (isQueued) self.terminalGroups = request;
    return isQueued;
}

bool callMgr_TermGasAddress(const TrunkAddressBlock& to) {
    return queueGroups(
        to, [](const TrunkCallRecord& kept) { return gas_SendFromAlternate(kept.calledAddress); });
}
