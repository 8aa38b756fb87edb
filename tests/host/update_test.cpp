// ./radio update and a running radio, as in the guide.
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "personality/pagePlaces.h"
#include "tests/host/runningProgram.h"
#include "tests/host/udpClient.h"

namespace {

class UpdateProgram : public testing::Test {
  protected:
    // What it says, and its status unless that is 0.
    std::string run(const std::string& arguments) {
        return inFolder("'" + runningProgram_Path("radio_update") + "' --state . " + arguments);
    }
    std::string inFolder(const std::string& commands) {
        const std::string line = "cd '" + folder.path + "' && " + commands + " 2>&1 || echo $?";
        FILE* said = popen(line.c_str(), "r");
        std::string text;
        for (int c; (c = fgetc(said)) != EOF;) text += static_cast<char>(c);
        pclose(said);
        return text;
    }

    // Something else on this machine writes to the port for updates, until the thread is stopped.
    std::jthread disturber() {
        uint16_t port = 0;
        std::ifstream(folder.path + "/update.port") >> port;
        return std::jthread([port](const std::stop_token& stop) {
            for (const UdpClient other(port); !stop.stop_requested(); usleep(10'000))
                other.send("hello");
        });
    }

    const StateFolder folder;
};

}  // namespace

TEST_F(UpdateProgram, MakesAnUpdateThatTheRadioTakesAndGivesBack) {
    EXPECT_EQ(run("key"),
              "radio: no radio has run in ., so it has no key; ./radio run starts one\n1\n");
    RunningProgram radio("radio", {"--state", folder.path});
    radio.next("ready");
    EXPECT_EQ(run("image 1.00.00.0000 old.img"), "");
    EXPECT_EQ(run("image 1.01.00.0000 new.img old.img"), "");
    EXPECT_EQ(run("send U"), "radio: U holds no update; ./radio update make writes one\n1\n");
    const std::string made = run("make U --image old.img new.img");
    ASSERT_TRUE(made.starts_with("manifest U/")) << made;
    EXPECT_EQ(run("activate U"), "radio: that is not the update that the radio was sent last\n1\n");
    {
        const std::jthread others = disturber();
        EXPECT_EQ(run("send U"), "sent\n");
    }

    const std::string manifest = made.substr(sizeof "manifest U/" - 1, 8);
    EXPECT_EQ(run("fetch " + manifest + " back && cmp back U/" + manifest + ".dat"), "");
    EXPECT_TRUE(run("status").starts_with("active     none\n"));
}

TEST_F(UpdateProgram, SignsForARadioThatHasGotItsFirstSettingsByCable) {
    RunningProgram radio("radio", {"--state", folder.path, "--blank"});
    radio.next("ready");
    const std::string pages = DEFAULT_PAGES;
    EXPECT_EQ(
        inFolder("'" + runningProgram_Path("radio_program") + "' --state . '" + pages +
                 "' >said && cp -r '" + pages + "' new && sed -i 's/440.1M/441.0M/' new/channels"),
        "");
    run("make U --pages '" + pages + "' new");
    EXPECT_EQ(run("send U"), "sent\n");
}

TEST_F(UpdateProgram, TakesPagesThatHaveNumbersForASmallFleet) {
    RunningProgram radio("radio", {"--state", folder.path});
    radio.next("ready");
    const std::string small = "cp -r " + std::string(DEFAULT_PAGES) +
                              " old && sed -i 's/10,1,0,{0+n}/10,1,0,{230+n}/' old/trunking && "
                              "cp -r old new && sed -i 's/440.1M/441.0M/' new/channels";
    EXPECT_EQ(inFolder(small), "");
    for (const char* arguments : {"make U --pages old new", "make U --unit 20 --pages old new"}) {
        const std::string made = run(arguments);
        EXPECT_NE(made.find("settings U/"), made.npos) << made;
    }
}
