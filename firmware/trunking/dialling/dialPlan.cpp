#include "trunking/dialling/dialPlan.h"

#include <algorithm>
#include <utility>

#include "pers/core/everyMode.h"
#include "pers/interface/dialMessages.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/dialling/numberPatterns.h"
#include "trunking/groups/groupLists.h"
#include "trunking/groups/selList.h"
#include "trunking/reports/dispatcherReport.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr uint8_t DEEPEST_PARSE = 2;  // a stored number, but none within it
constexpr uint32_t CHOICE_DELAY_MS = 1500;
constexpr std::string_view TEXT_CODE = "*2*";
constexpr TrunkAddress NOBODY{TRUNK_SCHEME_MPT, 0};
constexpr uint16_t HIGHEST_PRIORITY = 3;

constinit struct {
    bool isUnrestricted;
    uint8_t depth;
    TrunkAddress lastCalledBack;

    StartMode chosenMode;
    uint16_t chosenEntry;
    TimeoutHolder choiceDelay;
} self{};

TrunkCallRecord& record() { return *callMgr_GetCallRecord(); }
const CallMgrStartRecord& signalling() { return callMgr_GetStartRecord(); }
constexpr DialResult command(DialCode code) { return {DIAL_COMMAND, code}; }

// An action finds the cursor behind its code; a '#' that ends the code is left there.
using CodeAction = DialResult (*)(DialCursor& cursor);
DialResult dialPlan_ParseAfterModifier(DialCursor& cursor);

DialResult invalid(DialCursor&) { return DIAL_IS_INVALID; }
DialResult barred(DialCursor&) { return DIAL_IS_BARRED; }

// --- The party behind a code

// The kind is known while the number is read, so that it isn't taken for a call.
DialResult numberFor(TrunkRequestKind kind, DialCursor& cursor) {
    record().kind = kind;
    const DialResult result = dialPlan_MatchNumber(cursor);
    record().kind = kind;
    if (result.code == DIAL_CODE_GROUP) record().callFlags |= TRUNK_FLAG_GROUP;
    return result;
}

bool isUnit(DialResult number) { return number == dialPlan_Call(DIAL_CODE_UNIT); }
bool isGroup(DialResult number) { return number == dialPlan_Call(DIAL_CODE_GROUP); }
bool takesMessages(DialResult number) {
    return isUnit(number) || isGroup(number) || number == dialPlan_Call(DIAL_CODE_SHORT);
}

bool setCalledHome() {
    dialPlan_SetCalled(trunkAddr_Join(tcfg_GetOwnFleet()));
    return tcfg_GetOwnFleet().ident != 0;
}

// --- Statuses, call-backs, texts and positions

DialResult statusRule(uint16_t status) {
    if (dialPlan_Bars(!tcfg_Read(permissions_statuses) || !tcfg_IsDirectoryEntryOpen(status)))
        return DIAL_IS_BARRED;
    if (status > signalling().maxStatus || callMgr_IsReservedStatus(status) ||
        callMgr_OpCheckAddress(status))
        return DIAL_IS_INVALID;
    record().kind = TRUNK_REQUEST_STATUS;
    record().statusNumber = status;
    return dialPlan_Call(DIAL_CODE_UNIT);
}

bool takeStatusGateway(DialCursor& cursor) {
    constexpr std::string_view CODE = "*1990";
    constexpr uint32_t ADDRESS = 0xFFFFEE;
    if (!cursor.rest.starts_with(CODE) || tcfg_GetOperatingKindCode() == SYSTEM_TYPE_MPT1327)
        return false;
    cursor.rest.remove_prefix(CODE.size());
    dialPlan_SetCalled({tcfg_GetNumberingScheme(), ADDRESS});
    return true;
}

DialResult sendStatus(DialCursor& cursor) {
    const DialNumber status = cursor.takeDigits(3);
    if (status.empty()) return DIAL_IS_INVALID;
    const bool hasParty =
        cursor.takeStar()
            ? takeStatusGateway(cursor) || takesMessages(numberFor(TRUNK_REQUEST_STATUS, cursor))
            : setCalledHome();
    return hasParty ? statusRule(callMgr_DigitsToU16(status)) : DIAL_IS_INVALID;
}

