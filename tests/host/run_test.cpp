// The program itself, as somebody starts it in a terminal.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "sim/air/airFolder.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "storage/config/paramEdit.h"
#include "storage/files/fsVolume.h"
#include "storage/files/lbm.h"
#include "storage/flash/factoryBlock.h"
#include "storage/flash/flash.h"
#include "tests/host/runningProgram.h"

namespace {

// The signal alone wouldn't do: the next one could overtake it.
void stop(pid_t process) {
    kill(process, SIGSTOP);
    std::string status;
    while (status.find(") T ") == std::string::npos) {
        std::getline(std::ifstream("/proc/" + std::to_string(process) + "/stat"), status);
    }
}

}  // namespace

TEST(RunningRadio, ComesBackAfterACrashAndEndsWhenAsked) {
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path});
    EXPECT_EQ(radio.next("state"), "    " + state.path + "\n");
    radio.next("coap");
    const pid_t first = radio.child();
    kill(first, SIGKILL);
    EXPECT_NE(radio.next("restart").find("Killed"), std::string::npos);
    const pid_t second = radio.child();
    EXPECT_NE(second, first);

    const std::string other =
        "'" + runningProgram_Path("radio") + "' --state " + state.path + " 2>&1";
    FILE* refused = popen(other.c_str(), "r");
    char line[256]{};
    EXPECT_NE(fgets(line, sizeof line, refused), nullptr);
    EXPECT_NE(std::string(line).find(state.path), std::string::npos);
    EXPECT_NE(pclose(refused), 0);

    kill(radio.process, SIGINT);
    EXPECT_EQ(radio.end(), 0);
    EXPECT_NE(kill(second, 0), 0);
}

TEST(RunningRadio, IsOffWithoutASupplyAndComesBackWithIt) {
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path});
    radio.next("ready");
    const auto answers = [&state](std::vector<std::string> command, const char* word) {
        command.insert(command.begin(), {"panel", "--state", state.path});
        return RunningProgram("radio", command).next(word) != "the program has ended";
    };
    EXPECT_FALSE(answers({"supply", "0"}, "supply"));  // with its usage
    EXPECT_NE(radio.next("waits").find("supply 7500"), std::string::npos);
    EXPECT_TRUE(answers({"screen"}, "the display is off"));
    EXPECT_FALSE(answers({"supply", "7500"}, "supply"));
    while (!answers({"screen"}, "Simplex")) continue;
}

TEST(RunningRadio, SaysWhoElseOnItsAirHasItsNumber) {
    namespace fs = std::filesystem;
    const StateFolder runtime, first, second, gone;
    setenv("XDG_RUNTIME_DIR", runtime.path.c_str(), 1);
    RunningProgram radio("radio", {"--air", "twins", "--state", first.path});
    radio.next("ready");
    // What radios that were killed have left, and by now other programs have their numbers.
    const std::string radios = airFolder_OfRadios("twins");
    fs::create_symlink(gone.path, radios + "/" + std::to_string(getpid()));
    fs::create_symlink(second.path, radios + "/" + std::to_string(getppid()));
    RunningProgram other("radio", {"--air", "twins", "--state", second.path});
    const std::string name = fs::path(first.path).filename();
    EXPECT_NE(other.next("twin").find(name + " is unit 1 too"), std::string::npos);
    EXPECT_EQ(std::distance(fs::directory_iterator(radios), {}), 2);
}

TEST(RunningRadio, LeavesNoWayIntoItsStateOrIntoAnotherTerminal) {
    namespace fs = std::filesystem;
    for (const int signal : {SIGINT, SIGKILL}) {
        const StateFolder state;
        fs::permissions(state.path, fs::perms::all);
        RunningProgram radio("radio", {"--state", state.path});
        radio.next("ready");
        EXPECT_EQ(fs::status(state.path).permissions(), fs::perms::owner_all);
        EXPECT_TRUE(fs::is_character_file(state.path + "/uart0"));
        kill(radio.process, signal);
        radio.end();
        const StateFolder next;
        RunningProgram other("radio", {"--state", next.path});
        other.next("ready");
        EXPECT_FALSE(fs::exists(state.path + "/uart0"));
    }
}

TEST(RunningRadio, EndsWhenItsFolderIsRemovedAndLeavesTheNextOneAlone) {
    namespace fs = std::filesystem;
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path});
    radio.next("ready");
    fs::remove_all(state.path);
    RunningProgram next("radio", {"--state", state.path});
    EXPECT_NE(radio.next("gone").find(state.path), std::string::npos);
    EXPECT_NE(radio.end(), 0);
    next.next("ready");
    EXPECT_TRUE(fs::is_character_file(state.path + "/uart0"));
}

TEST(RunningRadio, SaysThatItsFlashWasDamagedAndKeepsACopy) {
    const StateFolder state;
    {
        RunningProgram radio("radio", {"--state", state.path});
        radio.next("ready");
        kill(radio.process, SIGINT);
        radio.end();
    }
    const std::string damage(1000, 'x');
    std::fstream(state.path + "/nor.bin") << damage;
    RunningProgram radio("radio", {"--state", state.path});
    EXPECT_NE(radio.next("damaged").find("nor.bin.damaged1"), std::string::npos);
    std::string kept(damage.size(), 0);
    std::ifstream(state.path + "/nor.bin.damaged1").read(kept.data(), 1000);
    EXPECT_EQ(kept, damage);
}

TEST(RunningRadio, EndsAtTheSecondRequestWhenItHangs) {
    const StateFolder state;
    RunningProgram radio("radio", {"--state", state.path});
    radio.next("coap");
    stop(radio.child());
    kill(radio.process, SIGINT);
    usleep(100'000);  // two at once count as one
    EXPECT_EQ(waitpid(radio.process, nullptr, WNOHANG), 0);
    kill(radio.process, SIGINT);
    EXPECT_EQ(radio.end(), 0);
}

TEST(RunningRadio, ANewOneHasANameAndItsSettings) {
    const struct {
        std::vector<std::string> options;
        bool loaded;
        bool begunBefore;  // by a run that was killed while it made the chips
    } rows[] = {{{}, true, false}, {{}, true, true}, {{"--blank"}, false, false}};
    for (const auto& row : rows) {
        const StateFolder state;
        if (row.begunBefore) {
            const std::string chip = state.path + "/nor.bin";
            std::ofstream(chip) << "something";
            std::filesystem::resize_file(chip, stateFiles_Size(STATE_NOR));
        }
        std::vector<std::string> arguments = {"--state", state.path};
        arguments.insert(arguments.end(), row.options.begin(), row.options.end());
        RunningProgram radio("radio", arguments);
        radio.next("ready");
        kill(radio.process, SIGINT);
        EXPECT_EQ(radio.end(), 0);
        std::ifstream chip(state.path + "/nor.bin", std::ios::binary);
        chip.read(reinterpret_cast<char*>(stateFiles_Map(STATE_NOR)), stateFiles_Size(STATE_NOR));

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
