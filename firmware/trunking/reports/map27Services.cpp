#include "trunking/reports/map27Services.h"

#include "settings/dmrSystems.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/map27CallData.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/reports/map27Terminal.h"

namespace {

enum CallDetail : uint8_t {
    DETAIL_TO_GROUP = 0x01,  // of a data call
    DETAIL_LEVEL = 0x03,
    DETAIL_GUARDED = 0x07,
    DETAIL_NO_PRIORITY = 0x08,
    DETAIL_DATA = 0x10,
    DETAIL_BROADCAST = 0x20,
    DETAIL_INCLUDE = 0x40,
    DETAIL_DATA_OPTION = 0x80,
};

enum DiversionDetail : uint8_t {
    DETAIL_THIRD_PARTY = 0x01,
    DETAIL_INCOMING = 0x02,
    DETAIL_KINDS = 0x78
};

const CallMgrStartRecord& signalling() { return callMgr_GetStartRecord(); }
bool isDmr() { return tcfg_GetSignalling() == TRUNK_SIGNALLING_DMR; }

void refuseAsInvalid() { callMgr_TermSendError(TERM_ERROR_INVALID); }
void refuseLength() { callMgr_TermSendError(TERM_ERROR_LENGTH); }
void callMgr_TermRejectBusy() { callMgr_TermReject(TERM_REJECT_TOO_LONG); }
void callMgr_TermRejectInvalid() { callMgr_TermReject(TERM_REJECT_CODING); }

void answer(bool isQueued) {
    if (!isQueued) callMgr_TermSendError(TERM_ERROR_REFUSED);
}
void answer(TrunkOutcome outcome) { answer(outcome == TRUNK_ACCEPTED); }

TrunkCallRecord recordFor(TrunkRequestKind kind, const TermParty& party) {
    TrunkCallRecord record = callMgr_NewRecord(kind, {}, party.callFlags, {}, pers_OwnRequester());
    record.calledAddress = party.block;
    return record;
}

// --- Calls

void requestDataCall(TrunkCallRecord& record, uint8_t details) {
    if (!signalling().optionCalls) return refuseAsInvalid();
    if (callMgr_TermHasDataCall()) return answer(false);
    if (details & DETAIL_TO_GROUP)
        record.callFlags = (record.callFlags | TRUNK_FLAG_GROUP) & ~TRUNK_FLAG_BROADCAST;
    record.optionFlags = TRUNK_OPTION_CALL;
    const bool isQueued = callMgr_TermCall(record) == TRUNK_ACCEPTED;
    callMgr_TermSetDataCall(isQueued);
    answer(isQueued);
}

void requestCall(TermBytes message, bool isEmergency) {
    constexpr uint16_t levels[] = {3, 3, 1, 2};
    const TermParty party = callMgr_TermDecodeAddress(message);
    const uint8_t details = party.rest[0];
    if (!party.isValid || details & DETAIL_INCLUDE) return refuseAsInvalid();
    TrunkCallRecord record = recordFor(TRUNK_REQUEST_CALL, party);
    if (isEmergency) {
        record.callFlags |= TRUNK_FLAG_EMERGENCY;
    } else if (!(details & DETAIL_NO_PRIORITY)) {
        record.callFlags |= levels[details & DETAIL_LEVEL];
    }
    if (details & DETAIL_BROADCAST) record.callFlags |= TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST;
    if (details & DETAIL_DATA_OPTION) record.callFlags |= TRUNK_FLAG_DATA_OPTION;
    if (details & DETAIL_DATA) return requestDataCall(record, details);
    if ((details & DETAIL_GUARDED) == DETAIL_GUARDED) {
        if (!tcfg_Read(dmrCalls_dialCode13) || details & DETAIL_BROADCAST || !isDmr())
            return refuseAsInvalid();
        record.callFlags |= TRUNK_FLAG_GUARDED;
    }
    answer(isEmergency ? callMgr_RequestEmergencyCall(record, true)
                       : callMgr_RequestNormalCall(record, true));
}

// False: a half byte is no key, or there are too many.
bool unpackDigits(TermBytes packed, std::span<char> text) {
    constexpr char keys[] = "0123456789?*#??";
    constexpr uint8_t END = 15;
    for (size_t count = 0;; count++) {
        const uint8_t key =
            count < 2 * packed.size() ? packed[count / 2] >> (count % 2 == 0 ? 4 : 0) & 0xF : END;
        text[count] = keys[key];
        if (key == END) return true;
        if (keys[key] == '?' || count + 1 == text.size()) return false;
    }
}

bool isRefusal(TrunkOutcome outcome) {
    return outcome <= TRUNK_REFUSED || outcome == TRUNK_NO_SERVICE ||
           outcome == TRUNK_NOT_POSSIBLE || outcome == TRUNK_REPORT_FAILED ||
           outcome >= TRUNK_LACKS_SETTING;
}

// --- Short data

bool callMgr_TermDataFits(TrunkDataType type, size_t bytes, uint8_t lastBits) {
    if (bytes == 0 || bytes > sizeof TrunkDataBlock::data) return false;
    size_t bits = (bytes - 1) * 8 + lastBits;
    if (type == TRUNK_DATA_DIGITS) bits = bytes * 4;
    if (type == TRUNK_DATA_TEXT_5) bits = bytes * 5;
    if (type == TRUNK_DATA_TEXT_7) bits = bytes * 7;
    if (type < TRUNK_DATA_DIGITS || type > TRUNK_DATA_TEXT_16)
        return bits <= signalling().rawDataLimit;
    if (signalling().dataCoding == LIMIT_IN_BITS) return bits <= signalling().dataLimit;
    return signalling().dataCoding != LIMIT_IN_CHARACTERS || bytes <= signalling().dataLimit;
}

// What is left of the party's message begins with the data's code, and the bits of their last byte.
void requestShortData(const TermParty& party, bool mayBeGroupList) {
    const uint8_t coding = party.rest[0];
    TermDataCode code{static_cast<uint8_t>(coding >> 4)};
    if (code.code == TERM_DATA_EXTENDED) {
        if (party.rest.size() < 2) return refuseLength();
        code.extended = party.rest[1];
    }
    const TermBytes data = party.rest.subspan(code.code == TERM_DATA_EXTENDED ? 2 : 1);
    ShortDataRequest request{.calledAddress = party.block, .callFlags = party.callFlags};
    TrunkDataBlock& block = request.dataBlock;
    block.dataType = callMgr_TermDataType(code);
    block.dataLastBits = (coding & 0xF) + 1;
    const bool isKnown = block.dataType != TRUNK_DATA_UNKNOWN &&
                         (block.dataType != TRUNK_DATA_GROUP_LIST || mayBeGroupList);
    if (!party.isValid || !isKnown || block.dataLastBits > 8) return callMgr_TermRejectInvalid();
    if (!callMgr_TermDataFits(block.dataType, data.size(), block.dataLastBits))
        return callMgr_TermRejectBusy();
    if (!callMgr_HasOpShortData()) return refuseAsInvalid();
    std::ranges::copy(data, block.data);
    block.dataLength = data.size();
    answer(callMgr_TermShortData(request));
}

// --- Group lists

TrunkAddress groupAt(TermBytes field) {
    return {tcfg_GetNumberingScheme(), callMgr_TermRead24(field)};
}

bool readGroups(TermBytes fields, GasRequest* request) {
    constexpr size_t MOST_BYTES = 47;
    if (fields.size() % TERM_ADDRESS_SIZE != 0 || fields.size() > MOST_BYTES) return false;
    for (; !fields.empty(); fields = fields.subspan(TERM_ADDRESS_SIZE), request->count++) {
        request->items[request->count] = {groupAt(fields), request->count};
    }
    return true;
}

bool readNamedGroup(TermBytes fields, GasRequest* request) {
    constexpr size_t LONGEST_NAME = 41;
    const TermBytes name = fields.subspan(TERM_ADDRESS_SIZE + 1);
    request->count = 1;
    request->items[0].address = groupAt(fields);
    request->wideName = fields[TERM_ADDRESS_SIZE] != 0;
    if (name.size() > LONGEST_NAME || (request->wideName && name.size() % 2 != 0)) return false;
    std::ranges::copy(name, request->name);
    return true;
}

// --- Diversions

// 0: the details name no kind of calls, or several.
uint8_t diversionOptions(uint8_t details) {
    const uint8_t kind = (details & DETAIL_KINDS) >> 2;
    if ((kind & (kind - 1)) != 0) return 0;
    return (kind != 0 ? kind : +DIVERT_KINDS) | (details & DETAIL_THIRD_PARTY ? 0 : DIVERT_OWN);
}

// --- Data in a call

bool takesCallData(TermBytes message, size_t leastSize) {
    if (!callMgr_TermIsLinkUp()) return false;
    answer(callMgr_TermHasDataCall());
    if (!callMgr_TermHasDataCall() || !(signalling().flags & SIGNALLING_HAS_CALL_DATA))
        return false;
    if (message.size() < leastSize) refuseLength();
    return message.size() >= leastSize;
}

bool hasCalledGroup() {
    return tcfg_GetCallPhase() == CALL_PHASE_CONNECTED_OUT &&
           callMgr_HasDisplayFlags(TRUNK_CALL_GROUP);
}
TrunkAddress otherParty() { return trunkAddr_Join(callMgr_DisplayState().address); }

void sendCallData(TrunkAddress to, uint8_t sizeClass, TermBytes data) {
    constexpr size_t longest[] = {752, 1130, 1508, 0, 626, 1004, 1382};
    if (data.size() > longest[sizeClass]) return refuseLength();
    const TerminalDataRequest request{.address = to,
                                      .toGroup = hasCalledGroup() && to == otherParty(),
                                      .sizeClass = sizeClass,
                                      .addressForm = {.count = 8}};
    callMgr_SendTerminalData(request, data, false, false);
}

}  // namespace

