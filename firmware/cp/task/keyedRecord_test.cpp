#include "cp/task/keyedRecord.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"

TEST(KeyedRec, GivesTheCorrectionOfItsKeyOrNone) {
    Personality radio = pages_Default();
    radio.set(keyedRecord_key, 1, 0, 5);
    radio.set(keyedRecord_filter, 1, 0, 1);
    radio.set(keyedRecord_levelOffsetB, 1, 0, static_cast<uint32_t>(-3));
    radio.set(keyedRecord_key, 2, 0, 7);
    radio.set(keyedRecord_filter, 2, 0, 2);  // there is no such filter
    sim_StartDatabases(radio);
    EXPECT_EQ(keyedRec_Lookup(5).variant, 1u);
    EXPECT_EQ(keyedRec_Lookup(5).offsetMode2, -3);
    EXPECT_EQ(keyedRec_Lookup(4).variant, 0u);
    EXPECT_EQ(keyedRec_Lookup(7).variant, 0u);
}

TEST(RadioSvc, AsksOneProviderAfterTheOther) {
    EXPECT_EQ(radioSvc_QueryProviderValue16(), PROVIDER_VALUE_NONE);
    radioSvc_SetDefaultValue16(1);
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 1);
    radioSvc_SetGetterHook([]() -> uint16_t { return 2; });
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 2);
    static bool has = true;
    radioSvc_SetQueryHook([](uint16_t* value) { return *value = 3, has; });
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 3);
    has = false;
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 2);
}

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
