#include "trunking/groups/selListEdit.h"

#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/selEntries.h"

namespace {

SelResult refuse(int errorCode, const SelectionEdit& request, SelResult result) {
    sysErr_Record(errorCode, request.op, request.index);
    return result;
}

SelectionOutcome setPair(SelectionList& list, const SelectionEdit& request, uint8_t index) {
    if (index == SELECTION_HOME && request.dirA == 0)
        return {refuse(1985, request, SEL_NO_HOME_ZONE)};
    if (!trkDir_InRangeB(request.dirB)) return {refuse(1993, request, SEL_NO_SUCH_GROUP)};
    selList_SetPair(list, index, {request.dirA, request.dirB});
    return {SEL_DONE, index, index == (list.overrideActive ? SELECTION_OVERRIDE : SELECTION_HOME)};
}

// The user stays on another entry while the request names its pair. Where that entry follows the
// home zone, only the zone changes, and the home entry keeps its group.
SelectionOutcome selectHome(SelectionList& list, SelectionEdit request) {
    list.overrideActive = false;
    if (selList_HomeZone(list) == 0) {
        selList_AddFixedEntries(list);
        SelectionEntry& home = list.entries[SELECTION_HOME];
        home = {.flags = SEL_CHOSEN, .kind = SEL_KIND_HOME, .countFlag = home.countFlag};
        list.entries[SELECTION_OVERRIDE].kind = SEL_KIND_HOME;
    }
    if (list.currentIndex != SELECTION_HOME) {
        const bool stays =
            list.currentIndex < list.storedCount &&
            selList_HasPair(list.entries[list.currentIndex], {request.dirA, request.dirB});
        if (!stays) {
            list.requestedPosition = 0;
        } else if (list.entries[list.currentIndex].dirA == TRK_ZONE_HOME) {
            request.dirB = list.entries[SELECTION_HOME].dirB;
        }
    }
    return setPair(list, request, SELECTION_HOME);
}

SelectionOutcome select(SelectionList& list, const SelectionEdit& request) {
    if (request.index == SELECTION_HOME) return selectHome(list, request);
    if (request.index == SELECTION_OVERRIDE) {
        selList_AddFixedEntries(list);
        SelectionEntry& entry = list.entries[SELECTION_OVERRIDE];
        if (tcfg_Read(ownUnit_choosesNew) && entry.dirB == 0) entry.flags = SEL_CHOSEN;
    } else if (request.index >= list.storedCount ||
               !(list.entries[request.index].kind & SEL_KIND_OWN_SWITCH)) {
        return {refuse(1961, request, SEL_NOT_SELECTABLE)};
    }
    return setPair(list, request, request.index);
}

SelectionOutcome add(SelectionList& list, const SelectionEdit& request) {
    uint8_t index = request.index;
    if (const SelResult result = selList_Insert(list, &index); result != SEL_DONE) return {result};
    if (tcfg_Read(ownUnit_choosesNew)) {
        TrkPairInfo pair;
        trkDir_GetPairInfo(request.dirValue, request.dirB, &pair);
        const bool isGroup = request.dirA == TRK_ZONE_HOME ? trkDir_IsSelectableB(request.dirB)
                                                           : pair.kind == TRK_PAIR_GROUP;
        list.entries[index].flags = isGroup ? SEL_CHOSEN : 0;
        list.entries[index].countFlag = 1;
    }
    return setPair(list, request, index);
}

SelectionOutcome addPair(SelectionList& list, TrkPair pair, uint8_t index) {
    if (!selList_IsOpenToChoice(list, pair)) return {SEL_NOT_SELECTABLE, index};
    bool isThere = false;
    for (uint8_t i = SELECTION_FIRST_FREE; i < list.storedCount; i++) {
        if (!selList_HasPair(list.entries[i], pair)) continue;
        list.entries[i].flags = SEL_CHOSEN;
        isThere = true;
    }
    if (isThere) return {SEL_DONE, index};

    if (const SelResult result = selList_Insert(list, &index); result != SEL_DONE) return {result};
    if (!tcfg_Read(ownUnit_keepsZone)) pair.zone = TRK_ZONE_HOME;
    list.entries[index].flags = SEL_CHOSEN;
    selList_SetPair(list, index, pair);
    return {SEL_DONE, index};
}

void removePair(SelectionList& list, TrkPair pair) {
    for (int i = list.storedCount - 1; i > SELECTION_HOME; i--) {
        if (!selList_HasPair(list.entries[i], pair)) continue;
        if (i == SELECTION_OVERRIDE) {
            list.entries[i].flags = 0;
        } else {
            selList_Remove(list, i);
        }
    }
}

void setOverride(SelectionList& list, TrkPair pair) {
    selList_AddFixedEntries(list);
    if (tcfg_Read(ownUnit_choosesNew)) list.entries[SELECTION_OVERRIDE].flags = SEL_CHOSEN;
    selList_SetPair(list, SELECTION_OVERRIDE, pair);
}

}  // namespace

SelectionOutcome selList_ApplyEdit(SelectionList& list, const SelectionEdit& request) {
    const uint8_t index = request.index;
    const TrkPair pair = {request.dirA != TRK_ZONE_HOME ? request.dirA : selList_HomeZone(list),
                          request.dirB};
    switch (request.op) {
        case SEL_OP_SELECT:
        case SEL_OP_SELECT_PAIR:
            return select(list, request);
        case SEL_OP_ADD:
            return add(list, request);
        case SEL_OP_REMOVE:
            return {selList_Remove(list, index), index};
        case SEL_OP_REMOVE_CATEGORY:
            return {selList_RemoveCategory(list, index), SELECTION_POSITION_NONE};
        case SEL_OP_TOGGLE_OVERRIDE:
            list.overrideActive = !list.overrideActive;
            return {SEL_DONE, index};
        case SEL_OP_GO_TO_POSITION:
            list.overrideActive = false;
            list.requestedPosition = index;
            return {SEL_DONE, index};
        case SEL_OP_PRIORITY:
            if (index >= list.storedCount) sysErr_Record(2285, index, list.storedCount);
            return {selList_Select(list, index, true, SEL_CHOSEN_EXTRA, true), index};
        case SEL_OP_ADD_PAIR:
            return addPair(list, pair, index);
        case SEL_OP_REMOVE_PAIR:
            removePair(list, pair);
            return {SEL_DONE, index};
        case SEL_OP_SET_OVERRIDE:
            setOverride(list, pair);
            return {SEL_DONE, index};
        case SEL_OP_REFRESH:
            return {SEL_DONE, index};
        case SEL_OP_CALL:
        case SEL_OP_ENTRY_ON:
        case SEL_OP_ENTRY_OFF:
        case SEL_OP_CATEGORY_ON:
        case SEL_OP_CATEGORY_OFF:
        case SEL_OP_ALL_ON:
        case SEL_OP_ALL_OFF:
            break;
    }
    return {refuse(1970, request, SEL_REFUSED)};
}
