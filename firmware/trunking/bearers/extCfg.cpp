#include "trunking/bearers/extCfg.h"

#include <algorithm>
#include <cstdio>

#include "dmr/formats/dmrCodes.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "trunking/bearers/extGroups.h"
#include "trunking/codewords/mptTemplates.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr int ERROR_PARTY_KIND = 208;
constexpr size_t MOST_DIGITS = 34;
constexpr uint32_t ALL_CALL_GROUPS = 0x1000000;  // less the AllCallVariant
constexpr unsigned FIRST_EXTENSION = 1000;

struct ExtCallConfig {
    bool loaded;
    bool isMpt;
    uint16_t txTimeLimit;
    uint8_t setupTime;
    uint8_t reservedStatusA;
    uint8_t reservedStatusB;
    bool talkOver;
    char alias[32];
    bool goAheadTone;
    bool autoAnswerAllowed;
    bool reservedStatusAllowed;
};
constinit ExtCallConfig self{};

template <class Value>
void read(Value* value, ParamField field, uint16_t record) {
    *value = static_cast<Value>(paramDb_ReadField(field, record));
}

void loadDmr() {
    const uint16_t record = hunt_FindSystemTableRecord(dmrAccess_system, 0);
    self.talkOver = true;
    read(&self.txTimeLimit, dmrAccess_talkSeconds, record);
    read(&self.setupTime, dmrAccess_callSeconds, record);
    read(&self.reservedStatusA, dmrCalls_reservedStatusA, record);
    read(&self.reservedStatusB, dmrCalls_reservedStatusB, record);
    read(&self.goAheadTone, dmrCalls_talkPermit, record);
    read(&self.autoAnswerAllowed, dmrCalls_ambientListening, record);
    read(&self.reservedStatusAllowed, permissions_reservedAreOrdinary, record);
    paramDb_ReadText(ownUnit_sentName, hunt_FindSystemTableRecord(ownUnit_system, 0), self.alias);
}

void loadMpt() {
    const uint16_t record = hunt_FindSystemTableRecord(hunting_system, 0);
    self.reservedStatusB = 31;
    self.goAheadTone = true;
    read(&self.txTimeLimit, hunting_talk, record);
    read(&self.setupTime, hunting_callAnswer, record);
    read(&self.reservedStatusAllowed, permissions_reservedAreOrdinary, record);
}

ApiAddress numbered(AddressScheme scheme, uint32_t number) {
    ApiAddress address{.scheme = scheme};
    address.number = number;
    return address;
}

ApiAddress fromAddress(uint32_t value, uint16_t callFlags) {
    const bool isAll = callFlags & TRUNK_FLAG_ALL, isGroup = callFlags & TRUNK_FLAG_GROUP;
    if (self.isMpt) {
        if (isAll) return numbered(SCHEME_MPT_ALL, 0);
        return numbered(isGroup ? SCHEME_MPT_GROUP : SCHEME_MPT_UNIT, value);
    }
    if (isAll) return numbered(SCHEME_DMR_ALL, ALL_CALL_PLAIN);
    if (!isGroup) return numbered(SCHEME_DMR_UNIT, value);
    const uint32_t variant = ALL_CALL_GROUPS - value;
    if (variant >= ALL_CALL_PLAIN && variant <= ALL_CALL_IDL)
        return numbered(SCHEME_DMR_ALL, variant);
    return numbered(SCHEME_DMR_GROUP, value);
}

ApiAddress fromDigits(const TrunkAddressBlock& block, AddressScheme scheme) {
    if (block.digitCount < block.digitFormat || block.digitCount > MOST_DIGITS) return {};
    ApiAddress address{.scheme = scheme, .dialled = {}};
    for (size_t i = block.digitFormat; i < block.digitCount; i++) {
        address.dialled[i - block.digitFormat] = static_cast<char>('0' + block.digit(i));
    }
    return address;
}

