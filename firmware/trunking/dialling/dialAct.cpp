#include "trunking/dialling/dialAct.h"

#include <cstring>

#include "pers/interface/textMessages.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callRequests.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupLists.h"

namespace {

constexpr uint16_t LAST_IDENT = 8100;  // of units and groups; those behind it are the system's
constexpr uint16_t IDENT_SHORT_CODES = 8120;
constexpr uint16_t IDENT_SERVICES = 8170;
constexpr uint16_t IDENT_EMERGENCY = 8180;
constexpr uint32_t LAST_DIRECT_ADDRESS = 0xFFFCDF;
constexpr uint16_t GROUP_FLAGS = TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST;

TrunkCallRecord& record() { return *callMgr_GetCallRecord(); }
uint16_t ownPrefix() { return tcfg_GetOwnAddressParts().prefix; }

int valueOf(DialNumber digits) { return callMgr_DigitsToU16(digits); }
int digitAt(DialNumber number, size_t place) { return number[place] - '0'; }
DialNumber lastDigits(DialNumber number, size_t count) {
    return number.substr(number.size() - count);
}

void setCalled(uint16_t prefix, uint16_t ident) {
    dialPlan_SetCalled(trunkAddr_Join({TRUNK_SCHEME_MPT, prefix, ident}));
}
void setCalled24(uint32_t value) { dialPlan_SetCalled({TRUNK_SCHEME_LONG, value}); }

void setFleet(uint16_t base, bool twoDigit) {
    record().identBase = base;
    record().identBaseFlag = twoDigit;
}

DialResult callTo(bool isGroup) {
    if (isGroup) record().callFlags |= TRUNK_FLAG_GROUP;
    return dialPlan_Call(isGroup ? DIAL_CODE_GROUP : DIAL_CODE_UNIT);
}

bool isCallable(uint32_t ident, bool isGroup) {
    if (isGroup)
        return ident >= tcfg_Read(ownUnit_lowestGroup) && ident <= tcfg_Read(ownUnit_highestGroup);
    return ident >= tcfg_Read(ownUnit_lowestUnit) && ident <= tcfg_Read(ownUnit_highestUnit);
}

bool barsOtherFleet(bool isGroup) {
    return dialPlan_Bars(!tcfg_Read(permissions_otherFleets) ||
                         (isGroup && !tcfg_Read(permissions_otherGroups)));
}

// Who may not call his dispatcher asks him to call back.
bool callsHome(uint16_t prefix, uint16_t ident) {
    return record().kind == TRUNK_REQUEST_CALL && tcfg_IsHomeNumber(prefix, ident);
}
DialResult homeRule() {
    return callMgr_GetStartRecord().statusCallBack ? DIAL_IS_BARRED : dialPlan_CallBackHome();
}

DialResult callDigits(TrunkForm form, DialNumber digits, uint8_t prefixDigits) {
    const bool isPstn = form == TRUNK_FORM_PSTN;
    if (dialPlan_Bars(isPstn ? !tcfg_Read(permissions_pstn) : !tcfg_Read(permissions_pabx)))
        return DIAL_IS_BARRED;
    TrunkAddressBlock& called = record().calledAddress;
    called = {.form = form,
              .digitCount = static_cast<uint8_t>(digits.size()),
              .digitFormat = prefixDigits};
    for (size_t i = 0; i < digits.size(); i++)
        called.digits[i / 2] |= digitAt(digits, i) << (i % 2 == 0 ? 4 : 0);
    return dialPlan_Call(isPstn ? DIAL_CODE_PSTN : DIAL_CODE_PABX);
}

// --- Stored numbers

DialResult parseStored(const char* text, DialStatus lastWithCode) {
    const DialResult result = dialPlan_Parse(text, true);
    const bool hasCode = result.status >= DIAL_CALL && result.status <= lastWithCode;
    return {result.status, hasCode ? result.code : DIAL_CODE_NONE};
}

DialResult dialDirectoryGroup(uint8_t place) {
    const uint16_t group = place != 0 ? trkDir_FirstB() + place - 1 : trkScan_SecondLevel(0, true);
    const uint16_t zone = trkScan_FirstLevel(0, true);
    TrkPairInfo pair;
    if (!trkDir_IsUsableB(group) || trkDir_BarsCalls(zone, group) ||
        !trkDir_GetPairInfo(zone, group, &pair))
        return DIAL_IS_INVALID;
    record().selectionA = zone;
    record().selectionB = group;
    if (pair.kind == TRK_PAIR_TEXT) return parseStored(pair.text, DIAL_SETTING);
    if (!pair.hasAddress()) return DIAL_IS_INVALID;
    dialPlan_SetCalled(trunkAddr_Join(pair.address));
    return callTo(pair.kind == TRK_PAIR_GROUP);
}

void announceStoredNumber(uint8_t code, const char* text) {
    constexpr uint32_t KIND_STORED_NUMBER = 3;
    TextNotice notice{.textKind = KIND_STORED_NUMBER, .word = 254, .option = 2};
    notice.text.length = baseLib_StrlcpyUtf8(notice.text.text, text, sizeof notice.text.text);
    callMgr_ShortCodeName(code, notice.address.text, &notice.value);
    notice.address.length = strlen(notice.address.text);
    pers_PostTextRequest1c47(pers_OwnRequester(), notice);
}

// --- The own fleet, by the place of a member in it

DialResult callOwnUnit(uint16_t place) {
    const uint16_t ident = tcfg_GetFirstUnit() + place;
    setFleet(tcfg_GetFirstUnit(), !tcfg_Read(numbering_longUnits));
    if (dialPlan_Bars(!isCallable(ident, false))) return DIAL_IS_INVALID;
    if (callsHome(ownPrefix(), ident)) return homeRule();
    setCalled(ownPrefix(), ident);
    return callTo(false);
}

DialResult callOwnGroup(uint16_t place) {
    if (tcfg_GetFirstGroup() == 0) return DIAL_IS_INVALID;
    const uint16_t ident = tcfg_GetFirstGroup() + place;
    setFleet(tcfg_GetFirstGroup(), !tcfg_Read(numbering_longGroups));
    if (dialPlan_Bars(!isCallable(ident, true))) return DIAL_IS_INVALID;
    setCalled(ownPrefix(), ident);
    return callTo(true);
}

// The number of an own fleet, dialled in full, leads no further than the short one does.
DialResult checkOwnFleets(int fleet, int place, bool isGroup) {
    if (fleet == (isGroup ? tcfg_GetDialBaseB() : tcfg_GetDialBaseA())) {
        const int span = isGroup ? tcfg_GetLastGroup() - tcfg_GetFirstGroup()
                                 : tcfg_GetLastUnit() - tcfg_GetFirstUnit();
        const DialResult result = isGroup ? callOwnGroup(place) : callOwnUnit(place);
        return result.status == DIAL_CALL && place <= span ? result : DIAL_IS_BARRED;
    }
    return fleet == (isGroup ? tcfg_GetDialBaseA() : tcfg_GetDialBaseB()) ? DIAL_IS_BARRED
                                                                          : callTo(isGroup);
}

// --- Blocks

bool hasBlockLength(size_t digits) {
    const uint8_t prefixDigits = dialPlan_BlockPrefixDigits();
    return digits == 5u + prefixDigits || (prefixDigits == 3 && digits == 7);
}

struct BlockIdent {
    uint16_t ident;  // 0: the number has none
    bool isGroup;
};

// The first idents make fleets of 800, the next ones fleets of 80, the last three small fleets in
// every 80, which the class digit tells apart.
BlockIdent blockIdent(int classDigit, DialNumber block, NumberBlocks layout) {
    const int large = digitAt(block, 0);
    const int small = valueOf(block.substr(0, 2));
    const int member = valueOf(block.substr(2));
    const auto ident = [](int value, bool isGroup) {
        return BlockIdent{static_cast<uint16_t>(value), isGroup};
    };
    if (large < layout.blocks) {
        const int longMember = valueOf(block.substr(1));
        if (classDigit != 7 || longMember < 200 || longMember > 998) return {};
        return ident(800 * large + longMember - 198, longMember >= 900);
    }
    if (small < 100 - 10 * layout.groupBlocks) {
        if (classDigit != 7 || member < 20) return {};
        return ident(80 * small + member - 18, member >= 90);
    }
    if (classDigit < 7) return {};
    if (member >= 20 && member <= 41)
        return ident(80 * small + 22 * classDigit + member - 172, false);
    if (member >= 90 && member <= 93) return ident(80 * small + 4 * classDigit + member - 48, true);
    return {};
}

// --- Fleets of 24-bit addresses

uint16_t prefix24(DialNumber number, size_t digitsWithoutPrefix) {
    return number.size() > digitsWithoutPrefix ? valueOf(number.substr(0, 3)) - DIAL_PREFIX24_OFFSET
                                               : ownPrefix();
}

}  // namespace

