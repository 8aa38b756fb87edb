#include "trunking/bearers/extGroups.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "api/bearer/apiSubs.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/groups/groupReport.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t PATIENCE_MS = 5000;  // for a bearer to take the groups over

void report();

constinit struct {
    std::span<HuntListedAddress> own;  // from osHeap_
    BoundedList<uint32_t, 50> served;
    bool agree;
    std::optional<bool> reported;
    TimeoutHolder timer = {.callback = [](TimeoutHolder*) { report(); }};
} self{};

AddressScheme groupScheme() { return addr_TrunkGroupScheme(CHANNEL_OF_SYSTEM); }

template <class Item>
std::span<Item> allocate(size_t count) {
    return {count > 0 ? static_cast<Item*>(osHeap_Alloc(count * sizeof(Item))) : nullptr, count};
}

void report() {
    if (std::exchange(self.reported, self.agree) == self.agree) return;
    for (uint32_t bearer = 1; bearer < BEARER_PLACES; bearer++) {
        gas_PostResultNotice(bearer, !self.agree);
    }
}

void checkAgreement(bool forgets) {
    const bool agree = std::ranges::all_of(self.own, [](const HuntListedAddress& group) {
        return std::ranges::count(self.served, group.address) != 0;
    });
    if (std::exchange(self.agree, agree) == agree && self.reported) return;
    baseLib_TimeoutArm(&self.timer, agree ? 0 : PATIENCE_MS);
    if (agree) return report();
    if (forgets) self.served = {};
}

void extGroups_OnBearerSubscriptions(const BearerAffiliations& groups) {
    self.served = {};
    for (const ApiAddress& group : groups) {
        if (group.scheme == groupScheme()) self.served.add(group.number);
    }
    checkAgreement(false);
}

bool fillTable(const BearerGroupList& list, GasTableRecord* table) {
    if (list.overflow || (!list.groups.empty() && list.selected >= list.groups.size()))
        return false;
    for (size_t i = 0; i < list.groups.size(); i++) {
        GasTableRecord::Group& group = table->groups[i];
        if (strlen(list.groups[i].text) >= sizeof group.name) return false;
        group.address = list.groups[i].number;
        baseLib_StrlcpyUtf8(group.name, list.groups[i].text, sizeof group.name);
        group.selected = i == list.selected;
    }
    return true;
}

void extGroups_OnBearerGroups(const BearerGroupList& list, uint32_t bearer) {
    if (!bearerSel_IsActive(bearer)) return;
    GasTableRecord table{};
    const bool isTaken = fillTable(list, &table);
    if (isTaken) hunt_SendGroupServiceBlock(table);
    apiSubs_SetFlagForItem(bearer, list.version, isTaken);
}

void follow(BearerListHook hook) {
    const uint32_t bearer = bearerSel_GetActive();
    if (bearer_IsOutside(bearer) && hunt_TakesGroupLists()) apiSubs_SetListHook(hook, bearer);
}

}  // namespace

void extGroups_Init() { apiSubs_SetAffiliationHook(extGroups_OnBearerSubscriptions); }

void extGroups_SetOwnList(const HuntAddressList& groups) {
    osHeap_Free(self.own.data());
    self.own = allocate<HuntListedAddress>(std::min<uint32_t>(groups.count, UINT8_MAX));
    std::copy_n(groups.entries, self.own.size(), self.own.begin());

    const AddressScheme scheme = groupScheme();
    const std::span told = allocate<ApiAddress>(scheme == SCHEME_NONE ? 0 : self.own.size());
    for (size_t i = 0; i < told.size(); i++) {
        told[i] = {.scheme = scheme, .number = self.own[i].address};
    }
    apiSubs_SetList(static_cast<uint8_t>(told.size()), told.data());
    checkAgreement(true);
}

const HuntListedAddress* extGroups_Find(uint32_t group) {
    const auto found = std::ranges::find(self.own, group, &HuntListedAddress::address);
    return found == self.own.end() ? nullptr : &*found;
}

void extGroups_Resume() { follow(extGroups_OnBearerGroups); }
void extGroups_Suspend() { follow(nullptr); }
