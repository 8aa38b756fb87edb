#include "trunking/mpt1327/mptIdentity.h"

#include "trunking/codewords/mptParams.h"
#include "trunking/codewords/mptTemplates.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/mpt1327/mptRegistration.h"

namespace {

constexpr uint8_t NATIONAL_AREA_BITS = 4, REGIONAL_AREA_BITS = 9, LABEL_BITS = 3;
constexpr int ERROR_NO_SUCH_POSITION = 1;

constinit struct { bool hasComplained; } self{};

uint16_t mpt_DigitGroup(const MptIdentity& identity, uint8_t position) {
    const uint8_t width = identity.sysForm ? REGIONAL_AREA_BITS : NATIONAL_AREA_BITS;
    if (position <= width) return identity.sysArea >> (width - position);
    if (!self.hasComplained) sysErr_Record(ERROR_NO_SUCH_POSITION, position, width);
    self.hasComplained = true;
    return 0;
}

bool isOwnNetwork(const MptIdentity& identity) {
    if (mpt_SystemParams().identityForm !=
        (identity.sysForm ? MPT_FORM_REGIONAL : MPT_FORM_NATIONAL)) {
        return false;
    }
    return mpt_IsAllowedNetwork(identity.sysForm ? identity.sysZone : identity.sysNet);
}

bool isAuthorised(const MptIdentity& identity, const MptDigitGroups& groups) {
    if (!mpt_HasAcquisitionList()) return true;
    return (mpt_SystemParams().zoneBits != 0 &&
            mpt_IsInAcquisitionList(groups.zone, MPT_ALLOWED_ZONE)) ||
           (mpt_SystemParams().areaBits != 0 &&
            mpt_IsInAcquisitionList(groups.area, MPT_ALLOWED_AREA)) ||
           mpt_IsInAcquisitionList(identity.sysArea, MPT_ALLOWED_SITE);
}

bool mpt_EvaluateSystemIdentity(uint16_t code) {
    const MptIdentity identity = mpt_SplitIdentity(code);
    if (!isOwnNetwork(identity)) return false;
    const MptDigitGroups groups = mpt_DigitGroups(code);
    return isAuthorised(identity, groups) && mpt_SystemTypeAllows(identity.sysTail) &&
           !(mpt_SystemParams().areaBits != 0 && mpt_IsAreaRefused(groups.area));
}

uint8_t priorityOf(const MptIdentity& identity) {
    for (uint16_t n = 0; n < mpt_PreferredSiteCount(); n++) {
        const MptPreferredSites sites = mpt_PreferredSite(n);
        if (sites.value == mpt_DigitGroup(identity, sites.position)) return sites.priority;
    }
    return 0;
}

}  // namespace

MptDigitGroups mpt_DigitGroups(uint16_t code) {
    const MptIdentity identity = mpt_SplitIdentity(code);
    return {.zone = mpt_DigitGroup(identity, mpt_SystemParams().zoneBits),
            .area = mpt_DigitGroup(identity, mpt_SystemParams().areaBits),
            .site = mpt_DigitGroup(identity, mpt_SystemParams().siteBits)};
}

bool mpt_IsSameSite(uint16_t a, uint16_t b) { return a >> LABEL_BITS == b >> LABEL_BITS; }

bool mpt_IsForeignPrefix(uint16_t code) {
    const MptIdentity identity = mpt_SplitIdentity(code);
    return !identity.sysForm && identity.sysNet != hunt_GetPersistWord16();
}

ChannelInfo mpt_EvaluateSystem(uint16_t identity) {
    if (!mpt_EvaluateSystemIdentity(identity)) return {.code = CHANNEL_INFO_REFUSED};
    const uint8_t priority = priorityOf(mpt_SplitIdentity(identity));
    return {.code = CHANNEL_INFO_VALID,
            .status = priority,
            .systemNumber = identity,
            .accepted = true,
            .registered = priority == 0 && (mpt_IsForeignPrefix(identity) ||
                                            mpt_IsRegisteredIn(mpt_DigitGroups(identity).area))};
}
