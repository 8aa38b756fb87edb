#include "trunking/reports/map27Notices.h"

#include <cstring>
#include <utility>

#include "platform/osHeap.h"
#include "settings/systems.h"
#include "trunking/calls/svcMode.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/selList.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/map27CallData.h"
#include "trunking/reports/map27Fields.h"
#include "trunking/reports/map27Terminal.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr size_t LONGEST_DATA_MESSAGE = 196;
constexpr size_t LONGEST_GROUP_MESSAGE = 68;
constexpr uint8_t CODINGS = 0xEF;  // of short data that the radio knows

enum RadioStateBit : uint8_t {
    STATE_TRANSMITS = 0x01,
    STATE_IN_CALL = 0x02,
    STATE_IN_SERVICE = 0x04
};

// The high half of a type says how a request fares, the low half what was asked for.
enum Outcome : uint8_t { NOT_TOLD = 0, SUCCEEDED = 0xC0, GOES_ON = 0xD0, FAILED = 0xE0 };
enum Subject : uint8_t { OF_MESSAGE = 0, OF_OWN_CALL = 4, OF_INCOMING_CALL = 5, OF_DIVERSION = 7 };

struct Report {
    uint8_t type;
    uint8_t cause;
};

constinit struct {
    uint8_t radioState;
    bool hasDataCall;
    BoundedList<uint8_t, 16> divertedTo;  // stands for the address in what follows a diversion
    std::optional<TermMessage> saved;
} self{};

TermMessage withAddressPart(uint8_t type, TrunkAddress address) {
    TermMessage message(type);
    return self.divertedTo.empty() ? message.addAddress(address).add({0})
                                   : message.add24(0).add(self.divertedTo);
}

void changeState(RadioStateBit bit, bool on) {
    const uint8_t state = on ? self.radioState | bit : self.radioState & ~bit;
    if (std::exchange(self.radioState, state) != state) callMgr_TermRadioState();
}

void callMgr_TermDropSavedAddress() { self.divertedTo = {}; }

// --- From the signallings

void callMgr_TermProgressA(const TermProgressA& cleared) {
    constexpr Report reports[] = {{0xA6, 0}, {0xA6, 1},  {0xA6, 4}, {0xA6, 5},
                                  {0xA6, 6}, {0x86, 11}, {0xA6, 14}};
    static_assert(std::size(reports) == TERM_CLEAR_BY_OTHER + 1);
    self.saved.reset();  // the radio may not have come as far as the call's channel
    if (!callMgr_TermIsLinkUp()) return;
    callMgr_TermDropSavedAddress();
    if (self.hasDataCall) callMgr_ResetTerminalData();
    if (cleared.kind >= std::size(reports)) {
        sysErr_Record(1844, cleared.kind);
        return;
    }
    TermMessage(reports[cleared.kind].type)
        .addAddress(cleared.address)
        .add({reports[cleared.kind].cause})
        .send();
}

void callMgr_TermProgressB(const TermProgressB& progress) {
    constexpr Report reports[] = {{SUCCEEDED, 0}, {GOES_ON, 1}, {GOES_ON, 2},
                                  {GOES_ON, 10},  {FAILED, 3},  {FAILED, 7}};
    static_assert(std::size(reports) == TERM_RECEIVE_CALL_BACK + 1);
    if (progress.kind >= std::size(reports)) {
        sysErr_Record(2065, progress.kind);
        return;
    }
    const Report report = reports[progress.kind];
    TermMessage(report.type + OF_INCOMING_CALL)
        .addAddress(progress.address)
        .add({0, report.cause})
        .send();
}

void callMgr_TermAddressNote(const TermAddressNote& note) {
    callMgr_TermDropSavedAddress();
    if (note.flags & TERM_CONNECT_DATA) self.hasDataCall = true;
    const uint8_t subject = note.flags & TERM_CONNECT_OWN_CALL ? OF_OWN_CALL : OF_INCOMING_CALL;
    const TermMessage connected = withAddressPart(SUCCEEDED + subject, note.address).add({0});
    if (!note.hold) return connected.send();
    self.saved = connected;
}

