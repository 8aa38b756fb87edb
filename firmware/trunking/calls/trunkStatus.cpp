#include "trunking/calls/trunkStatus.h"

#include "pers/lists/dbList.h"
#include "pers/records/radioStatus.h"
#include "trunking/calls/userSelection.h"
#include "trunking/dialling/trunkNames.h"
#include "trunking/groups/groupLists.h"
#include "trunking/groups/selList.h"

namespace {

// --- Without a directory

struct Census {
    unsigned active;
    unsigned switchable;  // of the active ones: those with a switch or a category,
    unsigned standalone;  // and with only a switch of their own
    uint8_t shown;        // the last active one with a switch
    bool hasShown;
    struct {
        unsigned total, active;
    } categories[SEL_CATEGORY + 1];
};

Census count(std::span<const SelectionEntry> entries) {
    Census census{};
    for (uint8_t i = 0; i < entries.size(); i++) {
        const SelectionEntry& entry = entries[i];
        auto& category = census.categories[entry.category()];
        if (entry.flags == 0) {
            category.total++;
            continue;
        }
        census.active++;
        census.switchable += (entry.kind & (SEL_KIND_OWN_SWITCH | SEL_CATEGORY)) != 0;
        if (entry.kind & SEL_KIND_OWN_SWITCH) {
            census.shown = i;
            census.hasShown = true;
        }
        if (entry.kind & SEL_KIND_HOME) {
            census.standalone++;
        } else {
            category.total++;
            category.active++;
        }
    }
    return census;
}

// 0: none, or several.
uint8_t onlyCompleteCategory(const Census& census) {
    uint8_t found = 0;
    for (uint8_t i = 1; i < std::size(census.categories); i++) {
        const auto& category = census.categories[i];
        if (category.total == 0 || category.active != category.total) continue;
        if (found != 0) return 0;
        found = i;
    }
    return found;
}

void describeGroups(const SelectionListNotice& table, TrunkStatus& status) {
    const Census census = count({table.entries, table.count});
    const uint8_t category = census.standalone == 0 ? onlyCompleteCategory(census) : 0;
    if (census.hasShown) status.address = trkScan_EntryAddress(census.shown);
    if (census.switchable == 0) {
        status.type = TRUNK_SHOWS_NO_GROUP;
    } else if (census.active == 1 && census.hasShown) {
        status.type = TRUNK_SHOWS_GROUP;
        trkScan_EntryText(census.shown, status.text.text);
    } else if (category != 0) {
        status.type = TRUNK_SHOWS_CATEGORY;
        status.category = category;
        trkScan_CategoryName(category, 253, status.text.text);
    } else {
        status.type =
            census.active == table.count ? TRUNK_SHOWS_ALL_GROUPS : TRUNK_SHOWS_SOME_GROUPS;
    }
}

// --- With one

TrkPair resolvedPairOf(uint8_t entry) {
    const uint16_t zone = trkScan_FirstLevel(entry, entry != SELECTION_HOME);
    return {zone, trkScan_SecondLevel(entry, false)};
}

// Long addresses may have the prefix 0, so only the ident says whether there is one.
TrunkStatusType typeOf(const TrkPairInfo& pair, uint16_t group) {
    if (pair.kind == TRK_PAIR_TEXT) return TRUNK_SHOWS_DIAL_TEXT;
    if (pair.address.ident == 0) return TRUNK_SHOWS_NO_GROUP;
    if (pair.kind == TRK_PAIR_UNIT) return TRUNK_SHOWS_UNIT;
    return trkDir_FlagsB(group) & TRK_BROADCAST ? TRUNK_SHOWS_BROADCAST_GROUP : TRUNK_SHOWS_GROUP;
}

void describePair(TrkPair pair, const TrkPairInfo& info, TrunkStatus& status) {
    const bool hasEnds = !dbGet_ListsWrap();
    status.type = typeOf(info, pair.group);
    status.address = info.address;
    status.zone = pair.zone;
    status.group = pair.group;
    trkDir_NameA(pair.zone, status.zoneName.text);
    trkDir_NameB(pair.zone, pair.group, status.text.text);
    status.zoneIsFirst = hasEnds && pair.zone == trkDir_FirstA();
    status.zoneIsLast = hasEnds && pair.zone == trkDir_LastA();
    status.groupIsFirst = hasEnds && pair.group == trkDir_FirstB();
    status.groupIsLast = hasEnds && pair.group == trkDir_LastB();
    status.groupNotDialled = trkDir_FlagsB(pair.group) & TRK_NOT_DIALLED;
    status.pairMissing = info.kind == TRK_PAIR_NONE;
}

void describeGivenGroup(uint8_t entry, TrunkStatus& status) {
    status.address = trkScan_EntryAddress(entry);
    status.type = status.address.ident != 0 ? TRUNK_SHOWS_OWN_ADDRESS : TRUNK_SHOWS_NO_GROUP;
    trkScan_ItemText(entry, 0, status.text.text);
}

// What this notice calls home is the override entry.
void describeChoices(const SelectionListNotice& table, TrunkStatus& status) {
    const TrkPair current = resolvedPairOf(SELECTION_HOME);
    const TrkPair home = resolvedPairOf(SELECTION_OVERRIDE);
    const uint16_t homeZone = trkScan_FirstLevel(SELECTION_OVERRIDE, false);
    status.homeZoneKind = trkDir_ZoneKind(homeZone);
    if (trkDir_InRangeB(home.group)) {
        trkDir_NameA(home.zone, status.homeZoneName.text);
        trkDir_NameB(home.zone, home.group, status.homeGroupName.text);
    }
    status.homeDialable = trkDir_IsDialablePair(home.zone, home.group, false);
    status.homeAgrees =
        (homeZone == TRK_ZONE_HOME || trkDir_MultipleA() || homeZone == current.zone) &&
        (trkDir_MultipleB() || home.group == current.group);

    const bool followsHomeZone = table.currentIndex < table.storedCount &&
                                 table.entries[table.currentIndex].dirA == TRK_ZONE_HOME;
    status.zoneChoosable = trkDir_MultipleA() || (trkDir_HasMultipleA() && followsHomeZone);
    status.groupChoosable = trkDir_MultipleB();
    status.hasSeveralZones = trkDir_RangeAHasTwo();
    status.preferredOption = trkUi_PreferredOption();
    status.callManagerFlag = selList_GetStartupFlag();
}

// False: another pair has been asked for, and its notice will follow.
bool describeCurrent(const SelectionListNotice& table, TrunkStatus& status) {
    const uint8_t entry = table.overrideActive ? SELECTION_OVERRIDE : table.currentIndex;
    const TrkPair pair = resolvedPairOf(entry);
    if (entry != SELECTION_HOME && !trkDir_InRangeB(pair.group)) {
        describeGivenGroup(entry, status);
        return true;
    }
    TrkPairInfo info;
    trkDir_GetPairInfo(pair.zone, pair.group, &info);
    const bool leaves = info.leavesSystem() && !table.noSave;
    if (leaves && entry != SELECTION_HOME) {
        trkUi_SelectAsHome(pair);
        return false;
    }
    if (leaves || !trkDir_InRangeA(pair.zone) || !trkDir_InRangeB(pair.group)) {
        trkUi_DialCorrected(pair);
        return false;
    }
    describePair(pair, info, status);
    return true;
}

}  // namespace

void trkUi_PostStatus() {
    const SelectionListNotice& table = trkScan_Table();
    TrunkStatus status{.hasDirectory = trkDir_IsUsable(),
                       .onHome = table.overrideActive,
                       .announces = table.announces,
                       .currentEntry = table.currentIndex};
    if (status.hasDirectory) {
        if (!describeCurrent(table, status)) return;
        trkUi_ResolvePreferred();
        describeChoices(table, status);
    } else {
        describeGroups(table, status);
        trkUi_ChooseWhoHelps(status);
    }
    status.text.count();
    status.zoneName.count();
    status.homeZoneName.count();
    status.homeGroupName.count();
    pers_PostFor(REQUESTER_LISTS, status);
    sysAux_StoreRecord16(status.address, {status.zone, status.group});
}