DialResult callBackRule() {
    if (signalling().statusCallBack) return statusRule(signalling().reservedStatusA);
    record().kind = TRUNK_REQUEST_STORED_ADDRESS;
    record().useDialledAddress = false;
    self.lastCalledBack = record().calledAddress.address;
    return dialPlan_Call(DIAL_CODE_REQUEST);
}

DialResult callBackHome(DialCursor&) { return dialPlan_CallBackHome(); }

DialResult callBack(DialCursor& cursor) {
    return isUnit(numberFor(TRUNK_REQUEST_STORED_ADDRESS, cursor)) ? callBackRule()
                                                                   : DIAL_IS_INVALID;
}

DialResult withdrawalRule() {
    if (signalling().statusCallBack) return DIAL_IS_BARRED;
    record().kind = TRUNK_REQUEST_STORED_ADDRESS;
    record().useDialledAddress = true;
    return dialPlan_Call(DIAL_CODE_REQUEST);
}

DialResult withdrawCallBack(DialCursor& cursor) {
    return isUnit(numberFor(TRUNK_REQUEST_STORED_ADDRESS, cursor)) ? withdrawalRule()
                                                                   : DIAL_IS_INVALID;
}

DialResult withdrawLastCallBack(DialCursor&) {
    if (self.lastCalledBack.value == 0) return DIAL_IS_INVALID;
    dialPlan_SetCalled(self.lastCalledBack);
    return withdrawalRule();
}

DialResult sendText(DialCursor& cursor) {
    if (dialPlan_Bars(!tcfg_Read(dataOptions_texts))) return DIAL_IS_BARRED;
    TrunkDataBlock& block = record().dataBlock;
    const std::string_view text = cursor.rest.substr(0, cursor.rest.find('*'));
    size_t characters = 0;
    const bool isText =
        baseLib_TextCharCount(&characters, TEXT_CODEC_UTF8, {text.data(), text.size()}) == TEXT_OK;
    if (!isText || characters == 0 || characters > callMgr_MaxDataChars() ||
        text.size() > sizeof block.data)
        return DIAL_IS_INVALID;
    cursor.rest.remove_prefix(text.size());
    if (!cursor.takeStar()) return DIAL_IS_INVALID;
    const DialResult party = numberFor(TRUNK_REQUEST_SHORT_DATA, cursor);
    if (!takesMessages(party)) return DIAL_IS_INVALID;
    std::ranges::copy(text, block.data);
    block.dataLength = text.size();
    return party;
}

bool takeReportAddress(DialCursor& cursor) {
    if (!cursor.takeStar()) return posRpt_GetAddress().address.ident != 0;
    const DialResult party = numberFor(TRUNK_REQUEST_POSITION_REPORT, cursor);
    record().reportAddress = record().calledAddress.address;
    record().reportGroup = isGroup(party);
    return takesMessages(party);
}

template <TrunkDataType Kind>
DialResult sendPosition(DialCursor& cursor) {
    constexpr uint8_t FORMAT_2 = 2;
    if (dialPlan_Bars(!tcfg_Read(dataOptions_texts)) || !posRpt_IsPositionAvailable())
        return DIAL_IS_BARRED;
    const DialNumber number = cursor.takeDigits(2);
    if (number.empty() || !takeReportAddress(cursor)) return DIAL_IS_INVALID;
    ReportBlock& report = record().reportBlock;
    if (!posRpt_GetPosition(&report.fix)) return {DIAL_INVALID, DIAL_CODE_POSITION};
    if (report.fix.position.status == FIX_NONE) report.fix.receiverSilent = true;
    report.snapshot = posRpt_BuildSnapshot();
    report.snapshot.reportNumber = callMgr_DigitsToU16(number);
    record().kind = TRUNK_REQUEST_POSITION_REPORT;
    record().report.reportKind =
        tcfg_Read(dmrData_otherReportMode) == FORMAT_2 ? TRUNK_DATA_POSITION_ALTITUDE : Kind;
    return dialPlan_Call(DIAL_CODE_POSITION);
}

// --- Modifiers, and calls with a code of their own