uint32_t callMgr_DigitsToU32(DialNumber digits) {
    if (digits.empty()) sysErr_FatalStop();
    uint32_t value = 0;
    for (const char digit : digits) value = value * 10 + (digit - '0');
    return value;
}

// --- In all plans, or several

DialResult dialAct_StoredNumber(DialNumber number) {
    const uint8_t code = valueOf(number);
    if (tcfg_Read(permissions_byDirectory) == 1) return dialDirectoryGroup(code);
    uint16_t position;
    char text[TRUNK_TEXT_SIZE];
    if (tcfg_FindEntryByCode(code, &position) == 0 || !tcfg_GetEntryTextAt(position, text))
        return DIAL_IS_INVALID;
    strcpy(record().text, text);
    announceStoredNumber(code, text);
    return parseStored(text, DIAL_COMMAND);
}

DialResult dialAct_Extension(DialNumber number) {
    constexpr uint16_t OPERATOR = 8000;
    if (dialPlan_Bars(!tcfg_Read(permissions_pabx))) return DIAL_IS_BARRED;
    TrunkAddressBlock& called = record().calledAddress;
    called = {.form = TRUNK_FORM_EXTENSION};
    if (number.size() == 2) {
        called.extension = OPERATOR;
        called.exchange = digitAt(number, 1) - 3;
    } else {
        called.extension = valueOf(lastDigits(number, 4)) - 1000;
        called.exchange = number.size() == 5 ? digitAt(number, 0) - 3 : 0;
    }
    return dialPlan_Call(DIAL_CODE_PABX);
}

