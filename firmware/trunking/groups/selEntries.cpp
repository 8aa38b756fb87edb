#include "trunking/groups/selEntries.h"

#include "platform/osHeap.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

bool isSelectable(const SelectionEntry& entry) {
    return entry.kind & (SEL_KIND_OWN_SWITCH | SEL_CATEGORY);
}

void openGap(SelectionList& list, uint8_t index) {
    std::shift_right(list.entries + index, list.entries + list.count + 1, 1);
    list.entries[index] = {.kind = SEL_KIND_HOME};
    list.count++;
    list.storedCount++;
}

uint8_t indexOfPosition(const SelectionList& list, uint8_t position) {
    if (position >= SELECTION_MOST_STORED) {
        return std::min<unsigned>(list.storedCount + position - SELECTION_MOST_STORED, list.count);
    }
    uint8_t index = SELECTION_HOME;
    for (uint8_t i = SELECTION_OVERRIDE, place = 1; i < list.storedCount && place <= position;
         i++) {
        const SelectionEntry& entry = list.entries[i];
        if (!(entry.kind & SEL_KIND_OWN_SWITCH)) continue;
        const uint16_t zone = entry.dirA != 0 ? entry.dirA : selList_HomeZone(list);
        if (trkDir_IsDialablePair(zone, entry.dirB, false)) index = i;
        if (i == SELECTION_OVERRIDE || !tcfg_IsHiddenNumber(entry.dirB)) place++;
    }
    return index;
}

// Whether its groups are followed; without onlyNow, whether they would be with all entries active.
bool selList_IsUsable(const SelectionList& list, uint8_t index, bool onlyNow) {
    if (index >= list.count || list.entries[index].flags == 0) return false;
    if (list.overrideActive && index == SELECTION_HOME && !tcfg_Read(ownUnit_homeStays))
        return false;
    return !onlyNow || selList_GetAllEntriesActive() || index == selList_EffectiveIndex(list) ||
           list.entries[index].isFixed();
}

TrkAddresses followedBy(const SelectionList& list, uint8_t index, bool onlyNow) {
    return selList_IsUsable(list, index, onlyNow) ? selList_EntryAddresses(list, index, true)
                                                  : TrkAddresses{};
}

// The system has to know where the user's current group is, whatever its entry says.
SelectionAddressRecord recordOf(const SelectionList& list, uint8_t index,
                                const TrkRangeInfo& range) {
    const SelectionEntry& entry = list.entries[index];
    const bool counts = entry.countFlag || index == selList_EffectiveIndex(list);
    GroupOrigin origin = entry.isFixed() ? GROUP_FIXED : GROUP_OF_USER;
    if (entry.kind & SEL_KIND_ADDRESS) origin = GROUP_OF_SYSTEM;
    const TrunkAddress address = trunkAddr_Join(range.address);
    return {address.scheme,   address.value, origin, (entry.flags & SEL_CHOSEN_EXTRA) != 0,
            range.individual, counts};
}

SelectionAddressRecord firstRecordOf(const SelectionList& list, uint8_t index) {
    const TrkAddresses addresses = followedBy(list, index, false);
    return addresses.empty() ? SelectionAddressRecord{} : recordOf(list, index, addresses[0]);
}

constexpr uint8_t CHOICE = SEL_CHOSEN | SEL_CHOSEN_EXTRA;

bool isBarred(const SelectionList& list, const SelectionEntry& entry, SelectionFlags bit) {
    return (bit & CHOICE) && !selList_IsOpenToChoice(list, {entry.dirA, entry.dirB});
}

}  // namespace

bool selList_IsOpenToChoice(const SelectionList& list, TrkPair pair) {
    const bool isOfHome = pair.zone == TRK_ZONE_HOME || pair.zone == selList_HomeZone(list);
    const uint8_t ofZone = isOfHome ? 0 : trkDir_FlagsA(pair.zone);
    return !((ofZone | trkDir_FlagsB(pair.group)) & TRK_NOT_CHOSEN);
}

// --- The user's entries

