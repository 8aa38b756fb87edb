#include "trunking/dialling/dialAddress.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/BaseLibrary/numbers.h"
#include "settings/systems.h"
#include "trunking/dialling/dialAct.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

constexpr int LAST_LARGE_FLEET_IDENT = 15400;  // fleets 20 to 41 have 700 units, the others 350

struct Digits {
    char text[20];  // empty: there are none
};

template <class... Numbers>
Digits print(const char* format, Numbers... numbers) {
    Digits digits;
    snprintf(digits.text, sizeof digits.text, format, static_cast<unsigned>(numbers)...);
    return digits;
}

void copyOut(const Digits& digits, std::span<char> text) {
    if (!text.empty()) baseLib_Strlcpy(text.data(), digits.text, text.size());
}

struct Party {
    TrunkAddressParts address;
    DialledFleet fleet;
    bool isIndividual;

    bool hasOwnPrefix() const { return address.prefix == tcfg_GetOwnAddressParts().prefix; }
    bool isOwnUnit() const { return tcfg_IsFleetUnit(address.prefix, address.ident); }
    bool isOwnGroup() const { return tcfg_IsFleetGroup(address.prefix, address.ident); }
    uint32_t value() const { return trunkAddr_Join(address).value; }
    uint16_t member() const {
        return (isIndividual ? dialPlan_IndividualMemberNumber : dialPlan_GroupMemberNumber)(
            address.ident, fleet.base, fleet.twoDigit);
    }
    int fleetNumber() const { return fleet.base / 2 + DIAL_FLEET_OFFSET; }
};

Party partyOf(uint16_t prefix, uint16_t ident, DialledFleet fleet, bool isIndividual) {
    return {{tcfg_GetNumberingScheme(), prefix, ident}, fleet, isIndividual};
}

// Its fleet and kind as the radio knows them. False: it isn't of the own fleet.
bool placeInOwnFleet(Party* party) {
    if (party->isOwnUnit()) {
        *party = {party->address, {tcfg_GetFirstUnit(), !tcfg_Read(numbering_longUnits)}, true};
    } else if (party->isOwnGroup()) {
        *party = {party->address, {tcfg_GetFirstGroup(), !tcfg_Read(numbering_longGroups)}, false};
    } else {
        return false;
    }
    return true;
}

uint16_t memberNumber(uint16_t ident, uint16_t base, int lowest, int count) {
    return ident >= base && ident - base < count ? lowest + ident - base : 0;
}

FleetMember fleet24Of(const Party& party) {
    const int ident = party.address.ident;
    if (party.isIndividual || ident == 0) return dialPlan_Fleet24FromIdent(ident);
    const uint16_t fleet = 20 + (ident - 1) / 100;
    return {fleet, static_cast<uint16_t>(fleet <= 89 ? 900 + (ident - 1) % 100 : 0)};
}

bool isPrefix24(uint16_t prefix) { return prefix >= 32 && prefix <= 510; }

// --- From an address to its digits

Digits prefixIdentDigits(const Party& party) {
    const auto [scheme, prefix, ident] = party.address;
    if (dialPlan_ClassOfIdent(prefix, ident) == IDENT_OF_NOBODY) return {};
    return party.hasOwnPrefix() ? print("%04u", ident) : print("%03u%04u", prefix, ident);
}

Digits fleet24Digits(const Party& party) {
    const auto [fleet, member] = fleet24Of(party);
    if (member == 0) return {};
    if (party.hasOwnPrefix()) {
        const bool isOwnFleet =
            fleet == (party.isIndividual ? tcfg_GetDialBaseA() : tcfg_GetDialBaseB());
        return isOwnFleet || fleet == 0 ? print("%u", member) : print("%u%u", fleet, member);
    }
    if (!isPrefix24(party.address.prefix)) return {};
    const int prefix = party.address.prefix + DIAL_PREFIX24_OFFSET;
    return fleet == 0 ? print("%u%u", prefix, member) : print("%u%u%u", prefix, fleet, member);
}

