// The providers of the lists of a trunked system (trkList_, sysList_).
#include <climits>
#include <cstdlib>

#include "pers/lists/dbList.h"
#include "platform/osHeap.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/groups/groupLists.h"

namespace {

constinit struct { uint8_t editedLists; } self{};

// --- The selection list: a row for each entry that has its own switch or none, then the categories

constexpr uint8_t CATEGORIES = 8;
constexpr uint8_t NOT_THE_USERS = TRK_ROW_FIXED | TRK_ROW_FROM_SYSTEM;

struct ListedRow : TrkScanRow {
    TrunkAddressParts address;
    uint16_t zone;
    uint16_t group;  // or the category

    bool isSameAs(const ListedRow& other) const {
        return ((flags ^ other.flags) & TRK_ROW_CATEGORY) == 0 && address == other.address &&
               zone == other.zone && group == other.group;
    }
};

struct TrkArrayList : ListRangeState {  // its positions count from 1 on
    BoundedList<ListedRow, SELECTION_MOST_STORED + GAS_GROUPS + 1 + CATEGORIES> rows;
};

ListedRow rowAt(const TrkArrayList& list) {
    const bool isOnRow = list.position >= list.first && list.position <= list.last;
    return isOnRow ? list.rows[list.position - list.first] : ListedRow{{TRK_ROW_FIXED}};
}

// The system gives and takes groups while the user looks at one. The home group's entry may have
// the same pair as another one, so the nearest counts.
void stayOn(TrkArrayList& list, const ListedRow& row) {
    const int place = list.position - list.first;
    int best = INT_MAX;
    for (int i = 0; i < static_cast<int>(list.rows.size()); i++) {
        if (list.rows[i].isSameAs(row) && std::abs(i - place) < std::abs(best - place)) best = i;
    }
    if (best != INT_MAX) list.position = static_cast<uint16_t>(list.first + best);
}

void trkScan_BuildArray(TrkArrayList& list) {
    const ListedRow seen = rowAt(list);
    const SelectionListNotice& table = trkScan_Table();
    list.rows = {};
    for (uint8_t i = 0; i < table.count; i++) {
        const uint8_t flags = trkScan_EntryFlags(i);
        const SelectionEntry& entry = table.entries[i];
        if (!(flags & TRK_ROW_CATEGORY))
            list.rows.add({{flags, i}, entry.address, entry.dirA, entry.dirB});
    }
    for (uint8_t category = 1; category <= CATEGORIES; category++) {
        bool hasEntries = false;
        uint8_t flags = TRK_ROW_CATEGORY | TRK_ROW_ON;
        for (const SelectionEntry& entry : std::span(table.entries, table.count)) {
            if (entry.category() != category) continue;
            hasEntries = true;
            if (!(entry.flags & SEL_CHOSEN)) flags &= ~TRK_ROW_ON;
        }
        if (hasEntries) list.rows.add({{flags, category}, {}, 0, category});
    }
    listRange_Set(list, 1, list.rows.size());
    stayOn(list, seen);
}

void goToEntry(TrkArrayList& list, uint8_t index) {
    const ListedRow* row = std::ranges::find_if(list.rows, [&](const ListedRow& each) {
        return each.index == index && !(each.flags & TRK_ROW_CATEGORY);
    });
    listRange_GotoFirst(list);
    if (row != list.rows.end()) list.position += row - list.rows.begin();
}

ListNoticeResult sysList_OnMessage(const TaskMessageBody& notice, ListProviderState** state) {
    if (notice.id != SelectionListNotice::ID) return LIST_NOT_CONCERNED;
    trkScan_BuildArray(static_cast<TrkArrayList&>(**state));
    return LIST_CHANGED;
}

ListNoticeResult followChangedEntry(const TaskMessageBody& notice, ListProviderState** state) {
    if (sysList_OnMessage(notice, state) != LIST_CHANGED) return LIST_NOT_CONCERNED;
    const uint8_t changed = static_cast<const SelectionListNotice&>(notice).position;
    if (changed < SELECTION_POSITION_CATEGORY)
        goToEntry(static_cast<TrkArrayList&>(**state), changed);
    return LIST_CHANGED;
}

bool getEntryItem(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    constexpr uint8_t ATTRIBUTE_OF_ENTRIES = 0x10;
    if (listRange_IsEmpty(state)) return false;
    const TrkScanRow row = trkList_RowOf(state);
    trkScan_ItemText(row.index, row.flags, text);
    *info = {ATTRIBUTE_OF_ENTRIES, row.flags};
    return true;
}

bool sysList_IsFlagged(const ListProviderState& state) {
    return trkList_RowOf(state).flags & TRK_ROW_ON;
}

// While such a list is open the user may be changing it, so the system isn't told of each step.
void tellEditing() { osMsg_SendEvent(TASK_ID_PERS, SELECTION_BEING_EDITED, self.editedLists != 0); }

void closeEdited(ListProviderState& state) {
    listRange_Destroy(state);
    self.editedLists--;
    tellEditing();
}

constexpr ListProviderOps selectionOps = {.onNotice = followChangedEntry,
                                          .getItem = getEntryItem,
                                          .isMarked = sysList_IsFlagged,
                                          .destroy = closeEdited};

TrkPair pairOf(uint8_t entry) {
    const SelectionListNotice& table = trkScan_Table();
    if (entry >= table.storedCount) return {};
    const bool hasOwnZone = table.entries[entry].dirA > TRK_ZONE_ANY;
    return {trkScan_FirstLevel(entry, !hasOwnZone), trkScan_SecondLevel(entry, false)};
}

SelectionCall callOf(const ListProviderState& state) {
    const uint8_t entry = trkList_EntryOf(state);
    const TrkPair pair = pairOf(entry);
    if (TrkPairInfo info; trkDir_GetPairInfo(pair.zone, pair.group, &info)) {
        return {.flags = static_cast<uint16_t>(info.kind == TRK_PAIR_GROUP ? TRUNK_CALL_GROUP : 0),
                .address = info.address,
                .zone = pair.zone,
                .group = pair.group};
    }
    const bool isUnit = entry < trkScan_Table().count && trkScan_Table().entries[entry].sysLinkMode;
    return {.flags = static_cast<uint16_t>(isUnit ? 0 : TRUNK_CALL_GROUP),
            .address = trkScan_EntryAddress(entry)};
}

bool sysList_ItemDetails(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    if (!getEntryItem(state, text, info)) return false;
    info->value = callOf(state).address.prefix;
    return true;
}
uint32_t sysList_ItemValue(const ListProviderState& state) { return callOf(state).address.ident; }

constexpr ListProviderOps targetOps = {.onNotice = sysList_OnMessage,
                                       .getItem = sysList_ItemDetails,
                                       .isMarked = sysList_IsFlagged,
                                       .getItemExtra = sysList_ItemValue};

TrkArrayList* newRows() {
    auto* list = osHeap_New<TrkArrayList>();
    trkScan_BuildArray(*list);
    return list;
}

bool isGroupPair(uint8_t entry) {
    const uint16_t zone = trkScan_FirstLevel(entry, false);
    const uint16_t group = trkScan_SecondLevel(entry, false);
    if (zone <= TRK_ZONE_ANY) return trkDir_IsSelectableB(group);
    TrkPairInfo pair;
    return trkDir_GetPairInfo(zone, group, &pair) && pair.kind == TRK_PAIR_GROUP;
}

// --- The directory

struct DirListOption {  // the option word
    uint8_t entry;      // of the selection list; or from 32 on, what the pair is wanted for
    bool ofCurrent;     // the other level is that of the entry
    bool hasZone;       // these two: the number says which
    bool hasGroup;
    bool otherLevelOpen;
    bool inAnyZone;
    uint16_t number;
};
DirListOption optionOf(uint32_t word, int errorCode) {
    auto bit = [&](unsigned place) { return (word >> place & 1) != 0; };
    if (bit(9) && bit(10)) sysErr_Record(errorCode, word);
    return {static_cast<uint8_t>(word),       bit(8), bit(9), bit(10), bit(11), bit(13),
            static_cast<uint16_t>(word >> 16)};
}

// What a list is for. Each is also the TrkEntryFlags that keep an item from being offered for it.
enum DirPurpose : uint8_t { DIR_TO_EDIT = 0, DIR_TO_SELECT = 1, DIR_TO_CALL = 7, DIR_TO_SEND = 13 };
DirPurpose purposeOf(uint8_t entry) {
    constexpr DirPurpose named[] = {DIR_TO_CALL, DIR_TO_CALL, DIR_TO_EDIT,
                                    DIR_TO_SEND, DIR_TO_SEND, DIR_TO_SEND};
    if (entry <= SELECTION_OVERRIDE) return DIR_TO_SELECT;
    const size_t place = entry - SELECTION_MOST_STORED;
    return place < std::size(named) ? named[place] : DIR_TO_EDIT;
}

struct TrkDirList : ListRangeState {  // its position is a zone, or a group
    DirListOption option;
    DirPurpose purpose;
    uint16_t context;  // the other level; 0: open
    bool followsZone;  // it is that of the entry
};
const TrkDirList& dirListOf(const ListProviderState& state) {
    return static_cast<const TrkDirList&>(state);
}

TrkDirList* newDirList(DirListOption option, uint16_t first, uint16_t last) {
    auto* list = osHeap_New<TrkDirList>();
    list->purpose = purposeOf(option.entry);
    if (option.entry == 0) option.entry = trkScan_Table().overrideActive;
    list->option = option;
    listRange_Set(*list, first, trkDir_IsUsable() ? last - first + 1 : 0);
    return list;
}

// One that is to be called or written to must stay within the system.
bool offersPair(const TrkDirList& list, uint16_t zone, uint16_t group) {
    return trkDir_IsDialablePair(zone, group, list.purpose > DIR_TO_SELECT);
}

bool getZoneItem(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    const TrkDirList& list = dirListOf(state);
    trkDir_NameA(list.position, text);
    info->attribute = list.purpose;
    return trkDir_InRangeA(list.position);
}
constexpr ListProviderOps zoneOps = {.getItem = getZoneItem};

bool getGroupItem(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    const TrkDirList& list = dirListOf(state);
    trkDir_NameB(trkDir_HasMultipleA() ? list.context : trkDir_DefaultA(), list.position, text);
    *info = {list.purpose, trkScan_FindFlags(list.context, list.position)};
    return trkDir_InRangeB(list.position);
}
uint32_t pairValue(const ListProviderState& state) {
    const TrkDirList& list = dirListOf(state);
    return trkDir_InRangeB(list.position) ? uint32_t{list.context} << 16 | list.position : 0;
}
// The radio may go to another zone by itself while the user looks at the groups of the current one.
ListNoticeResult markAnew(const TaskMessageBody& notice, ListProviderState** state) {
    if (notice.id != SelectionListNotice::ID) return LIST_NOT_CONCERNED;
    auto& list = static_cast<TrkDirList&>(**state);
    if (list.followsZone) list.context = trkScan_FirstLevel(list.option.entry, true);
    return LIST_CHANGED;
}
constexpr ListProviderOps groupOps = {
    .onNotice = markAnew, .getItem = getGroupItem, .getItemExtra = pairValue};

}  // namespace

