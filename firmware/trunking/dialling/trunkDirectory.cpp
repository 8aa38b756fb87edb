#include "trunking/dialling/trunkDirectory.h"

#include <cstdlib>

#include "settings/dmrSystems.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"

namespace {

struct Level {
    ParamRun records;
    uint16_t byDefault;
    bool hasSeveral;  // usable ones
    bool chosen;

    bool empty() const { return records.first == records.end; }
    bool holds(uint16_t record) const { return record >= records.first && record < records.end; }
    uint16_t last() const { return empty() ? 0 : records.end - 1; }
};

constinit struct {
    uint8_t system;
    bool loaded;
    Level zones;
    Level groups;
    ParamRun pairs;
    uint16_t homeZone;
    ZoneNumbers preferred;

    TrkPair cachedPair;  // 0 and 0: none
    TrkPairInfo cached;
} self{};

// The first records of zones and groups are kept for the numbers that mean none and any.
ParamRun recordsOfSystem(ParamField key, uint16_t lowest) {
    ParamRun run{lowest, paramDb_RecordCount(key)};
    if (run.first < run.end && paramDb_FindValue(nullptr, key, self.system, &run.first, &run.end)) {
        return run;
    }
    sysErr_Record(39, key, self.system);
    return {};
}

void findDefault(Level& level, bool (*isUsable)(uint16_t)) {
    unsigned usable = 0;
    level.byDefault = level.records.first;
    for (uint16_t record = level.records.first; record < level.records.end; record++) {
        if (isUsable(record) && usable++ == 0) level.byDefault = record;
    }
    level.hasSeveral = usable > 1;
}

void findDefaultPair() {
    for (uint16_t zone = self.zones.byDefault; self.zones.holds(zone); zone++) {
        for (uint16_t group = self.groups.byDefault; self.groups.holds(group); group++) {
            if (!trkDir_IsDialablePair(zone, group, true)) continue;
            self.zones.byDefault = zone;
            self.groups.byDefault = group;
            return;
        }
    }
}

TrkPair pairAt(uint16_t record) {
    return {static_cast<uint16_t>(paramDb_ReadField(trunkPair_zone, record)),
            static_cast<uint16_t>(paramDb_ReadField(trunkPair_group, record))};
}

TrkPairInfo readPair(uint16_t record) {
    TrkPairInfo info{.kind = TrkPairKind{paramDb_ReadField(trunkPair_kind, record)},
                     .hasLabel = paramDb_ReadField(trunkPair_hasLabel, record) != 0};
    const uint16_t label = paramDb_ReadField(trunkPair_label, record);
    if (info.hasLabel && label != 0) paramDb_ReadTextOrNone(listItem_name, label, info.label);

    const uint16_t reference = paramDb_ReadField(trunkPair_address, record);
    switch (info.kind) {
        case TRK_PAIR_UNIT:
        case TRK_PAIR_GROUP:
            info.addressOption = paramDb_ReadField(trunkPair_addressOption, record);
            info.address.scheme = TrunkScheme{dbGet_NumberStyle()};
            info.address.prefix = paramDb_ReadField(trunkAddress_prefix, reference);
            info.address.ident = paramDb_ReadField(trunkAddress_unit, reference);
            return info;
        case TRK_PAIR_TEXT:
            paramDb_ReadText(trunkText_text, reference, info.text);
            return info;
        case TRK_PAIR_REDIRECT:
            info.targetSystem = paramDb_ReadField(trunkPair_system, reference);
            info.targetZone = pairAt(reference).zone;
            info.target = pairAt(reference).group;
            return info;
        case TRK_PAIR_CHANNEL:
        case TRK_PAIR_SCAN_LIST:
            info.target = reference;
            return info;
        case TRK_PAIR_PLAIN:
            return info;
        case TRK_PAIR_NONE:
            break;
    }
    return {};  // no pair, or one that other settings know
}

bool findPartner(ParamField known, uint16_t value, ParamField other, bool (*isUsable)(uint16_t),
                 uint16_t place, uint16_t* partner) {
    uint16_t found = 0;
    for (uint16_t record = self.pairs.first; record < self.pairs.end; record++) {
        if (paramDb_ReadField(known, record) != value) continue;
        const uint16_t candidate = paramDb_ReadField(other, record);
        if (!isUsable(candidate) || paramDb_ReadField(trunkPair_kind, record) == 0) continue;
        *partner = candidate;
        if (++found >= place) break;
    }
    return found != 0;
}

// The zone is the current one, the first preferred one that has the group, or the mode itself.
bool resolveTarget(uint16_t mode, uint16_t zone, const ZoneNumbers& preferred, uint16_t group,
                   TrunkTarget* target) {
    if (group == 0) return false;
    if (mode == TRK_ZONE_ANY) {
        for (const uint16_t candidate : preferred) {
            if (trkDir_GetRangeForSelection(candidate, group, target)) return true;
        }
    } else if (mode != TRK_ZONE_HOME) {
        zone = mode;
    }
    if (trkDir_GetRangeForSelection(zone, group, target)) return true;
    for (group = self.groups.records.first; self.groups.holds(group); group++) {
        if (trkDir_GetRangeForSelection(zone, group, target)) return true;
    }
    return false;
}

}  // namespace

