#include "api/core/apiAddress.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/tables.h"

namespace {

struct Scheme {
    AddressScheme scheme;
    SchemeClass follows;
    AddressKind kind;
    std::string_view name;
};
constexpr Scheme schemes[] = {
    {SCHEME_NONE, SCHEME_CLASS_NONE, ADDRESS_OTHER, ""},
    {SCHEME_DMR_UNIT, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "dmr-unit"},
    {SCHEME_DMR_GROUP, SCHEME_CLASS_NUMBER, ADDRESS_GROUP, "dmr-group"},
    {SCHEME_DMR_ALL, SCHEME_CLASS_ALL, ADDRESS_ALL, "dmr-all"},
    {SCHEME_MPT_UNIT, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "mpt-unit"},
    {SCHEME_MPT_GROUP, SCHEME_CLASS_NUMBER, ADDRESS_GROUP, "mpt-group"},
    {SCHEME_MPT_ALL, SCHEME_CLASS_ALONE, ADDRESS_ALL, "mpt-all"},
    {SCHEME_P25_UNIT, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "p25-unit"},
    {SCHEME_P25_GROUP, SCHEME_CLASS_NUMBER, ADDRESS_GROUP, "p25-group"},
    {SCHEME_P25_ALL, SCHEME_CLASS_ALONE, ADDRESS_ALL, "p25-all"},
    {SCHEME_ANALOG_UNIT, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "analog-unit"},
    {SCHEME_ANALOG_ALL, SCHEME_CLASS_ALONE, ADDRESS_ALL, "analog-all"},
    {SCHEME_MPT_1327, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "mpt-1327"},
    {SCHEME_MPT_1343, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "mpt-1343"},
    {SCHEME_NOKIA_ANN, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "nokia-ann"},
    {SCHEME_DMR_TIER3, SCHEME_CLASS_NUMBER, ADDRESS_UNIT, "dmr-tier3"},
    {SCHEME_PSTN, SCHEME_CLASS_DIALLED, ADDRESS_OTHER, "pstn"},
    {SCHEME_PABX, SCHEME_CLASS_DIALLED, ADDRESS_OTHER, "pabx"},
};
static_assert(table_IsIndexedBy(&Scheme::scheme, schemes));

const Scheme& rowOf(AddressScheme scheme) {
    return schemes[scheme < std::size(schemes) ? scheme : SCHEME_NONE];
}

constexpr std::string_view variants[] = {"", "", "idz", "idl"};  // by AllCallVariant

struct TrunkSchemes {
    AddressScheme unit;
    AddressScheme group;
};
TrunkSchemes trunkSchemes(ChannelEntry selector) {
    constexpr uint16_t TRUNKED_SYSTEM = 0xFFFE;
    constexpr TrunkSchemes byType[] = {
        // DMR tier III, MPT1327, both
        {SCHEME_DMR_UNIT, SCHEME_DMR_GROUP},
        {SCHEME_MPT_UNIT, SCHEME_MPT_GROUP},
        {SCHEME_DMR_UNIT, SCHEME_DMR_GROUP},
    };
    const uint8_t type = dbGet_SystemType();
    if (selector != TRUNKED_SYSTEM || type >= std::size(byType)) return {};
    return byType[type];
}

constexpr uint32_t PLAIN_ALL = 0xFFFFFF, GROUP_ALL = 0xFFFFFE, KIND_ALL = 0xFFFFFD;

}  // namespace

bool addr_SchemeName(char* buffer, AddressScheme scheme, size_t size) {
    buffer[0] = '\0';
    const std::string_view name = rowOf(scheme).name;
    if (name.empty() || name.size() >= size) return false;
    buffer[name.copy(buffer, size)] = '\0';
    return true;
}

const char* addr_SchemeText(AddressScheme scheme) { return rowOf(scheme).name.data(); }

bool addr_SchemeFromName(AddressScheme* scheme, std::string_view name) {
    *scheme = SCHEME_NONE;
    for (const Scheme& row : schemes) {
        if (row.name == name) *scheme = row.scheme;
    }
    return *scheme != SCHEME_NONE;
}

SchemeClass addr_SchemeClass(AddressScheme scheme) { return rowOf(scheme).follows; }
AddressKind addr_KindOfScheme(AddressScheme scheme) { return rowOf(scheme).kind; }