// --- The selection list

// Without a directory PTT takes the row under the cursor: so the list begins on the group that is
// on.
ListProvider trkList_NewScanGroupList() {
    self.editedLists++;
    tellEditing();
    TrkArrayList* list = newRows();
    const ListedRow* on = std::ranges::find_if(list->rows, [](const ListedRow& row) {
        return (row.flags & (TRK_ROW_ON | TRK_ROW_CATEGORY | NOT_THE_USERS)) == TRK_ROW_ON;
    });
    if (!trkDir_IsUsable() && on != list->rows.end()) goToEntry(*list, on->index);
    return {list, &selectionOps};
}

TrkScanRow trkList_RowOf(const ListProviderState& state) {
    return rowAt(static_cast<const TrkArrayList&>(state));
}
uint8_t trkList_EntryOf(const ListProviderState& state) { return trkList_RowOf(state).index; }
bool trkList_IsSwitchable(const ListProviderState& state) {
    return !(trkList_RowOf(state).flags & NOT_THE_USERS);
}

void trkList_PostEntryDetail(const ListAction& action) {
    const SelectionListNotice& table = trkScan_Table();
    const TrkScanRow row = trkList_RowOf(action.state);
    const bool isCategory = row.flags & TRK_ROW_CATEGORY;
    const bool isGroup = !isCategory && row.index < table.storedCount && isGroupPair(row.index);
    TrunkEntryDetail detail{.slot = action.key.slot,
                            .entry = row.index,
                            .entryFlags = row.flags,
                            .listFlags = table.full,
                            .mayEdit = table.options.mayEdit,
                            .maySwitchOn = table.options.maySwitch && (isGroup || isCategory),
                            .maySwitchOff = table.options.maySwitch,
                            .mayPrioritise = table.options.mayPrioritise && isGroup,
                            .editForm = table.options.keepsZone,
                            .switchable = trkList_IsSwitchable(action.state)};
    trkScan_ItemText(row.index, row.flags, detail.text.text);
    detail.text.count();
    if (detail.text.length != 0)
        detail.zoneKind = trkDir_ZoneKind(trkScan_FirstLevel(row.index, false));
    pers_PostFor(action.key.client, detail);
}