SelResult selList_Insert(SelectionList& list, uint8_t* position) {
    if (list.storedCount == SELECTION_MOST_STORED) return SEL_FULL;
    if (list.count >= list.capacity) {
        sysErr_Record(2160, list.count, list.capacity);
        return SEL_REFUSED;
    }
    const uint8_t wanted = std::max(*position, SELECTION_FIRST_FREE);
    *position = *position == 0 ? list.storedCount : std::min(wanted, list.storedCount);
    openGap(list, *position);
    return SEL_DONE;
}

void selList_AddFixedEntries(SelectionList& list) {
    while (list.storedCount < SELECTION_FIRST_FREE) openGap(list, list.storedCount);
}

SelResult selList_Remove(SelectionList& list, uint8_t index) {
    if (index == SELECTION_HOME || index >= list.storedCount) {
        sysErr_Record(index == SELECTION_HOME ? 2102 : 2108, index, list.storedCount);
        return SEL_BAD_POSITION;
    }
    SelectionEntry& entry = list.entries[index];
    if (entry.isFixed()) {
        sysErr_Record(2114, index);
        return SEL_NOT_SELECTABLE;
    }
    if (index == SELECTION_OVERRIDE) {
        entry.address = {};
        entry.dirB = 0;
        entry.flags = 0;
        list.overrideActive = false;
        return SEL_DONE;
    }
    std::shift_left(&entry, list.entries + list.count, 1);
    list.count--;
    list.storedCount--;
    return SEL_DONE;
}

SelResult selList_RemoveCategory(SelectionList& list, uint8_t category) {
    SelResult result = SEL_NO_SUCH_CATEGORY;
    for (int i = list.storedCount - 1; i >= SELECTION_FIRST_FREE; i--) {
        const SelectionEntry& entry = list.entries[i];
        if (entry.category() == category && !entry.isFixed()) result = selList_Remove(list, i);
    }
    return result;
}

void selList_SetPair(SelectionList& list, uint8_t index, TrkPair pair) {
    if (index >= list.storedCount) sysErr_FatalStop(index, list.storedCount);
    SelectionEntry& entry = list.entries[index];
    entry.dirA = pair.zone;
    entry.dirB = pair.group;
    if (index != SELECTION_HOME && !selList_IsOpenToChoice(list, pair)) entry.flags &= ~CHOICE;
}

bool selList_HasPair(const SelectionEntry& entry, TrkPair pair) {
    return entry.dirB == pair.group && (entry.dirA == pair.zone || entry.dirA == TRK_ZONE_HOME);
}

bool selList_FindAddress(const SelectionList& list, TrunkAddressParts address, uint8_t from,
                         uint8_t* index) {
    for (*index = from; *index < list.storedCount; ++*index) {
        if (!(list.entries[*index].kind & SEL_KIND_OWN_SWITCH)) continue;
        const TrkAddresses own = selList_EntryAddresses(list, *index, true);
        if (own.empty()) continue;
        if (own[0].address.isSameParty(address)) return true;
    }
    return false;
}

// --- Their flags

void selList_Mark(SelectionList& list, uint8_t index, bool set, SelectionFlags bit) {
    if (index >= list.storedCount) return;
    SelectionEntry& entry = list.entries[index];
    const uint8_t former = entry.flags;
    const bool byDirectory = selList_HomeZone(list) != 0;
    if (set) {
        if ((!byDirectory || entry.dirB != 0) && !isBarred(list, entry, bit)) entry.flags |= bit;
    } else if (bit != SEL_CHOSEN) {
        entry.flags &= ~bit;
    } else if (!byDirectory || index != SELECTION_HOME) {
        entry.flags &= ~(SEL_CHOSEN | SEL_CHOSEN_EXTRA);
    }
    list.changed |= entry.flags != former;
}

SelResult selList_MarkSelectable(SelectionList& list, bool set, SelectionFlags bit) {
    SelResult result = SEL_NOTHING_SELECTABLE;
    for (uint8_t i = 0; i < list.storedCount; i++) {
        if (!isSelectable(list.entries[i])) continue;
        selList_Mark(list, i, set, bit);
        result = SEL_DONE;
    }
    return result;
}