void trkDir_Load(uint8_t system) {
    self = {.system = system};
    const bool isUsed = paramDb_ReadField(directoryUse_directory);
    if (isUsed) {
        self.zones.records = recordsOfSystem(trunkZone_system, TRK_ZONE_ANY + 1);
        self.groups.records = recordsOfSystem(trunkGroup_system, 1);
        self.pairs = recordsOfSystem(trunkPair_system, 0);
    }
    if (!isUsed || self.zones.empty() || self.groups.empty()) {
        self = {.system = system};
        return dbGet_SetBase(PARAM_NO_RECORD, PARAM_NO_RECORD);
    }
    self.loaded = true;
    findDefault(self.zones, trkDir_IsUsableA);
    findDefault(self.groups, trkDir_IsUsableB);
    findDefaultPair();
    dbGet_SetBase(trkDir_FirstA(), trkDir_LastA());
}

bool trkDir_IsUsable() { return self.loaded; }

// --- Zones and groups

uint16_t trkDir_FirstA() { return self.zones.records.first; }
uint16_t trkDir_LastA() { return self.zones.last(); }
uint16_t trkDir_FirstB() { return self.groups.records.first; }
uint16_t trkDir_LastB() { return self.groups.last(); }
bool trkDir_InRangeA(uint16_t zone) { return self.zones.holds(zone); }
bool trkDir_InRangeB(uint16_t group) { return self.groups.holds(group); }
uint16_t trkDir_DefaultA() { return self.zones.byDefault; }
uint16_t trkDir_DefaultB() { return self.groups.byDefault; }

uint8_t trkDir_FlagsA(uint16_t zone) {
    if (!trkDir_InRangeA(zone)) return 0;
    return paramDb_ReadField(trunkZone_hidden, zone) * TRK_HIDDEN |
           paramDb_ReadField(trunkZone_notChosen, zone) * TRK_NOT_CHOSEN |
           paramDb_ReadField(trunkZone_notDialled, zone) * TRK_NOT_DIALLED;
}

uint8_t trkDir_FlagsB(uint16_t group) {
    if (!trkDir_InRangeB(group)) return 0;
    return paramDb_ReadField(trunkGroup_hidden, group) * TRK_HIDDEN |
           paramDb_ReadField(trunkGroup_notChosen, group) * TRK_NOT_CHOSEN |
           paramDb_ReadField(trunkGroup_notDialled, group) * TRK_NOT_DIALLED |
           paramDb_ReadField(trunkGroup_broadcast, group) * TRK_BROADCAST;
}

bool trkDir_IsUsableA(uint16_t zone) {
    return trkDir_InRangeA(zone) && !paramDb_ReadField(trunkZone_hidden, zone);
}
bool trkDir_IsUsableB(uint16_t group) {
    return trkDir_InRangeB(group) && !paramDb_ReadField(trunkGroup_hidden, group);
}
bool trkDir_IsSelectableB(uint16_t group) {
    return trkDir_IsUsableB(group) && !(trkDir_FlagsB(group) & TRK_NOT_CHOSEN);
}

bool trkDir_BarsCalls(uint16_t zone, uint16_t group) {
    return (trkDir_FlagsA(zone) | trkDir_FlagsB(group)) & TRK_NOT_DIALLED;
}

