// A cursor in a list of which the user sees one entry at a time (selCursor_).
#pragma once
#include <cstdint>

enum SelectionResult : uint8_t {
    SELECTION_EMPTY = 2,
    SELECTION_MOVED = 4,
    SELECTION_AT_END = 5,
};
struct SelectionCursor {
    uint8_t index;
    uint8_t count;
};
SelectionResult selCursor_Step(SelectionCursor* cursor, bool wraps, bool forward);
