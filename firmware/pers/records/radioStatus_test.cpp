#include "pers/records/radioStatus.h"

#include <gtest/gtest.h>

#include "pers/talk/talkKeys.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/wholeRadio.h"

namespace {

class Measurements : public testing::Test {
  protected:
    void SetUp() override {
        sim_MakeRadio();
        sim_StartRadio();
        sim_RunFor(2000);
    }
};

}  // namespace

TEST_F(Measurements, AreMeansSinceTheLastReading) {
    const struct {
        std::vector<uint16_t> samples;
        uint16_t bitErrors;
        uint16_t quality;
    } cases[] = {
        {{500, 700, 10'001}, 600, QUALITY_NONE},
        {{}, BIT_ERRORS_NONE, QUALITY_NONE},
        {std::vector<uint16_t>(7, 10'000), BIT_ERRORS_NONE, 10'000},
    };
    for (const auto& test : cases) {
        for (const uint16_t sample : test.samples) pers_PostMeasurementSample(sample, sample);
        EXPECT_EQ(pers_ReadAverageA(), test.bitErrors);
        EXPECT_EQ(pers_ReadAverageB(), test.quality);
    }
}

TEST_F(Measurements, TheTestTransmissionLastsUntilItIsSwitchedOff) {
    for (const bool on : {true, false}) {
        pers_Post(MeasureControl{.value = MEASURE_TEST_CALL, .off = !on});
        sim_RunFor(1000);
        EXPECT_EQ(rfBlock_OnAir().keyed, on);
    }
}

// Else the user's next speech would go through what measures the test.
TEST_F(Measurements, TheTestTransmissionIsOverWhenItsKeyIs) {
    constexpr uint16_t TEST_TRANSMISSION = 113;
    const auto isTest = [] {
        return dspChip_Word(dspChip_Last(TEST_TRANSMISSION), 0) == 1 && rfBlock_OnAir().keyed;
    };
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"its time is up", [] { sim_RunFor(70'000); }},
        {"the user lets go of the same key",
         [] { pers_PostRequest1c71(TransmitKey{.pressed = false}); }},
        {"the radio may not transmit",
         [] {
             osMsg_Call<linkSlot_BlockClasses>(TASK_ID_PERS, uint8_t{KEY_CLASS_LOCKOUT});
             pers_Post(MeasureControl{.value = MEASURE_TEST_CALL});
         }},
    };
    for (const auto& [name, end] : ends) {
        pers_Post(MeasureControl{.value = MEASURE_TEST_CALL});
        sim_RunFor(1000);
        EXPECT_TRUE(isTest()) << name;
        end();
        sim_RunFor(1000);
        EXPECT_FALSE(rfBlock_OnAir().keyed) << name;
        EXPECT_EQ(dspChip_Word(dspChip_Last(TEST_TRANSMISSION), 0), 0) << name;
    }
}

// The CP task takes some of the questions only in a trunked system.
TEST_F(Measurements, NoneStopsAConventionalRadio) {
    for (uint32_t measurement = 0; measurement < 30; measurement++) {
        pers_Post(StatusQuery{.value = measurement});
        for (const uint32_t off : {0, 1}) {
            pers_Post(MeasureControl{.value = measurement, .off = off});
            sim_RunFor(200);
        }
    }
    EXPECT_EQ(sim_NewErrors(), "");
}
