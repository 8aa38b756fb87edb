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

namespace {

// The radio's program lies beside the one that tests.
std::string program() {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename("radio");
}

class RunningRadio : public testing::Test {
  protected:
    void SetUp() override {
        char name[] = "/tmp/radio.XXXXXX";
        ASSERT_NE(mkdtemp(name), nullptr);
        state = name;
    }
    void TearDown() override {
        if (process > 0) kill(process, SIGKILL);
        std::filesystem::remove_all(state);
    }

    void start(const char* option = nullptr) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        process = fork();
        if (process == 0) {
            dup2(ends[1], STDOUT_FILENO);
            dup2(ends[1], STDERR_FILENO);
            execl(program().c_str(), "radio", "--state", state.c_str(), option, nullptr);
            _exit(127);
        }
        close(ends[1]);
        output = fdopen(ends[0], "r");
    }

    // The rest of the next line that begins with a word.
    std::string next(const std::string& word) {
        char line[1024];
        while (fgets(line, sizeof line, output) != nullptr) {
            if (std::string(line).starts_with(word + " ")) return line + word.size();
        }
        return "the radio has ended";
    }

    pid_t radio() {  // the process that runs the firmware
        const std::string children =
            "/proc/" + std::to_string(process) + "/task/" + std::to_string(process) + "/children";
        pid_t child = 0;
        while (child == 0) {
            FILE* list = fopen(children.c_str(), "r");
            if (fscanf(list, "%d", &child) != 1) child = 0;
            fclose(list);
        }
        return child;
    }

    // The signal alone wouldn't do: the next one could overtake it.
    void stop(pid_t child) {
        kill(child, SIGSTOP);
        std::string status;
        while (status.find(") T ") == std::string::npos) {
            std::getline(std::ifstream("/proc/" + std::to_string(child) + "/stat"), status);
        }
    }

    int end() {
        int status;
        if (waitpid(process, &status, 0) != process) return -1;
        process = 0;
        return status;
    }

    std::string state;
    pid_t process = 0;
    FILE* output = nullptr;
};

}  // namespace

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