template <uint16_t Flags, uint16_t Excluded>
DialResult modifier(DialCursor& cursor) {
    if (record().callFlags & Excluded) return DIAL_IS_INVALID;
    record().callFlags |= Flags;
    return dialPlan_ParseAfterModifier(cursor);
}
template <uint16_t Flags>
constexpr CodeAction urgency = modifier<Flags, TRUNK_FLAG_PRIORITY | TRUNK_FLAG_EMERGENCY>;
constexpr CodeAction group = modifier<TRUNK_FLAG_GROUP, TRUNK_FLAG_GROUP>;
constexpr CodeAction broadcast =
    modifier<TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST, TRUNK_FLAG_GROUP>;

bool makeDataCall() {
    if (dialPlan_Bars(!tcfg_Read(permissions_dataCalls)) || !signalling().optionCalls ||
        record().optionFlags != 0)
        return false;
    record().optionFlags = TRUNK_OPTION_CALL;
    return true;
}

DialResult dataCall(DialCursor& cursor) {
    return makeDataCall() ? dialPlan_ParseAfterModifier(cursor) : DIAL_IS_BARRED;
}

DialResult guardedCall(DialCursor& cursor) {
    if (!tcfg_Read(dmrCalls_dialCode13) || callMgr_IsOverBearer()) return DIAL_IS_INVALID;
    const DialResult result = modifier<TRUNK_FLAG_GUARDED, 0>(cursor);
    const bool isPossible =
        !(record().callFlags & TRUNK_FLAG_GROUP) && tcfg_GetSignalling() == TRUNK_SIGNALLING_DMR;
    return isPossible ? result : DIAL_IS_INVALID;
}

DialResult twoPartyCall(DialCursor& cursor) {
    record().kind = TRUNK_REQUEST_TWO_PARTY;
    const DialResult result = dialPlan_ParseAfterModifier(cursor);
    if (result.status != DIAL_CALL) return result;
    const TrunkAddressParts second = selList_GetEffectiveAddress();
    if (second.ident == 0) return DIAL_IS_INVALID;
    record().secondAddress = trunkAddr_Block(trunkAddr_Join(second));
    record().secondAddressTag = selList_EffectiveEntryOpen();
    record().secondAddressValid = true;
    return dialPlan_Call(DIAL_CODE_REQUEST);
}

enum AllUnits : uint32_t { OF_PREFIX = 0, OF_SITE = 0xFFFFFD, OF_ZONE = 0xFFFFFE };
constexpr bool DATA = true;

template <AllUnits Whom, uint16_t Flags, bool IsData = false>
DialResult allCall(DialCursor&) {
    if (dialPlan_Bars(!tcfg_Read(permissions_allCalls)) || (IsData && !makeDataCall()))
        return DIAL_IS_BARRED;
    record().callFlags = Flags;
    if (Whom == OF_PREFIX) {
        record().callFlags |= TRUNK_FLAG_ALL;
        dialPlan_SetCalled(
            trunkAddr_Join({tcfg_GetNumberingScheme(), tcfg_GetOwnAddressParts().prefix, 0}));
    } else {
        dialPlan_SetCalled({TRUNK_SCHEME_LONG, Whom});
        record().callFlags |= TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST;
    }
    return dialPlan_Call(DIAL_CODE_REQUEST);
}

DialResult storedEmergency(DialCursor&) {
    if (!emerg_FillRecordFromRequest(&record())) return DIAL_IS_INVALID;
    if (tcfg_TestServiceFlags(CALL_FOR_REPEATED_EMERGENCY))
        record().displayFlagsA = TRUNK_EXTENSION_ON;
    return dialPlan_Call(DIAL_CODE_REQUEST);
}

template <uint8_t Digit>
DialResult extendedCall(DialCursor& cursor) {
    const DialNumber digits = cursor.takeDigits(4);
    const uint16_t ident = digits.empty() ? 0 : callMgr_DigitsToU16(digits);
    if (ident > 0x1FFF) return DIAL_IS_INVALID;
    record().displayFlagsA = TRUNK_EXTENSION_ON | Digit;
    dialPlan_SetCalled(trunkAddr_Join({TRUNK_SCHEME_MPT, tcfg_GetOwnAddressParts().prefix, ident}));
    return dialPlan_Call(DIAL_CODE_REQUEST);
}

// --- Diversions. Of the radio's own calls, or of a third party's.

