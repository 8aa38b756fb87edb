#include "api/resources/apiVolume.h"

#include <gtest/gtest.h>

#include "api/core/apiStart.h"
#include "hal/board/adc.h"
#include "hal/board/spi.h"
#include "hal/controls/volume.h"
#include "hal/power/supply.h"
#include "pers/interface/audioMessages.h"
#include "platform/osBoot.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"
#include "storage/config/paramEdit.h"

namespace {

struct ApiVolume : testing::Test {
    ApiVolume() {
        paramDb_Init(true);  // no settings
        osTask_KeepOrClearPersistentArea(false);
        supply_Init();
        spi_Init();
        adc_Init();
        sim_StartTask(TASK_ID_HAL);
        sim_StartTask(TASK_ID_CP, nullptr);
        sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody& body) {
            api_OnPersMessage(body);
            return true;
        });
        api_AddFamily(api_Audio);
    }
    SimClient client;
};

// As the user interface does it for every level that is heard.
void tell(uint8_t level) {
    vol_PostOverride(level, 10);
    osMsg_Send(TASK_ID_PERS, VolumeNotice{});
}

}  // namespace

TEST_F(ApiVolume, ApplicationsReadAndSetIt) {
    const std::string volume = "audio/v0/volume";
    const struct {
        std::string payload;
        std::string answer;
        unsigned level;
        std::string read;
    } steps[] = {
        {{"\x08\x32", 2}, "2.04", 128, "2.05 08 32"},
        {{"\x08\x64", 2}, "2.04", 255, "2.05 08 64"},
        {{"\x08\x65", 2}, "4.00 pb_Volume not a valid percentage", 255, "2.05 08 64"},
        {{"\x08\xAC\x02", 3}, "4.00 pb_Volume not a valid percentage", 255, "2.05 08 64"},  // 300
        {{"\x08", 1}, "4.00 pb_Volume decoding error", 255, "2.05 08 64"},
        {{"\x10\x01", 2}, "4.00 pb_Volume decoding error", 255, "2.05 08 64"},
        {"", "4.00 Empty payload", 255, "2.05 08 64"},
        {{"\x08\x00", 2}, "2.04", 0, "2.05 08 00"},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        EXPECT_EQ(client.put(volume, step.payload), step.answer);
        EXPECT_EQ(vol_Level(), step.level);
        EXPECT_EQ(client.get(volume), step.read);
    }
    client.put(volume, "\x08\x32");
    EXPECT_EQ(client.del(volume), "2.02");
    EXPECT_EQ(client.get(volume), "2.05 08 00");  // the knob's
    EXPECT_EQ(client.post(volume), "4.05 Resource does not allow this request method, flags:0x1a");
}

TEST_F(ApiVolume, ObserversHearOfChangesAtMostTwiceASecond) {
    EXPECT_EQ(client.observe("audio/v0/volume"), "2.05 08 00");
    SimClient other(40'001);
    other.put("audio/v0/volume", "\x08\x32");
    const struct {
        uint8_t level;
        uint32_t ms;
        std::string heard;
    } steps[] = {
        {128, 0, "CON 2.05 08 32"},    // always after somebody has set it
        {130, 600, ""},                // 51 %
        {133, 100, "CON 2.05 08 34"},  // 52 %
        {150, 100, ""},
        {160, 200, ""},
        {160, 200, "CON 2.05 08 3f"},  // half a second later, as it is then
        {160, 14'000, ""},
        {160, 1500, "CON 2.05 08 3f"},  // without a change four times a minute
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        tell(step.level);
        sim_RunFor(step.ms);
        EXPECT_EQ(client.heard(), step.heard);
    }
}