TrunkAddressBlock toDigits(std::string_view text, TrunkAddressBlock block) {
    if (text.starts_with('+')) text.remove_prefix(1);
    if (text.size() > MOST_DIGITS || text.find_first_not_of("0123456789") != text.npos) {
        return {.address = block.address};
    }
    for (const char digit : text) {
        const int shift = block.digitCount % 2 == 0 ? 4 : 0;
        block.digits[block.digitCount++ / 2] |= static_cast<uint8_t>((digit - '0') << shift);
    }
    return block;
}

bool isOneOf(AddressScheme scheme, std::initializer_list<AddressScheme> schemes) {
    return std::ranges::count(schemes, scheme) != 0;
}
bool isTelephone(AddressScheme scheme) { return scheme == SCHEME_PSTN || scheme == SCHEME_PABX; }
bool isTrunked(AddressScheme scheme) { return scheme != SCHEME_NONE && scheme <= SCHEME_MPT_ALL; }

}  // namespace

void extCfg_Load() {
    if (self.loaded) return;
    if (!paramDb_IsLoaded(1)) sysErr_FatalStop();
    hunt_SelectSystemIndex(dbGet_CurrentSelection());
    self = {.loaded = true, .isMpt = dbGet_SystemType() == SYSTEM_TYPE_MPT1327};
    if (self.isMpt) return loadMpt();
    loadDmr();
}

bool extCfg_IsMpt() { return self.isMpt; }
uint16_t extCfg_TxTimeLimit() { return self.txTimeLimit; }
uint32_t extCfg_SetupTimeMs() { return self.setupTime * 1000u; }
uint8_t extCfg_ReservedStatusA() { return self.reservedStatusA; }
uint8_t extCfg_ReservedStatusB() { return self.reservedStatusB; }
bool extCfg_ReservedStatusAllowed() { return self.reservedStatusAllowed; }
bool extCfg_GoAheadTone() { return self.goAheadTone; }
bool extCfg_AutoAnswerAllowed() { return self.autoAnswerAllowed; }

bool extCfg_TalkOverAllowed(const CallControlRecord& call) {
    const AddressScheme scheme = call.party.scheme;
    if (call.sessionId == 0) return false;
    if (call.emergency || isTrunked(scheme) || isTelephone(scheme)) return self.talkOver;
    sysErr_Record(ERROR_PARTY_KIND, scheme);
    return false;
}

void extCfg_SetAlias(const char* alias) {
    baseLib_StrlcpyUtf8(self.alias, alias, sizeof self.alias);
}
const char* extCfg_Alias() { return self.alias; }

TrunkEvent extCfg_MapResult(BearerResult result) {
    constexpr TrunkEvent events[] = {
        TRUNK_EVENT_FAILED,        TRUNK_EVENT_DATA_SENT,   TRUNK_EVENT_FAILED,
        TRUNK_EVENT_BUSY,          TRUNK_EVENT_UNAVAILABLE, TRUNK_EVENT_UNOBTAINABLE,
        TRUNK_EVENT_NOT_SUPPORTED, TRUNK_EVENT_NO_SERVICE,  TRUNK_EVENT_FAILED,
        TRUNK_EVENT_FAILED,        TRUNK_EVENT_CONNECTED,   TRUNK_EVENT_CANCELLED};
    return result < std::size(events) ? events[result] : TRUNK_EVENT_FAILED;
}

ApiAddress extAddr_FromTrunk(const TrunkAddressBlock& block, uint16_t callFlags) {
    if (block.form == TRUNK_FORM_ADDRESS) return fromAddress(block.address.value, callFlags);
    if (block.form == TRUNK_FORM_PSTN) return fromDigits(block, SCHEME_PSTN);
    if (block.form == TRUNK_FORM_PABX) return fromDigits(block, SCHEME_PABX);
    if (block.form != TRUNK_FORM_EXTENSION) return {};
    ApiAddress address{.scheme = SCHEME_PABX, .dialled = {}};
    snprintf(address.dialled, sizeof address.dialled, "%04u", block.extension + FIRST_EXTENSION);
    return address;
}