constexpr uint8_t ALL_KINDS = DIVERT_KINDS;  // that the signalling offers

bool takeDiversionKinds(uint8_t kinds) {
    record().serviceOptions = kinds & signalling().diversionOptions;
    return kinds == ALL_KINDS || record().serviceOptions != 0;
}

bool takeOwnDiversion(uint8_t kinds) {
    if (dialPlan_Bars(!tcfg_Read(permissions_diversion)) || !takeDiversionKinds(kinds))
        return false;
    record().serviceOptions |= DIVERT_OWN;
    return true;
}

bool takeThirdParty(DialCursor& cursor) {
    const DialResult party = numberFor(TRUNK_REQUEST_DIVERSION, cursor);
    record().thirdAddress = record().calledAddress.address;
    record().callFlags = 0;
    dialPlan_SetCalled(NOBODY);
    return isUnit(party) || isGroup(party);
}

bool offersThirdParties(uint8_t kinds) {
    return signalling().diversionOptions & DIVERT_DIAL_CODES && takeDiversionKinds(kinds);
}

// Only somebody who can be called is a target.
DialResult takeDiversionTarget(DialCursor& cursor) {
    const DialResult target = numberFor(TRUNK_REQUEST_DIVERSION, cursor);
    return target.status == DIAL_CALL || target.status == DIAL_BARRED ? target : DIAL_IS_INVALID;
}

template <uint8_t Kinds>
DialResult divert(DialCursor& cursor) {
    return takeOwnDiversion(Kinds) ? takeDiversionTarget(cursor) : DIAL_IS_BARRED;
}

template <uint8_t Kinds>
DialResult divertOther(DialCursor& cursor) {
    if (dialPlan_Bars(!tcfg_Read(permissions_diversionOfOthers)) || !offersThirdParties(Kinds))
        return DIAL_IS_BARRED;
    return takeThirdParty(cursor) && cursor.takeStar() ? takeDiversionTarget(cursor)
                                                       : DIAL_IS_INVALID;
}

DialResult cancelRule() {
    record().kind = TRUNK_REQUEST_DIVERSION;
    record().noAddress = true;
    dialPlan_SetCalled(NOBODY);
    return dialPlan_Call(DIAL_CODE_REQUEST);
}

template <uint8_t Kinds>
DialResult undivert(DialCursor&) {
    record().thirdAddress = NOBODY;
    return takeOwnDiversion(Kinds) ? cancelRule() : DIAL_IS_BARRED;
}

template <uint8_t Kinds>
DialResult undivertOther(DialCursor& cursor) {
    if (!offersThirdParties(Kinds)) return DIAL_IS_BARRED;
    return takeThirdParty(cursor) ? cancelRule() : DIAL_IS_INVALID;
}

template <uint8_t Kinds>
DialResult undivertIncoming(DialCursor&) {
    record().kind = TRUNK_REQUEST_DIVERSION_QUERY;
    return takeDiversionKinds(Kinds) ? dialPlan_Call(DIAL_CODE_REQUEST) : DIAL_IS_BARRED;
}

// --- Holding the radio on a control channel

// Up to four digits are an MPT1327 channel; of five, the first one is the timeslot of a DMR
// channel.
DialResult holdChannel(DialCursor& cursor) {
    if (dialPlan_Bars(!tcfg_Read(huntingOptions_dialCode50))) return DIAL_IS_BARRED;
    const DialNumber digits = cursor.takeDigits(5);
    const bool hasSlot = digits.size() == 5;
    if (digits.empty() ||
        tcfg_GetOperatingKindCode() == (hasSlot ? SYSTEM_TYPE_MPT1327 : SYSTEM_TYPE_DMR_TIER3))
        return DIAL_IS_INVALID;
    const int slot = hasSlot ? digits[0] - '0' : 0;
    const uint16_t channel = callMgr_DigitsToU16(digits.substr(hasSlot ? 1 : 0));
    if (slot > 2 || channel == 0 || channel > (slot == 0 ? 1023 : 4095) ||
        !tcfg_HasChannelNumbered(channel))
        return DIAL_IS_INVALID;
    record().kind = TRUNK_REQUEST_SETTING;
    record().settingValue = slot * HUNT_KEY_SLOT_1 + channel;
    return {DIAL_SETTING, DIAL_CODE_SETTING_SET};
}

