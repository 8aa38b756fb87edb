// The entries of a working selection list (selList_): adding, removing and switching them, and the
// addresses that they stand for. Nothing here is stored or told to anybody. In the task PERS.
#pragma once
#include "trunking/groups/selList.h"

inline std::span<SelectionEntry> selList_Stored(const SelectionList& list) {
    return {list.entries, list.storedCount};
}
inline uint16_t selList_HomeZone(const SelectionList& list) {
    return list.storedCount != 0 ? list.entries[SELECTION_HOME].dirA : 0;
}
inline uint8_t selList_EffectiveIndex(const SelectionList& list) {
    return list.overrideActive ? SELECTION_OVERRIDE : list.currentIndex;
}

// --- The user's entries

// Position 0 is behind the last one. The new entry's own position comes back.
[[nodiscard]] SelResult selList_Insert(SelectionList& list, uint8_t* position);
void selList_AddFixedEntries(SelectionList& list);  // home and override, where they are missing
SelResult selList_Remove(SelectionList& list, uint8_t index);  // the override is only emptied
SelResult selList_RemoveCategory(SelectionList& list, uint8_t category);
// Switches the entry off if the user may not choose that pair.
void selList_SetPair(SelectionList& list, uint8_t index, TrkPair pair);

bool selList_HasPair(const SelectionEntry& entry, TrkPair pair);  // or its group, in any home zone
bool selList_FindAddress(const SelectionList& list, TrunkAddressParts address, uint8_t from,
                         uint8_t* index);

// --- Their flags

// Else it is followed only while it is the current one.
bool selList_IsOpenToChoice(const SelectionList& list, TrkPair pair);
void selList_Mark(SelectionList& list, uint8_t index, bool set, SelectionFlags bit);
SelResult selList_MarkSelectable(SelectionList& list, bool set, SelectionFlags bit);
SelResult selList_Select(SelectionList& list, uint8_t index, bool set, SelectionFlags bit,
                         bool exclusive);
void selList_Resolve(SelectionList& list);  // finds the current entry by the requested position

// --- Their addresses

TrkAddresses selList_EntryAddresses(const SelectionList& list, uint8_t index, bool groupsOnly);

struct SelectionReserve {  // whether a place is kept for the group of a short code
    bool eventAdded;
    bool eventNone;
};
struct SelectionRoom {
    bool fits;
    uint8_t free;  // for groups that the system gives
};
SelectionRoom selList_CheckCapacity(const SelectionList& list, SelectionReserve reserve);
