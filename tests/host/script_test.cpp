// ./radio, the script that a user starts.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "personality/pagePlaces.h"
#include "tests/host/runningProgram.h"

namespace {

std::string saidBy(const std::string& command, int* status) {
    FILE* said = popen((command + " 2>&1").c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(said)) != EOF;) text += static_cast<char>(c);
    *status = pclose(said);
    return text;
}

std::string script(const std::string& command) {
    return std::string("'") + DEFAULT_PAGES + "/../../radio' " + command;
}

}  // namespace

// Root gets the packages installed, anybody else the command that does it.
TEST(Script, NamesThePackagesThatANewMachineLacks) {
    const StateFolder machine;  // whose package manager knows no package, and installs none
    for (const char* program : {"dpkg-query", "apt-get"}) {
        const std::string path = machine.path + "/" + program;
        std::ofstream(path) << "#!/bin/sh\nexit 1\n";
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    }
    const std::string path = machine.path + ":" + getenv("PATH");
    int status;
    const std::string text =
        saidBy("BUILD=" + machine.path + " PATH='" + path + "' " + script("run"), &status);
    EXPECT_NE(status, 0);
    EXPECT_NE(text.find("ccache cmake dpkg-dev g++"), std::string::npos) << text;
}

// It answers before anything is built, from tools/help/NAME.
TEST(Script, SaysOfEachProgramWhatThatSaysOfItself) {
    for (const std::string name :
         {"panel", "site", "program", "ppp", "terminal", "bearer", "update"}) {
        const bool isRadio = name == "panel" || name == "site";
        const std::string program =
            "'" + runningProgram_Path(isRadio ? "radio" : ("radio_" + name).c_str()) + "' ";
        int status;
        const std::string expected = saidBy(program + (isRadio ? name : "") + " --help", &status);
        EXPECT_EQ(saidBy("BUILD=/nowhere " + script(name) + " --help", &status), expected);
        EXPECT_EQ(status, 0);
    }
}