DialResult releaseChannel(DialCursor&) {
    record().kind = TRUNK_REQUEST_SETTING;
    return {DIAL_SETTING, DIAL_CODE_SETTING_CLEARED};
}

DialResult releaseChannelWithFlag(DialCursor& cursor) {
    const DialNumber flag = cursor.takeDigits();
    if ((flag != "0" && flag != "1") || !cursor.isAtEnd()) return DIAL_IS_BARRED;
    record().settingCancel = flag == "1";
    return releaseChannel(cursor);
}

// --- Commands

template <DialCode Code>
DialResult plain(DialCursor&) {
    return command(Code);
}

DialResult hangUp(DialCursor&) {
    callMgr_WithdrawWaitingCall();
    callMgr_SetBusy(false);
    return command(DIAL_CODE_DONE);
}

template <DialCode Code>
DialResult privacy(DialCursor&) {
    return tcfg_HasSpeechPrivacy() ? command(Code) : DIAL_IS_BARRED;
}

DialResult showOwnNumber(DialCursor&) {
    pers_PostRequest1c85(DialEnded{});
    return command(DIAL_CODE_SHOW_NUMBER);
}

DialResult enterQueuing(DialCursor&) {
    return {svcMode_TryEnter1(false) ? DIAL_COMMAND : DIAL_BARRED, DIAL_CODE_MODE_ENTERED};
}
DialResult leaveQueuing(DialCursor&) {
    return {svcMode_Leave1(false) ? DIAL_COMMAND : DIAL_BARRED, DIAL_CODE_MODE_LEFT};
}

DialResult showQueue(DialCursor&) {
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_TRUNK_QUEUE_MODE);
    return command(DIAL_CODE_DONE);
}

template <uint8_t Flags>
DialResult doNotDisturb(DialCursor&) {
    if (dialPlan_Bars(!tcfg_Read(permissions_serviceFlags))) return DIAL_IS_BARRED;
    if (Flags != SERVICE_FLAG_BOTH) svcFlag_Clear(false, SERVICE_FLAG_BOTH & ~Flags);
    svcFlag_Set(true, Flags);
    return command(DIAL_CODE_FLAGS_SET);
}

template <uint8_t Flags>
DialResult disturbAgain(DialCursor&) {
    if (dialPlan_Bars(!tcfg_Read(permissions_serviceFlags))) return DIAL_IS_BARRED;
    svcFlag_Clear(true, Flags);
    return command(DIAL_CODE_FLAGS_CLEARED);
}

template <uint8_t System>
DialResult chooseSystem(DialCursor&) {
    if (!dbGet_IsSystem(System)) return DIAL_IS_BARRED;
    record().listEntry = System;
    return command(DIAL_CODE_SYSTEM);
}

template <DialCode Code>
DialResult aboutGroup(DialCursor& cursor) {
    return isGroup(dialPlan_MatchNumber(cursor)) ? command(Code) : DIAL_IS_BARRED;
}

template <DialCode Code>
DialResult aboutParty(DialCursor& cursor) {
    const DialResult party = dialPlan_MatchNumber(cursor);
    return isUnit(party) || isGroup(party) ? command(Code) : DIAL_IS_BARRED;
}

// Zones and talk groups are dialled by their places, from 1 on. 0: there is no such place.
uint16_t takeDirectoryEntry(DialCursor& cursor, uint16_t first) {
    const DialNumber digits = cursor.takeDigits(4);
    if (digits.empty() || callMgr_DigitsToU16(digits) == 0 || !trkDir_IsUsable()) return 0;
    return first + callMgr_DigitsToU16(digits) - 1;
}

DialResult chooseZone(DialCursor& cursor) {
    const uint16_t zone = takeDirectoryEntry(cursor, trkDir_FirstA());
    if (!trkDir_IsUsableA(zone)) return DIAL_IS_BARRED;
    record().selectionA = zone;
    record().selectionB = trkScan_SecondLevel(0, true);
    if (trkDir_GetPairInfo(zone, record().selectionB, nullptr)) return command(DIAL_CODE_ZONE);
    return trkDir_FindBByA(zone, 1, &record().selectionB) ? command(DIAL_CODE_PAIR)
                                                          : DIAL_IS_BARRED;
}

