// ./radio, the script that a user starts.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tests/host/runningProgram.h"

// Root gets the packages installed, anybody else the command that does it.
TEST(Script, NamesThePackagesThatANewMachineLacks) {
    const StateFolder machine;  // whose package manager knows no package, and installs none
    for (const char* program : {"dpkg-query", "apt-get"}) {
        const std::string path = machine.path + "/" + program;
        std::ofstream(path) << "#!/bin/sh\nexit 1\n";
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    }
    const std::string path = machine.path + ":" + getenv("PATH");
    const std::string command = "PATH='" + path + "' '" PERSONALITY_DIRECTORY "/../radio' run 2>&1";
    FILE* said = popen(command.c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(said)) != EOF;) text += static_cast<char>(c);
    EXPECT_NE(pclose(said), 0);
    EXPECT_NE(text.find("ccache cmake dpkg-dev g++"), std::string::npos) << text;
}