void callMgr_TermSendSaved() {
    if (self.saved) self.saved->send();
    self.saved.reset();
}

// None: the terminal isn't told of such a request.
std::optional<uint8_t> subjectOf(TermRequestClass request) {
    switch (request) {
        case TERM_CLASS_CALL:
        case TERM_CLASS_DATA_CALL:
        case TERM_CLASS_EMERGENCY:
        case TERM_CLASS_ANSWER:
            return OF_OWN_CALL;
        case TERM_CLASS_SHORT_DATA:
        case TERM_CLASS_POLL:
        case TERM_CLASS_STATUS:
        case TERM_CLASS_MAKER:
            return OF_MESSAGE;
        case TERM_CLASS_DIVERSION:
            return OF_DIVERSION;
        case TERM_CLASS_CANCEL:
        case TERM_CLASS_REGISTRATION:
            return {};
    }
    sysErr_Record(2222, request);
    return {};
}

void callMgr_TermCallEvent(const TermCallEvent& event) {
    constexpr Report reports[] = {{SUCCEEDED, 0}, {FAILED, 8},   {GOES_ON, 1}, {NOT_TOLD, 0},
                                  {GOES_ON, 2},   {GOES_ON, 10}, {FAILED, 3},  {FAILED, 11},
                                  {FAILED, 4},    {FAILED, 12},  {GOES_ON, 5}, {FAILED, 7}};
    static_assert(std::size(reports) == TERM_RESULT_WILL_CALL_BACK + 1);
    const std::optional<uint8_t> subject = subjectOf(event.cause);
    if (!subject || event.kind >= std::size(reports) || reports[event.kind].type == NOT_TOLD)
        return;
    withAddressPart(reports[event.kind].type + *subject, event.address)
        .add({reports[event.kind].cause})
        .send();
}

void callMgr_TermRefusal(TrunkAddress address) {
    constexpr uint8_t TOO_LONG = 13;
    TermMessage(FAILED).addAddress(address).add({0, TOO_LONG}).send();
}

constexpr TerminalEventReceiver receiver = {
    .onProgressA = callMgr_TermProgressA,
    .onProgressB = callMgr_TermProgressB,
    .onAddressNote = callMgr_TermAddressNote,
    .onSendSaved = callMgr_TermSendSaved,
    .onCallEvent = callMgr_TermCallEvent,
    .onRefusal = callMgr_TermRefusal,
    .onDataResult = callMgr_OnTerminalDataResult,
    .onDataReceived = callMgr_OnTerminalDataReceived,
};

// --- Parts of messages

// Its first byte says what follows, and how many bytes. None: a terminal has no form for it.
std::optional<TermMessage> diversionBlock(const TrunkAddressBlock& target) {
    constexpr size_t MOST_DIGITS = 24;
    const uint16_t prefix = tcfg_GetOwnAddressParts().prefix;
    if (target.form == TRUNK_FORM_ADDRESS) return TermMessage(0x53).addAddress(target.address);
    if (target.form == TRUNK_FORM_EXTENSION)
        return TermMessage(0x44).add({prefix}).add16(target.extension).add({target.exchange * 16u});
    const bool isPstn = target.form == TRUNK_FORM_PSTN;
    if ((!isPstn && target.form != TRUNK_FORM_PABX) || target.digitCount > MOST_DIGITS) return {};
    const size_t size = (target.digitCount + 1) / 2;
    TermMessage block = TermMessage(0x63 + size)
                            .add({prefix})
                            .add16(isPstn ? TERM_IDENT_PSTN : TERM_IDENT_PABX)
                            .add(std::span(target.digits, size));
    if (target.digitCount % 2 != 0) block.bytes.back() |= 0xF;
    return block;
}

