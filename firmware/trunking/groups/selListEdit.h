// What an edit request does to a working selection list (selList_). In the task PERS.
#pragma once
#include "trunking/groups/selList.h"

struct SelectionOutcome {
    SelResult result;
    uint8_t position;  // of the entry that has changed
    bool isEffective;  // it has got a pair, and is the one in use
};
SelectionOutcome selList_ApplyEdit(SelectionList& list, const SelectionEdit& request);
