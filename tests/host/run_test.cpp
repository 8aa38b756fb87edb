// The program itself, as somebody starts it in a terminal.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "sim/board/stateFiles.h"
#include "sim/powerCut.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"
#include "storage/files/fsVolume.h"
#include "storage/files/lbm.h"
#include "storage/flash/factoryBlock.h"
#include "storage/flash/flash.h"
#include "tests/host/runningRadio.h"

TEST_F(RunningRadio, ComesBackAfterACrashAndEndsWhenAsked) {
    start();
    EXPECT_EQ(next("state"), "    " + state + "\n");
    next("uart2");
    const pid_t first = radio();
    kill(first, SIGKILL);
    EXPECT_NE(next("restart").find("Killed"), std::string::npos);
    const pid_t second = radio();
    EXPECT_NE(second, first);

    const std::string other = program() + " --state " + state + " 2>&1";
    FILE* refused = popen(other.c_str(), "r");
    char line[256]{};
    EXPECT_NE(fgets(line, sizeof line, refused), nullptr);
    EXPECT_NE(std::string(line).find(state), std::string::npos);
    EXPECT_NE(pclose(refused), 0);

    kill(process, SIGINT);
    EXPECT_EQ(end(), 0);
    EXPECT_NE(kill(second, 0), 0);
}

TEST_F(RunningRadio, EndsAtTheSecondRequestWhenItHangs) {
    start();
    next("uart2");
    stop(radio());
    kill(process, SIGINT);
    usleep(100'000);  // two at once count as one
    EXPECT_EQ(waitpid(process, nullptr, WNOHANG), 0);
    kill(process, SIGINT);
    EXPECT_EQ(end(), 0);
}

TEST_F(RunningRadio, ANewOneHasANameAndItsSettings) {
    const struct {
        const char* option;
        bool loaded;
    } rows[] = {{nullptr, true}, {"--blank", false}};
    for (const auto& row : rows) {
        start(row.option);
        next("uart2");
        kill(process, SIGINT);
        EXPECT_EQ(end(), 0);
        std::ifstream chip(state + "/nor.bin", std::ios::binary);
        chip.read(reinterpret_cast<char*>(stateFiles_Map(STATE_NOR)), stateFiles_Size(STATE_NOR));
        std::filesystem::remove_all(state);

        auto look = [&row] {
            flash_Init();
            persStore_ReadFactoryIdentity();
            EXPECT_STREQ(flash_BoardName(), "VRDB4_1B91");
            sim_StartTask(TASK_ID_DATABASE, nullptr);
            lbm_Start([] {});
            paramDb_Init(false);
            EXPECT_EQ(paramDb_AllLoaded(), row.loaded);
            flashFs_Mount(false);
            EXPECT_TRUE(flashFs_IsFormatted());
        };
        EXPECT_EQ(sim_Boot(~0u, look), SIM_FINISHED);
    }
}
