#include "api/resources/apiRadio.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "sim/air/air.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simClient.h"

TEST(ApiRadio, TellsOnceASecondHowStrongTheSignalIs) {
    const struct {
        int16_t level;  // 0.1 dBm
        uint32_t percent;
    } steps[] = {{-1200, 0}, {-1190, 3}, {-860, 95}, {-850, 100}, {-400, 100}};
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [&] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimClient client;
        const auto first = sim_Decoded<api_RadioStatus>(client.observe("radio/v0"));
        EXPECT_FALSE(first.transmitting);
        for (const auto& step : steps) {
            SCOPED_TRACE(step.level);
            air_PutTestCarrier(first.receive_hz, step.level, 0);
            sim_RunFor(2000);
            const auto status = sim_Decoded<api_RadioStatus>(client.get("radio/v0"));
            EXPECT_EQ(status.rssi, step.level / 10);
            EXPECT_EQ(status.percent, step.percent);
            EXPECT_STREQ(status.name, "RSSI");
            EXPECT_NE(client.heard(), "");
        }
        sim_RunFor(10'000);
        EXPECT_EQ(client.heard(), "");  // nothing new
    });
    EXPECT_EQ(end, SIM_FINISHED);
}