Digits directDigits(const Party& party) {
    return party.value() != 0 ? print("%u", party.value()) : Digits{};
}

Digits ownFleetDigits(const Party& party) {
    Party own = party;
    return placeInOwnFleet(&own) && own.member() != 0 ? print("%u", own.member()) : Digits{};
}

// Places 0 to 9 of the list of fleets are dialled 20 to 29, places 10 to 19 are 90 to 99.
Digits interFleetDigits(const Party& party) {
    const uint32_t number = tcfg_ChannelNumberOf(party.address.prefix, party.address.ident);
    const uint32_t place = number / 1000 - (number >= 80000 ? 80 : 20);
    if (number == 0 || place >= 20) return {};
    return print("%u%03u", place + (place < 10 ? 20 : 80), number % 1000);
}

Digits fullFleetDigits(const Party& party) {
    if (party.fleet.base == 0 || party.member() == 0) return {};
    if (!party.hasOwnPrefix())
        return print("%u%u%u", party.address.prefix + DIAL_PREFIX_OFFSET, party.fleetNumber(),
                     party.member());
    if (party.isOwnUnit() || party.isOwnGroup()) return print("%u", party.member());
    return print("%u%u", party.fleetNumber(), party.member());
}

struct BlockNumber {
    int classDigit;  // 0: the address has no number
    int block;       // four digits
};

BlockNumber blockNumberOf(TrunkAddressParts address) {
    constexpr uint16_t highestPrefixes[] = {0, 9, 99, 127};
    NumberBlocks layout;
    if (address.prefix > highestPrefixes[dialPlan_BlockPrefixDigits()] ||
        !tcfg_MapNumber(address.prefix, &layout))
        return {};
    const int place = address.ident - 2;
    if (place < 0 || place >= 8000) return {};
    if (place < 800 * layout.blocks) {
        return place % 800 != 799 ? BlockNumber{7, place / 800 * 1000 + 200 + place % 800}
                                  : BlockNumber{};
    }
    const int fleet = place / 80 * 100;
    const int member = place % 80;
    if (place < 8000 - 800 * layout.groupBlocks) return {7, fleet + 20 + member};
    if (member < 66) return {7 + member / 22, fleet + 20 + member % 22};
    if (member >= 68) return {7 + (member - 68) / 4, fleet + 90 + (member - 68) % 4};
    return {};
}

Digits fullBlockDigits(const Party& party) {
    const auto [classDigit, block] = blockNumberOf(party.address);
    if (classDigit == 0) return {};
    constexpr const char* formats[] = {"%u%.0u%04u", "%u%u%04u", "%u%02u%04u", "%u%02u%04u"};
    return print(formats[dialPlan_BlockPrefixDigits()], classDigit, party.address.prefix, block);
}

Digits blockDigits(const Party& party) {
    const auto [classDigit, block] = blockNumberOf(party.address);
    const bool isShort = tcfg_Read(numbering_blockMode) == NUMBERING_BLOCK_MODE_OWN_PREFIX &&
                         party.hasOwnPrefix() && classDigit != 0 &&
                         classDigit == dialPlan_OwnClassDigit();
    return isShort ? print("%04u", block) : fullBlockDigits(party);
}

struct Converter {
    uint8_t plans;
    Digits (*digitsOf)(const Party& party);
};
constexpr Converter converters[] = {
    // the first one that has digits holds
    {DIAL_PLAN_PREFIX_IDENT, prefixIdentDigits},
    {DIAL_PLAN_FLEET24, fleet24Digits},
    {DIAL_PLAN_DIRECT24, directDigits},
    {DIAL_PLAN_MPT1343 | DIAL_PLAN_BLOCK | DIAL_PLAN_PREFIX_IDENT, ownFleetDigits},
    {DIAL_PLAN_MPT1343, interFleetDigits},
    {DIAL_PLAN_MPT1343, fullFleetDigits},
    {DIAL_PLAN_BLOCK, blockDigits},
};