// --- The same, as whom to call

ListProvider sysList_Create(uint8_t start) {
    TrkArrayList* list = newRows();
    goToEntry(*list, start);
    return {list, &targetOps};
}

bool sysList_IsAvailable(const ListProviderState& state) {
    const TrkScanRow row = trkList_RowOf(state);
    if (row.flags & TRK_ROW_CATEGORY) return false;
    return !trkDir_IsUsable() || trkDir_IsUsableB(pairOf(row.index).group);
}

bool sysList_IsUsable(const ListProviderState& state) {
    return sysList_IsAvailable(state) &&
           !(trkList_RowOf(state).flags & (NOT_THE_USERS | TRK_ROW_HOME));
}

void sysList_SendSelection(const ListAction& action) {
    SelectionCall call = callOf(action.state);
    call.flags |= action.argument;
    pers_PostFor(action.key.client, call);
}

// --- The directory

ListProvider trkList_NewDirListA(uint32_t optionWord) {
    TrkDirList* list = newDirList(optionOf(optionWord, 174), trkDir_FirstA(), trkDir_LastA());
    const DirListOption& option = list->option;
    if (option.hasGroup) {
        list->context = option.number;
    } else if (option.ofCurrent) {
        list->context = trkScan_SecondLevel(option.entry, true);
    }
    const uint16_t start = option.hasZone ? option.number : trkScan_FirstLevel(option.entry, true);
    if (trkDir_InRangeA(start)) {
        list->position = start;
    } else {
        trkDir_FilterListPartner(list->context, true, &list->position);
    }
    return {list, &zoneOps};
}