SelResult selList_Select(SelectionList& list, uint8_t index, bool set, SelectionFlags bit,
                         bool exclusive) {
    if (index >= list.count) return SEL_NOT_SELECTABLE;
    if (set && isBarred(list, list.entries[index], bit)) return SEL_NOT_SELECTABLE;
    if (!list.entries[index].isFixed() || !set) {
        if (!(list.entries[index].kind & SEL_KIND_OWN_SWITCH)) return SEL_NOT_SELECTABLE;
        for (uint8_t i = 0; exclusive && i < list.storedCount; i++) {
            if (i != index && isSelectable(list.entries[i])) selList_Mark(list, i, false, bit);
        }
    }
    if (bit == SEL_CHOSEN && set) selList_Mark(list, index, false, SEL_CHOSEN_EXTRA);
    selList_Mark(list, index, set, bit);
    return SEL_DONE;
}

void selList_Resolve(SelectionList& list) {
    list.currentIndex = indexOfPosition(list, list.requestedPosition);
    selList_MarkSelectable(list, false, SEL_CURRENT);
    selList_Mark(list, selList_EffectiveIndex(list), true, SEL_CURRENT);
}

// --- Their addresses

TrkAddresses selList_EntryAddresses(const SelectionList& list, uint8_t index, bool groupsOnly) {
    if (index >= list.count) return {};
    const SelectionEntry& entry = list.entries[index];
    if (trkDir_IsUsable() && !(entry.kind & SEL_KIND_ADDRESS)) {
        return trkDir_ExpandPair(entry.dirA, entry.dirB, groupsOnly);
    }
    if (entry.address.ident == 0 || (groupsOnly && entry.sysLinkMode)) return {};
    return {{{entry.address, entry.sysLinkMode != 0}}, 1};
}

HuntAddressList selList_ExpandAll(const SelectionList& list, bool usableOnly) {
    size_t count = 0;
    for (uint8_t i = 0; i < list.count; i++) count += followedBy(list, i, usableOnly).size();
    if (count == 0) return {};

    HuntAddressList all{static_cast<HuntListedAddress*>(osHeap_Calloc(count, sizeof *all.entries))};
    for (uint8_t i = 0; i < list.count; i++) {
        for (const TrkRangeInfo& range : followedBy(list, i, usableOnly)) {
            all.entries[all.count++] = recordOf(list, i, range);
        }
    }
    return all;
}

SelectionAddressRecord selList_GetCurrentRecord(const SelectionList& list) {
    return firstRecordOf(list, list.currentIndex);
}
SelectionAddressRecord selList_GetOverrideRecord(const SelectionList& list) {
    return firstRecordOf(list, SELECTION_OVERRIDE);
}

SelectionRoom selList_CheckCapacity(const SelectionList& list, SelectionReserve reserve) {
    unsigned ofSystem = 0;
    unsigned taken = 0;
    bool hasCurrent = false;
    bool hasEvent = false;
    for (const SelectionEntry& entry : std::span(list.entries, list.count)) {
        if (entry.flags == 0) continue;
        (entry.kind & SEL_KIND_ADDRESS ? ofSystem : taken) += entry.countFlag != 0;
        if (entry.isFixed() || entry.kind & SEL_KIND_ADDRESS) continue;
        hasCurrent |= (entry.flags & SEL_CURRENT) != 0;
        hasEvent |= (entry.flags & SEL_EVENT) != 0;
    }

    // Places for what the user may choose at any time.
    if (reserve.eventAdded && !hasEvent) taken++;
    if (reserve.eventNone && !hasCurrent) {
        taken++;
    } else if (selList_HomeZone(list) != 0 && list.storedCount > SELECTION_OVERRIDE) {
        const SelectionEntry& override = list.entries[SELECTION_OVERRIDE];
        taken += override.flags == 0 && override.countFlag;
    }
    const unsigned limit = callMgr_OpGasCapacity();
    return {taken + ofSystem <= limit, static_cast<uint8_t>(taken < limit ? limit - taken : 0)};
}
