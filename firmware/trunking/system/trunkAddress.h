// The address of a unit or a group on a trunked system, and its two halves.
#pragma once
#include <cstdint>

enum TrunkScheme : uint32_t {
    TRUNK_SCHEME_NONE = 0,  // as MPT1327
    TRUNK_SCHEME_MPT = 1,   // prefix of 7 bits, ident of 13
    TRUNK_SCHEME_LONG = 2,  // 9 and 15 bits
};

struct TrunkAddress {
    TrunkScheme scheme;
    uint32_t value;  // 24 bits

    bool operator==(const TrunkAddress&) const = default;
};

struct TrunkAddressParts {
    TrunkScheme scheme;
    uint16_t prefix;
    uint16_t ident;

    bool operator==(const TrunkAddressParts&) const = default;
    bool isSameParty(const TrunkAddressParts& other) const {  // whatever the schemes
        return prefix == other.prefix && ident == other.ident;
    }
};

// Above 0xFF1FFF, MPT1327 addresses have no prefix and ident: they are cut into 8 and 16 bits.
TrunkAddressParts trunkAddr_Split(TrunkAddress address);
TrunkAddress trunkAddr_Join(TrunkAddressParts parts);