DialResult chooseTalkGroup(DialCursor& cursor) {
    record().selectionB = takeDirectoryEntry(cursor, trkDir_FirstB());
    return trkDir_IsUsableB(record().selectionB) ? command(DIAL_CODE_TALK_GROUP) : DIAL_IS_BARRED;
}

// --- The codes, without their first sign. The first row that fits holds.

constexpr uint8_t ANY = 0xFF;
constexpr uint8_t F = DIAL_PLAN_FLEET24;
constexpr uint8_t FX = DIAL_PLAN_FLEET24 | DIAL_PLAN_DIRECT24;

struct DialCodeRow {
    uint8_t plans;
    std::string_view code;
    CodeAction action;
};

// Those that may follow each other.
constexpr DialCodeRow modifierCodes[] = {
    {ANY, "1*", group},
    {ANY, "11*", broadcast},
    {ANY, "31*", dataCall},
    {FX, "8*1*", urgency<1>},
    {FX, "8*2*", urgency<2>},
    {FX, "8*3*", urgency<3>},
    {ANY, "8*", urgency<HIGHEST_PRIORITY>},
    {ANY, "81*", urgency<3>},
    {ANY, "82*", urgency<2>},
    {ANY, "83*", urgency<1>},
    {ANY, "9*", urgency<TRUNK_FLAG_EMERGENCY>},
};

// The other star codes.
constexpr DialCodeRow starCodes[] = {
    {ANY, "#", hangUp},
    {ANY, "0#", callBackHome},
    {ANY, "0*", callBack},
    {ANY, "0", sendStatus},
    {ANY, "2*", sendText},
    {ANY, "23*", sendPosition<TRUNK_DATA_POSITION_ALTITUDE>},
    {ANY, "24*", sendPosition<TRUNK_DATA_POSITION_FINE>},
    {F, "12*", barred},
    {ANY, "12*", twoPartyCall},
    {ANY, "13*", guardedCall},
    {F, "1961#", allCall<OF_SITE, HIGHEST_PRIORITY>},
    {F, "1962#", allCall<OF_SITE, TRUNK_FLAG_EMERGENCY>},
    {F, "1964#", allCall<OF_SITE, TRUNK_FLAG_EMERGENCY, DATA>},
    {F, "1965#", barred},
    {F, "1967#", allCall<OF_SITE, 0>},
    {F, "1971#", allCall<OF_ZONE, HIGHEST_PRIORITY>},
    {F, "1972#", allCall<OF_ZONE, TRUNK_FLAG_EMERGENCY>},
    {F, "1974#", allCall<OF_ZONE, TRUNK_FLAG_EMERGENCY, DATA>},
    {F, "1975#", barred},
    {F, "1977#", allCall<OF_ZONE, 0>},
    {ANY, "1981#", allCall<OF_PREFIX, HIGHEST_PRIORITY>},
    {ANY, "1982#", allCall<OF_PREFIX, TRUNK_FLAG_EMERGENCY>},
    {ANY, "1983#", allCall<OF_PREFIX, HIGHEST_PRIORITY, DATA>},
    {ANY, "1984#", allCall<OF_PREFIX, TRUNK_FLAG_EMERGENCY, DATA>},
    {ANY, "1985#", barred},
    {ANY, "1987#", allCall<OF_PREFIX, 0>},
    {ANY, "41*", divert<ALL_KINDS>},
    {ANY, "411*", divert<DIVERT_SPEECH>},
    {ANY, "412*", divert<DIVERT_DATA>},
    {ANY, "413*", divert<DIVERT_TEXTS>},
    {ANY, "414*", divert<DIVERT_STATUSES>},
    {ANY, "44*", divertOther<ALL_KINDS>},
    {ANY, "441*", divertOther<DIVERT_SPEECH>},
    {ANY, "442*", divertOther<DIVERT_DATA>},
    {ANY, "46#", privacy<DIAL_CODE_PRIVACY_TOGGLE>},
    {ANY, "461#", privacy<DIAL_CODE_PRIVACY_ON>},
    {ANY, "462#", privacy<DIAL_CODE_PRIVACY_OFF>},
    {ANY, "47#", showOwnNumber},
    {ANY, "48#", enterQueuing},
    {ANY, "481#", enterQueuing},
    {ANY, "480#", showQueue},
    {ANY, "482#", invalid},
    {ANY, "49#", doNotDisturb<SERVICE_FLAG_BOTH>},
    {ANY, "491#", doNotDisturb<SERVICE_FLAG_SPEECH>},
    {ANY, "492#", doNotDisturb<SERVICE_FLAG_DATA>},
    {ANY, "50*", holdChannel},
    {ANY, "53#", plain<DIAL_CODE_CHOOSE_ALL>},
    {ANY, "53*", aboutGroup<DIAL_CODE_CHOOSE_GROUP>},
    {F, "7*", barred},
    {ANY, "700#", showOwnNumber},
    {ANY, "701#", chooseSystem<0>},
    {ANY, "702#", chooseSystem<1>},
    {ANY, "703#", chooseSystem<2>},
    {ANY, "704#", chooseSystem<3>},
    {ANY, "9#", storedEmergency},
    {ANY, "91", extendedCall<1>},
    {ANY, "92", extendedCall<2>},
    {ANY, "93", extendedCall<3>},
    {ANY, "94", extendedCall<4>},
    {ANY, "61*", chooseZone},
    {ANY, "62*", chooseTalkGroup},
    {ANY, "66*", aboutParty<DIAL_CODE_NOTICE_UNCHOSEN>},
    {ANY, "67*", aboutParty<DIAL_CODE_NOTICE_CHOSEN>},
};

