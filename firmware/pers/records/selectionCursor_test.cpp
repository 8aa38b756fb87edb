#include "pers/records/selectionCursor.h"

#include <gtest/gtest.h>

TEST(SelCursor, StepsThroughAListAndAround) {
    const struct {
        uint8_t count, index;
        bool wraps, forward;
        SelectionResult result;
        uint8_t next;
    } rows[] = {
        {3, 1, false, true, SELECTION_MOVED, 2},  {3, 2, false, true, SELECTION_AT_END, 2},
        {3, 2, true, true, SELECTION_MOVED, 0},   {3, 0, false, false, SELECTION_AT_END, 0},
        {3, 0, true, false, SELECTION_MOVED, 2},  {0, 0, true, true, SELECTION_EMPTY, 0},
        {0, 0, false, true, SELECTION_AT_END, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        SelectionCursor cursor{.index = row.index, .count = row.count};
        EXPECT_EQ(selCursor_Step(&cursor, row.wraps, row.forward), row.result);
        EXPECT_EQ(cursor.index, row.next);
    }
}