DialResult dialAct_ServiceIdent(DialNumber number) {
    if (dialPlan_Bars(!tcfg_Read(permissions_services))) return DIAL_IS_BARRED;
    setCalled(ownPrefix(), IDENT_SERVICES + digitAt(number, 1));
    return dialPlan_Call(DIAL_CODE_SERVICE);
}

DialResult dialAct_Emergency(DialNumber) {
    record().callFlags |= TRUNK_FLAG_EMERGENCY;
    if (tcfg_GetNumberingScheme() == TRUNK_SCHEME_LONG) {
        dialPlan_SetCalled(trunkAddr_Join(tcfg_GetDialledEmergencyTarget()));
        return dialPlan_Call(DIAL_CODE_UNIT);
    }
    setCalled(ownPrefix(), IDENT_EMERGENCY);
    return dialPlan_Call(DIAL_CODE_SERVICE);
}

DialResult dialAct_ShortCode(DialNumber number) {
    if (dialPlan_Bars(!tcfg_Read(permissions_shortNumbers))) return DIAL_IS_BARRED;
    const int code = valueOf(number.substr(1));
    if (code > static_cast<int>(tcfg_Read(permissions_highestShort))) return DIAL_IS_INVALID;
    setCalled(ownPrefix(), IDENT_SHORT_CODES + code);
    return dialPlan_Call(DIAL_CODE_SHORT);
}

DialResult dialAct_Pabx(DialNumber number) { return callDigits(TRUNK_FORM_PABX, number, 0); }

DialResult dialAct_Pstn(DialNumber number) {
    if (number[0] != '0' || number.size() > 32) return DIAL_IS_INVALID;
    return callDigits(TRUNK_FORM_PSTN, number.substr(1), 0);
}

DialResult dialAct_ListEntry(DialNumber number) {
    uint8_t entry;
    bool flag;
    if (callMgr_IsCallControlBlocked() || !tcfg_FindStatusCode(valueOf(number), &entry, &flag))
        return DIAL_IS_INVALID;
    record().kind = flag ? TRUNK_REQUEST_LIST_ENTRY : TRUNK_REQUEST_OTHER_LIST_ENTRY;
    record().listEntry = entry;
    return {DIAL_LIST_ENTRY, DIAL_CODE_REQUEST};
}