bool addCaller(TermMessage& message, const TrunkAddressBlock& caller) {
    constexpr uint16_t IDENT_UNNAMED = 8189;
    switch (caller.form) {
        case TRUNK_FORM_ADDRESS:
        case TRUNK_FORM_IP:
            message.addAddress(caller.address);
            return true;
        case TRUNK_FORM_UNNAMED:
            message.add24(IDENT_UNNAMED);
            return true;
        case TRUNK_FORM_PSTN:
            message.add24(TERM_IDENT_PSTN);
            return true;
        case TRUNK_FORM_EXTENSION:
        case TRUNK_FORM_PABX:
            message.add24(TERM_IDENT_PABX);
            return true;
        case TRUNK_FORM_ANONYMOUS:
            message.add24(0);
            return true;
        case TRUNK_FORM_NONE:
            break;
    }
    return false;
}

uint8_t callDetails(const IncomingCallRecord& call) {
    uint8_t details = call.isData ? 0x10 : 0;
    if (call.flags & TRUNK_FLAG_INCLUDE) details |= 0x40;
    if (call.flags & TRUNK_FLAG_GROUP) details |= 0x20;
    if (call.flags & TRUNK_FLAG_GUARDED) details |= 0x07;
    if (call.progress == INCOMING_RINGS) details |= 0x08;
    return details;
}

std::span<const GasItem> itemsOf(const GasRequest& reply) {
    return {reply.items, std::min<size_t>(reply.count, GAS_MOST_GROUPS)};
}

TermBytes nameOf(const GasRequest& reply) {
    const size_t width = reply.wideName ? 2 : 1;
    size_t size = 0;
    while (size < sizeof reply.name && (reply.name[size] != 0 || reply.name[size + width - 1] != 0))
        size += width;
    return {reply.name, size};
}

// Seconds from 10 to 254, minutes from 5 to 13 as 1 to 9; 255: there is no limit.
uint8_t callLimitCode(uint16_t seconds) {
    if (seconds == 0 || seconds > 780) return 255;
    if (seconds <= 254) return std::max<uint16_t>(seconds, 10);
    return std::max(seconds / 60 - 4, 1);
}

}  // namespace

void callMgr_TermInitNotices() {
    self = {};
    callMgr_TermSetReceiver(&receiver);
}

// --- Calls

void callMgr_TermCallSetup(const IncomingCallRecord& call) {
    if (!callMgr_TermIsLinkUp()) return;
    TermMessage message(call.flags & TRUNK_FLAG_EMERGENCY ? 0xA5 : 0xA4);
    if (addCaller(message, call.caller)) return message.add({0, callDetails(call)}).send();
    sysErr_Record(1939, call.caller.form);
}

void callMgr_TermIncomingCall(const RedirectRecord& redirect) {
    constexpr uint16_t CALLS = TERM_CLASS_CALL | TERM_CLASS_DATA_CALL | TERM_CLASS_EMERGENCY;
    constexpr uint16_t MESSAGES = TERM_CLASS_SHORT_DATA | TERM_CLASS_POLL | TERM_CLASS_STATUS;
    callMgr_TermDropSavedAddress();
    const std::optional<TermMessage> block = diversionBlock(redirect.target);
    if (!block) {
        sysErr_Record(2383, redirect.target.form);
        return;
    }
    if (!callMgr_TermIsLinkUp()) return;
    if (redirect.cause == TERM_CLASS_CANCEL) return;  // the user has just given it up
    if (!(redirect.cause & (CALLS | MESSAGES))) {
        sysErr_Record(2409, redirect.cause);
        return;
    }
    for (const uint8_t byte : block->bytes) self.divertedTo.add(byte);
    const uint8_t subject = redirect.cause & CALLS ? OF_OWN_CALL : OF_MESSAGE;
    withAddressPart(GOES_ON + subject, {}).add({redirect.isGroup ? 0x36u : 0x26u}).send();
}

void callMgr_TermTextMessage(const TalkerRecord& talker) {
    withAddressPart(0x0B, talker.address).add({talker.address.value != 0}).send();
}

