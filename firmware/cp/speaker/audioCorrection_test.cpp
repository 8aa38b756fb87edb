#include "cp/speaker/audioCorrection.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "settings/profiles.h"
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