// In a fleet with long numbers, two digits are free for stored ones.
DialResult dialAct_FleetIndividual(DialNumber number) {
    if (number.size() == 3)
        return !tcfg_Read(numbering_longUnits) ? DIAL_IS_INVALID
                                               : callOwnUnit(valueOf(number) - 200);
    return !tcfg_Read(numbering_longUnits) ? callOwnUnit(valueOf(number) - 20)
                                           : dialAct_StoredNumber(number);
}

DialResult dialAct_FleetGroup(DialNumber number) {
    if (number.size() == 3)
        return !tcfg_Read(numbering_longGroups) ? DIAL_IS_INVALID
                                                : callOwnGroup(valueOf(number) - 900);
    return !tcfg_Read(numbering_longGroups) ? callOwnGroup(valueOf(number) - 90)
                                            : dialAct_StoredNumber(number);
}

DialResult dialAct_FullPrefixIdent(DialNumber number) {
    if (dialPlan_Bars(!tcfg_Read(permissions_fullNumbers))) return DIAL_IS_BARRED;
    setCalled(valueOf(number.substr(1, 3)), valueOf(number.substr(4)));
    return dialPlan_Call(DIAL_CODE_FULL_ADDRESS);
}

// --- In one of those with MPT1327 addresses

DialResult dialAct_InterFleet(DialNumber number) {
    if (dialPlan_Bars(!tcfg_Read(permissions_otherFleets))) return DIAL_IS_BARRED;
    ListedFleet fleet;
    if (!tcfg_GetChannelBlock(digitAt(number, 1) + (number[0] == '9' ? 10 : 0), &fleet))
        return DIAL_IS_INVALID;
    setFleet(fleet.baseIdent, false);
    const int member = valueOf(number.substr(2));
    if (member < fleet.lowestMember || member > fleet.highestMember) return DIAL_IS_INVALID;
    const uint16_t ident = fleet.baseIdent + member - fleet.lowestMember;
    setCalled(fleet.prefix, ident);
    if (callsHome(fleet.prefix, ident)) return homeRule();
    record().callFlags &= ~GROUP_FLAGS;
    return callTo(fleet.isGroup);
}

// [prefix + 200] fleet member
DialResult dialAct_OtherFleet(DialNumber number) {
    const bool hasPrefix = number.size() >= 9;
    const uint16_t prefix =
        hasPrefix ? valueOf(number.substr(0, 3)) - DIAL_PREFIX_OFFSET : ownPrefix();
    const int fleet = valueOf(number.substr(hasPrefix ? 3 : 0, 4));
    const DialNumber member = number.substr(hasPrefix ? 7 : 4);
    const bool isGroup = member[0] == '9';
    if (barsOtherFleet(isGroup)) return DIAL_IS_BARRED;

    const int place = valueOf(member) - (isGroup ? 90 : 20) * (member.size() == 3 ? 10 : 1);
    const uint16_t base = 2 * (fleet - DIAL_FLEET_OFFSET);
    setFleet(base, member.size() == 2);
    if (base + place > LAST_IDENT) return DIAL_IS_BARRED;
    setCalled(prefix, base + place);
    if (callsHome(prefix, base + place)) return homeRule();
    return prefix == ownPrefix() ? checkOwnFleets(fleet, place, isGroup) : callTo(isGroup);
}

// class prefix block; four digits alone have the class and prefix of this radio.
DialResult dialAct_BlockNumber(DialNumber number) {
    uint16_t prefix = ownPrefix();
    int classDigit = dialPlan_OwnClassDigit();
    if (number.size() > 4) {
        if (!hasBlockLength(number.size())) return DIAL_IS_INVALID;
        classDigit = digitAt(number, 0);
        prefix = number.size() == 5 ? 0 : valueOf(number.substr(1, number.size() - 5));
    }
    NumberBlocks layout;
    if (!tcfg_MapNumber(prefix, &layout)) return DIAL_IS_INVALID;
    const auto [ident, isGroup] = blockIdent(classDigit, lastDigits(number, 4), layout);
    if (ident == 0) return DIAL_IS_INVALID;
    setCalled(prefix, ident);
    const DialResult call = callTo(isGroup);
    if (dialPlan_Bars(isGroup ? !tcfg_Read(permissions_otherGroups)
                              : !tcfg_Read(permissions_otherFleets)))
        return {DIAL_BARRED, call.code};
    return !isGroup && callsHome(prefix, ident) ? homeRule() : call;
}