void callMgr_TermTextData(const TalkerRecord& talker) {
    if (talker.textClass != TALKER_TEXT_UTF8 || !callMgr_TermIsLinkUp()) return;
    uint8_t text[sizeof talker.text + 1];
    size_t size = 0;
    const TextSource source{talker.text, std::min<size_t>(talker.textLength, sizeof talker.text)};
    const TextStatus status = baseLib_TextConvert({text, sizeof text}, &size, TEXT_CODEC_UTF8,
                                                  TEXT_CODEC_CODEPAGE, source);
    if (status != TEXT_OK) sysErr_Record(2007, status);
    const uint32_t coding = callMgr_TermDataCode(TRUNK_DATA_TEXT_8)->code << 4 | 7;
    withAddressPart(0x0C, talker.address)
        .add({coding})
        .add(std::span(text, size))
        .sendUpTo(LONGEST_DATA_MESSAGE, 2013);
}

bool callMgr_TermHasDataCall() { return self.hasDataCall; }
void callMgr_TermSetDataCall(bool stands) { self.hasDataCall = stands; }

void callMgr_TermReject(TermRejection cause) {
    TermMessage(0xA6).addAddress(tcfg_GetOwnAddressParts()).add({cause}).send();
}

// --- What has been received

void callMgr_TermStatusIndication(TrunkAddress sender, uint8_t status) {
    TermMessage(0x80).addAddress(sender).add({0, status}).send();
}

// The sender chooses the type, also one that has no code here.
void callMgr_TermDataIndication(const ShortDataRequest& received) {
    const TrunkDataBlock& block = received.dataBlock;
    const std::optional<TermDataCode> code = callMgr_TermDataCode(block.dataType);
    if (!callMgr_TermIsLinkUp() || !code) return;
    TermMessage message(received.senderValue == 0 ? 0x81 : 0x82);
    message.addAddress(received.calledAddress.address)
        .add({0, code->code << 4 | ((block.dataLastBits - 1u) & 7)});
    if (code->code == TERM_DATA_EXTENDED) message.add({code->extended});
    message.add(std::span(block.data, std::min<size_t>(block.dataLength, sizeof block.data)))
        .sendUpTo(LONGEST_DATA_MESSAGE, 2611);
}

void callMgr_TermGasIndication(const TrunkAddressBlock& requester, const GasRequest& reply) {
    if (!callMgr_TermIsLinkUp()) return;
    TermMessage message = TermMessage(0x85).addAddress(requester.address).add({0});
    if (reply.gasKind > GAS_NAMED_GROUP) {
        sysErr_Record(2841, reply.gasKind);
        return message.send();
    }
    message.add({reply.gasKind});
    if (reply.gasKind == GAS_ASKS_LIST) return message.send();
    message.add({reply.flag, reply.lowFlag});
    if (reply.gasKind == GAS_NAMED_GROUP) {
        message.add24(reply.items[0].address.value).add({reply.wideName}).add(nameOf(reply));
    } else {
        for (const GasItem& item : itemsOf(reply)) message.add24(item.address.value);
    }
    message.sendUpTo(LONGEST_GROUP_MESSAGE, 2899);
}

void callMgr_TermGasIndication2(const TrunkAddressBlock& requester, const GasRequest& reply) {
    if (!callMgr_TermIsLinkUp() || reply.gasKind == GAS_ASKS_LIST) return;
    TermMessage message = TermMessage(0x88).addAddress(requester.address).add({0});
    if (reply.gasKind == GAS_SET_GROUPS || reply.gasKind == GAS_GROUP_LIST) {
        message.add({reply.gasKind});
    } else {
        sysErr_Record(2947, reply.gasKind);
    }
    for (const GasItem& item : itemsOf(reply)) {
        if (item.address.value != 0) message.add24(item.address.value);
    }
    message.sendUpTo(LONGEST_GROUP_MESSAGE, 2970);
}

// --- The radio's state