void trkDir_NameA(uint16_t zone, std::span<char> text) {
    const uint16_t item = trkDir_InRangeA(zone) ? paramDb_ReadField(trunkZone_name, zone) : 0;
    paramDb_ReadTextOrNone(listItem_name, item != 0 ? item : PARAM_NO_RECORD, text);
}

void trkDir_NameB(uint16_t zone, uint16_t group, std::span<char> text) {
    TrkPairInfo pair;
    if (trkDir_GetPairInfo(zone, group, &pair) && pair.hasLabel) {
        baseLib_StrlcpyUtf8(text.data(), pair.label, text.size());
        return;
    }
    const uint16_t item = trkDir_InRangeB(group) ? paramDb_ReadField(trunkGroup_name, group) : 0;
    paramDb_ReadTextOrNone(listItem_name, item != 0 ? item : PARAM_NO_RECORD, text);
}

bool trkDir_RangeAHasTwo() { return trkDir_LastA() > trkDir_FirstA(); }
bool trkDir_HasMultipleA() { return self.zones.hasSeveral; }
bool trkDir_MultipleA() { return self.zones.hasSeveral && !self.zones.chosen; }
bool trkDir_MultipleB() { return self.groups.hasSeveral && !self.groups.chosen; }
void trkDir_ChooseA(bool fixed) { self.zones.chosen |= fixed; }
void trkDir_ChooseB(bool fixed) { self.groups.chosen |= fixed; }
void trkDir_ClearChoices(bool fixed) { self.zones.chosen = self.groups.chosen = fixed; }

// --- Pairs

uint16_t trkDir_FindPair(uint16_t zone, uint16_t group) {
    if (!trkDir_InRangeA(zone) || !trkDir_InRangeB(group)) return PARAM_NO_RECORD;
    return paramDb_FindFirst(
        {{trunkPair_system, self.system}, {trunkPair_group, group}, {trunkPair_zone, zone}});
}

bool trkDir_GetPairInfo(uint16_t zone, uint16_t group, TrkPairInfo* info) {
    if (!info) return trkDir_FindPair(zone, group) != PARAM_NO_RECORD;
    if (zone != self.cachedPair.zone || group != self.cachedPair.group) {
        const uint16_t record = trkDir_FindPair(zone, group);
        self.cached = record != PARAM_NO_RECORD ? readPair(record) : TrkPairInfo{};
        self.cachedPair = {zone, group};
    }
    *info = self.cached;
    return info->kind != TRK_PAIR_NONE;
}

bool trkDir_IsDialable(uint16_t zone, uint16_t group, bool checkKind, bool checkUsable) {
    if (checkUsable && !(trkDir_IsUsableA(zone) && trkDir_IsUsableB(group))) return false;
    TrkPairInfo pair;
    return trkDir_GetPairInfo(zone, group, &pair) && !(checkKind && pair.leavesSystem());
}

bool trkDir_IsDialablePair(uint16_t zone, uint16_t group, bool checkKind) {
    return trkDir_IsDialable(zone, group, checkKind, true);
}

TrkRangeInfo trkDir_GetRangeInfo(uint16_t zone, uint16_t group) {
    if (zone <= TRK_ZONE_ANY) sysErr_Record(549, zone, group);
    TrkPairInfo pair;
    trkDir_GetPairInfo(zone, group, &pair);
    return {pair.address, pair.kind == TRK_PAIR_UNIT, pair.addressOption};
}

TrkAddresses trkDir_ExpandPair(uint16_t zone, uint16_t group, bool groupsOnly) {
    const ZoneNumbers one = {{zone == TRK_ZONE_HOME ? self.homeZone : zone}, 1};
    TrkAddresses addresses{};
    for (const uint16_t each : zone == TRK_ZONE_ANY ? self.preferred : one) {
        if (!trkDir_InRangeA(each)) continue;
        const TrkRangeInfo range = trkDir_GetRangeInfo(each, group);
        if (range.address.ident != 0 && !(groupsOnly && range.individual)) addresses.add(range);
    }
    return addresses;
}

void trkDir_SetSelection(uint16_t homeZone) { self.homeZone = homeZone; }