Digits digitsOf(const Party& party) {
    for (const Converter& converter : converters) {
        if (!(converter.plans & tcfg_GetSystemKind())) continue;
        const Digits digits = converter.digitsOf(party);
        if (digits.text[0] != '\0') return digits;
    }
    return {};
}

// --- And to what is shown

Digits dashedText(const Party& party) {
    return print("%03u-%04u", party.address.prefix, party.address.ident);
}

Digits fleet24Text(const Party& party) {
    const auto [fleet, member] = fleet24Of(party);
    if (member == 0 || !isPrefix24(party.address.prefix)) {
        return party.value() != 0 ? print(party.isIndividual ? "%u-i" : "%u-g", party.value())
                                  : Digits{};
    }
    const int prefix = party.address.prefix + DIAL_PREFIX24_OFFSET;
    return fleet == 0 ? print("%u-%u", prefix, member) : print("%u-%u-%u", prefix, fleet, member);
}

Digits fleetText(Party party, bool ownFleetOnly) {
    if (!placeInOwnFleet(&party) && ownFleetOnly) return {};
    if (party.member() == 0) return {};
    return print("%u-%u-%u", party.address.prefix + DIAL_PREFIX_OFFSET, party.fleetNumber(),
                 party.member());
}

Digits textOf(const Party& party, bool ownFleetOnly, size_t room) {
    constexpr size_t BLOCK_TEXT_SIZE = 9;
    switch (tcfg_GetSystemKind()) {
        case DIAL_PLAN_PREFIX_IDENT:
            return dashedText(party);
        case DIAL_PLAN_FLEET24:
            return fleet24Text(party);
        case DIAL_PLAN_DIRECT24:
            return print("%u", party.value());
        case DIAL_PLAN_BLOCK:
            return room >= BLOCK_TEXT_SIZE ? fullBlockDigits(party) : Digits{};
        case DIAL_PLAN_MPT1343:
            break;
    }
    return fleetText(party, ownFleetOnly);
}

// Where a number doesn't say by itself that it is a group's.
bool needsGroupCode(const Party& party) {
    if (tcfg_GetSystemKind() == DIAL_PLAN_MPT1343) return !party.isOwnGroup();
    return tcfg_GetSystemKind() == DIAL_PLAN_DIRECT24;
}

}  // namespace

DialDigits dialPlan_AddressToDigits(TrunkAddressParts address, DialledFleet fleet,
                                    bool isIndividual, std::span<char> text) {
    const Digits digits = digitsOf({address, fleet, isIndividual});
    copyOut(digits, text);
    return {digits.text[0] != '\0', static_cast<uint8_t>(strlen(digits.text))};
}

void dialPlan_DialStringForAddress(uint16_t prefix, uint16_t ident, bool dashedForm,
                                   uint16_t displayFlags, DialledFleet fleet,
                                   std::span<char> text) {
    if (text.empty()) return;
    const Party party = partyOf(prefix, ident, fleet, !(displayFlags & TRUNK_CALL_GROUP));
    const char* group = "";
    if (!party.isIndividual && needsGroupCode(party)) group = "*1";
    if (!party.isIndividual && displayFlags & TRUNK_CALL_BROADCAST) group = "*11";

    // With long addresses "*8*1*" is a code of its own, a priority for a unit.
    const bool isAmbiguous = party.address.scheme == TRUNK_SCHEME_LONG && strcmp(group, "*1") == 0;
    const char* const urgencies[] = {"", isAmbiguous ? "*81" : "*8", "*9"};
    const char* urgency = urgencies[trunkCall_KindOf(displayFlags)];
    const Digits number = dashedForm ? dashedText(party) : digitsOf(party);
    baseLib_Snprintf(text.data(), text.size(), "%s%s%s%s", urgency, group,
                     *urgency || *group ? "*" : "", number.text);
}

void dialPlan_FormatAddress(uint16_t prefix, uint16_t ident, bool ownFleetOnly, DialledFleet fleet,
                            bool isIndividual, std::span<char> text) {
    if (text.empty()) sysErr_Record(416);
    copyOut(textOf(partyOf(prefix, ident, fleet, isIndividual), ownFleetOnly, text.size()), text);
}

