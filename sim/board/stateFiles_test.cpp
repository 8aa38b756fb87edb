#include "sim/board/stateFiles.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "sim/testing/simBoot.h"

TEST(StateFiles, ADirectoryIsOneRadioAndOutlastsItsProcess) {
    std::string directory = testing::TempDir() + "radio-XXXXXX";
    ASSERT_NE(mkdtemp(directory.data()), nullptr);
    const char* place = directory.c_str();
    EXPECT_EQ(sim_Boot(~0u,
                       [place] {
                           ASSERT_TRUE(stateFiles_Open(place));
                           stateFiles_Map(STATE_SPI)[7] = 0x12;
                       }),
              SIM_FINISHED);
    ASSERT_TRUE(stateFiles_Open(place));
    EXPECT_EQ(stateFiles_Map(STATE_SPI)[7], 0x12);
    EXPECT_EQ(stateFiles_Map(STATE_SPI)[8], 0xFF);
    EXPECT_EQ(stateFiles_Map(STATE_RAM)[7], 0);
    EXPECT_EQ(sim_Boot(~0u, [place] { EXPECT_FALSE(stateFiles_Open(place)); }), SIM_FINISHED);
    std::error_code ignored;
    std::filesystem::remove_all(directory, ignored);
}

TEST(StateFiles, WhatAnotherUserHasPreparedIsNotUsed) {
    namespace fs = std::filesystem;
    constexpr uid_t SOMEBODY = 65'534;
    const std::string victim = testing::TempDir() + "victim" + std::to_string(getpid());
    const struct {
        const char* what;
        void (*prepare)(const std::string& directory, const std::string& victim);
        bool needsRoot;
    } cases[] = {
        {"a link in the place of a file",
         [](const std::string& directory, const std::string& other) {
             fs::create_symlink(other, directory + "/nor.bin");
         },
         false},
        {"another user's directory",
         [](const std::string& directory, const std::string&) {
             EXPECT_EQ(chown(directory.c_str(), SOMEBODY, SOMEBODY), 0);
         },
         true},
        {"another user's link to a directory that isn't his",
         [](const std::string& directory, const std::string& other) {
             fs::create_directory(other + ".d");
             fs::remove(directory);
             fs::create_directory_symlink(other + ".d", directory);
             EXPECT_EQ(lchown(directory.c_str(), SOMEBODY, SOMEBODY), 0);
         },
         true},
        {"another user's file",
         [](const std::string& directory, const std::string&) {
             const std::string key = directory + "/update.key";
             std::ofstream(key).close();
             EXPECT_EQ(chown(key.c_str(), SOMEBODY, SOMEBODY), 0);
         },
         true},
        {"everybody's directory",
         [](const std::string& directory, const std::string&) {
             fs::permissions(directory, fs::perms::all | fs::perms::sticky_bit);
         },
         false},
    };
    for (const auto& one : cases) {
        if (one.needsRoot && geteuid() != 0) continue;
        SCOPED_TRACE(one.what);
        std::ofstream(victim) << "mine";
        std::string directory = testing::TempDir() + "radio-XXXXXX";
        ASSERT_NE(mkdtemp(directory.data()), nullptr);
        one.prepare(directory, victim);
        EXPECT_EQ(sim_Boot(~0u, [&] { EXPECT_FALSE(stateFiles_Open(directory.c_str())); }),
                  SIM_FINISHED);
        EXPECT_EQ(fs::file_size(victim), 4u);
        fs::remove_all(directory);
    }
    fs::remove_all(victim + ".d");
    fs::remove(victim);
}

TEST(StateFiles, ASecretReplacesWhatStoodInItsPlace) {
    namespace fs = std::filesystem;
    const std::string victim = testing::TempDir() + "victim" + std::to_string(getpid());
    const std::string key = victim + ".key";
    std::ofstream(victim) << "mine";
    fs::create_symlink(victim, key);
    EXPECT_TRUE(stateFiles_Write(key, "secret"));
    EXPECT_EQ(fs::file_size(victim), 4u);
    EXPECT_EQ(fs::status(key).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    fs::remove(key);
    fs::remove(victim);
}
