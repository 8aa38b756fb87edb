#include "trunking/groups/groupLists.h"

#include <cstring>

#include "pers/lists/dbList.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkNames.h"

namespace {

constinit struct {
    SelectionListNotice table;
    GasGroup names[GAS_GROUPS];
    uint16_t preferredZone;  // both as places; 0: none
    uint16_t preferredGroup;
} self{};

std::span<const SelectionEntry> entries() { return {self.table.entries, self.table.count}; }
uint16_t homeZone() { return self.table.storedCount != 0 ? entries()[SELECTION_HOME].dirA : 0; }

// Null: it is none of the user's, which alone have a pair.
const SelectionEntry* storedEntry(uint8_t index, bool useDefault) {
    if (index >= SELECTION_MOST_STORED) index = 0;
    if (index == 0 && useDefault) index = self.table.currentIndex;
    return index < self.table.storedCount ? &entries()[index] : nullptr;
}

uint8_t classFlags(uint8_t index) {
    if (trkDir_IsUsable() && index == SELECTION_HOME) return TRK_ROW_HOME;
    if (trkDir_IsUsable() && index == SELECTION_OVERRIDE) return TRK_ROW_OVERRIDE;
    const SelectionEntry& entry = entries()[index];
    if (entry.kind & SEL_KIND_OWN_SWITCH) return TRK_ROW_SWITCHABLE;
    if (entry.kind & SEL_KIND_ADDRESS) return TRK_ROW_FROM_SYSTEM;
    return entry.category() != 0 ? TRK_ROW_CATEGORY : TRK_ROW_FIXED;
}

// Zone and group get half of the room each.
void pairText(const SelectionEntry& entry, std::span<char> text) {
    const size_t half = text.size() / 2;
    size_t length = 0;
    if (trkDir_HasMultipleA() && trkDir_InRangeA(entry.dirA)) {
        trkDir_NameA(entry.dirA, text.first(half));
        length = baseLib_Strlcat(text.data(), "\n", text.size());
    }
    const uint16_t zone = trkDir_HasMultipleA() ? entry.dirA : trkDir_DefaultA();
    trkDir_NameB(zone, entry.dirB, text.subspan(length, half));
}

}  // namespace

void trkScan_Init() { trkScan_Install({}); }

void trkScan_Install(const SelectionListNotice& notice) {
    if (self.table.entries && self.table.entries != notice.entries) osHeap_Free(self.table.entries);
    self.table = notice;
    if (notice.groups) std::copy_n(notice.groups, GAS_GROUPS, self.names);
    self.table.groups = self.names;
}

const SelectionListNotice& trkScan_Table() { return self.table; }

uint16_t trkScan_FirstLevel(uint8_t index, bool useDefault) {
    const SelectionEntry* entry = storedEntry(index, useDefault);
    uint16_t zone = entry ? entry->dirA : TRK_ZONE_HOME;
    if (!useDefault) return zone;
    if (zone == TRK_ZONE_HOME) return homeZone();
    if (zone == TRK_ZONE_ANY && !trkDir_FilterListPartner(entry->dirB, false, &zone)) return 0;
    return zone;
}

uint16_t trkScan_SecondLevel(uint8_t index, bool useDefault) {
    const SelectionEntry* entry = storedEntry(index, useDefault);
    return entry ? entry->dirB : 0;
}

bool trkScan_CurrentPair(bool useDefault, uint16_t* zone, uint16_t* group) {
    *zone = trkScan_FirstLevel(0, useDefault);
    *group = trkScan_SecondLevel(0, useDefault);
    return trkDir_IsUsable() && *zone != 0 && *group != 0;
}

TrkPair trkScan_Home() {
    TrkPair home;
    if (!trkScan_CurrentPair(false, &home.zone, &home.group)) return {};
    home.zone -= trkDir_FirstA() - 1;
    home.group -= trkDir_FirstB() - 1;
    return home;
}

TrunkAddressParts trkScan_EntryAddress(uint8_t index) {
    return index < entries().size() ? entries()[index].address
                                    : TrunkAddressParts{TRUNK_SCHEME_MPT};
}

uint16_t trkScan_FirstLevelOrPreferred(uint8_t index, uint16_t group) {
    uint16_t zone = trkScan_FirstLevel(index, true);
    if (index == 0 && self.preferredZone != 0) trkDir_FindAByB(group, self.preferredZone, &zone);
    return zone;
}

uint16_t trkScan_SecondLevelOrPreferred(uint8_t index, uint16_t zone) {
    uint16_t group = trkScan_SecondLevel(index, true);
    if (index == 0 && self.preferredGroup != 0) trkDir_FindBByA(zone, self.preferredGroup, &group);
    return group;
}

void trkScan_SetPreferredFirst(uint16_t place) { self.preferredZone = place; }
void trkScan_SetPreferredSecond(uint16_t place) { self.preferredGroup = place; }