void callMgr_TermSetBit0() { changeState(STATE_TRANSMITS, true); }
void callMgr_TermClearBit0() { changeState(STATE_TRANSMITS, false); }
void callMgr_TermSetBit2() { changeState(STATE_IN_SERVICE, true); }
void callMgr_TermClearBit2() { changeState(STATE_IN_SERVICE, false); }
void callMgr_TermCallActive() { changeState(STATE_IN_CALL, true); }

// However a data call has ended, nothing of it may hold up the next one.
void callMgr_TermCallIdle() {
    if (self.hasDataCall) callMgr_ResetTerminalData();
    changeState(STATE_IN_CALL, false);
    callMgr_TermDropSavedAddress();
}

void callMgr_TermRadioState() {
    // A silent channel is below what a byte holds.
    const int levelDbm = std::max(sigRec_GetActiveLevel() - 1, INT8_MIN);
    const uint8_t level = self.radioState & STATE_IN_SERVICE ? levelDbm : 0;
    TermMessage(0xB2)
        .add({self.radioState, level, callLimitCode(callMgr_AddressCallLimit())})
        .send();
}

void callMgr_TermRadioDescription() {
    constexpr uint8_t FACILITIES = 0xFE;
    const HuntSerialNumber serial = hunt_SerialNumber();
    TermMessage(0xB0)
        .addAddress(tcfg_GetOwnAddressParts())
        .add({serial.a, serial.b * 16u + serial.numberHigh, serial.numberMiddle, serial.numberLow})
        .add({0, FACILITIES, tcfg_GetNumberingScheme() == TRUNK_SCHEME_LONG, CODINGS})
        .send();
}

// The own address, the fleet's units and groups from the first to the last, and the groups
// followed.
void callMgr_TermOwnIdentity() {
    constexpr uint8_t LONG_NUMBERS = 0x80;
    const TrunkAddressParts own = tcfg_GetOwnAddressParts();
    TermMessage message = TermMessage(0xB1).addAddress(own);
    const auto addIdent = [&](uint32_t ident, bool hasLongNumbers) {
        const uint16_t prefix =
            own.prefix | (hasLongNumbers && own.scheme != TRUNK_SCHEME_LONG ? LONG_NUMBERS : 0);
        message.addAddress(TrunkAddressParts{own.scheme, prefix, static_cast<uint16_t>(ident)});
    };
    addIdent(tcfg_GetFirstUnit(), tcfg_Read(numbering_longUnits));
    addIdent(tcfg_Read(ownUnit_highestUnit), false);
    addIdent(tcfg_GetFirstGroup(), tcfg_Read(numbering_longGroups));
    addIdent(tcfg_Read(ownUnit_highestGroup), false);

    SelectionList list = selList_Build(false);
    const HuntAddressList groups = selList_ExpandAll(list, true);
    BoundedList<uint32_t, GAS_MOST_GROUPS> told{};  // the home group is mostly in the list as well
    for (const HuntListedAddress& group : std::span(groups.entries, groups.count)) {
        if (told.full() || std::ranges::count(told, group.address)) continue;
        told.add(group.address);
        message.addAddress(TrunkAddress{group.scheme, group.address});
    }
    osHeap_Free(groups.entries);
    selList_Free(list);
    message.send();
}

void callMgr_TermServiceFlags() {
    uint8_t services = 0x04;
    if (!svcFlag_Is2Set()) services |= TERM_TAKES_SPEECH;
    if (!svcFlag_Is1Set()) services |= TERM_TAKES_DATA | 0x38;  // and statuses and texts
    if (svcMode_IsMode1()) services |= TERM_QUEUES_CALLS;
    TermMessage(0xB3).add({services, 0, CODINGS}).send();
}

void callMgr_TermListValues() {
    const uint32_t bearer = sigRec_GetActiveIndex();
    TermMessage(0xB5).add16(sigRec_GetChannel(bearer)).add16(sigRec_GetSystemNumber(bearer)).send();
}
