#include "pers/records/statusEntry.h"

#include <gtest/gtest.h>

#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "sim/testing/simController.h"
#include "sim/testing/wholeRadio.h"

namespace {

std::string nameOn(ChannelEntry channel) {
    char name[33];
    entrySel_CurrentName(channel, name, sizeof name);
    return name;
}

std::string heard;

}  // namespace

TEST(StatusEntry, StaysWithItsListAndOverARestart) {
    constexpr uint16_t BUSY = 1, FINISHED = 2, WITHOUT_STATUSES = 3;
    Personality pages = pages_Default();
    pages.set(profile_statusList, 1, 0, 1);
    pages.set(channel_profile, WITHOUT_STATUSES, 0, 0);
    pages.set(profile_statusList, 0, 0, 0);
    pages.set(status_action, FINISHED, 0, 25);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController port;
        port.heard();
        EXPECT_EQ(nameOn(1), "On site");
        entrySel_PostWatch(1, [](uint16_t value) { heard += std::to_string(value); });
        osMsg_Call<[] { EXPECT_EQ(entrySel_Select(BUSY) + entrySel_Select(FINISHED), 2 + 3); }>(
            TASK_ID_PERS);
        sim_RunFor(3000);
        EXPECT_EQ(heard, "12");
        EXPECT_EQ(port.heard(), "p26032");
        EXPECT_EQ(nameOn(2), "Busy");
    }));
    EXPECT_TRUE(sim_WithSameRadio([] {
        entrySel_Init();  // as the first DMR channel does
        EXPECT_EQ(nameOn(1), "Busy");
        EXPECT_EQ(nameOn(WITHOUT_STATUSES), "");
        EXPECT_EQ(nameOn(1), "On site");
    }));
}
