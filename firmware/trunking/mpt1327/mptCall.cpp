#include "trunking/mpt1327/mptCall.h"

#include <algorithm>

#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constinit struct {
    MptCallPhase phase;
    MptCall call;
} self{};

bool agree(TrunkAddress a, uint32_t b, uint8_t bits) {
    const uint32_t mask = (1u << std::min(bits, MPT_ADDRESS_BITS)) - 1;
    return ((a.value ^ b) & mask) == 0;
}

bool isGroup(TrunkAddress address, uint8_t bits) {
    const SchedulerLock lock;  // the CP task replaces the list
    const HuntListedAddress* groups = nullptr;
    const uint8_t count = hunt_GetAddressList(&groups);
    return std::any_of(groups, groups + count, [&](const HuntListedAddress& group) {
        return group.address != 0 && agree(address, group.address, bits);
    });
}

// As for IDENT1.
uint8_t matchOf(uint8_t prefix, uint16_t ident, uint8_t bits) {
    if (ident == MPT_NO_IDENT) return 0;
    if (ident == MPT_IDENT_ALL) return MPT_MATCH_ALL;
    if (mpt_IsOwnAddress(prefix, ident, bits)) return MPT_MATCH_OWN;
    return isGroup(mpt_Address(prefix, ident), bits) ? MPT_MATCH_GROUP : 0;
}

}  // namespace

MptCallPhase mpt_GetCallPhase() { return self.phase; }
void mpt_SetCallPhase(MptCallPhase phase) {
    hunt_TraceCallPhase(phase, self.phase);
    self.phase = phase;
}

MptCall& mpt_Call() { return self.call; }
void mpt_InitCall() { self = {}; }

TrunkAddress mpt_Address(uint16_t prefix, uint16_t ident) {
    return trunkAddr_Join({TRUNK_SCHEME_MPT, prefix, ident});
}
MptParty mpt_PartyOf(TrunkAddress address) {
    const TrunkAddressParts parts = trunkAddr_Split(address);
    return {static_cast<uint8_t>(parts.prefix), parts.ident};
}
MptParty mpt_OwnParty() { return mpt_PartyOf(hunt_GetOwnTrunkAddress()); }

uint8_t mpt_MatchAddresses(uint8_t prefix, uint16_t ident1, uint16_t ident2, uint8_t bits) {
    return static_cast<uint8_t>(matchOf(prefix, ident1, bits) |
                                matchOf(prefix, ident2, bits) * MPT_MATCH_CALLER);
}
bool mpt_IsOwnAddress(uint8_t prefix, uint16_t ident, uint8_t bits) {
    const MptParty own = mpt_OwnParty();
    return agree(mpt_Address(prefix, ident), mpt_Address(own.prefix, own.ident).value, bits);
}
bool mpt_IsOwnOrGroupAddress(uint8_t prefix, uint16_t ident, uint8_t bits) {
    return matchOf(prefix, ident, bits) != 0;
}

uint16_t mpt_CallFlagsOf(uint8_t addrMatch) {
    return (addrMatch & MPT_MATCH_GROUP ? TRUNK_FLAG_GROUP : 0) |
           (addrMatch & MPT_MATCH_ALL ? TRUNK_FLAG_ALL : 0);
}

TrunkAddressBlock mpt_CallerBlock(uint16_t ident2, TrunkAddress caller, bool isKnown) {
    if (ident2 == MPT_IDENT_PSTN) return {.form = TRUNK_FORM_PSTN};
    if (ident2 == MPT_IDENT_PABX) return {.form = TRUNK_FORM_PABX};
    return {.form = isKnown ? TRUNK_FORM_ADDRESS : TRUNK_FORM_UNNAMED, .address = caller};
}