void callMgr_TermOnCall(TermBytes message) { requestCall(message, false); }
void callMgr_TermOnEmergencyCall(TermBytes message) { requestCall(message, true); }

void callMgr_TermOnDial(TermBytes message) {
    char text[136];
    if (!unpackDigits(message.subspan(1), text)) return refuseAsInvalid();
    const uint32_t errorsBefore = callMgr_TermErrorsSent();
    const TrunkOutcome outcome = callMgr_DialFromUser(
        text, false, {.mode = TRUNK_DIAL_ALTERNATE, .requester = pers_OwnRequester()});
    // Of a number that is wrong or barred the terminal has been told already.
    if (callMgr_TermErrorsSent() == errorsBefore) answer(!isRefusal(outcome));
}

void callMgr_TermOnStatus(TermBytes message) {
    const TermParty party = callMgr_TermDecodeAddress(message);
    if (!party.isValid || party.rest[0] > signalling().maxStatus) return refuseAsInvalid();
    TrunkCallRecord record = recordFor(TRUNK_REQUEST_STATUS, party);
    record.statusNumber = party.rest[0];
    answer(callMgr_TermStatus(record));
}

void callMgr_TermOnShortData(TermBytes message) {
    requestShortData(callMgr_TermDecodeAddress(message), !isDmr());
}

