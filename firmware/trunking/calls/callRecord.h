// A trunked request as all modules of the call manager (callMgr_) hand it around, by value: what
// is asked for, to whom, and who hears of the outcome. In PERS.
#pragma once
#include "pers/interface/dialMessages.h"
#include "pers/interface/trunkNotices.h"
#include "trunking/system/signallingOps.h"

enum TrunkRequestKind : uint32_t {
    TRUNK_REQUEST_CALL,
    TRUNK_REQUEST_SHORT_DATA,
    TRUNK_REQUEST_ADDRESSED_DATA,
    TRUNK_REQUEST_STATUS,
    TRUNK_REQUEST_DIVERSION,
    TRUNK_REQUEST_DIVERSION_QUERY,
    TRUNK_REQUEST_SETTING,
    TRUNK_REQUEST_STORED_ADDRESS,
    TRUNK_REQUEST_LIST_ENTRY,  // these two differ by the entry's own flag
    TRUNK_REQUEST_OTHER_LIST_ENTRY,
    TRUNK_REQUEST_GAS,
    TRUNK_REQUEST_TWO_PARTY,
    TRUNK_REQUEST_REPORT,
    TRUNK_REQUEST_BLOCK,
    TRUNK_REQUEST_POSITION_REPORT,
};

constexpr size_t TRUNK_TEXT_SIZE = 138;
constexpr uint8_t TRUNK_OPTION_CALL = 0x01;     // `optionFlags`: a data call
constexpr uint8_t TRUNK_OPTION_REPORTS = 0x01;  // `displayFlagsB`: one that reports the position
constexpr uint32_t TRUNK_STATUS_OWN_RANGE = 3;  // `statusClass`

constexpr uint8_t TRUNK_HOST_API = 6, TRUNK_HOST_ZONES = 7, TRUNK_HOST_API_TEXTS = 9;

struct TrunkCallRecord {
    TrunkRequestKind kind;
    uint8_t optionFlags;
    TrunkAddressBlock calledAddress;
    uint16_t callFlags;  // TrunkFlags
    uint16_t identBase;  // of the block of numbers that the ident was made from
    uint8_t identBaseFlag;
    uint8_t displayFlagsA;  // TrunkExtension
    uint8_t displayFlagsB;
    char text[TRUNK_TEXT_SIZE];  // as dialled
    uint16_t selectionA;         // these three: as a TrunkChoice
    uint16_t selectionB;
    uint16_t selectionC;
    uint8_t selectionD;  // not 0: the radio's position goes along
    uint8_t replyUnit;
    uint8_t replyHost;

    TrunkAddressBlock secondAddress;  // of two parties
    uint8_t secondAddressTag;
    uint32_t secondAddressValid;

    bool noAddress;          // a diversion is cancelled
    uint8_t serviceOptions;  // DiversionOptions
    TrunkAddress thirdAddress;

    uint32_t useDialledAddress;

    uint32_t dataWord;
    TrunkDataBlock dataBlock;

    TrunkReport report;  // its reportKind is also that of a position report, which has these three:
    ReportBlock reportBlock;
    TrunkAddress reportAddress;
    bool reportGroup;

    uint8_t statusNumber;
    uint32_t statusWord;
    char statusText[16];
    uint32_t statusClass;

    uint16_t settingValue;
    bool settingCancel;

    uint16_t listEntry;
};

constexpr Requester callMgr_RequesterOf(const TrunkCallRecord& record) {
    return {record.replyUnit, record.replyHost};
}
constexpr bool callMgr_IsApiRequest(const TrunkCallRecord& record) {
    return record.replyHost == TRUNK_HOST_API || record.replyHost == TRUNK_HOST_ZONES ||
           record.replyHost == TRUNK_HOST_API_TEXTS;
}
// A record of this kind to an address, as those ask who have found it themselves.
TrunkCallRecord callMgr_NewRecord(TrunkRequestKind kind, TrunkAddress address, uint16_t callFlags,
                                  TrunkChoice choice, Requester requester);
// A call as user interface and API ask for it, with their TrunkCallFlags.
TrunkCallRecord callMgr_NewCall(TrunkAddressParts address, uint16_t requestFlags,
                                TrunkChoice choice, Requester requester);
void callMgr_AnswerUnlessAccepted(Requester requester, TrunkOutcome outcome);
void callMgr_TellMessageResult(const TrunkCallRecord& record, TrunkOutcome result);

// Between the signalling's TrunkFlags and the TrunkCallFlags of requests and notices.
uint16_t callMgr_CallFlagsOf(uint16_t requestFlags);
uint16_t callMgr_DisplayFlagsOf(uint16_t callFlags);

// What the dialling plan writes into while it parses.
TrunkCallRecord* callMgr_GetCallRecord();

enum DialledKind : uint32_t { DIALLED_NOTHING, DIALLED_ADDRESS, DIALLED_DIGITS, DIALLED_OTHER };
struct DialledAddress {
    uint16_t prefix;
    uint16_t ident;
    uint16_t flags;  // TrunkCallFlags
    uint16_t identBase;
    uint8_t identBaseFlag;
};
// What a text would call, without privilege. Only DIALLED_ADDRESS leaves anything in `out`.
DialledKind callMgr_ParseDialledAddress(const char* text, DialledAddress* out);