ListProvider trkList_NewDirListB(uint32_t optionWord) {
    const DirListOption asked = optionOf(optionWord, 286);
    TrkDirList* list = newDirList(asked, trkDir_FirstB(), trkDir_LastB());
    const uint8_t entry = list->option.entry;
    if (asked.hasZone) {
        list->context = asked.number;
    } else if (asked.inAnyZone) {
        list->context = TRK_ZONE_ANY;
    } else if (asked.ofCurrent && (asked.entry == 0 || asked.entry >= SELECTION_MOST_STORED)) {
        list->followsZone = true;
        list->context = trkScan_FirstLevel(entry, true);
    }
    const uint16_t start = asked.hasGroup ? asked.number : trkScan_SecondLevel(entry, true);
    if (trkDir_InRangeB(start)) list->position = start;
    return {list, &groupOps};
}

// A zone may be chosen that lacks the current group; the user is then asked for another one.
bool trkList_ShowsZone(const ListProviderState& state) {
    const TrkDirList& list = dirListOf(state);
    if (!trkDir_IsUsableA(list.position) || trkDir_FlagsA(list.position) & list.purpose)
        return false;
    return !list.option.hasGroup || offersPair(list, list.position, list.context);
}

bool trkList_ShowsGroup(const ListProviderState& state) {
    const TrkDirList& list = dirListOf(state);
    if (!trkDir_IsUsableB(list.position) || trkDir_FlagsB(list.position) & list.purpose)
        return false;
    return list.context <= TRK_ZONE_ANY || offersPair(list, list.context, list.position);
}

void trkList_OnEntryChosen(const ListAction& action) {
    const TrkDirList& list = dirListOf(action.state);
    const uint8_t entry = list.option.entry;
    const bool fills = list.context == 0 && !list.option.otherLevelOpen;
    TrunkPairChosen pair{.slot = action.key.slot,
                         .entry = entry,
                         .reached = action.arrived,
                         .otherLevelOpen = list.option.otherLevelOpen,
                         .otherLevelFilled = fills,
                         .atFirst = !dbGet_ListsWrap() && list.position == list.first,
                         .atLast = !dbGet_ListsWrap() && list.position == list.last};
    if (action.key.type == LIST_TRUNK_ZONES) {
        pair.operation = TRUNK_SELECT_ZONE;
        pair.zone = list.position;
        pair.group = fills ? trkScan_SecondLevelOrPreferred(entry, pair.zone) : list.context;
    } else {
        const bool ofMenu =
            action.command >= TRUNK_PAIR_SELECT && action.command <= TRUNK_PAIR_AS_HOME;
        pair.operation = ofMenu ? TrunkOperation{action.command} : TRUNK_SELECT_GROUP;
        pair.group = list.position;
        pair.zone = fills ? trkScan_FirstLevelOrPreferred(entry, pair.group) : list.context;
    }
    trkDir_NameA(pair.zone, pair.zoneName.text);
    trkDir_NameB(pair.zone, pair.group, pair.groupName.text);
    pair.zoneName.count();
    pair.groupName.count();
    pair.pairExists = trkDir_GetPairInfo(pair.zone, pair.group, nullptr);
    pair.isDuplicate = trkScan_IsDuplicate(entry, pair.zone, pair.group);
    pers_PostFor(action.key.client, pair);
}
