#include "sim/board/panel.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "platform/hw.h"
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
    for (const char* command :
         {"foo", "press", "press 15", "press 22", "selector 0", "selector 17", "line 64 1",
          "talk maybe", "supply 7500 mV", "supply 1e3", "tilt 0 0", "knob 101", "screen x y",
          "carrier 440", "carrier 440.1 -80 tone", "carrier 440.1 -80 note 100"}) {
        const PanelAnswer answer = panel_Do(command);
        EXPECT_TRUE(answer.refused) << command;
        EXPECT_NE(answer.text, "") << command;
    }
}

TEST(Panel, PutsACarrierOnTheAir) {
    panel_Do("carrier 440.1 -80.5 tone 88.5");
    EXPECT_NE(panel_Do("air").text.find("440.1000 MHz  analog carrier, -80.5 dBm, tone 88.5 Hz"),
              std::string::npos);
    EXPECT_NE(panel_Do("rf").text.find("receiver     off"), std::string::npos);
    panel_Do("carrier off");
    EXPECT_EQ(panel_Do("air").text, "nobody sends\n");
}

TEST(Panel, WorksFromOutsideAndKeepsItsSettings) {
    char directory[] = "/tmp/panelXXXXXX";
    ASSERT_NE(mkdtemp(directory), nullptr);
    const std::string place = directory;
    ASSERT_TRUE(panel_Open(directory));
    const pid_t client = fork();
    if (client == 0) {
        const char* const ignition[] = {"ignition", "off"};
        const char* const wrong[] = {"ignition", "maybe"};
        const std::string file = place + "/screen.png";
        const char* const picture[] = {"screen", file.c_str()};
        const bool done = panel_Client(directory, 2, ignition) == 0 &&
                          panel_Client(directory, 2, wrong) == 2 &&
                          panel_Client(directory, 2, picture) == 0;
        _exit(done ? 0 : 1);
    }
    int status = -1;
    for (int i = 0; i < 500 && waitpid(client, &status, WNOHANG) == 0; i++) sim_RunFor(0);
    EXPECT_EQ(status, 0);
    EXPECT_FALSE(pins_Level(2));
    EXPECT_EQ(contentOf(place + "/screen.png").substr(1, 3), "PNG");
    panel_Do("ignition on");
    panel_Do("supply 5000");
    panel_Do("supply 6000");
    EXPECT_EQ(contentOf(place + "/board"), "supply 6000\nignition on\n");
    panel_Do("trace on");
    hw_Write32(0x80000184, 8);
    panel_Do("trace off");
    EXPECT_NE(contentOf(place + "/trace.txt").find("80000184 <- 00000008  pins 0 to 15\n"),
              std::string::npos);
    for (const char* file : {"/trace.txt", "/screen.png", "/board", "/panel", ""})
        remove((place + file).c_str());
}