TrkPair trkScan_PairForAddress(uint16_t prefix, uint16_t ident, bool individual) {
    if (!trkDir_IsUsable()) return {};
    return trkDir_FindNearestRange(prefix, ident, individual,
                                   {homeZone(), trkScan_SecondLevel(SELECTION_HOME, false)});
}

bool trkScan_FindByRange(uint8_t start, TrunkAddressParts address, bool individual, TrkPair* pair) {
    const auto stored = entries().first(self.table.storedCount);
    for (const SelectionEntry& entry : start < stored.size() ? stored.subspan(start, 1) : stored) {
        const uint16_t zone = entry.dirA != TRK_ZONE_HOME ? entry.dirA : homeZone();
        TrkPairInfo info;
        trkDir_GetPairInfo(zone, entry.dirB, &info);
        if (info.kind != (individual ? TRK_PAIR_UNIT : TRK_PAIR_GROUP)) continue;
        if (info.address.prefix != address.prefix || info.address.ident != address.ident) continue;
        *pair = {zone, entry.dirB};
        return true;
    }
    return false;
}

bool trkScan_CachedName(TrunkAddressParts address, std::span<char> name) {
    if (address.prefix == 0 && address.ident == 0) return false;
    for (const GasGroup& group : self.names) {
        if (group.address.prefix != address.prefix || group.address.ident != address.ident)
            continue;
        if (group.name[0] == '\0') continue;
        baseLib_StrlcpyUtf8(name.data(), group.name, name.size());
        return true;
    }
    return false;
}

uint8_t trkScan_EntryFlags(uint8_t index) {
    if (index >= entries().size()) return 0;
    const uint8_t state = entries()[index].flags;
    uint8_t flags = classFlags(index);
    if (state & SEL_CHOSEN) flags |= TRK_ROW_ON;
    if (state & SEL_CHOSEN_EXTRA) flags |= TRK_ROW_ON | TRK_ROW_PRIORITY;
    if (state & SEL_CURRENT) flags |= trkDir_IsUsable() ? TRK_ROW_ON : TRK_ROW_HOME;
    return flags;
}

uint8_t trkScan_FindFlags(uint16_t zone, uint16_t group) {
    if (zone == TRK_ZONE_HOME) zone = homeZone();
    uint8_t flags = 0;
    for (size_t i = 0; i < entries().size(); i++) {
        const SelectionEntry& entry = entries()[i];
        if (entry.dirB != group || (entry.dirA != zone && entry.dirA > TRK_ZONE_ANY)) continue;
        if (i == SELECTION_HOME && entry.dirA == zone) flags |= TRK_ROW_HOME;
        if (i == SELECTION_OVERRIDE) flags |= TRK_ROW_OVERRIDE;
        if (entry.flags & SEL_CHOSEN_EXTRA) {
            flags |= TRK_ROW_ON | TRK_ROW_PRIORITY;
        } else if (entry.isFixed()) {
            flags |= TRK_ROW_ON | TRK_ROW_FIXED;
        } else if (i != SELECTION_HOME && entry.flags != 0) {
            flags |= TRK_ROW_ON;
        }
    }
    return flags;
}

bool trkScan_IsDuplicate(uint8_t index, uint16_t zone, uint16_t group) {
    for (size_t i = SELECTION_FIRST_FREE; i < entries().size(); i++) {
        const SelectionEntry& entry = entries()[i];
        if (i == index || !(entry.kind & SEL_KIND_OWN_SWITCH)) continue;
        if (entry.dirA == zone && entry.dirB == group) return true;
    }
    return false;
}

void trkScan_EntryText(uint8_t index, std::span<char> text) {
    const SelectionEntry& entry = entries()[index];
    const bool hasLabel = !(entry.kind & SEL_NO_LABEL);
    const TrunkNameQuery party{entry.address,
                               static_cast<uint16_t>(entry.sysLinkMode ? 0 : TRUNK_CALL_GROUP),
                               hasLabel ? entry.label : ""};
    if (trkName_ForAddressDefault(party, nullptr, text)) return;
    if (hasLabel) {
        baseLib_StrlcpyUtf8(text.data(), entry.label, text.size());
    } else {
        baseLib_Snprintf(text.data(), text.size(), "G %u/%u", entry.address.prefix,
                         entry.address.ident);
    }
}

void trkScan_ItemText(uint8_t index, uint8_t rowFlags, std::span<char> text) {
    text[0] = '\0';
    if (rowFlags & TRK_ROW_CATEGORY) return trkScan_CategoryName(index, 560, text);
    if (index >= entries().size()) return;
    const SelectionEntry& entry = entries()[index];
    if (entry.kind & SEL_KIND_ADDRESS && trkScan_CachedName(entry.address, text)) return;
    if (trkDir_InRangeB(entry.dirB)) return pairText(entry, text);
    if (entry.address.ident != 0) trkScan_EntryText(index, text);
}

void trkScan_CategoryName(uint8_t category, int errorCode, std::span<char> text) {
    if (callMgr_FindNameKey(category, text)) return;
    sysErr_Record(errorCode, category);
    baseLib_Snprintf(text.data(), text.size(), "Scan%c", '0' + category);
}