constexpr DialCodeRow hashCodes[] = {
    {ANY, "0*", withdrawCallBack},
    {ANY, "0#", withdrawLastCallBack},
    {ANY, "41#", undivert<ALL_KINDS>},
    {ANY, "411#", undivert<DIVERT_SPEECH>},
    {ANY, "412#", undivert<DIVERT_DATA>},
    {ANY, "413#", undivert<DIVERT_TEXTS>},
    {ANY, "414#", undivert<DIVERT_STATUSES>},
    {ANY, "44*", undivertOther<ALL_KINDS>},
    {ANY, "441*", undivertOther<DIVERT_SPEECH>},
    {ANY, "442*", undivertOther<DIVERT_DATA>},
    {ANY, "45#", undivertIncoming<ALL_KINDS>},
    {ANY, "451#", undivertIncoming<DIVERT_SPEECH>},
    {ANY, "452#", undivertIncoming<DIVERT_DATA>},
    {ANY, "453#", undivertIncoming<DIVERT_TEXTS>},
    {ANY, "454#", undivertIncoming<DIVERT_STATUSES>},
    {ANY, "48#", leaveQueuing},
    {ANY, "481#", leaveQueuing},
    {ANY, "482#", invalid},
    {ANY, "49#", disturbAgain<SERVICE_FLAG_BOTH>},
    {ANY, "491#", disturbAgain<SERVICE_FLAG_SPEECH>},
    {ANY, "492#", disturbAgain<SERVICE_FLAG_DATA>},
    {ANY, "50#", releaseChannel},
    {ANY, "50*", releaseChannelWithFlag},
    {ANY, "53#", plain<DIAL_CODE_UNCHOOSE_ALL>},
    {ANY, "53*", aboutGroup<DIAL_CODE_UNCHOOSE_GROUP>},
};

// Null: none of them stands at the cursor.
CodeAction dialPlan_MatchCode(DialCursor& cursor, std::span<const DialCodeRow> table) {
    for (const DialCodeRow& row : table) {
        const bool mustEnd = row.code.ends_with('#');
        const std::string_view code = row.code.substr(0, row.code.size() - mustEnd);
        if (!(row.plans & tcfg_GetSystemKind()) || !cursor.rest.starts_with(code)) continue;
        if (mustEnd && cursor.at(code.size()) != '#') continue;
        cursor.rest.remove_prefix(code.size());
        return row.action;
    }
    return nullptr;
}

