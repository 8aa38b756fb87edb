#include "pers/records/selectionCursor.h"

SelectionResult selCursor_Step(SelectionCursor* cursor, bool wraps, bool forward) {
    const uint8_t count = cursor->count;
    const bool atEnd = forward ? cursor->index + 1 >= count : cursor->index == 0;
    if (atEnd && !wraps) return SELECTION_AT_END;
    if (count == 0) return SELECTION_EMPTY;
    if (atEnd) {
        cursor->index = forward ? 0 : static_cast<uint8_t>(count - 1);
    } else {
        cursor->index = static_cast<uint8_t>(forward ? cursor->index + 1 : cursor->index - 1);
    }
    return SELECTION_MOVED;
}
