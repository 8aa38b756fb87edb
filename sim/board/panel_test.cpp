#include "sim/board/panel.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "platform/hw.h"
#include "sim/board/buttons.h"
#include "sim/board/pins.h"
#include "sim/sim.h"

namespace {

std::string contentOf(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

}  // namespace

TEST(Panel, RefusesWhatItCannotDo) {
    for (const char* command : {"foo",
                                "press",
                                "press 15",
                                "press 22",
                                "selector 0",
                                "selector 17",
                                "line 64 1",
                                "talk maybe",
                                "supply 7500 mV",
                                "supply 1e3",
                                "tilt 0 0",
                                "knob 101",
                                "screen x y",
                                "screen x",
                                "key",
                                "key menu",
                                "key 1 twice",
                                "away",
                                "carrier 440",
                                "carrier 440.1 -80 tone",
                                "carrier 440.1 -80 note 100"}) {
        const PanelAnswer answer = panel_Do(command);
        EXPECT_TRUE(answer.refused) << command;
        EXPECT_NE(answer.text, "") << command;
    }
}

TEST(Panel, KeysComeAtAFingersPaceAndCanAlwaysBeLetGo) {
    constexpr uint32_t INPUTS_LOW = 0x800001DC, INPUTS_HIGH = 0x800001E0;
    constexpr uint32_t KEY_1 = 1 << 7, TALK = 1 << 29;
    const auto inputs = [] {
        hw_Write32(INPUTS_HIGH, 0);  // asks for the next report
        return hw_Read32(INPUTS_HIGH) << 16 | hw_Read32(INPUTS_LOW);
    };
    buttons_StartReports();
    panel_Do("key talk down");
    unsigned taken = 0;
    while (!panel_Do("key 1").refused) taken++;
    EXPECT_EQ(taken, 31u);
    EXPECT_FALSE(panel_Do("key talk up").refused);

    unsigned presses = 0;
    for (uint32_t before = 0, now; (now = inputs()) & TALK; before = now) {
        presses += (now & ~before & KEY_1) != 0;
        sim_RunFor(0);
    }
    EXPECT_EQ(presses, taken);
    EXPECT_EQ(inputs(), 0u);
}

TEST(Panel, PutsACarrierOnTheAir) {
    panel_Do("carrier 440.1 -80.5 tone 88.5");
    EXPECT_NE(panel_Do("air").text.find("440.1000 MHz  analog carrier, -80.5 dBm, tone 88.5 Hz"),
              std::string::npos);
    EXPECT_NE(panel_Do("rf").text.find("receiver     off"), std::string::npos);
    panel_Do("carrier off");
    EXPECT_EQ(panel_Do("air").text, "nobody sends\n");
}

TEST(Panel, KeepsItsSettingsButNoKey) {
    char directory[] = "/tmp/panelXXXXXX";
    ASSERT_NE(mkdtemp(directory), nullptr);
    const std::string place = directory;
    ASSERT_TRUE(panel_Open(directory));
    panel_Do("ignition off");
    panel_Do("key talk down");
    EXPECT_FALSE(pins_Level(2));
    panel_Do("ignition on");
    panel_Do("supply 5000");
    panel_Do("supply 6000");
    EXPECT_EQ(contentOf(place + "/board"), "supply 6000\nignition on\n");
    panel_Do("trace on");
    hw_Write32(0x80000184, 8);
    panel_Do("trace off");
    EXPECT_NE(contentOf(place + "/trace.txt").find("80000184 <- 00000008  pins 0 to 15\n"),
              std::string::npos);
    for (const char* file : {"/trace.txt", "/board", "/panel", ""}) remove((place + file).c_str());
}