void callMgr_TermOnShortDataWithOption(TermBytes message) {
    constexpr uint8_t TO_GROUP = 0x40;
    TermParty party = callMgr_TermDecodeAddress(message);
    if (party.rest[0] & TO_GROUP) party.callFlags |= TRUNK_FLAG_GROUP;
    party.rest = party.rest.subspan(1);
    requestShortData(party, true);
}

void callMgr_TermOnPoll(TermBytes message) {
    constexpr TrunkDataType types[] = {
        TRUNK_DATA_BINARY,          TRUNK_DATA_ADDRESSES,    TRUNK_DATA_DIGITS,
        TRUNK_DATA_TEXT_7,          TRUNK_DATA_TEXT_8,       TRUNK_DATA_NMEA,
        TRUNK_DATA_IP_ADDRESS,      TRUNK_DATA_TEXT_16,      TRUNK_DATA_UNKNOWN,
        TRUNK_DATA_POSITION_COARSE, TRUNK_DATA_NAMED_ADDRESS};
    const TermParty party = callMgr_TermDecodeAddress(message);
    const uint8_t wanted = party.rest[0];
    if (party.block.form != TRUNK_FORM_ADDRESS || wanted >= std::size(types) ||
        types[wanted] == TRUNK_DATA_UNKNOWN)
        return callMgr_TermRejectInvalid();
    TrunkCallRecord record = recordFor(TRUNK_REQUEST_ADDRESSED_DATA, party);
    record.dataBlock.dataType = types[wanted];
    answer(callMgr_TermAddressedData(record));
}