bool trkDir_GetRangeForSelection(uint16_t zone, uint16_t group, TrunkTarget* target) {
    TrkPairInfo pair;
    trkDir_GetPairInfo(zone, group, &pair);
    if (pair.address.ident == 0 || trkDir_FlagsB(group) & TRK_NOT_DIALLED) return false;
    if (target) *target = {pair.address, pair.kind == TRK_PAIR_GROUP, zone, group};
    return true;
}

bool trkDir_ResolveByTable73(uint16_t zone, const ZoneNumbers& preferred, uint16_t group,
                             TrunkTarget* target) {
    const uint16_t record = paramDb_FindFirst({{dmrAccess_system, self.system}});
    const uint16_t fixed = paramDb_ReadField(numbering_emergencyGroup, record);
    if (fixed != 0 || !paramDb_ReadField(numbering_emergencyToCurrent, record)) group = fixed;
    return resolveTarget(paramDb_ReadField(numbering_emergencyZone, record), zone, preferred, group,
                         target);
}

bool trkDir_ResolveByTable7d(uint16_t zone, const ZoneNumbers& preferred, TrunkTarget* target) {
    const uint16_t record = paramDb_FindFirst({{dataOptions_system, self.system}});
    return resolveTarget(paramDb_ReadField(dataOptions_reportZone, record), zone, preferred,
                         paramDb_ReadField(dataOptions_reportGroup, record), target);
}

// --- Searching

TrkPair trkDir_FindNearestRange(uint16_t prefix, uint16_t ident, bool individual, TrkPair near) {
    const uint16_t address =
        paramDb_FindFirst({{trunkAddress_unit, ident}, {trunkAddress_prefix, prefix}});
    const uint16_t first = paramDb_ReadOr(trunkAddress_firstPair, address);
    const uint16_t count = paramDb_ReadOr(trunkAddress_pairs, address);
    const TrkPairKind wanted = individual ? TRK_PAIR_UNIT : TRK_PAIR_GROUP;

    TrkPair nearest{};
    int shortest = INT32_MAX;
    for (uint16_t i = 0; i < count; i++) {
        const uint16_t record = paramDb_ReadOr(trunkName_pair, first + i, PARAM_NO_RECORD);
        if (record < self.pairs.first || record >= self.pairs.end) continue;
        if (paramDb_ReadField(trunkPair_kind, record) != wanted) continue;
        const TrkPair pair = pairAt(record);
        if (pair.zone == near.zone) return pair;
        const int distance = std::min(abs(pair.group - near.group), abs(pair.zone - near.zone));
        if (distance >= shortest) continue;
        shortest = distance;
        nearest = pair;
    }
    return nearest;
}

bool trkDir_FindBByA(uint16_t zone, uint16_t place, uint16_t* group) {
    return findPartner(trunkPair_zone, zone, trunkPair_group, trkDir_IsUsableB, place, group);
}
bool trkDir_FindAByB(uint16_t group, uint16_t place, uint16_t* zone) {
    return findPartner(trunkPair_group, group, trunkPair_zone, trkDir_IsUsableA, place, zone);
}

uint16_t trkDir_NextDialableA(uint16_t start, uint16_t group, bool checkKind) {
    for (int zone = start; zone <= trkDir_LastA(); zone++) {
        if (trkDir_IsDialablePair(zone, group, checkKind)) return zone;
    }
    for (int zone = std::min<int>(start - 1, trkDir_LastA()); zone >= trkDir_FirstA(); zone--) {
        if (trkDir_IsDialablePair(zone, group, checkKind)) return zone;
    }
    return start;
}

uint16_t trkDir_NearestDialableB(uint16_t zone, uint16_t start, bool checkKind) {
    const int first = trkDir_FirstB();
    const int last = trkDir_LastB();
    for (int up = start, down = start; up <= last || down >= first; up++, down--) {
        if (up <= last && trkDir_IsDialablePair(zone, up, checkKind)) return up;
        if (down >= first && trkDir_IsDialablePair(zone, down, checkKind)) return down;
    }
    return std::min<uint16_t>(start, first);
}

void trkDir_SetFilterList(const ZoneNumbers& zones) { self.preferred = zones; }

bool trkDir_FilterListPartner(uint16_t group, bool checkUsable, uint16_t* zone) {
    for (const uint16_t candidate : self.preferred) {
        if (!trkDir_IsDialable(candidate, group, true, checkUsable)) continue;
        *zone = candidate;
        return true;
    }
    return false;
}