DialResult dialAct_PrefixIdent(DialNumber number) {
    const uint16_t prefix = number.size() == 7 ? valueOf(number.substr(0, 3)) : ownPrefix();
    const uint16_t ident = valueOf(lastDigits(number, 4));
    const IdentClass kind = dialPlan_ClassOfIdent(prefix, ident);
    const bool isGroup = kind == IDENT_OF_GROUP || kind == IDENT_OF_BROADCAST_GROUP;
    if (prefix == ownPrefix() ? dialPlan_Bars(!isCallable(ident, isGroup))
                              : barsOtherFleet(isGroup))
        return DIAL_IS_BARRED;
    setCalled(prefix, ident);
    if (kind == IDENT_OF_NOBODY || (!isGroup && record().callFlags & GROUP_FLAGS))
        return DIAL_IS_INVALID;
    if (kind == IDENT_OF_BROADCAST_GROUP) record().callFlags |= TRUNK_FLAG_BROADCAST;
    return callTo(isGroup);
}

// --- With addresses of 24 bits

DialResult dialAct_SpecialIdent24(DialNumber number) {
    setCalled24((prefix24(number, 3) << 15) + DIAL_SPECIAL24_OFFSET +
                valueOf(lastDigits(number, 3)));
    if (tcfg_Read(permissions_homeNumber)) return callTo(false);
    const CallMgrStartRecord& signalling = callMgr_GetStartRecord();
    if (!tcfg_Read(permissions_statuses) || !signalling.statusCallBack) return DIAL_IS_INVALID;
    record().kind = TRUNK_REQUEST_STATUS;
    record().statusNumber = signalling.reservedStatusA;
    return callTo(false);
}

// [[prefix + 296] fleet] member
DialResult dialAct_Fleet24(DialNumber number) {
    const int member = valueOf(lastDigits(number, 3));
    const bool isGroup = member >= 900;
    const bool isOwn = number.size() == 3;
    if (!isOwn && barsOtherFleet(isGroup)) return DIAL_IS_BARRED;
    const int ownFleet = isGroup ? tcfg_GetDialBaseB() : tcfg_GetDialBaseA();
    const int fleet = isOwn ? ownFleet : valueOf(lastDigits(number, 5).substr(0, 2));
    const bool isSmallFleet = fleet > 41;
    if (fleet == 0 || (!isGroup && isSmallFleet && member > 549)) return DIAL_IS_INVALID;

    const uint16_t prefix = prefix24(number, 5);
    const uint32_t value = isGroup ? (prefix << 15) + (fleet - 20) * 100 + member - 900 + 1
                                   : dialPlan_Fleet24Ident(prefix, fleet, member);
    if (isOwn && dialPlan_Bars(!isCallable(value & 0x7FFF, isGroup))) return DIAL_IS_INVALID;
    setCalled24(value);
    return callTo(isGroup);
}

DialResult dialAct_Pstn24(DialNumber number) { return callDigits(TRUNK_FORM_PSTN, number, 2); }
DialResult dialAct_Pabx24(DialNumber number) { return callDigits(TRUNK_FORM_PABX, number, 2); }

DialResult dialAct_PrefixedDigits24(DialNumber number) {
    if (number.size() > 46) return DIAL_IS_INVALID;
    if (number.starts_with("01")) return dialAct_Pstn24(number);
    return number.starts_with("02") ? dialAct_Pabx24(number) : DIAL_IS_INVALID;
}

DialResult dialAct_Full24(DialNumber number) {
    if (dialPlan_Bars(!tcfg_Read(permissions_fullNumbers))) return DIAL_IS_BARRED;
    const uint32_t value = callMgr_DigitsToU32(number.substr(1));
    if (value > 0xFFFFFF) return DIAL_IS_INVALID;
    setCalled24(value);
    record().callFlags &= ~GROUP_FLAGS;
    if (number[0] == '9') record().callFlags |= TRUNK_FLAG_GROUP;
    return dialPlan_Call(DIAL_CODE_FULL_ADDRESS);
}

DialResult dialAct_Direct24(DialNumber number) {
    const uint32_t value = callMgr_DigitsToU32(number);
    const bool isGroup = record().callFlags & TRUNK_FLAG_GROUP;
    if (value > LAST_DIRECT_ADDRESS || !isCallable(value, isGroup)) return DIAL_IS_INVALID;
    setCalled24(value);
    return callTo(isGroup);
}