void dialPlan_FormatOwnFleetAddress(uint16_t prefix, uint16_t ident, bool isIndividual,
                                    std::span<char> text) {
    if (text.empty()) sysErr_Record(268);
    copyOut(textOf(partyOf(prefix, ident, {}, isIndividual), true, text.size()), text);
}

void dialPlan_DescribeOwnAddress(std::span<char> digits, std::span<char> display,
                                 std::span<char> groupFleet) {
    const TrunkAddressParts own = tcfg_GetOwnAddressParts();
    dialPlan_FormatOwnFleetAddress(own.prefix, own.ident, true, display);
    dialPlan_AddressDigits(own, true, digits);
    const bool hasFleets = tcfg_GetSystemKind() & (DIAL_PLAN_MPT1343 | DIAL_PLAN_FLEET24);
    copyOut(hasFleets ? print("%u", tcfg_GetDialBaseB()) : Digits{}, groupFleet);
}

uint16_t dialPlan_ParseShortNumber(const char* text) {
    const DialNumber digits = text;
    const bool isNumber = digits.size() >= 2 && digits.size() <= 4 &&
                          digits.find_first_not_of("0123456789") == digits.npos;
    return isNumber ? callMgr_DigitsToU16(digits) : 0;
}

uint16_t dialPlan_IndividualMemberNumber(uint16_t ident, uint16_t base, bool twoDigit) {
    if (ident == 0 || tcfg_GetSystemKind() == DIAL_PLAN_PREFIX_IDENT) return ident;
    return twoDigit ? memberNumber(ident, base, 20, 70) : memberNumber(ident, base, 200, 700);
}

uint16_t dialPlan_GroupMemberNumber(uint16_t ident, uint16_t base, bool twoDigit) {
    return twoDigit ? memberNumber(ident, base, 90, 10) : memberNumber(ident, base, 900, 100);
}

uint8_t dialPlan_BlockPrefixDigits() {
    const uint8_t digits = tcfg_Read(numbering_prefixDigits);
    if (digits > 3) sysErr_FatalStop(digits);
    return digits;
}

int dialPlan_OwnClassDigit() { return blockNumberOf(tcfg_GetOwnAddressParts()).classDigit; }

IdentClass dialPlan_ClassOfIdent(uint16_t prefix, uint16_t ident) {
    if (ident == 0) return IDENT_OF_NOBODY;
    if (tcfg_GetBandUnits(prefix).holds(ident)) return IDENT_OF_UNIT;
    if (tcfg_GetBandListenGroups(prefix).holds(ident)) return IDENT_OF_BROADCAST_GROUP;
    return tcfg_GetBandGroups(prefix).holds(ident) ? IDENT_OF_GROUP : IDENT_OF_NOBODY;
}

FleetMember dialPlan_Fleet24FromIdent(uint16_t ident) {
    const auto number = [](int fleet, int member) {
        return FleetMember{static_cast<uint16_t>(fleet), static_cast<uint16_t>(member)};
    };
    const int special = ident - DIAL_SPECIAL24_OFFSET;
    if (ident == 0) return {};
    if (special >= 100 && special <= 109) return number(0, special);
    if (ident <= LAST_LARGE_FLEET_IDENT)
        return number(20 + (ident - 1) / 700, 200 + (ident - 1) % 700);
    const int place = ident - LAST_LARGE_FLEET_IDENT - 1;
    const int fleet = 42 + place / 350;
    return number(fleet, fleet <= 89 ? 200 + place % 350 : 0);
}

uint32_t dialPlan_Fleet24Ident(uint16_t prefix, uint16_t fleet, uint16_t member) {
    const int before =
        fleet < 42 ? (fleet - 20) * 700 : LAST_LARGE_FLEET_IDENT + (fleet - 42) * 350;
    return (prefix << 15) + before + member - 200 + 1;
}

void callMgr_U16ToText(uint16_t value, std::span<char> text) { copyOut(print("%u", value), text); }