bool addr_ToUri(char* buffer, size_t size, const ApiAddress& address) {
    buffer[0] = '\0';
    const Scheme& row = rowOf(address.scheme);
    const char* name = row.name.data();
    int length = 0;
    switch (row.follows) {
        case SCHEME_CLASS_NONE:
            return false;
        case SCHEME_CLASS_ALONE:
            length = snprintf(buffer, size, "%s", name);
            break;
        case SCHEME_CLASS_NUMBER:
            length = snprintf(buffer, size, "%s:%" PRIu32, name, address.number);
            break;
        case SCHEME_CLASS_DIALLED:
            length = snprintf(buffer, size, "%s:%s", name, address.dialled);
            break;
        case SCHEME_CLASS_ALL:
            if (address.variant < ALL_CALL_PLAIN || address.variant > ALL_CALL_IDL) return false;
            length =
                snprintf(buffer, size, "%s%s%s", name, address.variant == ALL_CALL_PLAIN ? "" : ":",
                         variants[address.variant].data());
            break;
    }
    return static_cast<size_t>(length) < size;
}

bool addr_FromUri(ApiAddress* address, std::string_view uri) {
    *address = {};
    if (uri.size() >= ADDRESS_URI_SIZE) return false;
    const size_t colon = uri.find(':');
    if (!addr_SchemeFromName(&address->scheme, uri.substr(0, colon))) return false;
    const std::string_view rest = colon == uri.npos ? "" : uri.substr(colon + 1);
    char part[ADDRESS_URI_SIZE] = "";
    rest.copy(part, std::min(rest.find(':'), rest.size()));

    switch (addr_SchemeClass(address->scheme)) {
        case SCHEME_CLASS_NONE:
            return false;
        case SCHEME_CLASS_ALONE:
            return true;
        case SCHEME_CLASS_NUMBER:
            return part[0] != '\0' && baseLib_ParseDecimal(&address->number, strlen(part), part);
        case SCHEME_CLASS_DIALLED: {
            constexpr size_t LONGEST = 33;
            return part[0] != '\0' && baseLib_CopyDialChars(address->dialled, part, LONGEST + 1);
        }
        case SCHEME_CLASS_ALL:
            for (uint32_t variant = ALL_CALL_PLAIN; variant <= ALL_CALL_IDL; variant++) {
                if (variants[variant] == part) {
                    address->variant = static_cast<AllCallVariant>(variant);
                    return true;
                }
            }
            return false;
    }
    return false;
}

AddressKind addr_KindOfSpecialGroup(uint32_t identity) {
    if (identity == KIND_ALL) return ADDRESS_ALL;
    return identity == GROUP_ALL ? ADDRESS_GROUP : ADDRESS_UNIT;
}

ClassSchemes addr_SchemesOfClass(ChannelClass channelClass) {
    const auto only = [](AddressScheme scheme) { return ClassSchemes{scheme, scheme, scheme}; };
    switch (channelClass) {
        case CHANNEL_CLASS_P25:
            return {SCHEME_P25_UNIT, SCHEME_P25_GROUP, SCHEME_P25_ALL};
        case CHANNEL_CLASS_DMR:
        case CHANNEL_CLASS_PLAIN:
            return {SCHEME_DMR_UNIT, SCHEME_DMR_GROUP, SCHEME_DMR_ALL};
        case CHANNEL_CLASS_IDENT_BANDS:
            return only(SCHEME_MPT_1327);
        case CHANNEL_CLASS_FLEETS:
            return only(SCHEME_MPT_1343);
        case CHANNEL_CLASS_BLOCKS:
            return only(SCHEME_NOKIA_ANN);
        case CHANNEL_CLASS_DMR_FLEETS:
            return only(SCHEME_DMR_TIER3);
        case CHANNEL_CLASS_TONE_SIGNALLING:
        case CHANNEL_CLASS_SELECTIVE_CALL:
        case CHANNEL_CLASS_OTHER:
            break;
    }
    return {SCHEME_ANALOG_UNIT, SCHEME_ANALOG_UNIT, SCHEME_ANALOG_ALL};
}

bool addr_IsChannelNumber(ChannelEntry channel, uint32_t number) {
    constexpr uint32_t LONGEST_ANALOG = 99'999'999;
    return number <= (dbGet_IsDmrChannel(channel) ? PLAIN_ALL : LONGEST_ANALOG);
}

AddressScheme addr_TrunkUnitScheme(ChannelEntry selector) { return trunkSchemes(selector).unit; }
AddressScheme addr_TrunkGroupScheme(ChannelEntry selector) { return trunkSchemes(selector).group; }