void callMgr_TermOnGroups(TermBytes message) {
    constexpr size_t BEFORE_GROUPS = 3;  // the kind and two flags
    constexpr uint8_t ALL = 255;
    const TermParty party = callMgr_TermDecodeAddress(message);
    GasRequest request{.gasKind = static_cast<GasKind>(party.rest[0])};
    if (!isDmr() || !party.isValid || request.gasKind > GAS_NAMED_GROUP)
        return callMgr_TermRejectInvalid();
    if (request.gasKind == GAS_GROUP_LIST) return answer(callMgr_TermGasAddress(party.block));
    if (request.gasKind == GAS_ASKS_LIST) {
        request.count = ALL;
        return answer(callMgr_TermGasBlock(party.block, request));
    }
    const bool isNamed = request.gasKind == GAS_NAMED_GROUP;
    if (party.rest.size() < BEFORE_GROUPS + (isNamed ? TERM_ADDRESS_SIZE + 1 : 0))
        return refuseLength();
    request.flag = party.rest[1] != 0;
    request.lowFlag = party.rest[2] != 0;
    if (!(isNamed ? readNamedGroup : readGroups)(party.rest.subspan(BEFORE_GROUPS), &request))
        return callMgr_TermRejectInvalid();
    answer(callMgr_TermGasBlock(party.block, request));
}

void callMgr_TermOnDivert(TermBytes message) {
    const TermParty party = callMgr_TermDecodeAddress(message);
    TrunkCallRecord record = recordFor(TRUNK_REQUEST_DIVERSION, party);
    record.serviceOptions = diversionOptions(party.rest[0]);
    if (!party.isValid || record.serviceOptions == 0) return refuseAsInvalid();
    if (party.rest[0] & DETAIL_THIRD_PARTY) {
        if (party.rest.size() < 1 + TERM_ADDRESS_SIZE) return refuseLength();
        const std::optional<TrunkAddress> third = callMgr_TermReadAddress(party.rest.subspan(1));
        if (!third) return refuseAsInvalid();
        record.thirdAddress = *third;
    }
    answer(callMgr_TermServiceRequest(record));
}

// The radio's own diversion, a third party's, or all that lead to this radio.
void callMgr_TermOnUndivert(TermBytes message) {
    const TermParty party = callMgr_TermDecodeAddress(message);
    const bool isIncoming = party.rest[0] & DETAIL_INCOMING;
    TrunkCallRecord record =
        recordFor(isIncoming ? TRUNK_REQUEST_DIVERSION_QUERY : TRUNK_REQUEST_DIVERSION, party);
    record.serviceOptions = diversionOptions(party.rest[0]);
    if (!party.isValid || record.serviceOptions == 0) return refuseAsInvalid();
    record.noAddress = true;
    if (party.rest[0] & DETAIL_THIRD_PARTY) record.thirdAddress = party.block.address;
    answer(isIncoming ? callMgr_TermServiceOptions(record) : callMgr_TermServiceRequest(record));
}

void callMgr_TermOnCallData(TermBytes message) {
    if (!takesCallData(message, 1 + TERM_ADDRESS_SIZE)) return;
    sendCallData(otherParty(), 0, message.subspan(1));
}

void callMgr_TermOnAddressedCallData(TermBytes message) {
    constexpr size_t BEFORE_DATA = 8;
    constexpr uint8_t RATE = 0x03, CONFIRMED = 0x04;
    if (!takesCallData(message, BEFORE_DATA)) return;
    const uint8_t form = message[4];
    const uint8_t sizeClass = message[5] & (RATE | CONFIRMED);
    if ((form & 3) != TERMINAL_FORM_RAW || (sizeClass & RATE) == RATE || message[6] != 0 ||
        message[7] != 0)
        return refuseLength();
    const std::optional<TrunkAddress> to = callMgr_TermReadAddress(message.subspan(1));
    if (!to || (sizeClass & CONFIRMED && isDmr() && hasCalledGroup())) return refuseAsInvalid();
    sendCallData(*to, sizeClass, message.subspan(BEFORE_DATA));
}
