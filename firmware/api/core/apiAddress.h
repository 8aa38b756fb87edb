// Radio identities as applications write them: "dmr-unit:2001", "pstn:0123456", "dmr-all:idz".
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "storage/config/channelNumbers.h"
#include "storage/config/dbGet.h"

enum AddressScheme : uint32_t {
    SCHEME_NONE,
    SCHEME_DMR_UNIT,
    SCHEME_DMR_GROUP,
    SCHEME_DMR_ALL,
    SCHEME_MPT_UNIT,
    SCHEME_MPT_GROUP,
    SCHEME_MPT_ALL,
    SCHEME_P25_UNIT,
    SCHEME_P25_GROUP,
    SCHEME_P25_ALL,
    SCHEME_ANALOG_UNIT,
    SCHEME_ANALOG_ALL,
    SCHEME_MPT_1327,
    SCHEME_MPT_1343,
    SCHEME_NOKIA_ANN,
    SCHEME_DMR_TIER3,
    SCHEME_PSTN,
    SCHEME_PABX,
};

enum SchemeClass : uint32_t {  // what follows the name
    SCHEME_CLASS_NONE,
    SCHEME_CLASS_ALONE,    // nothing
    SCHEME_CLASS_NUMBER,   // a decimal number
    SCHEME_CLASS_DIALLED,  // letters, digits and '*'
    SCHEME_CLASS_ALL,      // nothing, "idz" or "idl"
};

enum AllCallVariant : uint32_t { ALL_CALL_PLAIN = 1, ALL_CALL_IDZ, ALL_CALL_IDL };

enum AddressKind : uint32_t { ADDRESS_OTHER, ADDRESS_UNIT, ADDRESS_GROUP, ADDRESS_ALL };

struct ApiAddress {
    AddressScheme scheme;
    union {
        uint32_t number;
        AllCallVariant variant;
        char dialled[36];  // at most 33 characters
    };
};
static_assert(sizeof(ApiAddress) == 40);

struct AddressRecord : ApiAddress {
    char text[99];  // a name to show; may be empty
};

constexpr size_t ADDRESS_URI_SIZE = 48;  // with its end mark

bool addr_SchemeName(char* buffer, AddressScheme scheme, size_t size);  // false: unknown, no room
const char* addr_SchemeText(AddressScheme scheme);
bool addr_SchemeFromName(AddressScheme* scheme, std::string_view name);
SchemeClass addr_SchemeClass(AddressScheme scheme);
AddressKind addr_KindOfScheme(AddressScheme scheme);

[[nodiscard]] bool addr_ToUri(char* buffer, size_t size, const ApiAddress& address);
[[nodiscard]] bool addr_FromUri(ApiAddress* address, std::string_view uri);

// The three groups of DMR that mean everybody.
AddressKind addr_KindOfSpecialGroup(uint32_t identity);

// Where units and groups have one scheme, or everybody has none, it stands there again.
struct ClassSchemes {
    AddressScheme unit;
    AddressScheme group;
    AddressScheme all;
};
ClassSchemes addr_SchemesOfClass(ChannelClass channelClass);

// False: the channel's signalling would cut the number, and call somebody else.
bool addr_IsChannelNumber(ChannelEntry channel, uint32_t number);

// By the type of the trunked system that the radio uses; 0xFFFE selects it, others have none.
AddressScheme addr_TrunkUnitScheme(ChannelEntry selector);
AddressScheme addr_TrunkGroupScheme(ChannelEntry selector);
