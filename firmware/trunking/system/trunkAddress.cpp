#include "trunking/system/trunkAddress.h"

namespace {

constexpr uint32_t LAST_OF_PREFIXES = 0xFF1FFF;
constexpr uint16_t LAST_IDENT = 0x1FFF;

TrunkAddressParts split(TrunkAddress address, unsigned identBits, uint32_t prefixMask) {
    return {.scheme = address.scheme,
            .prefix = static_cast<uint16_t>(address.value >> identBits & prefixMask),
            .ident = static_cast<uint16_t>(address.value & ((1u << identBits) - 1))};
}

}  // namespace

TrunkAddressParts trunkAddr_Split(TrunkAddress address) {
    if (address.scheme == TRUNK_SCHEME_LONG) return split(address, 15, 0x1FF);
    if (address.value > LAST_OF_PREFIXES) return split(address, 16, 0xFF);
    return split(address, 13, 0x7F);
}

TrunkAddress trunkAddr_Join(TrunkAddressParts parts) {
    unsigned identBits = parts.ident > LAST_IDENT ? 16 : 13;
    if (parts.scheme == TRUNK_SCHEME_LONG) identBits = 15;
    return {parts.scheme, uint32_t{parts.prefix} << identBits | parts.ident};
}
