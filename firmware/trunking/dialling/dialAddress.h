// Trunked addresses as the user knows them (dialPlan_): the digits that he would dial, and the
// text that is shown. Texts are cut to their buffer and ended. In PERS.
#pragma once
#include <cstdint>
#include <span>

#include "trunking/system/trunkAddress.h"

// The fleet in which an address was dialled. MPT1343 needs it for other fleets than the own one.
struct DialledFleet {
    uint16_t base;  // its first ident; 0: not known
    bool twoDigit;
};

struct DialDigits {
    bool found;     // else the text is empty
    uint8_t count;  // also those that didn't fit
};
DialDigits dialPlan_AddressToDigits(TrunkAddressParts address, DialledFleet fleet,
                                    bool isIndividual, std::span<char> text);
inline DialDigits dialPlan_AddressDigits(TrunkAddressParts address, bool isIndividual,
                                         std::span<char> text) {
    return dialPlan_AddressToDigits(address, {}, isIndividual, text);
}

// With the codes before it that the call's display flags ask for: priority, emergency, group.
void dialPlan_DialStringForAddress(uint16_t prefix, uint16_t ident, bool dashedForm,
                                   uint16_t displayFlags, DialledFleet fleet, std::span<char> text);

// "201-2090-41"; empty when the plan has no such number.
void dialPlan_FormatAddress(uint16_t prefix, uint16_t ident, bool ownFleetOnly, DialledFleet fleet,
                            bool isIndividual, std::span<char> text);
void dialPlan_FormatOwnFleetAddress(uint16_t prefix, uint16_t ident, bool isIndividual,
                                    std::span<char> text);
void dialPlan_DescribeOwnAddress(std::span<char> digits, std::span<char> display,
                                 std::span<char> groupFleet);

uint16_t dialPlan_ParseShortNumber(const char* text);  // 2 to 4 digits, else 0

// The number of an ident within its fleet; 0: it has none.
uint16_t dialPlan_IndividualMemberNumber(uint16_t ident, uint16_t base, bool twoDigit);
uint16_t dialPlan_GroupMemberNumber(uint16_t ident, uint16_t base, bool twoDigit);

// DIAL_PLAN_MPT1343: what is added to a prefix, and to half a fleet's first ident.
constexpr int DIAL_PREFIX_OFFSET = 200;
constexpr int DIAL_FLEET_OFFSET = 2000;

// DIAL_PLAN_BLOCK
uint8_t dialPlan_BlockPrefixDigits();  // 0 to 3
int dialPlan_OwnClassDigit();          // 7 to 9; 0: the radio's address has no number

// DIAL_PLAN_PREFIX_IDENT
enum IdentClass { IDENT_OF_NOBODY, IDENT_OF_UNIT, IDENT_OF_GROUP, IDENT_OF_BROADCAST_GROUP };
IdentClass dialPlan_ClassOfIdent(uint16_t prefix, uint16_t ident);

// DIAL_PLAN_FLEET24
constexpr int DIAL_PREFIX24_OFFSET = 296;     // added to a prefix
constexpr int DIAL_SPECIAL24_OFFSET = 32381;  // added to the numbers 100 to 109
struct FleetMember {
    uint16_t fleet;   // 0: a special ident
    uint16_t member;  // 0: the ident has no number
};
FleetMember dialPlan_Fleet24FromIdent(uint16_t ident);
uint32_t dialPlan_Fleet24Ident(uint16_t prefix, uint16_t fleet, uint16_t member);  // 24 bits

void callMgr_U16ToText(uint16_t value, std::span<char> text);
