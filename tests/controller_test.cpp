// Two radios, each worked by a controller at its serial port.
#include <gtest/gtest.h>

#include "sim/air/audioPage.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/simController.h"
#include "sim/testing/twoRadios.h"
#include "storage/config/paramFields.h"

namespace {

bool isOpen() { return audioPage_Text() != "speaker closed\n"; }

void talk() {
    SimController port;
    sim_StartRadio();
    sim_RunUntil(2000);
    EXPECT_EQ(port.ask("q81"), "q08012001");
    port.ask("f071");
    sim_RunUntil(3000);
    EXPECT_EQ(port.ask("f91"), "p07");
    const auto lowest = rfBlock_OnAir().powerMw;
    sim_RunUntil(6000);
    EXPECT_EQ(port.ask("f90"), "p08");
    port.ask("f079");
    sim_RunUntil(7000);
    port.ask("f91");
    EXPECT_GT(rfBlock_OnAir().powerMw, lowest);
    port.ask("f90");
    EXPECT_EQ(port.ask("qa"), "c0");
}

// On the talker's frequency, but waiting for a tone that he doesn't send.
void listen() {
    SimController port;
    sim_StartRadio();
    sim_RunUntil(2000);
    EXPECT_EQ(port.ask("q81"), "q08012002");
    EXPECT_EQ(port.ask("g3"), "p210010003");
    sim_RunUntil(4000);
    EXPECT_EQ(port.heard(), "p05");
    EXPECT_FALSE(isOpen());
    port.ask("f81", 300);
    EXPECT_TRUE(isOpen());
    port.ask("f80", 300);
    EXPECT_FALSE(isOpen());
    sim_RunUntil(6500);
    EXPECT_EQ(port.heard(), "p06");
    EXPECT_EQ(port.ask("qa"), "c0");
}

}  // namespace

TEST(Controller, KeysOneRadioAndMonitorsWithTheOther) {
    const auto sameFrequency = [](Personality& pages) {
        pages.set(channel_receiveHz, 3, 0, 440'100'000);
    };
    sim_Fleet({{talk}, {listen, sameFrequency}});
}