DialResult dialPlan_ParseAfterModifier(DialCursor& cursor) {
    if (const CodeAction another = dialPlan_MatchCode(cursor, modifierCodes))
        return another(cursor);
    const DialResult party = dialPlan_MatchNumber(cursor);
    if (party.code == DIAL_CODE_GROUP) record().callFlags |= TRUNK_FLAG_GROUP;
    // A full long address says by its first digit what it is.
    const bool mayBeGroup =
        party.code == DIAL_CODE_GROUP ||
        (party.code == DIAL_CODE_FULL_ADDRESS && tcfg_GetNumberingScheme() == TRUNK_SCHEME_LONG);
    if (record().callFlags & TRUNK_FLAG_GROUP && !mayBeGroup) return DIAL_IS_INVALID;
    return party.code != DIAL_CODE_NONE && cursor.isAtEnd() ? party : DIAL_IS_INVALID;
}

// The text of a message may hold anything but a star.
bool hasOnlyDialSigns(std::string_view text) {
    if (text.starts_with(TEXT_CODE))
        text.remove_prefix(std::min(text.find('*', TEXT_CODE.size()), text.size()));
    return text.find_first_not_of("0123456789*#") == text.npos;
}

DialResult parse(std::string_view text) {
    if (text.empty() || !hasOnlyDialSigns(text)) return DIAL_IS_INVALID;
    DialCursor cursor{text.substr(1)};
    CodeAction action;
    if (text[0] == '#') {
        action = dialPlan_MatchCode(cursor, hashCodes);
    } else if (text[0] != '*') {
        return dialPlan_MatchFinalNumber({text});
    } else if (cursor.at(0) == '*') {
        return dialPlan_MatchFinalNumber(cursor);
    } else {
        action = dialPlan_MatchCode(cursor, modifierCodes);
        if (!action) action = dialPlan_MatchCode(cursor, starCodes);
    }
    if (!action) return DIAL_IS_INVALID;
    const DialResult result = action(cursor);
    return result.code == DIAL_CODE_NONE || cursor.isAtEnd() ? result : DIAL_IS_INVALID;
}

// --- What was only parsed

void dialPlan_OnDeferredRequest(TimeoutHolder*) {
    pers_PostRequest1d38(self.chosenMode, self.chosenEntry, true);
}

void chooseLater(StartMode mode) {
    self.chosenMode = mode;
    self.chosenEntry = record().listEntry;
    baseLib_TimeoutArm(&self.choiceDelay, CHOICE_DELAY_MS);
}

}  // namespace

bool dialPlan_ChecksEnabled() { return !self.isUnrestricted; }

void dialPlan_SetCalled(TrunkAddress address) { record().calledAddress = trunkAddr_Block(address); }

DialResult dialPlan_CallBackHome() { return setCalledHome() ? callBackRule() : DIAL_IS_INVALID; }

// A stored number's privilege ends with it.
DialResult dialPlan_Parse(std::string_view text, bool unrestricted) {
    if (self.depth == DEEPEST_PARSE) return DIAL_IS_INVALID;
    const bool outer = std::exchange(self.isUnrestricted, unrestricted);
    self.depth++;
    const DialResult result = parse(text);
    self.depth--;
    self.isUnrestricted = outer;
    return result;
}

DialResult dialPlan_ParseIntoRecord(const char* text, bool unrestricted,
                                    TrunkCallRecord* destination) {
    if (text[0] != '\0') record() = {};
    const DialResult result = dialPlan_Parse(text, unrestricted);
    *destination = record();
    return result;
}

void dialPlan_StoreResult(DialResult result) {
    if (!self.choiceDelay.callback)
        baseLib_TimeoutInit(&self.choiceDelay, dialPlan_OnDeferredRequest);
    baseLib_TimeoutCancel(&self.choiceDelay);
    if (isGroup(result))
        return selList_SelectAddress(trunkAddr_Split(record().calledAddress.address), SEL_CURRENT);
    selList_ClearBitAll(SEL_CURRENT);
    if (result == command(DIAL_CODE_SYSTEM) && record().listEntry != dbGet_CurrentSelection()) {
        chooseLater(START_MODE_TRUNKED);
    } else if (result.status == DIAL_LIST_ENTRY) {
        chooseLater(record().kind == TRUNK_REQUEST_LIST_ENTRY ? START_MODE_CHANNEL
                                                              : START_MODE_CHANNEL_HELD);
    }
}