TrunkAddressBlock extAddr_ToTrunk(const ApiAddress& address) {
    const TrunkAddress number = extAddr_Number(address);
    if (address.scheme == SCHEME_PSTN) return toDigits(address.dialled, {TRUNK_FORM_PSTN, number});
    if (address.scheme == SCHEME_PABX) return toDigits(address.dialled, {TRUNK_FORM_PABX, number});
    const bool hasForm = isTrunked(address.scheme) || number.value != 0;
    return {hasForm ? TRUNK_FORM_ADDRESS : TRUNK_FORM_NONE, number};
}

TrunkAddress extAddr_Number(const ApiAddress& address) {
    TrunkAddress number = {hunt_GetNumberingScheme()};
    const bool isP25 = isOneOf(address.scheme, {SCHEME_P25_UNIT, SCHEME_P25_GROUP});
    if (address.scheme == SCHEME_DMR_ALL) number.value = ALL_CALL_GROUPS - address.variant;
    if (addr_SchemeClass(address.scheme) == SCHEME_CLASS_NUMBER && !isP25 &&
        address.number < ALL_CALL_GROUPS) {
        number.value = address.number;
    }
    return number;
}

TrunkAddress extAddr_NumberOrGateway(const ApiAddress& address) {
    const bool isPstn = address.scheme == SCHEME_PSTN;
    if (!isPstn && address.scheme != SCHEME_PABX) return extAddr_Number(address);
    if (!self.isMpt) {
        return {hunt_GetNumberingScheme(), isPstn ? DMR_GATEWAY_PSTN : DMR_GATEWAY_PABX};
    }
    TrunkAddressParts gateway = trunkAddr_Split(hunt_GetOwnTrunkAddress());
    gateway.ident = isPstn ? MPT_IDENT_PSTN : MPT_IDENT_PABX;
    return trunkAddr_Join(gateway);
}

ApiAddress extAddr_Own() {
    return numbered(addr_TrunkUnitScheme(CHANNEL_OF_SYSTEM), dbGet_OwnSystemAddress());
}

uint16_t extAddr_CallFlags(const ApiAddress& address) {
    if (address.scheme == SCHEME_MPT_ALL) return TRUNK_FLAG_ALL;
    if (address.scheme == SCHEME_DMR_ALL && address.variant == ALL_CALL_PLAIN)
        return TRUNK_FLAG_ALL;
    const bool isGroup =
        isOneOf(address.scheme, {SCHEME_DMR_GROUP, SCHEME_MPT_GROUP, SCHEME_DMR_ALL});
    return isGroup ? TRUNK_FLAG_GROUP : 0;
}

TrunkAddress extAddr_Group(const ApiAddress& address) {
    return extAddr_CallFlags(address) != 0 ? extAddr_Number(address) : TrunkAddress{};
}

bool extAddr_IsGroupLike(AddressScheme scheme) {
    return isOneOf(scheme, {SCHEME_DMR_GROUP, SCHEME_DMR_ALL, SCHEME_MPT_GROUP, SCHEME_MPT_ALL,
                            SCHEME_P25_GROUP, SCHEME_P25_ALL, SCHEME_ANALOG_ALL});
}

bool extAddr_IsUnitLike(AddressScheme scheme) {
    return extAddr_IsTrunkUnit(scheme) || isTelephone(scheme) ||
           isOneOf(scheme, {SCHEME_P25_UNIT, SCHEME_ANALOG_UNIT});
}

PartyClass extAddr_PartyClass(const ApiAddress& address) {
    if (extAddr_IsTrunkUnit(address.scheme) || isTelephone(address.scheme)) return PARTY_UNIT;
    if (isOneOf(address.scheme, {SCHEME_DMR_ALL, SCHEME_MPT_ALL})) return PARTY_GROUP;
    if (!isTrunked(address.scheme)) return PARTY_OTHER;
    const HuntListedAddress* group = extGroups_Find(address.number);
    if (!group) return PARTY_FOREIGN_GROUP;
    return group->kind == GROUP_OF_USER ? PARTY_MARKED_GROUP : PARTY_GROUP;
}
